/*
 * Splits the text of a structured field into its main value and its parameters, and turns the
 * sections of one parameter into readable text. The small take functions cut a matching piece off
 * the front of a view and leave it alone when nothing fits, so one form can be tried after
 * another. `StructuredValueReader` drives them item by item; `paramText` later sorts, decodes and
 * joins what was found. Percent codes stay in the parsed values until then.
 */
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
bool isWordByte(unsigned char c) { return !isWhite(c) && c != ';'; }
bool isMainValueByte(unsigned char c) { return isWordByte(c) && !isControl(c); }

// A quote that is never closed begins no quoted string and is read as an ordinary byte of the
// word.
std::string_view takeWord(std::string_view& text, bool (*isByte)(unsigned char) = isWordByte) {
  const std::string_view quoted = takeQuotedString(text);
  return quoted.empty() ? takeWhile(text, isByte) : quoted;
}

// `*1*=` gives 1 and leaves `*=`, while a bare `*=` gives -1 and stays whole for the extended
// mark.
std::int32_t takeSection(std::string_view& text) {
  if (text.size() < 2 || text[0] != '*' || !IsDigit(text[1])) return -1;
  text.remove_prefix(1);
  const std::string_view digits = takeWhile(text, IsDigit);
  std::int32_t section = std::numeric_limits<std::int32_t>::max();  // stays for a larger one
  std::from_chars(digits.data(), digits.data() + digits.size(), section);
  return section;
}

std::optional<HeaderParam> takeParam(std::string_view& text) {
  // Works on a copy, so a failed try leaves `text` where it was and the same bytes can be read as
  // a plain word.
  std::string_view rest = text;
  HeaderParam param;
  param.name = takeWhile(rest, isTokenByte);
  param.section = takeSection(rest);
  param.extended = take(rest, "*");
  takeWhile(rest, isWhite);
  if (param.name.empty() || !take(rest, "=")) return std::nullopt;
  takeWhile(rest, isWhite);

  // `a=""` is accepted with an empty value; `a=` followed by a semicolon is no parameter.
  if (const std::string_view quoted = takeQuotedString(rest); !quoted.empty()) {
    param.quoted = true;
    param.value = quoted.substr(1, quoted.size() - 2);
  } else {
    param.value = takeWhile(rest, isWordByte);
    if (param.value.empty()) return std::nullopt;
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
      if (text_.empty()) break;
      if (take(text_, ";")) {
        takeWhile(text_, [](char c) { return isWhite(c) || c == ';'; });
        // A parameter that cannot be read after a semicolon ends the whole reading; what was found
        // before is kept.
        going = readParam();
      } else if (!(newLine && hasItem() && readParam())) {
        // Until a parameter is found, words belong to the main value: blanks between them are
        // kept, a fold is dropped.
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
    // Runs just before the next one is pushed, so `params` does not become empty between items,
    // and `read` can tell by it that the main value is over.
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
    // `name=abc`, a fold and `def` give `abcdef`.
    if (folded && !param.quoted) param.value += word;
    return !word.empty();
  }

  std::string_view text_;
  const std::optional<std::string_view> only_;
  StructuredValue result_;
};

void percentDecode(std::string_view text, std::string& out) {
  using oxu::text::HexDigitValue;
  for (std::size_t at = 0; at < text.size(); ++at) {
    // `%E4` becomes one byte; a `%` with fewer than two bytes after it is copied as it is.
    const bool escape = text[at] == '%' && at + 2 < text.size();
    const int byte = escape ? HexDigitValue(text[at + 1]) << 4 | HexDigitValue(text[at + 2]) : -1;
    if (byte >= 0) {
      out += static_cast<char>(byte);
      at += 2;
    } else if (!isBreak(text[at])) {
      out += text[at];
    }
  }
}

// Of the quoted string whose opening quote begins `text`.
struct QuotedString {
  std::size_t size;  // with the quotes, or up to where reading it failed
  bool closed;
};

// Counts `"a\"b"` as 6 bytes, closed. Outside an escape, a line break is passed only when a blank
// follows it; any other ends the scan unclosed.
QuotedString scanQuotedString(std::string_view text) {
  std::string_view rest = text.substr(1);
  for (;;) {
    takeWhile(rest, [](char c) { return c != '"' && c != '\\' && !isBreak(c); });
    if (rest.size() >= 2 && rest[0] == '\\') {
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
  // After a failed scan the quotes it passed need no new one, as they were escaped. With 10 bytes
  // left and a failure after 6, `unsearched_` is 4: a quote with 8 bytes left is refused at once,
  // one with 4 is scanned.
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
  // `params` must not be empty.
  const HeaderParam& first = params.front();
  std::vector<const HeaderParam*> sections;
  for (const HeaderParam& param : params) {
    if (oxu::text::EqualsIgnoreCaseAscii(param.name, first.name)) sections.push_back(&param);
  }
  if (first.section == -1) sections.resize(1);
  // By number, so `*10` follows `*2`; sections with the same number keep their written order.
  std::stable_sort(sections.begin(), sections.end(),
                   [](const auto* a, const auto* b) { return a->section < b->section; });

  std::string all, coded;  // extended neighbours may share a letter
  std::optional<std::string_view> charset;
  const auto finishCoded = [&] {
    // `coded` is filled only after `charset` is set, so there is one to dereference. Bytes that
    // cannot be decoded go in as they are.
    if (!coded.empty()) all += decodeCharset(*charset, coded).value_or(coded);
    coded.clear();
  };
  for (const HeaderParam* param : sections) {
    std::string_view value = param->value;
    if (!param->quoted) value = value.substr(0, value.find('\0'));  // as most readers do
    if (!param->extended) {
      finishCoded();
      all += value;
      continue;
    }
    if (!charset) {
      // Looked for in the first extended section only: `utf-8'en'abc` gives `utf-8` and leaves
      // `abc`. With fewer than two apostrophes `languageEnd` is `npos`, `npos + 1` wraps to 0, and
      // the whole value stays text with an empty charset.
      const std::size_t charsetEnd = value.find('\'');
      const std::size_t languageEnd = value.find('\'', charsetEnd + 1);  // none without the first
      // No name is longer than that, and each run of sections looks it up again.
      charset = value.substr(0, languageEnd == value.npos ? 0 : charsetEnd).substr(0, 75);
      value.remove_prefix(languageEnd + 1);
    }
    percentDecode(value, coded);
  }
  finishCoded();

  std::string text;
  for (std::string_view rest = all; !rest.empty();) decodeNext(rest, text, nullptr, true);
  return text;
}

}  // namespace mime
