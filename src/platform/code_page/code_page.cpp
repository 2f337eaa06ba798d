#include "platform/code_page/code_page.h"

#include <iconv.h>

#include <algorithm>
#include <cerrno>
#include <map>
#include <mutex>
#include <span>

#include <oxu/runtime/text/ascii.h>
#include <oxu/runtime/text/text_convert.h>

#include "platform/process/forks.h"
#include "platform/process/process_wide.h"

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
      {"ISO-2022-JP-2", " ISO-2022-JP CP50220 "},
      {"ISO-8859-8", " ISO-8859-8-I "},
      {"ISO-8859-13", " CP28603 "},
      {"ISO-8859-15", " CP28605 "},
      {"KOI8-R", " CP20866 "},
      {"KOI8-U", " CP21866 "},
      {"MACINTOSH", " CP10000 "},
      {"UTF-7", " CP65000 "},
      {"UTF-8", " CP65001 "},
  };
  std::string name;
  for (const char c : charset) {
    const bool counts = text::IsLetterOrDigit(c) || c == '_' || c == '.' || c == ':';
    name += counts ? text::ToUpperAscii(c) : '-';
  }
  if (name.starts_with("X-")) name.erase(0, 2);
  if (name.empty()) return "-";
  for (const auto& [system_name, others] : kOtherNames) {
    if (others.find(' ' + name + ' ') != others.npos) return system_name;
  }
  return name.starts_with("CP2859") ? "ISO-8859-" + name.substr(6) : name;
}

bool IsVisible(char c) { return c > ' ' && c < 0x7F; }

// Where iconv has the letters that Windows has added to a charset; empty for most.
std::string WindowsCharsetOf(std::string_view name) {
  if (name == "ISO-2022-JP-2" || name == "EUC-JP") return "CP932";
  return name == "BIG5-HKSCS" ? "CP950" : "";
}

// A letter of two bytes, as it is written there. Empty when it can't be one.
std::string ToWindowsCharset(std::string_view name, std::string letter) {
  if (name == "BIG5-HKSCS") return letter;
  for (char& c : letter) {
    if (name == "EUC-JP") c ^= '\x80';
    if (!IsVisible(c)) return {};
  }
  // The same row and cell, but a first byte has two rows.
  const int row = letter[0] - '!', cell = letter[1] - '!';
  letter[0] = static_cast<char>(row / 2 + (row < 62 ? 0x81 : 0xC1));
  letter[1] = static_cast<char>(cell + (row % 2 == 1 ? 0x9F : cell < 63 ? 0x40 : 0x41));
  return letter;
}

// Those that nobody uses right now. None is ever closed: the C library has a lock for opening them,
// and would load the tables of charsets that take turns again and again.
struct Converters {
  std::mutex mutex;
  std::multimap<std::string, iconv_t> free;
};

const iconv_t kNoConverter = reinterpret_cast<iconv_t>(-1);

iconv_t TakeConverter(const std::string& charset) {
  auto& [mutex, free] = ProcessWide<Converters>();
  if (const std::lock_guard lock(mutex); const auto taken = free.extract(charset)) {
    return taken.mapped();
  }
  const LibraryUse use(LibraryLock::kCharsets);
  // To UTF-8 it would take fifty times the memory.
  return use ? iconv_open("WCHAR_T", charset.c_str()) : kNoConverter;
}

}  // namespace

std::optional<std::string> CharsetToUtf8(std::string_view charset, std::string_view text) {
  std::string name = SystemNameOf(charset);
  // That converter would keep the byte order for the next text.
  if (name == "UTF-16") name += text.starts_with("\xFE\xFF") ? "BE" : "LE";
  const iconv_t converter = TakeConverter(name);
  if (converter == kNoConverter) return std::nullopt;
  const std::string windows_name = WindowsCharsetOf(name);
  const iconv_t windows = windows_name.empty() ? kNoConverter : TakeConverter(windows_name);

  std::string converted;
  char* in = const_cast<char*>(text.data());
  std::size_t left = text.size();
  for (bool ends = false; !ends;) {
    ends = left == 0;  // and with it a letter that waits for an accent
    wchar_t block[256];
    char* out = reinterpret_cast<char*>(block);
    std::size_t room = sizeof block - sizeof *block;
    const std::size_t result = iconv(converter, ends ? nullptr : &in, &left, &out, &room);
    bool refused = result == static_cast<std::size_t>(-1) && errno != E2BIG;
    room += sizeof *block;  // for a letter of Windows'
    if (refused && left > 1 && windows != kNoConverter) {
      std::string letter = ToWindowsCharset(name, {in, 2});
      char* from = letter.data();
      std::size_t size = letter.size();
      if (size > 0 && iconv(windows, &from, &size, &out, &room) == 0) {
        refused = false;
        in += 2;
        left -= 2;
      }
    }
    for (const wchar_t c : std::span(block, (sizeof block - room) / sizeof *block)) {
      char bytes[4];
      converted.append(bytes, text::Utf8CharConverter::Encode(c, bytes));
    }
    if (!refused) continue;
    // Windows has added this byte to GBK.
    const bool euro = name == "GB18030" && left > 0 && *in == '\x80';
    converted += euro ? "\u20AC" : "\uFFFD";
    if (name == "UTF-7") iconv(converter, nullptr, nullptr, nullptr, nullptr);  // ends its Base64
    // Two bytes that look like ASCII are one letter there.
    const bool pair =
        name.starts_with("ISO-2022") && left > 1 && IsVisible(in[0]) && IsVisible(in[1]);
    const std::size_t refused_size = pair ? 2 : std::min<std::size_t>(left, 1);
    in += refused_size;
    left -= refused_size;
  }
  if (converted.starts_with("\uFEFF")) converted.erase(0, 3);  // which told the byte order

  auto& [mutex, free] = ProcessWide<Converters>();
  const std::lock_guard lock(mutex);
  free.emplace(name, converter);
  if (windows != kNoConverter) free.emplace(windows_name, windows);
  return converted;
}

}  // namespace oxu::platform
