// Tells the format of data by its content: of a stream that can seek in one call, or of data that
// arrives in portions.
//
//   RecognizerParams params{.formats = {FormatAll}};
//   engine->CreateIORecognizer(&params, recognizer.Ref());
//   RecognitionInfo info;
//   if (recognizer->Recognize(file, {}, &info, nullptr) == oxu::sOk) {
//     std::puts(oxu::text::ToUtf8(info.name).c_str());  // text/text_convert.h
//   }
//
// Everything runs on the caller's thread. The engine and its recognizers may be used by several
// threads at once, a session by one at a time.
#pragma once

#include <cstdint>

#include <oxu/format_recognizer/categorizer.h>
#include <oxu/format_recognizer/formats.h>
#include <oxu/runtime/class_id.h>
#include <oxu/runtime/io.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/value/range.h>
#include <oxu/runtime/value/variant.h>
#include <oxu/runtime/value/vector.h>

namespace format_recognizer {

// Recognized so far; more data may change the answer.
inline constexpr oxu::result_t sPartialOk = 0x20010001;

struct RecognizerParams {
  oxu::types::vector_t<format_id_t> formats;  // those that nothing can recognize are left out
  bool exact = false;                         // the most reliable tests in place of the cheapest
};

// Ids 1 and 2 carry wide texts, which are accepted and not used.
enum HintId : std::uint32_t {
  HintDataSize = 4,  // of all the data of a session, as an unsigned number of 32 or 64 bits
};

struct RecognitionHint {
  std::uint32_t id = 0;
  oxu::types::variant_t value;
};

using RecognitionHints = oxu::types::vector_t<RecognitionHint>;

enum class Certainty : std::uint8_t {
  kNone = 0,
  kProbable = 1,
  kCertain = 2,  // a confidence of 100
};

struct RecognitionInfo : FormatInfo {
  Certainty certainty = Certainty::kNone;
};

// One format of an answer. Where some format is certain, those that are not are left out.
struct IRecognitionResult : oxu::Interface<0xBF1C1ABE> {
  virtual oxu::result_t GetFormat(FormatInfo* format) = 0;
  virtual oxu::result_t GetCertainty(Certainty* certainty) = 0;
  // sFalse, with `*next` untouched, for the last one.
  virtual oxu::result_t GetNext(IRecognitionResult** next) = 0;
  virtual oxu::result_t GetConfidence(std::uint32_t* confidence) = 0;  // 1 to 100
  virtual oxu::result_t Reserved() = 0;                                // eNotImplemented
};

// The same operations under a second id.
struct IRecognitionResult2 : oxu::Interface<0xC311D827, IRecognitionResult> {};

struct IIORecognizer : oxu::Interface<0x4B2DBA40> {
  // Reads `io` from its beginning and leaves its position anywhere. sOk: `info` is the first format
  // of the answer, and `results`, which may be null, receives all of them. sFalse: not recognized,
  // and `info` is reset. A failure of the first seek or read is answered as it is.
  virtual oxu::result_t Recognize(oxu::IIO* io, const RecognitionHints& hints,
                                  RecognitionInfo* info, IRecognitionResult** results) = 0;
};

// Keeps the first MiB of what it is given, and gives a final answer there at the latest.
struct IStreamRecognitionSession : oxu::Interface<0x59AC956E> {
  //   sOk              recognized, final; `info` is written
  //   sPartialOk       recognized so far; `info` is written
  //   eBufferTooSmall  nothing yet; `info` is untouched
  //   sFalse           not recognized, final; `info` is reset
  // The last answer stands when the data has ended, which a session can't know without HintDataSize.
  // With it, eBufferTooSmall may still be the last answer for short data that nothing knows.
  virtual oxu::result_t ProcessPortion(const oxu::byte_range_t* portion, RecognitionInfo* info) = 0;
  // Of the last portion that had any; eNotFound before that.
  virtual oxu::result_t GetResults(IRecognitionResult** results) = 0;
};

struct IStreamRecognizer : oxu::Interface<0xBB34A5E0> {
  virtual oxu::result_t CreateSession(const RecognitionHints& hints,
                                      IStreamRecognitionSession** session) = 0;
};

// Needs IEnvironment and IXmlStorageFactory; eUnexpected when it can't read the description.
inline constexpr oxu::FactoryClass CLSID_FormatRecognizer{0x7E38CEC9};

struct IFormatRecognizer : oxu::Interface<0x326456FA> {
  // Reads the description anew. Without a template the tree is the described one.
  virtual oxu::result_t CreateCategorizer(const CategoryTemplate* tree,
                                          IFormatCategorizer** categorizer) = 0;

  // Both make the same object, which has both interfaces. eUnspecified when none of the formats can
  // be recognized, or when FormatAll is not alone in the list.
  virtual oxu::result_t CreateStreamRecognizer(const RecognizerParams* params,
                                               IStreamRecognizer** recognizer) = 0;
  virtual oxu::result_t CreateIORecognizer(const RecognizerParams* params,
                                           IIORecognizer** recognizer) = 0;
};

}  // namespace format_recognizer
