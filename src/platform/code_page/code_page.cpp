#include "platform/code_page/code_page.h"

#include <iconv.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <memory>

#include <oxu/runtime/text/ascii.h>

#include "platform/process/forks.h"

namespace oxu::platform {
namespace {

// What iconv calls the charset. It would take an empty name for the locale's, and read past most
// signs.
std::string SystemNameOf(std::string_view charset) {
  // A small charset often stands for the larger one that was made of it.
  constexpr std::pair<const char*, std::string_view> kOtherNames[] = {
      {"CP1252", " ASCII US-ASCII ISO-8859-1 CP0 CP20127 "},
      {"CP1254", " ISO-8859-9 "},
      {"CP874", " ISO-8859-11 TIS-620 "},
      {"CP932", " SHIFT_JIS SHIFT-JIS SJIS "},
      {"CP949", " EUC-KR KS_C_5601-1987 KSC5601 WINDOWS-949 CP51949 "},
      {"GB18030", " GB2312 GBK CP54936 "},
      {"BIG5-HKSCS", " BIG5 "},
      {"EUC-JP", " CP51932 "},
      {"ISO-2022-JP", " CP50220 "},
      {"ISO-8859-8", " ISO-8859-8-I "},
      {"ISO-8859-13", " CP28603 "},
      {"ISO-8859-15", " CP28605 "},
      {"KOI8-R", " CP20866 "},
      {"KOI8-U", " CP21866 "},
      {"MACINTOSH", " CP10000 "},
      {"UTF-7", " CP65000 "},
      {"UTF-8", " CP65001 "},
  };
  const bool readable = std::all_of(charset.begin(), charset.end(), [](char c) {
    return text::IsLetterOrDigit(c) || c == '-' || c == '_' || c == '.' || c == ':';
  });
  if (charset.empty() || !readable) return "?";
  std::string name(charset);
  std::transform(name.begin(), name.end(), name.begin(), text::ToUpperAscii);
  if (name.starts_with("X-") && name.size() > 2) name.erase(0, 2);
  for (const auto& [system_name, others] : kOtherNames) {
    if (others.find(' ' + name + ' ') != others.npos) return system_name;
  }
  return name.starts_with("CP2859") ? "ISO-8859-" + name.substr(6) : name;
}

// Has the system hold on to the tables of a charset. It would drop those of four that take turns,
// and load them again for each word of a mail.
void KeepLoaded(const std::string& charset) {
  struct Kept {
    std::string charset;
    iconv_t converter;
    const Kept* next;
  };
  static constinit std::atomic<const Kept*> newest = nullptr;
  const Kept* const first = newest;
  for (const Kept* each = first; each; each = each->next) {
    if (each->charset == charset) return;
  }
  // Of all converters, this takes the least memory.
  auto* const kept = new Kept{charset, iconv_open("WCHAR_T", charset.c_str()), first};
  while (!newest.compare_exchange_weak(kept->next, kept)) continue;
}

}  // namespace

std::optional<std::string> CharsetToUtf8(std::string_view charset, std::string_view text) {
  const LibraryUse use(LibraryLock::kCharsets);
  if (!use) return std::nullopt;
  const std::string name = SystemNameOf(charset);
  const iconv_t opened = iconv_open("UTF-8", name.c_str());
  if (opened == reinterpret_cast<iconv_t>(-1)) return std::nullopt;
  const std::unique_ptr<void, int (*)(iconv_t)> converter(opened, iconv_close);
  KeepLoaded(name);

  std::string converted;
  // Answers the error that stopped it. Without input it gives up a letter that waits for an accent.
  const auto convert = [&](char** in, std::size_t* in_left) {
    char block[512];
    char* out = block;
    std::size_t room = sizeof block;
    const bool failed = iconv(opened, in, in_left, &out, &room) == static_cast<std::size_t>(-1);
    const int error = failed ? errno : 0;
    converted.append(block, out);
    return error;
  };

  char* in = const_cast<char*>(text.data());
  for (std::size_t left = text.size(); left != 0;) {
    const int error = convert(&in, &left);
    if (error == 0 || error == E2BIG) continue;
    converted += "\uFFFD";
    if (left != 0) ++in, --left;
  }
  convert(nullptr, nullptr);
  return converted;
}

}  // namespace oxu::platform
