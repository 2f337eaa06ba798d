#include "mime_parser/codecs/binhex.h"

#include <utility>

#include <oxu/runtime/text/string_view.h>
#include <oxu/runtime/value/byte_order.h>

#include "mime_parser/codecs/characters.h"

namespace Encoding {
namespace {

constexpr std::string_view kBinhexAlphabet =
    "!\"#$%&'()*+,-012345689@ABCDEFGHIJKLMNPQRSTUVXYZ[`abcdefhijklmpqr";
constexpr std::string_view kIntroduction = "(This file must be converted with Binhex 4.0)\n:";
constexpr std::string_view kSignature = kIntroduction.substr(0, 28);
constexpr std::size_t kLongestIntroduction = 64 << 10;
constexpr std::size_t kMostExpanded = 32 << 10;  // at a time: runs are 95 times their text
constexpr char kRunMarker = '\x90';
// Name length, version, type, creator, flags, the sizes of both forks, checksum.
constexpr std::size_t kHeaderSizeWithoutName = 1 + 1 + 4 + 4 + 2 + 4 + 4 + 2;

constexpr auto kBinhexValues = [] {
  std::array<std::int8_t, 256> values{};
  values.fill(-1);
  for (std::int8_t value = 0; value < 64; ++value) values[kBinhexAlphabet[value]] = value;
  return values;
}();

constexpr auto kCrc16 = [] {
  std::array<std::uint16_t, 256> table{};
  for (unsigned byte = 0; byte < 256; ++byte) {
    unsigned crc = byte << 8;
    for (int bit = 0; bit < 8; ++bit) crc = crc << 1 ^ (crc & 0x8000 ? 0x1021 : 0);
    table[byte] = static_cast<std::uint16_t>(crc);
  }
  return table;
}();

}  // namespace

BinhexEncoder::BinhexEncoder(ByteSink& target, mime::EncodingInfo* info, std::uint32_t flags)
    : Stage(target, info, flags) {
  if (!info) throw mime::BinhexFilesizeRequiredException();
}

void BinhexEncoder::write(std::string_view bytes) {
  bytes = bytes.substr(0, info_.fileSize - taken_);
  if (taken_ == 0 && !bytes.empty()) putHeader();
  taken_ += bytes.size();
  put(bytes);
  drain();
}

void BinhexEncoder::finish() {
  putCrc();
  putCrc();  // of the empty resource fork
  if (bitCount_ != 0) putCharacter(bits_ << (6 - bitCount_));
  out_ += ":\n";
  drain();
}

void BinhexEncoder::putHeader() {
  out_ += kIntroduction;
  column_ = 1;
  const std::string name = info_.fileName.empty() ? "macfile" : info_.fileName.substr(0, 255);
  put(oxu::ToBigEndian(name.size(), 1) + name + '\0');
  put({info_.macType.begin(), info_.macType.end()});
  put({info_.macCreator.begin(), info_.macCreator.end()});
  put({info_.macFlags.begin(), info_.macFlags.end()});
  put(oxu::ToBigEndian(info_.fileSize, 4) + oxu::ToBigEndian(0, 4));
  putCrc();
}

void BinhexEncoder::putCrc() {
  put(oxu::ToBigEndian(crc_, 2));
  crc_ = 0;
}

void BinhexEncoder::put(std::string_view bytes) {
  for (const unsigned char byte : bytes) {
    crc_ = static_cast<std::uint16_t>(crc_ << 8 ^ kCrc16[crc_ >> 8 ^ byte]);
    pack(byte);
    if (static_cast<char>(byte) == kRunMarker) pack(0);
  }
}

void BinhexEncoder::pack(unsigned char byte) {
  bits_ = bits_ << 8 | byte;
  for (bitCount_ += 8; bitCount_ >= 6;) putCharacter(bits_ >> (bitCount_ -= 6));
}

void BinhexEncoder::putCharacter(std::uint32_t value) {
  out_ += kBinhexAlphabet[value & 63];
  if (++column_ < 64) return;
  out_ += '\n';
  column_ = 0;
}

BinhexDecoder::BinhexDecoder(ByteSink& target, mime::EncodingInfo* info, std::uint32_t flags)
    : Stage(target, info, flags) {
  info_.fileSize = 0;
}

void BinhexDecoder::write(std::string_view bytes) {
  for (; !bytes.empty() && mode_ < Mode::kData; bytes.remove_prefix(1)) readIntroduction(bytes[0]);
  if (mode_ == Mode::kPassThrough) {
    out_ += bytes;
  } else {
    for (const char c : bytes) {
      unpack(c);
      if (out_.size() >= kMostExpanded) drain();
    }
  }
  drain();
}

void BinhexDecoder::finish() {
  if (section_ != Section::kEnd || resourceSize_ != 0) info_.lossy = true;
}

void BinhexDecoder::readIntroduction(char c) {
  if (mode_ == Mode::kStart && !mime::isBreak(c)) mode_ = Mode::kHeader;
  bool fits = heldText_.size() < kLongestIntroduction;
  if (mode_ == Mode::kHeader) {
    if (oxu::text::ToLowerAscii(c) == oxu::text::ToLowerAscii(kSignature[matched_])) {
      c = kSignature[matched_++];
      if (matched_ == kSignature.size()) mode_ = Mode::kHeaderLine;
    } else {
      fits = false;
    }
  } else if (mode_ == Mode::kHeaderLine && mime::isBreak(c)) {
    mode_ = Mode::kWaitColon;
  } else if (mode_ == Mode::kWaitColon && c == ':') {
    mode_ = Mode::kData;
    return;
  } else if (mode_ == Mode::kWaitColon && !mime::isBreak(c)) {
    fits = false;
  }
  heldText_ += c;
  if (fits) return;
  out_ += heldText_;
  mode_ = Mode::kPassThrough;
}

void BinhexDecoder::unpack(unsigned char c) {
  const int value = kBinhexValues[c];
  if (value < 0) return;
  bits_ = bits_ << 6 | value;
  bitCount_ += 6;
  if (bitCount_ >= 8) expand(static_cast<char>(bits_ >> (bitCount_ -= 8)));
}

void BinhexDecoder::expand(char byte) {
  if (!std::exchange(afterMarker_, false)) {
    afterMarker_ = byte == kRunMarker;
    if (!afterMarker_) accept(last_ = byte);
  } else if (byte == 0) {
    accept(last_ = kRunMarker);
  } else {
    info_.lossy = true;  // the encoder builds no runs
    for (int count = static_cast<unsigned char>(byte); count > 1; --count) accept(last_);
  }
}

void BinhexDecoder::accept(char byte) {
  switch (section_) {
    case Section::kHeader:
      header_ += byte;
      if (header_.size() < kHeaderSizeWithoutName + static_cast<unsigned char>(header_[0])) return;
      readHeader();
      break;
    case Section::kDataFork:
    case Section::kResourceFork:
      out_ += byte;
      ++info_.fileSize;
      [[fallthrough]];
    case Section::kDataCrc:
    case Section::kResourceCrc:
      --left_;
      break;
    case Section::kEnd:
      info_.lossy |= byte != 0;  // zeros fill the last group
      return;
  }
  while (left_ == 0 && section_ != Section::kEnd) {
    section_ = static_cast<Section>(static_cast<int>(section_) + 1);
    left_ = section_ == Section::kResourceFork ? resourceSize_ : 2;
  }
}

void BinhexDecoder::readHeader() {
  const std::size_t nameSize = header_.size() - kHeaderSizeWithoutName;
  info_.fileName.append(header_, 1, nameSize);
  const std::string_view fields = std::string_view(header_).substr(nameSize + 2);
  fields.copy(info_.macType.data(), 4, 0);
  fields.copy(info_.macCreator.data(), 4, 4);
  fields.copy(info_.macFlags.data(), 2, 8);
  left_ = oxu::FromBigEndian(fields.substr(10, 4));
  resourceSize_ = oxu::FromBigEndian(fields.substr(14, 4));
  section_ = Section::kDataFork;
}

}  // namespace Encoding
