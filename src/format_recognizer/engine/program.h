// Which agents to ask for which formats.
#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "format_recognizer/agent/recognition_agent.h"

namespace format_recognizer {

struct ProgramEntry {
  std::uint32_t agentIndex = 0;
  std::uint32_t minDataSize = AnyDataSize;
  std::uint32_t maxDataSize = 0;
  bool lastResort = false;
  oxu::types::vector_t<format_id_t> formats;
};

// By the numbers of the agents, the last resorts last.
using Program = std::vector<ProgramEntry>;

// The best agent for each variant of each format: the cheapest, and the most accurate.
class AgentChoices {
 public:
  // Of equally good offers the first one stays.
  void Offer(std::uint32_t agent_index, const FormatCapability& capability);

  // Raises RuntimeError when there would be no entry, and for FormatAll among other ids.
  Program MakeProgram(const RecognizerParams& params) const;

 private:
  struct AgentChoice {
    std::uint32_t agentIndex;
    FormatCapability capability;
  };
  struct Subformat {
    AgentChoice cheapest;
    AgentChoice exact;
  };

  std::map<format_id_t, std::map<std::uint32_t, Subformat>> formats_;
};

bool WantsAllFormats(const RecognizerParams& params);

}  // namespace format_recognizer
