/*
 * Brings the agents together: it collects the formats they offer, runs them on data, and turns
 * their verdicts into results. The constructor adds all agents before it describes the formats,
 * since AddAgent fills `formats_` with the numbers that DescribeFormats looks up. After that,
 * RunAgent appends the findings of one agent at a time to a list, and Report, which needs at least
 * one finding, merges the list and describes it. Helpers throw on failure; the methods that create
 * objects for a caller catch standard exceptions and return a result code.
 */
#include "format_recognizer/engine/format_recognizer.h"

#include <cstring>
#include <set>

#include "format_recognizer/categorizer/format_categorizer.h"
#include "format_recognizer/engine/recognition_result.h"
#include "format_recognizer/engine/recognizer.h"

namespace format_recognizer {
namespace {

using namespace oxu;

// The place in the chain becomes the sequence, from 0, by which Merge orders the findings. An
// agent that reports success without any verdict is an error.
void Collect(ObjectPtr<IRecognitionVerdict> verdict, Findings& findings) {
  if (!verdict) throw RuntimeError("Recognition agent has not set a verdict");
  for (std::uint32_t sequence = 0; verdict; ++sequence) {
    Finding& finding = findings.emplace_back(Finding{0, 0, sequence});
    ObjectPtr<IRecognitionVerdict> next;
    ThrowIfFailed(verdict->GetFormat(&finding.format));
    ThrowIfFailed(verdict->GetConfidence(&finding.confidence));
    ThrowIfFailed(verdict->GetNext(next.Ref()));
    verdict = std::move(next);
  }
}

// The caller uses the same sets for all formats, so a hint that two of them have is noticed. It is
// only traced; both keep it.
void NoteHints(const types::vector_t<wstring_t>& hints, std::set<wstring_t>& seen,
               TracerRef tracer) {
  for (const wstring_t& hint : hints) {
    if (!seen.insert(hint).second)
      Trace(tracer, kTraceDebug) << "Dublicate hint detected: " << hint;
  }
}

ObjectPtr<FormatCategorizer> MakeCategorizer(IServiceLocator* locator) {
  ObjectPtr<FormatCategorizer> categorizer;
  const result_t result = Object<FormatCategorizer>::CreateInstance(locator, categorizer);
  if (Failed(result)) ThrowCheckResultFailed(result);
  return categorizer;
}

}  // namespace

FormatRecognizer::FormatRecognizer(IServiceLocator* locator, AgentCreator* create)
    : ObjectBase(locator) {
  try {
    for (ObjectPtr<IRecognitionAgent>& agent : create(locator)) AddAgent(std::move(agent));
    DescribeFormats();
  } catch (const std::exception& error) {
    Trace(tracer(), kTraceCritical) << "FormatRecognizer: component has not initialized: " << error;
    throw ResultCodeException(eUnexpected);
  }
}

void FormatRecognizer::AddAgent(ObjectPtr<IRecognitionAgent> agent) {
  if (!agent) throw RuntimeError("Could not create agent");
  const auto index = static_cast<std::uint32_t>(slots_.size());
  AgentSlot& slot = slots_.emplace_back(AgentSlot{std::move(agent), {}});
  // An agent without this interface is no error, unless it offers a format for data of unlimited
  // size.
  oxu::QueryInterface(slot.agent.get(), slot.io_agent);

  std::uint16_t version = 0, stride = 0;
  std::uint32_t count = 0;
  const FormatCapability* table = nullptr;
  if (Failed(slot.agent->GetFormats(&version, &stride, &count, &table))) {
    throw RuntimeError("Could not get formats information from agent");
  }
  if (stride < sizeof(FormatCapability)) throw RuntimeError("Agent returned unexpected structSize");

  for (std::size_t row = 0; row < count; ++row) {
    // Rows are `stride` bytes apart, which may be more than this structure has: row 2 is at 2 *
    // stride, and only the part known here is copied.
    FormatCapability capability{};
    std::memcpy(&capability, reinterpret_cast<const std::byte*>(table) + row * stride,
                sizeof capability);
    if (capability.maxDataSize == AnyDataSize && !slot.io_agent) {
      throw RuntimeError("Agent of unlimited data can not read an io");
    }
    // Only the number is known so far; DescribeFormats adds the rest.
    formats_[capability.formatId].id = capability.formatId;
    choices_.Offer(index, capability);
    Trace(tracer(), kTraceDetail) << "Agent #" << index << " capable to recognize format # "
                                  << capability.formatId;
  }
}

void FormatRecognizer::DescribeFormats() {
  const ObjectPtr<FormatCategorizer> categorizer = MakeCategorizer(GetServiceLocator());
  if (Failed(categorizer->Init(nullptr))) throw RuntimeError("Failed to initialize categorizer");

  std::set<wstring_t> extensions, mime_types;
  for (auto& [id, info] : formats_) {
    FullFormatInfo full;
    if (Failed(categorizer->LookupFullFormat(id, &full))) {
      Trace(tracer(), kTraceWarning) << "Format #" << id << " is unknown for categorizer";
      // The format keeps its entry with the number alone, so Describe still finds it.
      continue;
    }
    info = full;
    NoteHints(full.extensions, extensions, tracer());
    NoteHints(full.mimeTypes, mime_types, tracer());
  }
}

result_t FormatRecognizer::CreateCategorizer(const CategoryTemplate* tree,
                                             IFormatCategorizer** categorizer) {
  if (!categorizer) return eInvalidArgument;
  try {
    ObjectPtr<FormatCategorizer> made = MakeCategorizer(GetServiceLocator());
    const result_t result = made->Init(tree);
    // The caller takes over the reference; on failure `categorizer` is left as it was.
    if (Succeeded(result)) *categorizer = made.relinquish();
    return result;
  } catch (const std::exception&) {
    return eUnexpected;
  }
}

// Each of these two texts names the other operation; traces have always read so.
result_t FormatRecognizer::CreateStreamRecognizer(const RecognizerParams* params,
                                                  IStreamRecognizer** recognizer) {
  return CreateRecognizer(params, recognizer, "Could not create IO recornizer: ");
}

result_t FormatRecognizer::CreateIORecognizer(const RecognizerParams* params,
                                              IIORecognizer** recognizer) {
  return CreateRecognizer(params, recognizer, "Could not create stream recornizer: ");
}

// Recognizer serves both interfaces, so only the type of `out` and the text of the trace differ. A
// standard exception from any step of the creation becomes eUnspecified, and `out` is left as it
// was.
template <class Wanted>
result_t FormatRecognizer::CreateRecognizer(const RecognizerParams* params, Wanted** out,
                                            const char* failure) {
  if (!params || !out) return eInvalidArgument;
  try {
    ObjectPtr<Recognizer> recognizer;
    const result_t result = Object<Recognizer>::CreateInstance(
        GetServiceLocator(), recognizer, ObjectPtr(this), *params, MakeProgram(*params));
    if (Failed(result)) ThrowCheckResultFailed(result);
    *out = recognizer.relinquish();
    return sOk;
  } catch (const std::exception& error) {
    Trace(tracer(), kTraceError) << failure << error;
    return eUnspecified;
  }
}

result_t FormatRecognizer::RunAgent(const ProgramEntry& entry, Bytes data, IIO* io,
                                    RecognitionRequest& request, Findings& findings) const {
  const AgentSlot& slot = slots_[entry.agentIndex];
  request.formats = entry.formats;
  ObjectPtr<IRecognitionVerdict> verdicts;
  result_t result;
  if (io) {
    // An agent before this one may have moved the position, and CompoundFileAgent, for one, takes
    // the position it finds as the start of the data.
    if (Failed(result = io->Seek(kSeekBegin, 0, nullptr))) return result;
    result = slot.io_agent->RecognizeIO(io, &request, verdicts.Ref());
  } else {
    result = slot.agent->RecognizeFormat(data.begin(), data.end(), &request, verdicts.Ref());
  }
  // Other results, such as a call for more data, add no findings and are left to the caller.
  if (result == sOk || result == sPartialOk) Collect(std::move(verdicts), findings);
  return result;
}

void FormatRecognizer::Report(Findings& findings, RecognitionInfo& info,
                              ObjectPtr<IRecognitionResult>* results) const {
  if (findings.empty()) throw RuntimeError("Logic error: vector of recognition results is empty");
  Merge(findings);
  info = Describe(findings.front());
  if (!results) return;

  ObjectPtr<RecognitionResult> chain;
  // Built from the end, as each result is given its successor: of A, B and C, C is made first,
  // then B in front of it, and A ends up as the head.
  for (auto finding = findings.rbegin(); finding != findings.rend(); ++finding) {
    const result_t result = Object<RecognitionResult>::CreateInstance(
        GetServiceLocator(), chain, Describe(*finding), finding->confidence, ObjectPtr(chain));
    if (Failed(result)) ThrowCheckResultFailed(result);
  }
  *results = std::move(chain);
}

RecognitionInfo FormatRecognizer::Describe(const Finding& finding) const {
  const auto format = formats_.find(finding.format);
  if (format == formats_.end()) throw RuntimeError("Recognition agent returned unknown format id");
  // Only 100 counts as certain; 99 is merely probable.
  return {format->second,
          finding.confidence == kFullConfidence ? Certainty::kCertain : Certainty::kProbable};
}

}  // namespace format_recognizer
