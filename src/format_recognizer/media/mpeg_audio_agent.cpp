// MP3 and AAC streams, by two frames in a row behind their tags.

#include <optional>

#include "format_recognizer/media/media_agents.h"

namespace format_recognizer {
namespace {

// Recognizes a stream by working out a frame's length from its header and finding another header
// of the same kind where that frame ends. Classify first steps over at most three tags and a run
// of zeros, then tries the entries of kFrameKinds in order, as far as they are wanted. Recognize
// and RecognizeIO share it and differ only in the DataWindow, which reads from the bytes at hand
// or from a file.
constexpr std::uint32_t kMostPadding = 1024;
constexpr int kMostTags = 3;

// These two answer the length of the frame, or nothing for a header of another kind.
std::optional<std::uint32_t> MeasureMp3Frame(Bytes header) {
  enum Version { kMpeg25, kReserved, kMpeg2, kMpeg1 };
  // The 1 in the last column keeps the division below from dividing by zero for rate index 3. The
  // empty row is not reached, since kReserved is refused first.
  static constexpr std::uint32_t kSampleRates[4][4] = {
      {11025, 12000, 8000, 1}, {}, {22050, 24000, 16000, 1}, {44100, 48000, 32000, 1}};
  static constexpr std::uint32_t kMpeg1Kilobits[16] = {0,   32,  40,  48,  56,  64,  80,  96,
                                                       112, 128, 160, 192, 224, 256, 320, 0};
  static constexpr std::uint32_t kMpeg2Kilobits[16] = {0,  8,  16, 24,  32,  40,  48,  56,
                                                       64, 80, 96, 112, 128, 144, 160, 0};
  const int version = header[1] >> 3 & 3;
  // Eleven bits of synchronization, and layer III.
  if ((header.Be16(0) & 0xFFE6) != 0xFFE2 || version == kReserved) return std::nullopt;

  const int bit_rate = header[2] >> 4;
  const std::uint32_t scaled =
      version == kMpeg1 ? 144'000 * kMpeg1Kilobits[bit_rate] : 72'000 * kMpeg2Kilobits[bit_rate];
  const std::uint32_t padding = header[2] >> 1 & 1;
  // FF FB 90 is MPEG-1 at 128 kilobits and 44100 Hz: 18432000 / 44100 gives 417 bytes. FF FB 92
  // has the padding bit set and gives 418.
  return scaled / kSampleRates[version][header[2] >> 2 & 3] + padding;
}

std::optional<std::uint32_t> MeasureAdtsFrame(Bytes header) {
  if ((header.Be16(0) & 0xFFF6) != 0xFFF0) return std::nullopt;
  // The 13 bits of the length lie across three bytes: two, eight and three bits. 80 2E 7F gives
  // 0x173, or 371.
  return header.Be24(3) >> 5 & 0x1FFF;
}

constexpr struct FrameKind {
  Format format;
  std::uint32_t header_size;
  std::optional<std::uint32_t> (*measure)(Bytes header);
} kFrameKinds[] = {{AudioMp3, 4, MeasureMp3Frame}, {AudioAac, 6, MeasureAdtsFrame}};

// The second header must be there and fit, but the frame behind it may be cut off.
result_t TestTwoFrames(DataWindow& window, std::uint64_t offset, const FrameKind& kind) {
  for (int frame = 0; frame < 2; ++frame) {
    Bytes header;
    if (const result_t read = window.Read(offset, kind.header_size, header); Failed(read)) {
      return read;
    }
    const auto length = kind.measure(header);
    if (!length) return eNotMatched;
    offset += *length;
  }
  return sOk;
}

// 0 for what is no tag.
std::uint32_t MeasureTag(Bytes header) {
  // Has to come before "TAG", which would match here too and give the wrong length.
  if (header.Matches(0, "TAG+")) return 227;
  if (header.Matches(0, "TAG")) return 128;
  if (!header.Matches(0, "ID3")) return 0;
  std::uint32_t size = 0;
  // Each byte carries seven bits: 00 00 02 01 is 2 * 128 + 1 = 257, and the tag's own header makes
  // it 267.
  for (const std::uint8_t byte : header.Part(6, 4)) size = size << 7 | (byte & 0x7F);
  return 10 + size;
}

Answer Classify(DataWindow window, const Request& request) {
  std::uint64_t offset = 0;
  bool has_id3v2 = false;
  Bytes bytes;
  for (int tags = 0; tags < kMostTags; ++tags) {
    if (const result_t read = window.Read(offset, 10, bytes); Failed(read)) return read;
    const std::uint32_t size = MeasureTag(bytes);
    if (size == 0) break;
    has_id3v2 |= bytes.Matches(0, "ID3");
    offset += size;
  }

  if (const result_t read = window.Read(offset, 8, bytes); Failed(read)) return read;
  if (bytes[0] == 0) {
    if (const result_t read = window.Read(offset, kMostPadding, bytes); Failed(read)) return read;
    // At most kMostPadding zeros are skipped. Behind a longer run the frame tests meet another
    // zero and fail.
    offset += bytes.CountLeadingZeros();
  }

  for (const FrameKind& kind : kFrameKinds) {
    if (!request.Wants(kind.format)) continue;
    const result_t frames = TestTwoFrames(window, offset, kind);
    if (Succeeded(frames)) return {kind.format, 100};
    // Too little data ends the search at once, while a mismatch lets the next kind have its turn.
    if (frames == eBufferTooSmall) return frames;
  }
  return has_id3v2 ? request.IfWanted(AudioMp3, 50) : eNotMatched;
}

Answer Recognize(Bytes data, const Request& request) {
  return Classify({data, request.ShortInput()}, request);
}

Answer RecognizeIO(oxu::IIO& io, const Request& request) {
  return Classify({io, kMostPadding}, request);
}

constexpr auto kCapabilities = Capabilities({AudioMp3, AudioAac}, {.min = 10});

}  // namespace

constinit const Agent MpegAudioAgent{kCapabilities, Recognize, RecognizeIO};

}  // namespace format_recognizer
