/*
 * Runs a fixed program of agents over an io, or hands that program to a session for data that
 * comes in portions. Recognize reads the start of the io once into a buffer, RunProgram shows it
 * to the agents in program order, and the engine turns their findings into the report. The public
 * methods turn exceptions into eUnspecified.
 */
#include "format_recognizer/engine/recognizer.h"

#include <algorithm>
#include <memory>
#include <string>

#include "format_recognizer/agent/data_window.h"
#include "format_recognizer/engine/recognition_session.h"
#include "format_recognizer/engine/trace_forms.h"

namespace format_recognizer {
namespace {

using namespace oxu;

// Agents without a limit don't count, since RunProgram hands them the io itself. Limits of 32, 9
// and 65540 give 65540; with no limited agent the size is 0 and nothing is read here.
std::uint32_t FindReadSize(const Program& program) {
  std::uint32_t size = 0;
  for (const ProgramEntry& entry : program) {
    if (entry.maxDataSize != AnyDataSize) size = std::max(size, entry.maxDataSize);
  }
  return size;
}

// The hint may hold a 32-bit or a 64-bit number. If it is given twice, the later one wins; a value
// of another type is passed over.
std::uint64_t FindDataSize(const RecognitionHints& hints) {
  std::uint64_t size = kUnknownDataSize;
  for (const RecognitionHint& hint : hints) {
    if (hint.id != HintDataSize) continue;
    if (const auto* narrow = hint.value.get_if<std::uint32_t>()) size = *narrow;
    if (const auto* wide = hint.value.get_if<std::uint64_t>()) size = *wide;
  }
  return size;
}

}  // namespace

// The read size is computed from program_, because `program` has been moved from by then. For
// that, program_ must stay declared before read_size_.
Recognizer::Recognizer(IServiceLocator* locator, ObjectPtr<FormatRecognizer> engine,
                       const RecognizerParams& params, Program program)
    : ObjectBase(locator),
      engine_(std::move(engine)),
      exact_(params.exact),
      program_(std::move(program)),
      read_size_(FindReadSize(program_)) {
  Say(kTraceInfo, " has been created; params: ", exact_ ? "exact mode, " : "non-exact mode, ",
      WantsAllFormats(params) ? "all formats"
                              : std::to_string(params.formats.size()) + " format(s)");
  Say(kTraceDebug, ": formats: ", Listed{params.formats});
  Say(kTraceDebug, ": program (", program_.size(),
      " agent(s)): ", Listed{program_, &ProgramEntry::agentIndex});
}

result_t Recognizer::CreateSession(const RecognitionHints& hints,
                                   IStreamRecognitionSession** session) {
  if (!session) return eInvalidArgument;
  try {
    const std::uint64_t size = FindDataSize(hints);
    ObjectPtr<RecognitionSession> made;
    // Since program_ is const, the session gets a copy, and the agents that it drops stay
    // available to other sessions.
    const result_t result = Object<RecognitionSession>::CreateInstance(
        GetServiceLocator(), made, engine_, program_, exact_, hints, size);
    // Thrown so that it is traced by the handler below; the caller sees eUnspecified, not this
    // code.
    if (Failed(result)) ThrowCheckResultFailed(result);
    Say(kTraceInfo, ": stream recognition session ", static_cast<const void*>(made.get()),
        " has been created; data size is ",
        size == kUnknownDataSize ? "unknown" : std::to_string(size));
    *session = made.relinquish();
    return sOk;
  } catch (const std::exception& error) {
    Say(kTraceError, ": could not initialize stream recornizer: ", error);
    return eUnspecified;
  }
}

// A failed seek or read keeps its own result code, unlike an exception. `results` may be null when
// no chain is wanted.
result_t Recognizer::Recognize(IIO* io, const RecognitionHints& hints, RecognitionInfo* info,
                               IRecognitionResult** results) {
  if (!io || !info) return eInvalidArgument;
  try {
    return ReadAndRecognize(*io, hints, *info, results);
  } catch (const std::exception& error) {
    Say(kTraceError, ": could not recognize data: ", error);
    return eUnspecified;
  }
}

result_t Recognizer::ReadAndRecognize(IIO& io, const RecognitionHints& hints, RecognitionInfo& info,
                                      IRecognitionResult** results) const {
  const auto fail = [&](const char* step, result_t result) {
    Say(kTraceError, step, static_cast<const void*>(&io), ", res = ", result);
    return result;
  };
  // Finding nothing is no failure: the answer is sFalse with an empty `info`, and `results` is not
  // written.
  const auto give_up = [&](const char* reason) {
    Say(kTraceInfo, ": io has not been recognized", reason);
    info = {};
    return sFalse;
  };

  // The bytes start uninitialized, so the code below must look at `data`, which covers what was
  // read, and not at the whole buffer.
  const auto buffer = std::make_unique_for_overwrite<std::uint8_t[]>(read_size_);
  Bytes data;
  // When each agent reads by itself, `data` stays empty, and that must not be taken for an empty
  // io.
  if (read_size_ > 0) {
    // The caller may have left the io at any position.
    result_t result = io.Seek(kSeekBegin, 0, nullptr);
    if (Failed(result)) return fail(": could not seek in io: ", result);
    result = ReadUpTo(io, {buffer.get(), read_size_}, data);
    if (Failed(result)) return fail(": could not read from io: ", result);
    if (data.empty()) return give_up(" (empty io)");
  }
  Say(kTraceDetail, ": io data to recognize (", data.size(), " bytes read): ", FirstBytes{data});

  Findings findings = RunProgram(data, io, hints);
  if (findings.empty()) return give_up("");
  ObjectPtr<IRecognitionResult> chain;
  engine_->Report(findings, info, results ? &chain : nullptr);
  Say(kTraceInfo, ": io has been successfully recognized: ", Listed{findings});
  // Written last, so an exception on the way leaves the caller's pointer untouched.
  if (results) *results = chain.relinquish();
  return sOk;
}

// The agents' result codes are ignored here; what counts is whether they added findings.
Findings Recognizer::RunProgram(Bytes data, IIO& io, const RecognitionHints& hints) const {
  RecognitionRequest request{.formats = {}, .hints = hints, .exact = exact_};
  Findings findings;
  bool certain = false;
  for (const ProgramEntry& entry : program_) {
    // Leaving the loop is enough, because MakeProgram puts the last resorts at the end.
    if (certain && entry.lastResort) break;
    const std::size_t first = findings.size();
    engine_->RunAgent(entry, data, entry.maxDataSize == AnyDataSize ? &io : nullptr, request,
                      findings);
    // Looks at the first finding that this agent added. With 2 findings before the call and 3
    // after it, that is findings[2]; if none was added, the size check keeps the index within
    // range.
    certain |= first < findings.size() && findings[first].confidence == kFullConfidence;
  }
  return findings;
}

}  // namespace format_recognizer
