// ASF containers: the objects of the header tell video from sound.

#include <optional>

#include "format_recognizer/media/media_agents.h"

namespace format_recognizer {
namespace {

// GUIDs, as they are stored.
constexpr auto kHeader = "\x30\x26\xB2\x75\x8E\x66\xCF\x11\xA6\xD9\x00\xAA\x00\x62\xCE\x6C"sv;
constexpr auto kStream = "\x91\x07\xDC\xB7\xB7\xA9\xCF\x11\x8E\xE6\x00\xC0\x0C\x20\x53\x65"sv;
constexpr auto kExtension = "\xB5\x03\xBF\x5F\x2E\xA9\xCF\x11\x8E\xE3\x00\xC0\x0C\x20\x53\x65"sv;
constexpr auto kCodecList = "\x40\x52\xD1\x86\x1D\x31\xD0\x11\xA3\xA4\x00\xA0\xC9\x03\x48\xF6"sv;
constexpr auto kLongStream = "\xCB\xA5\xE6\x14\x72\xC6\x32\x43\x83\x99\xA9\x69\x52\x06\x5B\x5A"sv;
constexpr auto kAudioMedia = "\x40\x9E\x69\xF8\x4D\x5B\xCF\x11\xA8\xFD\x00\x80\x5F\x5C\x44\x2B"sv;
constexpr auto kVideoMedia = "\xC0\xEF\x19\xBC\x4D\x5B\xCF\x11\xA8\xFD\x00\x80\x5F\x5C\x44\x2B"sv;

// A GUID of 16 bytes and a size of 8, which counts these 24 bytes too.
constexpr std::uint64_t kObjectHeaderSize = 24;
// The header object has 6 more bytes of its own before the objects that it holds.
constexpr std::uint64_t kFirstObject = 30;
constexpr std::uint64_t kLargestHeader = 1024 * 1024;
// Bounds the recursion of Walk, which enters an extension inside an extension.
constexpr int kDeepestNesting = 16;
// Objects, codecs and names. A session looks at them with each portion, and no sound header has as
// many.
constexpr int kMostSteps = 1000;

// What an object holds is looked for within its own size, so that no byte is walked twice.
class ObjectWalk {
 public:
  // Sound may still give way to video, but a video ends the search.
  std::optional<Format> format;

  // Answers whether there is no need to look further: at the first video, or with sound when an
  // object's size is wrong.
  bool Walk(Bytes rest, int depth = 0) {
    while (rest.size() >= kObjectHeaderSize && TakeStep()) {
      const std::uint64_t size = rest.Le64(16);
      // The size is wrong when it is below 24, or runs past the data, as it also does when the
      // data is cut. Such an object is still examined with what is there, but the walk can't go
      // beyond it.
      const bool fits = size >= kObjectHeaderSize && size <= rest.size();
      const Bytes object = fits ? rest.First(size) : rest;

      if (rest.Matches(0, kStream)) {
        // The media type is a GUID at 24, so it ends at 40.
        if (rest.size() < 40) return false;
        if (rest.Matches(24, kVideoMedia)) format = VideoAsf;
        if (rest.Matches(24, kAudioMedia)) format = AudioWma;
      } else if (rest.Matches(0, kExtension)) {
        if (rest.size() < 46) return false;
        // The length of the nested objects stands at 42 and they begin at 46. If they settle
        // nothing, the walk goes on behind the extension.
        if (depth < kDeepestNesting && Walk(object.Part(46, rest.Le32(42)), depth + 1)) return true;
      } else if (rest.Matches(0, kCodecList)) {
        if (rest.size() < 44) return false;
        // The number of codecs stands at 40 and the entries begin at 44, so an object that claims
        // entries but ends before 44 has a wrong size.
        if (rest.Le32(40) != 0 && size < 44) return format.has_value();
        ReadCodecs(object.From(44), rest.Le32(40));
      } else if (rest.Matches(0, kLongStream)) {
        if (rest.size() < 84) return false;
        if (size < 84) return format.has_value();
        const std::uint64_t embedded = FindEmbeddedStream(object);
        if (embedded > object.size()) return false;
        // A whole stream object may follow the variable fields; 78 bytes are its header of 24 and
        // its fixed fields of 54. The walk steps to it without skipping the outer object, so the
        // next turn treats it as an ordinary stream and its own size leads on from there.
        if (object.Has(embedded, 78)) {
          rest = rest.From(embedded);
          continue;
        }
      }
      if (format == VideoAsf || !fits) return format.has_value();
      rest = rest.From(size);
    }
    return false;
  }

 private:
  // The budget is shared by nested walks, codec entries and names, so small objects with large
  // counts can't prolong the work.
  bool TakeStep() { return steps_left_-- > 0; }

  void ReadCodecs(Bytes entries, std::uint32_t count) {
    enum CodecType : std::uint16_t { kVideoCodec = 1, kAudioCodec = 2 };
    for (; count > 0 && !entries.empty() && format != VideoAsf && TakeStep(); --count) {
      if (entries.Le16(0) == kVideoCodec) format = VideoAsf;
      if (entries.Le16(0) == kAudioCodec) format = AudioWma;
      entries = entries.From(2);
      // Name and description lengths count two-byte characters, and the information length counts
      // bytes. A name of 5 thus takes 2 + 10 = 12 bytes.
      entries = entries.From(2 + 2 * (entries.Le16(0) & 0x7FFF));  // name
      entries = entries.From(2 + 2 * (entries.Le16(0) & 0x7FFF));  // description
      entries = entries.From(2 + entries.Le16(0));                 // information
    }
  }

  // The offset behind the stream's names and payload extensions.
  std::uint64_t FindEmbeddedStream(Bytes object) {
    // The fixed fields end at 84. One name of 10 bytes adds 14 and one extension with 6 bytes of
    // information adds 28, which gives 126.
    std::uint64_t at = 84;
    for (int names = object.Le16(80); names > 0 && at <= object.size() && TakeStep(); --names) {
      at += 4 + object.Le16(at + 2);
    }
    for (int systems = object.Le16(82); systems > 0 && at <= object.size() && TakeStep();
         --systems) {
      // The sum is made in 64 bits, since a length near 4 GiB would wrap in 32 and lead back into
      // the object. An offset past the end tells Walk to give up.
      at += std::uint64_t{22} + object.Le32(at + 18);
    }
    return at;
  }

  int steps_left_ = kMostSteps;
};

Answer Recognize(Bytes data, const Request& request) {
  if (data.size() < kObjectHeaderSize) return eBufferTooSmall;
  if (!data.Matches(0, kHeader)) return eNotMatched;
  const std::uint64_t size = data.Le64(16);
  if (data.size() < kFirstObject || size < kFirstObject) return eBufferTooSmall;
  const bool cut = size > data.size();

  ObjectWalk objects;
  // What lies behind the header is not walked. The answer of Walk isn't needed, as `format` holds
  // what was found.
  objects.Walk(data.First(size).From(kFirstObject));
  if (!objects.format) return cut ? request.ShortInput() : eNotMatched;
  // A video stream may still come in the part that is cut off, so sound is provisional here. Video
  // needs no such care, because nothing later can overrule it.
  if (cut && objects.format == AudioWma) {
    return request.IfWanted(AudioWma, 70, request.Provisional());
  }
  return request.IfWanted(*objects.format, 100);
}

Answer RecognizeIO(oxu::IIO& io, const Request& request) {
  DataWindow window(io, kLargestHeader);
  Bytes header;
  // The first 24 bytes are checked before up to a mebibyte is read.
  if (Failed(window.Read(0, kObjectHeaderSize, header)) || !header.Matches(0, kHeader)) {
    return eNotMatched;
  }
  const std::uint64_t size = header.Le64(16);
  std::uint64_t available = 0;
  // The io must hold the whole header that it announces. Of a header of 3 MiB just the first is
  // read, and Recognize then treats it as cut.
  if (size <= kFirstObject || Failed(io.GetSize(&available)) || available < size ||
      Failed(window.Read(0, std::min(size, kLargestHeader), header))) {
    return eNotMatched;
  }
  return Recognize(header, request);
}

constexpr auto kCapabilities = Capabilities({VideoAsf, AudioWma}, {.min = 16});

}  // namespace

constinit const Agent AsfAgent{kCapabilities, Recognize, RecognizeIO};

}  // namespace format_recognizer
