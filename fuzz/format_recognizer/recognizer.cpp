/*
 * Gives the same bytes to two recognizers, once as a whole stream and once portion by portion
 * through a session. It checks that result codes fit the reported certainty and the amount of data
 * left, and aborts if they do not.
 */
#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <span>

#include "oxu/runtime/io/memory_io.h"
#include "support/recognizer/recognizer_services.h"

namespace {

using namespace format_recognizer;
using namespace oxu;

void Require(bool condition) {
  if (!condition) std::abort();
}

void RecognizeAtOnce(IIORecognizer& recognizer, std::span<const std::uint8_t> data) {
  RecognitionInfo info;
  const result_t result =
      recognizer.Recognize(MakeObject<MemoryIO>(data).get(), {}, &info, nullptr);
  // A failure code matches neither branch, so it aborts as well.
  Require(result == (info.certainty == Certainty::kNone ? sFalse : sOk));
}

// The portions double, from a size that depends on the data.
void RecognizeInPortions(IIORecognizer& recognizer, std::span<const std::uint8_t> data) {
  ObjectPtr<IStreamRecognitionSession> session;
  const RecognitionHints hints{{HintDataSize, std::uint64_t{data.size()}}};
  ThrowIfFailed(
      QueryInterfaceOrThrow<IStreamRecognizer>(&recognizer)->CreateSession(hints, session.Ref()));

  // The first portion has 1 to 61 bytes: 100 bytes of data give 40, and the doubled 80 is then cut
  // to the remaining 60. Empty data opens a session but sends no portion.
  for (std::size_t size = 1 + data.size() % 61; !data.empty(); size *= 2) {
    const byte_range_t portion = data.first(std::min(size, data.size()));
    data = data.subspan(portion.size());
    RecognitionInfo info;
    const result_t result = session->ProcessPortion(&portion, &info);
    Require(Succeeded(result) || result == eBufferTooSmall);
    // data has already been shortened here, so empty means this was the last portion, after which
    // a partial answer is not allowed.
    Require(result != sPartialOk || !data.empty());
  }
}

}  // namespace

// Between them, the two modes ask every agent. No data makes a recognition fail.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  // Built once per process and reused for later inputs; services comes first because both
  // recognizers are made from it.
  static const RecognizerServices services(kTraceAlways);
  static const ObjectPtr<IIORecognizer> recognizers[] = {services.MakeRecognizer(false),
                                                         services.MakeRecognizer(true)};
  for (const ObjectPtr<IIORecognizer>& recognizer : recognizers) {
    RecognizeAtOnce(*recognizer, {data, size});
    RecognizeInPortions(*recognizer, {data, size});
  }
  return 0;
}
