#include "mime_parser/codecs/base64.h"

#include <utility>

#include <oxu/runtime/text/base64.h>

#include "mime_parser/codecs/characters.h"

namespace Encoding {
namespace {

constexpr std::size_t kBase64LineBytes = 54;

// The bits of a character at each place of a group. One outside the alphabet makes it negative.
constexpr auto kGroupBits = [] {
  std::array<std::array<std::int32_t, 256>, 4> bits{};
  for (int place = 0; place < 4; ++place) {
    for (int c = 0; c < 256; ++c) bits[place][c] = oxu::text::kBase64Values[c] << (18 - 6 * place);
  }
  return bits;
}();

char* putGroup(std::uint32_t group, char* out) {
  out[0] = static_cast<char>(group >> 16);
  out[1] = static_cast<char>(group >> 8);
  out[2] = static_cast<char>(group);
  return out + 3;
}

}  // namespace

void Base64Encoder::write(std::string_view bytes) {
  while (!bytes.empty()) {
    const std::string_view piece = bytes.substr(0, kBase64LineBytes - line_.size());
    bytes.remove_prefix(piece.size());
    line_ += piece;
    if (line_.size() < kBase64LineBytes) break;
    oxu::text::Base64Encode(line_.data(), line_.size(), out_);
    out_ += "\r\n";
    line_.clear();
  }
  drain();
}

void Base64Encoder::finish() {
  oxu::text::Base64Encode(line_.data(), line_.size(), out_);
  drain();
}

void Base64Decoder::write(std::string_view bytes) {
  const auto* in = reinterpret_cast<const unsigned char*>(bytes.data());
  const auto* const end = in + bytes.size();
  char* out = room(bytes.size() / 4 * 3 + 6);
  while (in != end) {
    if (held_ == 0 && !ended_) {
      for (; end - in >= 4; in += 4) {
        const std::int32_t group = kGroupBits[0][in[0]] | kGroupBits[1][in[1]] |
                                   kGroupBits[2][in[2]] | kGroupBits[3][in[3]];
        if (group < 0) break;
        out = putGroup(group, out);
      }
      if (in == end) break;
      if (end - in >= 2 && in[0] == '\r' && in[1] == '\n') {
        in += 2;
        continue;
      }
    }
    out = decode(*in++, out);
  }
  drain(out);
}

char* Base64Decoder::decode(unsigned char c, char* out) {
  if (c == '=') {
    ended_ = true;
    const int held = std::exchange(held_, 0);
    if (held == 1) info_.lossy = true;
    if (held < 2) return out;
    putGroup(group_ << 6 * (4 - held), out);
    return out + held - 1;
  }
  const int value = oxu::text::kBase64Values[c];
  if (value < 0 || ended_) {
    if (!mime::IsSpace(c)) info_.lossy = true;
    return out;
  }
  group_ = group_ << 6 | value;
  held_ = (held_ + 1) % 4;
  return held_ == 0 ? putGroup(group_, out) : out;
}

void Base64Decoder::finish() {
  if (held_ != 0) info_.lossy = true;
}

}  // namespace Encoding
