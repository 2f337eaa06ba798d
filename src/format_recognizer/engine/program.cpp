/*
 * Picks which agents answer for which formats. Offer keeps two leaders for each format and
 * subformat, one by expense and one by accuracy. MakeProgram takes the leader that the mode calls
 * for and gathers them into one entry per agent, so the offers must be in before a program is
 * made.
 */
#include "format_recognizer/engine/program.h"

#include <algorithm>
#include <tuple>

#include <oxu/runtime/exception.h>

namespace format_recognizer {
namespace {

auto Expense(const FormatCapability& capability) {
  return std::tuple(capability.cost, capability.maxDataSize);
}

// The accuracy is negated so that the smaller tuple is the more accurate offer; cost and then data
// size settle ties.
auto Inexactness(const FormatCapability& capability) {
  return std::tuple(-capability.accuracy, Expense(capability));
}

}  // namespace

bool WantsAllFormats(const RecognizerParams& params) {
  return params.formats.size() == 1 && params.formats[0] == FormatAll;
}

void AgentChoices::Offer(std::uint32_t agent_index, const FormatCapability& capability) {
  const AgentChoice offer{agent_index, capability};
  auto& subformats = formats_[capability.formatId];
  Subformat& best =
      subformats.try_emplace(capability.subformat, Subformat{offer, offer}).first->second;
  if (Expense(capability) < Expense(best.cheapest.capability)) best.cheapest = offer;
  if (Inexactness(capability) < Inexactness(best.exact.capability)) best.exact = offer;
}

Program AgentChoices::MakeProgram(const RecognizerParams& params) const {
  std::map<std::uint32_t, ProgramEntry> entries;
  const auto take = [&](const std::map<std::uint32_t, Subformat>& subformats) {
    for (const auto& [number, subformat] : subformats) {
      const auto& [agent_index, capability] = params.exact ? subformat.exact : subformat.cheapest;
      ProgramEntry& entry = entries[agent_index];
      entry.agentIndex = agent_index;
      // The range widens to cover all that the agent won: variants of 4 to 32 and of 9 to 9 bytes
      // make 4 to 32.
      entry.minDataSize = std::min(entry.minDataSize, capability.minDataSize);
      entry.maxDataSize = std::max(entry.maxDataSize, capability.maxDataSize);
      // One last-resort variant makes the agent's whole entry a last resort.
      entry.lastResort |= capability.cost == kLastResortCost;
      entry.formats.push_back(capability.formatId);
    }
  };

  if (WantsAllFormats(params)) {
    for (const auto& [id, subformats] : formats_) take(subformats);
  } else {
    for (const format_id_t id : params.formats) {
      if (id == FormatAll) throw oxu::RuntimeError("Incorrect usage of FormatAll");
      // An id that nobody offered is skipped; it becomes an error below if no entry remains at
      // all.
      if (const auto format = formats_.find(id); format != formats_.end()) take(format->second);
    }
  }
  if (entries.empty()) throw oxu::RuntimeError("Recognition can not be done in any way");

  Program program;
  for (auto& [agent_index, entry] : entries) program.push_back(std::move(entry));
  // Agents 0 (a last resort), 1 and 2 end up as 1, 2, 0. Recognizer::RunProgram may stop at the
  // first last resort, so no ordinary entry may stand behind one.
  std::stable_partition(program.begin(), program.end(),
                        [](const ProgramEntry& entry) { return !entry.lastResort; });
  return program;
}

}  // namespace format_recognizer
