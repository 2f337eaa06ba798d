#include "mime_parser/headers/field_text.h"

#include <algorithm>
#include <optional>

#include <oxu/runtime/text/string_view.h>

#include "mime_parser/codecs/characters.h"
#include "mime_parser/codecs/header_line.h"
#include "mime_parser/headers/header_param.h"

namespace mime {
namespace {

constexpr std::string_view kHeaderCharset = "UTF-8";

bool isPrintable(unsigned char c) { return isBlank(c) || isVisible(c); }

struct Grammar {
  std::string_view specials;  // what ends a word besides blanks and quotes
  std::string_view quote;     // around encoded words
};

std::optional<Grammar> grammarOf(std::string_view field) {
  static constexpr std::string_view kAddresses[] = {
      "from",        "to",        "cc",
      "bcc",         "sender",    "reply-to",
      "return-path", "errors-to", "disposition-notification-to"};
  const auto isField = [&](std::string_view name) {
    return oxu::text::EqualsIgnoreCaseAscii(field, name);
  };
  if (isField("content-type") || isField("content-disposition")) return Grammar{";=", "\""};
  if (std::any_of(std::begin(kAddresses), std::end(kAddresses), isField) ||
      oxu::text::StartsWithIgnoreCaseAscii(field, "resent-")) {
    return Grammar{"()<>[]:;@,", ""};
  }
  return std::nullopt;
}

// Takes a quoted string without its quotes and escapes, a word, or a single special character.
std::string takeItem(std::string_view& text, std::string_view specials) {
  if (std::string_view quoted = takeQuotedString(text); !quoted.empty()) {
    std::string plain;
    for (quoted = quoted.substr(1, quoted.size() - 2); !quoted.empty(); quoted.remove_prefix(1)) {
      if (quoted.front() == '\\') quoted.remove_prefix(1);
      plain += quoted.front();
    }
    return plain;
  }
  const std::string_view word = takeWhile(
      text, [&](char c) { return !isBlank(c) && c != '"' && specials.find(c) == specials.npos; });
  if (!word.empty()) return std::string(word);
  const std::string special(text.substr(0, 1));
  text.remove_prefix(special.size());
  return special;
}

// Neighbours become one word, since some readers keep the blank between two of them in a name.
std::string encodeItems(std::string_view text, const Grammar& grammar) {
  constexpr std::string_view kMayPrecede = "(<@=", kMayFollow = ")>@;";  // an encoded word
  std::string out, coded;
  const auto finishCoded = [&] {
    if (coded.empty()) return;
    out += grammar.quote;
    encodeWord(coded, out, kHeaderCharset);
    out += grammar.quote;
    coded.clear();
  };
  while (!text.empty()) {
    const std::string_view blanks = takeWhile(text, isBlank);
    const std::string_view rest = text;
    const std::string item = takeItem(text, grammar.specials);
    const std::string_view written = rest.substr(0, rest.size() - text.size());
    const auto blanksUnless = [&](bool mayTouch) {
      return mayTouch || !blanks.empty() ? blanks : " ";
    };
    if (consistsOf(item, isPrintable)) {
      const bool mayTouch =
          coded.empty() || written.empty() || kMayFollow.find(written.front()) != kMayFollow.npos;
      finishCoded();
      out.append(blanksUnless(mayTouch)).append(written);
    } else if (coded.empty()) {
      out += blanksUnless(out.empty() || kMayPrecede.find(out.back()) != kMayPrecede.npos);
      coded = item;
    } else {
      coded.append(blanks).append(item);
    }
  }
  finishCoded();
  return out;
}

}  // namespace

std::string EncodeFieldText(std::string_view field, std::string_view text) {
  const std::optional<Grammar> grammar = grammarOf(field);
  return grammar && !consistsOf(text, isPrintable) ? encodeItems(text, *grammar)
                                                   : EncodeHeaderText(text);
}

std::string EncodeHeaderText(std::string_view text) {
  std::string encoded;
  encodeHeaderLine(text, encoded, kHeaderCharset);
  return encoded;
}

std::string EncodeParameterText(std::string_view text) {
  // Readers disagree about escapes in quoted strings, but not about encoded words.
  if (consistsOf(text, isPrintable) && text.find_first_of("\"\\") == text.npos) {
    return EncodeHeaderText(text);
  }
  std::string encoded;
  encodeWords(text, encoded, kHeaderCharset);
  return encoded;
}

}  // namespace mime
