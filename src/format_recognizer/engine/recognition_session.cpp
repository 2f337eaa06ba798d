/*
 * Turns each portion into a verdict. ProcessPortion wraps Process, which appends to data_, lets
 * AskReadyAgents run the queue, and makes a report and a result code of the findings. The queue
 * shrinks as agents drop out, so later portions depend on what the earlier ones did to it.
 */
#include "format_recognizer/engine/recognition_session.h"

#include <algorithm>

#include "format_recognizer/engine/trace_forms.h"

namespace format_recognizer {
namespace {

using namespace oxu;

// Bytes beyond this are not kept, and once it is reached the verdict is final.
constexpr std::size_t kMostData = 1024 * 1024;

}  // namespace

RecognitionSession::RecognitionSession(IServiceLocator* locator, ObjectPtr<FormatRecognizer> engine,
                                       Program program, bool exact, const RecognitionHints& hints,
                                       std::uint64_t data_size)
    : ObjectBase(locator),
      engine_(std::move(engine)),
      data_size_(data_size),
      request_{.formats = {}, .hints = hints, .exact = exact},
      queue_(program.begin(), program.end()) {
  // Process checks just the front entry, and AskReadyAgents stops at the first one that needs more
  // data; both rely on this order. Being stable, the sort keeps last resorts behind ordinary
  // entries with the same need.
  std::ranges::stable_sort(queue_, {}, &Entry::minDataSize);
}

result_t RecognitionSession::ProcessPortion(const byte_range_t* portion, RecognitionInfo* info) {
  if (!portion || !info) return eInvalidArgument;
  try {
    return Process({portion->data(), portion->size()}, *info);
  } catch (const std::exception& error) {
    Say(kTraceWarning, " recognition failed: ", error);
    return TraceCurrentException(tracer(), nullptr);
  }
}

result_t RecognitionSession::Process(Bytes portion, RecognitionInfo& info) {
  const auto not_recognized = [&](result_t answer, const char* reason) {
    Say(kTraceInfo, " has not been recognized: ", reason);
    // A final no clears `info`; while more data may help, it is left as it was.
    if (answer == sFalse) info = {};
    return answer;
  };
  if (queue_.empty()) return not_recognized(sFalse, "no more agents");

  // With 1,000,000 bytes held, 48,576 more are taken.
  const Bytes kept = portion.First(kMostData - data_.size());
  data_.insert(data_.end(), kept.begin(), kept.end());
  Say(kTraceDetail, ", new portion (", portion.size(), " byte(s)): ", FirstBytes{portion});
  if (data_.size() < queue_.front().minDataSize) {
    return not_recognized(eBufferTooSmall, "insufficient data");
  }

  // True with 40 bytes held of an announced 100. An unknown size is UINT64_MAX, so then it stays
  // true.
  request_.partial = data_.size() < data_size_;
  Findings findings;
  // The agents must stand first in this condition, or && could skip asking them.
  const bool open = AskReadyAgents(findings) && request_.partial && data_.size() < kMostData;
  if (findings.empty()) {
    return open ? not_recognized(eBufferTooSmall, "eBufferTooSmall")
                : not_recognized(sFalse, "sFalse");
  }
  // Should Report throw before it makes a chain, GetResults answers eNotFound rather than giving
  // out an earlier portion's chain.
  results_.reset();
  engine_->Report(findings, info, &results_);
  Say(kTraceInfo, " has been successfully recognized: ", Listed{findings}, ", ",
      open ? "sPartialOk" : "sOk");
  return open ? sPartialOk : sOk;
}

bool RecognitionSession::AskReadyAgents(Findings& findings) {
  const Bytes data(data_.data(), data_.size());
  bool undecided = false;
  auto entry = queue_.begin();
  while (entry != queue_.end() && entry->minDataSize <= data.size()) {
    // An agent's memory lives in its entry from portion to portion. The pointer is set before each
    // call, because an erase moves the entries behind it.
    request_.memory = &entry->memory;
    const result_t result = engine_->RunAgent(*entry, data, nullptr, request_, findings);
    // An agent that matched stays in the queue too, and is asked again when more data comes.
    if (result == sOk || result == sPartialOk || result == eBufferTooSmall) {
      undecided |= result != sOk;
      ++entry;
      continue;
    }
    if (result == eNotMatched) {
      Say(kTraceDetail, ", recognition agent #", entry->agentIndex, " has finished recognition");
    } else {
      Say(kTraceError, ", recognition agent #", entry->agentIndex,
          " has returned unexpected result: ", result);
    }
    entry = queue_.erase(entry);
  }
  // Entries still waiting for data count as well: with needs of 4 and 9 bytes and 5 held, an sOk
  // from the first agent still gives true.
  return undecided || entry != queue_.end();
}

result_t RecognitionSession::GetResults(IRecognitionResult** results) {
  if (!results) return eInvalidArgument;
  if (!results_) return eNotFound;
  *results = ObjectPtr(results_).relinquish();
  return sOk;
}

}  // namespace format_recognizer
