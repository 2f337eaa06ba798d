#include "platform/files/path.h"

#include <cstdint>

namespace oxu::platform {
namespace {

// Lone surrogates that stand for one byte of a native name.
constexpr char32_t kByte = 0xDC00;
constexpr char32_t kBackslashInName = kByte + '\\';

bool StandsForByte(char32_t c) {
  return c == kBackslashInName || (c >= kByte + 0x80 && c <= kByte + 0xFF);
}

void AppendUtf8(char32_t c, std::string& out) {
  const auto put = [&out](char32_t byte) { out.push_back(static_cast<char>(byte)); };
  const auto follow = [&put](char32_t bits) { put(0x80 | (bits & 0x3F)); };
  if (c < 0x80) {
    put(c);
  } else if (c < 0x800) {
    put(0xC0 | c >> 6);
    follow(c);
  } else if (c < 0x10000) {
    put(0xE0 | c >> 12);
    follow(c >> 6);
    follow(c);
  } else {
    put(0xF0 | c >> 18);
    follow(c >> 12);
    follow(c >> 6);
    follow(c);
  }
}

// The length of the well-formed character that the bytes begin with, which is stored; 0 when they
// begin with none.
std::size_t ReadUtf8(std::string_view bytes, char32_t* c) {
  const auto lead = static_cast<std::uint8_t>(bytes[0]);
  std::size_t length;
  char32_t smallest;
  if (lead < 0x80) {
    *c = lead;
    return 1;
  } else if (lead >> 5 == 0x6) {
    length = 2, smallest = 0x80, *c = lead & 0x1F;
  } else if (lead >> 4 == 0xE) {
    length = 3, smallest = 0x800, *c = lead & 0x0F;
  } else if (lead >> 3 == 0x1E) {
    length = 4, smallest = 0x10000, *c = lead & 0x07;
  } else {
    return 0;
  }
  if (bytes.size() < length) return 0;
  for (std::size_t i = 1; i < length; ++i) {
    const auto next = static_cast<std::uint8_t>(bytes[i]);
    if (next >> 6 != 0x2) return 0;
    *c = *c << 6 | (next & 0x3F);
  }
  const bool surrogate = *c >> 11 == 0x1B;
  return *c < smallest || *c > 0x10FFFF || surrogate ? 0 : length;
}

}  // namespace

Error NativePath(std::u16string_view path, std::string* native) {
  if (path.empty()) return kPathNotFound;
  std::string bytes;
  bytes.reserve(path.size());
  for (std::size_t i = 0; i < path.size(); ++i) {
    char32_t c = path[i];
    if (c == 0) return kInvalidName;
    if (c >= 0xD800 && c < 0xDC00 && i + 1 < path.size() && path[i + 1] >> 10 == 0x37) {
      c = 0x10000 + ((c & 0x3FF) << 10) + (path[++i] & 0x3FF);
    }
    if (c == '\\') {
      bytes.push_back('/');
    } else if (StandsForByte(c)) {
      bytes.push_back(static_cast<char>(c - kByte));
    } else {
      AppendUtf8(c, bytes);
    }
  }
  *native = std::move(bytes);
  return kNoError;
}

std::u16string WidePath(std::string_view native) {
  std::u16string path;
  path.reserve(native.size());
  while (!native.empty()) {
    char32_t c;
    std::size_t length = ReadUtf8(native, &c);
    if (length == 0) {
      c = kByte + static_cast<std::uint8_t>(native[0]);
      length = 1;
    } else if (c == '\\') {
      c = kBackslashInName;
    }
    native.remove_prefix(length);
    if (c >= 0x10000) {
      path.push_back(static_cast<char16_t>(0xD7C0 + (c >> 10)));
      c = 0xDC00 + (c & 0x3FF);
    }
    path.push_back(static_cast<char16_t>(c));
  }
  return path;
}

}  // namespace oxu::platform
