// What an RTMP server sends after the handshake, by the command that reports the start of playing.

#include <optional>

#include "format_recognizer/media/media_agents.h"

namespace format_recognizer {
namespace {

// Takes whole messages off the front of the data until a command holds both marks, the name
// "onStatus" and a code that begins with "NetStream.Play.". TakeMessage cuts out a chunk,
// IsPlausible refuses a type or size that does not fit, and CommandReader searches the values of a
// command. A search without a decision gives the answer for short input below kLongest bytes, and
// eNotMatched from there on.
constexpr std::uint32_t kShortest = 32;
constexpr std::uint32_t kLongest = 4096;

// Looks for both marks among the AMF0 values of one command.
class CommandReader {
 public:
  explicit CommandReader(Bytes command) : rest_(command) {}

  // sFalse without the marks; eBufferTooSmall for a value that is cut or of an unknown type.
  result_t FindMarks() {
    while (!rest_.empty() && !HasMarks() && Succeeded(failure_)) ReadValue(kTopLevel, 0);
    // Marks count for more than a failure: a command that is cut off after both of them is still
    // recognized.
    if (HasMarks()) return sOk;
    return Failed(failure_) ? failure_ : oxu::sFalse;
  }

 private:
  enum Place { kTopLevel, kInObject, kInArray };
  enum Type : std::uint8_t {
    kNumber = 0,
    kBoolean = 1,
    kString = 2,
    kObject = 3,
    kNull = 5,
    kUndefined = 6,
    kReference = 7,
    kEcmaArray = 8,
    kObjectEnd = 9,
    kStrictArray = 10,
    kDate = 11,
    kLongString = 12,
    kUnsupported = 13,
    kXmlDocument = 15,
    kTypedObject = 16,
  };
  static constexpr int kDeepestNesting = 64;

  bool HasMarks() const { return has_name_ && has_code_; }

  // After a failure there is nothing left to take.
  void Fail(result_t failure) {
    // The first failure is the one that is reported, whatever follows from it.
    if (Succeeded(failure_)) failure_ = failure;
    rest_ = {};
  }

  Bytes Take(std::uint64_t count) {
    // Fail empties `rest_`, so a value that is cut comes back empty and not in part.
    if (rest_.size() < count) Fail(eBufferTooSmall);
    const Bytes taken = rest_.First(count);
    rest_ = rest_.From(count);
    return taken;
  }
  // The inner Take reads the length: 00 08 is followed by the eight bytes of "onStatus".
  Bytes TakeString() { return Take(Take(2).Be16(0)); }

  void ReadValue(Place place, int depth) {
    // The data decide how deep values nest, so this bounds the recursion. Recognize passes
    // eNotMatched on as it is, without waiting for more data.
    if (depth > kDeepestNesting) return Fail(eNotMatched);
    switch (const std::uint8_t type = Take(1)[0]) {
      case kNull:
      case kUndefined:
      case kObjectEnd:
      case kUnsupported:
        break;
      case kBoolean:
        Take(1);
        break;
      case kReference:
        Take(2);
        break;
      case kNumber:
        Take(8);
        break;
      case kDate:
        Take(10);
        break;
      case kLongString:
      case kXmlDocument:
        Take(Take(4).Be32(0));
        break;
      case kString:
        NoteMarks(TakeString(), place);
        break;
      case kTypedObject:
        TakeString();
        [[fallthrough]];
      case kObject:
        // What lies in an array stays kInArray through all objects inside it, so a code found
        // there does not count.
        ReadProperties(place == kInArray ? kInArray : kInObject, depth + 1);
        break;
      case kEcmaArray:
      case kStrictArray:
        // The count comes from the data and may be in the billions; the check for a failure ends
        // the loop when the bytes run out.
        for (std::uint32_t count = Take(4).Be32(0); count > 0 && Succeeded(failure_); --count) {
          if (type == kEcmaArray) TakeString();
          ReadValue(kInArray, depth + 1);
        }
        break;
      default:
        Fail(eBufferTooSmall);
    }
  }

  void ReadProperties(Place place, int depth) {
    while (Succeeded(failure_)) {
      // An object ends with an empty name and kObjectEnd. ReadValue still has to take that last
      // byte, so the loop is left only after it. An empty name before another type is a property
      // like others.
      const bool is_last = TakeString().empty() && rest_[0] == kObjectEnd;
      ReadValue(place, depth);
      if (is_last) return;
    }
  }

  void NoteMarks(Bytes text, Place place) {
    constexpr std::string_view kPlaying = "NetStream.Play.";
    has_name_ |= place == kTopLevel && text.text() == "onStatus";
    // The prefix alone is not enough: "NetStream.Play.Start" counts, "NetStream.Play." does not.
    has_code_ |= place != kInArray && text.size() > kPlaying.size() && text.Matches(0, kPlaying);
  }

  Bytes rest_;
  result_t failure_ = sOk;
  bool has_name_ = false;
  bool has_code_ = false;
};

struct Message {
  std::uint8_t type = 0;  // 0 when the chunk's header has none
  Bytes content;
};

// Takes a chunk off the front of `data`, if it is there whole.
std::optional<Message> TakeMessage(Bytes& data) {
  static constexpr std::uint32_t kHeaderSizes[] = {11, 7, 3, 0};
  // A first byte of 0x03 means layout 0 and stream 3: eleven bytes of header follow, and the
  // content starts at 12. With 0x43 the header has seven bytes and the content starts at 8.
  const int layout = data[0] >> 6;
  const int stream = data[0] & 0x3F;
  std::uint64_t at = 1;
  if (stream <= 1) at += stream == 1 && data.Le16(1) >= 256 ? 2 : 1;

  const Bytes header = data.Part(at, kHeaderSizes[layout]);
  // A timestamp of all ones stands for a longer one, in four more bytes behind the header.
  const bool has_long_timestamp = header.Be24(0) == 0xFFFFFF;
  at += kHeaderSizes[layout] + (has_long_timestamp ? 4 : 0);
  const std::uint32_t length = header.Be24(3);
  if (!data.Has(at, length)) return std::nullopt;

  // The content is cut out before `data` moves on, because `at` counts from the old front.
  const Message message{header[6], data.Part(at, length)};
  data = data.From(at + length);
  return message;
}

constexpr std::uint8_t kCommand = 20;

// Type 0, a chunk whose header has no type, falls to the default and is refused, which ends the
// recognition.
bool IsPlausible(const Message& message) {
  switch (message.type) {
    case 1:  // chunk size
    case 2:  // abort
    case 3:  // acknowledgement
    case 5:  // window size
      return message.content.size() == 4;
    case 4:  // user control
      return message.content.size() >= 2;
    case 6:  // peer bandwidth
      return message.content.size() == 5;
    default:
      return (message.type >= 7 && message.type <= 9) ||
             (message.type >= 15 && message.type <= kCommand);
  }
}

Answer Recognize(Bytes data, const Request& request) {
  if (!request.Wants(VideoRtmp)) return eNotMatched;
  if (data.size() < kShortest) return request.ShortInput();
  const result_t undecided = data.size() < kLongest ? request.ShortInput() : eNotMatched;

  while (const auto message = TakeMessage(data)) {
    if (!IsPlausible(*message)) return eNotMatched;
    if (message->type != kCommand) continue;
    const result_t marks = CommandReader(message->content).FindMarks();
    // Compares with sOk because sFalse is no failure either: a command without the marks lets the
    // loop go on to the next message.
    if (marks == sOk) return Answer(VideoRtmp, 100).Settle();
    if (Failed(marks)) return marks == eBufferTooSmall ? undecided : marks;
  }
  return undecided;
}

constexpr auto kCapabilities =
    Capabilities({VideoRtmp}, {.min = kShortest, .max = kLongest, .accuracy = 75});

}  // namespace

constinit const Agent RtmpAgent{kCapabilities, Recognize};

}  // namespace format_recognizer
