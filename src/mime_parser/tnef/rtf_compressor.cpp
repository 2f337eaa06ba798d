/*
 * Packs and unpacks rich text as literals and references into a ring of the latest 4096 bytes.
 * DecodeTokens and EncodeTokens each fill an RtfDictionary of their own, primed with the same 207
 * bytes, and must add the same bytes in the same order, or the offsets stop agreeing. Around the
 * tokens, CheckRtfHeader has to accept a stream before DecompressRtf cuts it up, and EncodeRtf
 * pads the data before WithRtfHeader states its size and CRC.
 */
#include "mime_parser/tnef/rtf_compressor.h"

#include <algorithm>
#include <array>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/value/byte_order.h>
#include <oxu/runtime/value/crc32.h>

namespace mime {
namespace {

constexpr std::string_view kCompressedType = "LZFu";
constexpr std::string_view kUncompressedType = "MELA";
// A reference has four bits for its length, which hold the length less 2: 0 to 15 stand for 2 to
// 17.
constexpr std::size_t kShortestMatch = 2;
constexpr std::size_t kLongestMatch = 17;

constexpr std::string_view kStartDictionary =
    R"({\rtf1\ansi\mac\deff0\deftab720{\fonttbl;}{\f0\fnil \froman \fswiss \fmodern \fscript )"
    R"(\fdecor MS Sans SerifSymbolArialTimes New RomanCourier{\colortbl\red0\green0\blue0)"
    "\r\n"
    R"(\par \pard\plain\f0\fs20\b\i\u\tab\tx)";
static_assert(kStartDictionary.size() == 207);

// The last 4096 bytes of the text, in a ring.
class RtfDictionary {
 public:
  static constexpr std::uint32_t kSize = 4096;

  struct Match {
    std::uint32_t offset = 0;
    std::size_t length = 0;
  };

  RtfDictionary() { add(kStartDictionary); }

  std::uint32_t position() const { return position_; }
  std::uint32_t fill() const { return fill_; }
  char operator[](std::size_t offset) const { return bytes_[offset % kSize]; }

  void add(std::string_view text) {
    for (const char byte : text) {
      bytes_[position_] = byte;
      fill_ = std::max(fill_, position_ + 1);
      position_ = (position_ + 1) % kSize;
    }
  }

  // The oldest of the longest.
  Match find(std::string_view text) const {
    text = text.substr(0, kLongestMatch);
    Match best;
    // In a full ring the oldest byte is at position_ itself, but that offset means the end of the
    // data, so the search starts one later.
    std::uint32_t offset = fill_ < kSize ? 0 : (position_ + 1) % kSize;
    for (; offset != position_ && best.length < text.size(); offset = (offset + 1) % kSize) {
      if (bytes_[offset] != text.front()) continue;
      if (const std::size_t length = matchAt(offset, text); length > best.length) {
        best = {offset, length};
      }
    }
    return best;
  }

 private:
  // A reference that runs over the write position reads what it has just produced.
  std::size_t matchAt(std::uint32_t offset, std::string_view text) const {
    // Unsigned wrap keeps this right across the ring's end: position 5 and offset 4090 are 11
    // apart.
    const std::size_t distance = (position_ - offset) % kSize;
    std::size_t length = 0;
    while (length < text.size() && text[length] == (length < distance ? (*this)[offset + length]
                                                                      : text[length - distance])) {
      ++length;
    }
    return length;
  }

  std::array<char, kSize> bytes_{};
  std::uint32_t position_ = 0;
  // Grows with position_ until the ring is full, then stays at kSize while position_ wraps.
  std::uint32_t fill_ = 0;
};

std::uint32_t RtfCrc(std::string_view data) {
  return oxu::Crc32Update(0, data.data(), data.data() + data.size());
}

std::string DecodeTokens(std::string_view data, std::size_t expectedSize) {
  std::string text;
  text.reserve(std::min(expectedSize, 8 * data.size()));  // no data yields more
  const auto next = [&data]() -> std::uint32_t {
    // Data that stops without an end mark is caught here.
    if (data.empty()) throw oxu::exception("no more data");
    const unsigned char byte = data.front();
    data.remove_prefix(1);
    return byte;
  };
  RtfDictionary dictionary;
  const auto put = [&](char byte) {
    text += byte;
    dictionary.add({&byte, 1});
  };

  for (;;) {
    const std::uint32_t control = next();
    // The control byte is used from its lowest bit: 0 announces a literal byte, 1 a two-byte
    // reference.
    for (int bit = 0; bit < 8; ++bit) {
      const std::uint32_t first = next();
      if ((control >> bit & 1) == 0) {
        put(static_cast<char>(first));
        continue;
      }
      // High byte first: 0x01 0x23 gives offset 0x012, or 18, and length 3 + 2 = 5.
      const std::uint32_t reference = first << 8 | next();
      const std::uint32_t offset = reference >> 4;
      // The end mark is a reference to the write position; whatever follows it, such as padding,
      // is not decoded.
      if (offset == dictionary.position()) return text;
      if (offset > dictionary.fill()) {
        oxu::exception error("read offset is out of range");
        error.SetProperty("offset", offset);
        error.SetProperty("end offset", dictionary.fill());
        throw error;
      }
      const std::size_t length = (reference & 15) + kShortestMatch;
      for (std::size_t index = 0; index < length; ++index) put(dictionary[offset + index]);
    }
  }
}

std::string EncodeTokens(std::string_view text) {
  std::string data;
  std::size_t control = 0;
  int tokens = 0;
  const auto beginToken = [&](bool reference) {
    if (tokens == 0) {
      // An index, since data may reallocate before the other seven tokens set their bits here.
      control = data.size();
      data += '\0';
    }
    data[control] = static_cast<char>(data[control] | reference << tokens);
    tokens = (tokens + 1) % 8;
  };
  const auto putReference = [&](std::uint32_t offset, std::size_t length) {
    beginToken(true);
    data += static_cast<char>(offset >> 4);
    data += static_cast<char>(offset << 4 | (length - kShortestMatch));
  };

  RtfDictionary dictionary;
  while (!text.empty()) {
    const RtfDictionary::Match match = dictionary.find(text);
    // A match of one byte is sent as a literal, since a reference takes two bytes.
    const std::string_view taken = text.substr(0, std::max<std::size_t>(match.length, 1));
    if (match.length >= kShortestMatch) {
      putReference(match.offset, match.length);
    } else {
      beginToken(false);
      data += taken;
    }
    dictionary.add(taken);
    text.remove_prefix(taken.size());
  }
  putReference(dictionary.position(), kShortestMatch);  // the end
  return data;
}

std::string WithRtfHeader(std::string_view data, std::size_t rawSize, std::string_view type,
                          std::uint32_t crc) {
  // The size field counts what follows it: 100 bytes of data give 100 + 16 - 4 = 112.
  std::string stream =
      oxu::ToLittleEndian(static_cast<std::uint32_t>(data.size() + kRtfHeaderSize - 4));
  stream.append(oxu::ToLittleEndian(static_cast<std::uint32_t>(rawSize))).append(type);
  return stream.append(oxu::ToLittleEndian(crc)).append(data);
}

}  // namespace

oxu::result_t CheckRtfHeader(std::string_view stream) {
  if (stream.size() < kRtfHeaderSize) return oxu::eBufferTooSmall;
  // Must match exactly, so bytes after the stated end are refused as well.
  if (oxu::FromLittleEndian(stream.substr(0, 4)) != stream.size() - 4) return oxu::eInvalidSize;
  const std::string_view type = stream.substr(8, 4);
  if (type == kCompressedType) return oxu::sOk;
  return type == kUncompressedType ? oxu::sFalse : oxu::eInvalidType;
}

std::string DecompressRtf(std::string_view stream) {
  const std::string_view data = stream.substr(kRtfHeaderSize);
  std::string text = DecodeTokens(data, oxu::FromLittleEndian(stream.substr(4, 4)));
  const std::uint32_t stated = oxu::FromLittleEndian(stream.substr(12, 4));
  // Covers all data after the header, padding included, and is compared after decoding, so broken
  // tokens raise their own error first.
  if (const std::uint32_t calculated = RtfCrc(data); calculated != stated) {
    oxu::exception error("wrong CRC");
    error.SetProperty("calculated CRC", calculated);
    error.SetProperty("header CRC", stated);
    throw error;
  }
  return text;
}

std::string EncodeRtf(std::string_view text, bool compress, std::size_t alignment) {
  if (!compress) return WithRtfHeader(text, text.size(), kUncompressedType, 0);
  // Padding is added before the CRC and size are taken, as the reading side checks both over the
  // padded data. With an alignment of 4, 21 bytes of data get 3 zeros: 16 + 24 = 40.
  std::string data = EncodeTokens(text.empty() ? std::string_view("", 1) : text);
  while (alignment != 0 && (kRtfHeaderSize + data.size()) % alignment != 0) data += '\0';
  return WithRtfHeader(data, text.size(), kCompressedType, RtfCrc(data));
}

}  // namespace mime
