#include "platform/code_page/code_page.h"

#include <iconv.h>

#include <bit>
#include <cerrno>
#include <memory>

namespace oxu::platform {
namespace {

std::string CharsetOf(std::uint32_t code_page) {
  constexpr std::pair<std::uint32_t, const char*> kNamed[] = {
      {0, "CP1252"},      {10000, "MACINTOSH"},   {20127, "ASCII"},  {20866, "KOI8-R"},
      {21866, "KOI8-U"},  {50220, "ISO-2022-JP"}, {51932, "EUC-JP"}, {51949, "EUC-KR"},
      {54936, "GB18030"}, {65000, "UTF-7"},       {65001, "UTF-8"},
  };
  for (const auto& [number, name] : kNamed) {
    if (number == code_page) return name;
  }
  if (code_page >= 28591 && code_page <= 28606) {
    return "ISO-8859-" + std::to_string(code_page - 28590);
  }
  return "CP" + std::to_string(code_page);
}

}  // namespace

std::optional<std::u16string> DecodeCodePage(std::uint32_t code_page, std::string_view text) {
  const iconv_t opened =
      iconv_open(std::endian::native == std::endian::little ? "UTF-16LE" : "UTF-16BE",
                 CharsetOf(code_page).c_str());
  if (opened == reinterpret_cast<iconv_t>(-1)) return std::nullopt;
  const std::unique_ptr<void, int (*)(iconv_t)> converter(opened, iconv_close);

  std::u16string wide;
  // Answers the error that stopped it. Without input it gives up a letter that waits for an accent.
  const auto convert = [&](char** in, std::size_t* in_left) {
    char16_t block[256];
    char* out = reinterpret_cast<char*>(block);
    std::size_t room = sizeof block;
    const bool failed = iconv(opened, in, in_left, &out, &room) == static_cast<std::size_t>(-1);
    const int error = failed ? errno : 0;
    wide.append(block, (sizeof block - room) / sizeof(char16_t));
    return error;
  };

  char* in = const_cast<char*>(text.data());
  for (std::size_t left = text.size(); left != 0;) {
    const int error = convert(&in, &left);
    if (error == 0 || error == E2BIG) continue;
    wide += u'\uFFFD';
    if (left != 0) ++in, --left;
  }
  convert(nullptr, nullptr);
  return wide;
}

}  // namespace oxu::platform
