/*
 * Hands out what a link was made with. Each getter refuses a null pointer before it does anything
 * else.
 */
#include "format_recognizer/engine/recognition_result.h"

namespace format_recognizer {

using namespace oxu;

result_t RecognitionResult::GetFormat(FormatInfo* format) {
  if (!format) return eInvalidArgument;
  return Guarded(tracer(), nullptr, [&] { *format = info_; });
}

result_t RecognitionResult::GetCertainty(Certainty* certainty) {
  if (!certainty) return eInvalidArgument;
  *certainty = info_.certainty;
  return sOk;
}

result_t RecognitionResult::GetNext(IRecognitionResult** next) {
  if (!next) return eInvalidArgument;
  // The last link answers sFalse and leaves `next` as it was. Otherwise a copy of the pointer is
  // relinquished, so this link keeps its own.
  if (!next_) return sFalse;
  *next = ObjectPtr(next_).relinquish();
  return sOk;
}

result_t RecognitionResult::GetConfidence(std::uint32_t* confidence) {
  if (!confidence) return eInvalidArgument;
  *confidence = confidence_;
  return sOk;
}

}  // namespace format_recognizer
