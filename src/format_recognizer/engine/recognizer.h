// The engine, bound to a list of formats and a mode. It keeps nothing between calls.
#pragma once

#include "format_recognizer/engine/format_recognizer.h"

namespace format_recognizer {

class Recognizer : public oxu::ObjectBase,
                   public oxu::Implements<IStreamRecognizer, IIORecognizer> {
 public:
  Recognizer(oxu::IServiceLocator* locator, oxu::ObjectPtr<FormatRecognizer> engine,
             const RecognizerParams& params, Program program);

  oxu::result_t CreateSession(const RecognitionHints& hints,
                              IStreamRecognitionSession** session) override;
  oxu::result_t Recognize(oxu::IIO* io, const RecognitionHints& hints, RecognitionInfo* info,
                          IRecognitionResult** results) override;

 private:
  oxu::result_t ReadAndRecognize(oxu::IIO& io, const RecognitionHints& hints, RecognitionInfo& info,
                                 IRecognitionResult** results) const;
  Findings RunProgram(Bytes data, oxu::IIO& io, const RecognitionHints& hints) const;

  // A trace line that begins with this recognizer's name.
  template <class... Pieces>
  void Say(std::uint32_t level, const Pieces&... pieces) const {
    ((oxu::Trace(tracer(), level) << "Recognizer " << static_cast<const void*>(this))
     << ... << pieces);
  }

  const oxu::ObjectPtr<FormatRecognizer> engine_;
  const bool exact_;
  const Program program_;
  const std::uint32_t read_size_;  // enough for every agent that doesn't read by itself
};

}  // namespace format_recognizer
