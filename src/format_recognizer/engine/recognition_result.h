// One link of the chain that a caller gets. It never changes.
#pragma once

#include <oxu/format_recognizer/recognizer.h>

#include "oxu/runtime/object/object.h"

namespace format_recognizer {

// Holds one recognized format with its confidence and a pointer to the link behind it, so a caller
// walks the chain with GetNext. The fields are const, so repeated calls give the same answers.
class RecognitionResult : public oxu::ObjectBase, public oxu::Implements<IRecognitionResult2> {
 public:
  // A chain has to be built from its tail, since the link behind must exist first.
  RecognitionResult(oxu::IServiceLocator* locator, RecognitionInfo info, std::uint32_t confidence,
                    oxu::ObjectPtr<IRecognitionResult> next)
      : ObjectBase(locator),
        info_(std::move(info)),
        confidence_(confidence),
        next_(std::move(next)) {}

  oxu::result_t GetFormat(FormatInfo* format) override;
  oxu::result_t GetCertainty(Certainty* certainty) override;
  oxu::result_t GetNext(IRecognitionResult** next) override;
  oxu::result_t GetConfidence(std::uint32_t* confidence) override;
  oxu::result_t Reserved() override { return oxu::eNotImplemented; }

 private:
  const RecognitionInfo info_;
  const std::uint32_t confidence_;
  // Null in the last link.
  const oxu::ObjectPtr<IRecognitionResult> next_;
};

}  // namespace format_recognizer
