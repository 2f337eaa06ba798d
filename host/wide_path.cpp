/*
 * Converts paths between the system's bytes and UTF-16 so that a name which isn't valid UTF-8
 * survives the way there and back. WidePath writes a byte it can't decode as a lone low surrogate,
 * and NativePath turns that into the byte again: 0xFF becomes 0xDCFF and then 0xFF.
 */
#include <oxu/host/wide_path.h>

#include <oxu/runtime/text/text_convert.h>

namespace oxu::host {
namespace {

// What stands for a byte of a name is this and the byte.
constexpr char32_t kByteOfName = 0xDC00;

// True for 0xD800 to 0xDFFF, whose upper bits are all 0x1B.
constexpr bool IsSurrogate(char32_t c) { return c >> 11 == 0x1B; }

constexpr bool StandsForByte(char32_t c) {
  return c == kByteOfName + '\\' || (c >= kByteOfName + 0x80 && c <= kByteOfName + 0xFF);
}

}  // namespace

std::u16string WidePath(const std::filesystem::path& path) {
  std::u16string wide;
  const char* at = path.c_str();
  for (const char* const end = at + path.native().size(); at != end;) {
    char32_t c = 0;
    std::size_t length = text::Utf8CharConverter::Decode(at, end, &c);
    // A backslash becomes 0xDC5C, since NativePath would turn a plain one into a slash.
    if (length == 0 || IsSurrogate(c) || c == '\\') {
      c = kByteOfName + static_cast<unsigned char>(*at);
      length = 1;
    }
    char16_t units[2];
    wide.append(units, text::Utf16CharConverter::Encode(c, units));
    at += length;
  }
  return wide;
}

std::filesystem::path NativePath(wstring_view_t path) {
  std::string native;
  const char16_t* at = path.data();
  for (const char16_t* const end = at + path.size(); at != end;) {
    char32_t c = 0;
    at += text::Utf16CharConverter::Decode(at, end, &c);
    if (c == '\\') {
      native += '/';
    } else if (StandsForByte(c)) {
      native += static_cast<char>(c - kByteOfName);
    } else {
      char units[4];
      native.append(units, text::Utf8CharConverter::Encode(c, units));
    }
  }
  return native;
}

}  // namespace oxu::host
