// What the engine knows of an agent. Agents are called by several threads at once.
#pragma once

#include <any>
#include <cstdint>

#include <oxu/format_recognizer/recognizer.h>

namespace format_recognizer {

inline constexpr std::uint16_t kAgentVersion = 0x100;

// As a maximum: the agent reads what it needs by itself, and has IIORecognitionAgent for that.
inline constexpr std::uint32_t AnyDataSize = 0xFFFFFFFF;

// The cost of the tests that are not made once some format is certain.
inline constexpr std::uint8_t kLastResortCost = 100;

struct FormatCapability {
  format_id_t formatId;
  std::uint32_t subformat;    // an agent is chosen for each variant of a format
  std::uint32_t minDataSize;  // a session doesn't ask with less
  std::uint32_t maxDataSize;  // how much to read for the agent, which may be given more
  std::uint8_t cost;          // 0 to 100
  std::uint8_t accuracy;      // 0 to 100
  std::uint16_t reserved = 0;
};
static_assert(sizeof(FormatCapability) == 20);

struct RecognitionRequest {
  std::uint16_t version = kAgentVersion;
  std::uint16_t structSize = 20;  // names this layout; it is not its size
  oxu::types::vector_t<format_id_t> formats;
  RecognitionHints hints;
  bool partial = false;  // more data may follow
  bool exact = false;    // rather ask for more than guess
  // What the agent keeps between its calls for one session, which begin with the same bytes and
  // have the same formats and mode. Null outside of sessions.
  std::any* memory = nullptr;
};

struct IRecognitionVerdict : oxu::Interface<0x6727A42C> {
  virtual oxu::result_t GetFormat(format_id_t* format) = 0;
  virtual oxu::result_t GetConfidence(std::uint32_t* confidence) = 0;
  virtual oxu::result_t GetNext(IRecognitionVerdict** next) = 0;  // null after the last one
};

// The answers of both recognizing operations:
//   sOk, sPartialOk   there are verdicts
//   eBufferTooSmall   more data could decide
//   eNotMatched       none of the agent's formats, however the data goes on
// They raise std::bad_alloc.
struct IRecognitionAgent : oxu::Interface<0x7C3C3DA3> {
  // The rows are `*struct_size` bytes apart, and live as long as the agent.
  virtual oxu::result_t GetFormats(std::uint16_t* version, std::uint16_t* struct_size,
                                   std::uint32_t* count, const FormatCapability** table) = 0;
  // The bytes are the first ones of the object.
  virtual oxu::result_t RecognizeFormat(const std::uint8_t* begin, const std::uint8_t* end,
                                        const RecognitionRequest* request,
                                        IRecognitionVerdict** verdicts) = 0;
};

struct IIORecognitionAgent : oxu::Interface<0x4088B7C5> {
  // The stream stands at its beginning, and may be left anywhere.
  virtual oxu::result_t RecognizeIO(oxu::IIO* io, const RecognitionRequest* request,
                                    IRecognitionVerdict** verdicts) = 0;
};

}  // namespace format_recognizer
