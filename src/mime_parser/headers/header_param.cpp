#include "mime_parser/headers/header_param.h"

#include <algorithm>
#include <charconv>
#include <limits>

#include <oxu/runtime/text/ascii.h>
#include <oxu/runtime/text/string_view.h>

#include "mime_parser/codecs/characters.h"
#include "mime_parser/codecs/header_line.h"

namespace mime {
namespace {

bool isWhite(unsigned char c) { return isBlank(c) || isBreak(c); }
bool isWordByte(unsigned char c) { return isVisible(c) && c != ';'; }
bool isEightBit(unsigned char c) { return c >= 0x80; }
bool isMainValueByte(unsigned char c) { return isWordByte(c) || isEightBit(c); }

std::string_view takeWord(std::string_view& text, bool (*isByte)(unsigned char) = isWordByte) {
  const std::string_view quoted = takeQuotedString(text);
  return quoted.empty() ? takeWhile(text, isByte) : quoted;
}

std::int32_t takeSection(std::string_view& text) {
  if (text.size() < 2 || text[0] != '*' || !IsDigit(text[1])) return -1;
  text.remove_prefix(1);
  const std::string_view digits = takeWhile(text, IsDigit);
  std::int32_t section = std::numeric_limits<std::int32_t>::max();  // stays for a larger one
  std::from_chars(digits.data(), digits.data() + digits.size(), section);
  return section;
}

std::optional<HeaderParam> takeParam(std::string_view& text) {
  std::string_view rest = text;
  HeaderParam param;
  param.name = takeWhile(rest, isTokenByte);
  param.section = takeSection(rest);
  param.extended = take(rest, "*");
  takeWhile(rest, isWhite);
  if (param.name.empty() || !take(rest, "=")) return std::nullopt;
  takeWhile(rest, isWhite);

  if (const std::string_view quoted = takeQuotedString(rest); !quoted.empty()) {
    param.quoted = true;
    param.value = quoted.substr(1, quoted.size() - 2);
  } else {
    param.value = takeWhile(rest, isWordByte);
    if (param.value.empty() || (!rest.empty() && isEightBit(rest.front()))) return std::nullopt;
  }
  text = rest;
  return param;
}

class StructuredValueReader {
 public:
  StructuredValueReader(std::string_view text, std::optional<std::string_view> only)
      : text_(text), only_(only) {}

  StructuredValue read() && {
    for (bool going = true; going;) {
      const std::string_view space = takeWhile(text_, isWhite);
      const bool newLine = !consistsOf(space, isBlank);
      if (text_.empty() || (droppedOnLine_ && !newLine)) break;
      droppedOnLine_ = false;
      if (take(text_, ";")) {
        takeWhile(text_, isWhite);
        going = readParam();
      } else if (!(newLine && hasItem() && readParam())) {
        going =
            result_.params.empty() ? readMainWord(newLine ? "" : space) : readStrayWord(newLine);
      }
    }
    dropUnwanted();
    return std::move(result_);
  }

 private:
  bool hasItem() const { return !result_.value.empty() || !result_.params.empty(); }

  bool readParam() {
    std::optional<HeaderParam> param = takeParam(text_);
    if (!param) return false;
    dropUnwanted();
    result_.params.push_back(std::move(*param));
    return true;
  }

  // The last parameter stays until it is read to its end.
  void dropUnwanted() {
    std::vector<HeaderParam>& params = result_.params;
    if (only_ && !params.empty() && !oxu::text::EqualsIgnoreCaseAscii(params.back().name, *only_)) {
      params.pop_back();
    }
  }

  bool readMainWord(std::string_view blanks) {
    const std::string_view word = takeWord(text_, isMainValueByte);
    if (word.empty()) return false;
    if (hasItem()) result_.value += blanks;
    result_.value += word;
    return true;
  }

  // After a fold it continues an unquoted value. Any other is dropped.
  bool readStrayWord(bool folded) {
    const std::string_view word = takeWord(text_);
    HeaderParam& param = result_.params.back();
    droppedOnLine_ = !folded || param.quoted;
    if (!droppedOnLine_) param.value += word;
    return !word.empty();
  }

  std::string_view text_;
  const std::optional<std::string_view> only_;
  StructuredValue result_;
  bool droppedOnLine_ = false;
};

// An escape has one or two digits, and always takes three bytes.
void percentDecode(std::string_view text, std::string& out) {
  for (std::size_t at = 0; at < text.size(); ++at) {
    const int high =
        text[at] == '%' && at + 2 < text.size() ? oxu::text::HexDigitValue(text[at + 1]) : -1;
    if (high < 0) {
      if (!isBreak(text[at])) out += text[at];
      continue;
    }
    const int low = oxu::text::HexDigitValue(text[at += 2]);
    out += static_cast<char>(low < 0 ? high : high << 4 | low);
  }
}

// Of the quoted string whose opening quote begins `text`.
struct QuotedString {
  std::size_t size;  // with the quotes, or up to where reading it failed
  bool closed;
};

QuotedString scanQuotedString(std::string_view text) {
  std::string_view rest = text.substr(1);
  for (;;) {
    takeWhile(rest, [](char c) { return c != '"' && c != '\\' && !isBreak(c); });
    if (rest.size() >= 2 && rest[0] == '\\' && static_cast<unsigned char>(rest[1]) < 0x7F) {
      rest.remove_prefix(2);
      continue;
    }
    const bool closed = take(rest, "\"");
    const bool folded = !closed && (take(rest, "\r\n") || take(rest, "\r") || take(rest, "\n")) &&
                        !takeWhile(rest, isBlank).empty();
    if (!folded) return {text.size() - rest.size(), closed};
  }
}

}  // namespace

bool isTokenByte(unsigned char c) {
  constexpr std::string_view kSpecials = "()<>@,;:\"/[]?=*'%";
  return isVisible(c) && kSpecials.find(static_cast<char>(c)) == kSpecials.npos;
}

std::string_view takeQuotedString(std::string_view& text) { return QuotedStrings().take(text); }

std::string_view QuotedStrings::take(std::string_view& text) {
  if (!text.starts_with('"') || text.size() > unsearched_) return {};
  const auto [size, closed] = scanQuotedString(text);
  unsearched_ = text.size() - size;
  const std::string_view quoted = text.substr(0, closed ? size : 0);
  text.remove_prefix(quoted.size());
  return quoted;
}

StructuredValue parseStructuredValue(std::string_view text, std::optional<std::string_view> only) {
  return StructuredValueReader(text, only).read();
}

std::string_view paramNameOf(std::string_view item) {
  takeWhile(item, isWhite);
  const std::string_view name = takeWhile(item, isTokenByte);
  takeSection(item);
  take(item, "*");
  takeWhile(item, isWhite);
  return take(item, "=") ? name : std::string_view();
}

std::string paramText(std::span<const HeaderParam> params) {
  const HeaderParam& first = params.front();
  std::vector<const HeaderParam*> sections;
  for (const HeaderParam& param : params) {
    if (oxu::text::EqualsIgnoreCaseAscii(param.name, first.name)) sections.push_back(&param);
  }
  if (first.section == -1) sections.resize(1);
  std::stable_sort(sections.begin(), sections.end(),
                   [](const auto* a, const auto* b) { return a->section < b->section; });

  std::string text, charset;
  for (const HeaderParam* param : sections) {
    std::string_view value = param->value;
    if (param->extended && charset.empty()) {
      std::string_view rest = value;
      const std::string_view name = takeWhile(rest, isTokenByte);
      const std::size_t languageEnd = rest.find('\'', 1);
      if (!name.empty() && rest.starts_with('\'') && languageEnd != rest.npos) {
        charset = name;
        value = rest.substr(languageEnd + 1);
      }
    }
    if (param->extended && !charset.empty()) {
      percentDecode(value, text);
    } else {
      while (!value.empty()) decodeNext(value, text);
    }
  }
  if (charset.empty()) return text;
  if (auto decoded = decodeCharset(charset, text)) return std::move(*decoded);
  // Whoever knows the charset can read it so, also where more is written around it.
  std::string word;
  encodeWord(text, word, charset);
  return word;
}

}  // namespace mime
