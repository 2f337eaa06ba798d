/*
 * Converts header values between plain text and their written form, and folds long lines. A
 * field's name selects a grammar, for addresses or for parameters, or none. With a grammar,
 * encoding goes item by item and leaves the punctuation readable; without one the text is encoded
 * as a whole. Folding is a separate, later step: one pass rates each position of the finished
 * line, and a second one picks the breaks from these ratings.
 */
#include "mime_parser/headers/field_text.h"

#include <algorithm>
#include <vector>

#include <oxu/runtime/text/string_view.h>

#include "mime_parser/codecs/characters.h"
#include "mime_parser/codecs/header_line.h"
#include "mime_parser/headers/header_param.h"

namespace mime {
namespace {

constexpr std::string_view kHeaderCharset = "UTF-8";

bool isPrintable(unsigned char c) { return isBlank(c) || isVisible(c); }

struct Grammar {
  std::string_view specials;    // what ends a word besides blanks and quotes
  std::string_view quote;       // around encoded words
  std::string_view separators;  // after which blanks mean nothing
};

// Encoded words stand bare among addresses, but inside quotes in parameters.
constexpr Grammar kAddresses{"()<>[]:;@,", "", ",;"};
constexpr Grammar kParameters{";=", "\"", ";"};

// Null for a field without structure.
const Grammar* grammarOf(std::string_view field) {
  static constexpr std::string_view kAddressFields[] = {
      "from",        "to",        "cc",
      "bcc",         "sender",    "reply-to",
      "return-path", "errors-to", "disposition-notification-to"};
  const auto isField = [&](std::string_view name) {
    return oxu::text::EqualsIgnoreCaseAscii(field, name);
  };
  if (isField("content-type") || isField("content-disposition")) return &kParameters;
  const bool addresses =
      std::any_of(std::begin(kAddressFields), std::end(kAddressFields), isField) ||
      oxu::text::StartsWithIgnoreCaseAscii(field, "resent-");
  return addresses ? &kAddresses : nullptr;
}

// Takes a quoted string without its quotes and escapes, a word, or a single special character.
std::string takeItem(std::string_view& text, QuotedStrings& strings, std::string_view specials) {
  // The escapes are resolved here, so the item can differ from what was written: "a\"b" in quotes
  // gives a"b.
  if (std::string_view quoted = strings.take(text); !quoted.empty()) {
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
  // What is left is a special character or a quote that opens no string. After trailing blanks the
  // text is empty, and so is the item.
  const std::string special(text.substr(0, 1));
  text.remove_prefix(special.size());
  return special;
}

// Neighbours become one word, since some readers keep the blank between two of them in a name.
std::string encodeItems(std::string_view text, const Grammar& grammar) {
  // Each round takes one item with the blanks before it. Plain items are copied as written; the
  // others gather in `coded` until a plain one or the end of the text closes the run.
  constexpr std::string_view kMayPrecede = "(<=", kMayFollow = ")>;";  // an encoded word
  std::string out, coded;
  QuotedStrings strings;
  const auto finishCoded = [&] {
    if (coded.empty()) return;
    out += grammar.quote;
    // Estimates the length with 4 bytes for 3: a run of 30 bytes counts as 40. Longer runs are
    // spread over several encoded words.
    if (coded.size() * 4 / 3 <= kLongestPlainWord) {
      encodeWord(coded, out, kHeaderCharset);
    } else {
      encodeWords(coded, out, kHeaderCharset);
    }
    out += grammar.quote;
    coded.clear();
  };
  while (!text.empty()) {
    const std::string_view blanks = takeWhile(text, isBlank);
    const std::string_view rest = text;
    const std::string item = takeItem(text, strings, grammar.specials);
    // The item's own bytes, still with quotes and escapes, for the case that it can stay as it is.
    const std::string_view written = rest.substr(0, rest.size() - text.size());
    // Keeps the blanks that were there, and adds one where an encoded word would otherwise touch
    // its neighbour.
    const auto blanksUnless = [&](bool mayTouch) {
      return mayTouch || !blanks.empty() ? blanks : " ";
    };
    // An encoded word is no address.
    const bool inAddress = text.starts_with('@') || (out.ends_with('@') && blanks.empty());
    if (item.size() <= kLongestPlainWord && (inAddress || consistsOf(item, isPrintable))) {
      const bool mayTouch =
          coded.empty() || written.empty() || kMayFollow.find(written.front()) != kMayFollow.npos;
      // Has to come before the append, since the pending run stands in front of this item.
      finishCoded();
      out.append(blanksUnless(mayTouch)).append(written);
    } else if (coded.empty()) {
      out += blanksUnless(out.empty() || kMayPrecede.find(out.back()) != kMayPrecede.npos);
      coded = item;
    } else {
      // The blanks go into the run too, so that they are encoded with the words and survive
      // decoding.
      coded.append(blanks).append(item);
    }
  }
  finishCoded();
  return out;
}

std::string escaped(const std::string& text) {
  std::string out;
  for (const char c : text) {
    if (c == '"' || c == '\\') out += '\\';
    out += c;
  }
  return out;
}

// Text that decodes outside of quotes gets its own when it has special characters: Doe, Jane
// becomes "Doe, Jane", and its comma separates no addresses. Inside quotes escaping is enough.
std::string decodeAddresses(std::string_view text) {
  const auto quotedIfNeeded = [](const std::string& name) {
    const bool special = name.find_first_of(kAddresses.specials) != name.npos ||
                         name.find_first_of("\"\\.") != name.npos;
    return special ? '"' + escaped(name) + '"' : name;
  };
  std::string out;
  QuotedStrings strings;
  while (!text.empty()) {
    if (std::string_view quoted = strings.take(text); !quoted.empty()) {
      while (!quoted.empty()) decodeNext(quoted, out, escaped);
    } else {
      decodeNext(text, out, quotedIfNeeded);
    }
  }
  return out;
}

// How well a line can be broken before some byte.
enum class Break { kNone, kBetweenWords, kGood };

// The result has one rating per byte, for a break right before it. Position 0 never gets one.
std::vector<Break> breaksIn(std::string_view field, std::string_view line) {
  const Grammar* const grammar = grammarOf(field);
  std::vector<Break> breaks(line.size(), Break::kNone);
  // Without the trailing blanks, since a break before them would leave a line of nothing but
  // blanks.
  const std::size_t end = TrimEnd(line, isBlank).size();
  QuotedStrings strings;
  std::size_t quotedUntil = 0;
  for (std::size_t at = 1; at < end; ++at) {
    // Taken before quotedUntil is updated, so a break before an opening quote is still possible,
    // but none of the ordinary ones inside the string.
    const bool quoted = at < quotedUntil;
    if (grammar && !quoted) {
      std::string_view rest = line.substr(at);
      quotedUntil = at + strings.take(rest).size();
    }
    const std::string_view before = line.substr(0, at);
    // A run of blanks moves to the next line as a whole, where it serves as the indent.
    if (isBlank(before.back())) continue;
    // Blanks between two encoded words vanish when they are decoded, so a fold there changes
    // nothing, even inside quotes.
    if (isBlank(line[at]) && before.ends_with("?=") && line.substr(at + 1).starts_with("=?")) {
      breaks[at] = Break::kGood;
    } else if (grammar && !quoted && grammar->separators.find(before.back()) != before.npos) {
      breaks[at] = Break::kGood;
    } else if (!quoted && isBlank(line[at]) && at != field.size() + 1) {  // some keep that blank
      breaks[at] = grammar ? Break::kBetweenWords : Break::kGood;
    }
  }
  return breaks;
}

}  // namespace

std::string EncodeFieldText(std::string_view field, std::string_view text) {
  const Grammar* const grammar = grammarOf(field);
  // A structured field with only blanks goes the other way too, where it raises instead of passing
  // as a value.
  if (grammar && !consistsOf(text, isBlank)) return encodeItems(text, *grammar);
  // The value starts behind the name, colon and blank: at column 9 for "Subject".
  return EncodeHeaderText(text, field.size() + 2);
}

std::string DecodeFieldText(std::string_view field, std::string_view text) {
  const Grammar* const grammar = grammarOf(field);
  if (grammar == &kAddresses) return decodeAddresses(text);
  std::string decoded;
  decodeHeaderLine(text, decoded);
  return decoded;
}

std::string EncodeHeaderText(std::string_view text, std::size_t column) {
  std::string encoded;
  encodeHeaderLine(text, encoded, kHeaderCharset, column);
  return encoded;
}

std::string EncodeParameterText(std::string_view param, std::string_view text) {
  // Readers disagree about escapes in quoted strings, but not about encoded words.
  if (consistsOf(text, isPrintable) && text.find_first_of("\"\\") == text.npos &&
      text.size() <= kLongestPlainWord) {
    return EncodeHeaderText(text);
  }
  std::string encoded;
  // Counts the blank, the equals sign and the opening quote around the name: 7 bytes for "name".
  encodeWords(text, encoded, kHeaderCharset, param.size() + 3);
  return encoded;
}

std::string FoldFieldLine(std::string_view field, std::string_view line,
                          std::string_view lineBreak) {
  const std::vector<Break> breaks = breaksIn(field, line);
  std::string out;
  std::size_t start = 0, indent = 0;
  // The indent counts, because the blank that was added is on the line but not in `line`.
  const auto isGood = [&](std::size_t end) { return end - start + indent <= kGoodLineLength; };
  while (!isGood(line.size())) {
    // The last of the best that leave a good line, or else the first. Junk without any is cut.
    const std::size_t end = std::min(line.size(), start + kLongestLine - indent);
    std::size_t best = end;
    Break quality = Break::kBetweenWords;
    // Among equals the later one wins, and a weaker one never replaces a better: with good breaks
    // at 30 and 60 and a blank between words at 75, it takes 60. Beyond the good length the search
    // goes on only until it has found any break.
    for (std::size_t at = start + 1; at < end && (isGood(at) || best == end); ++at) {
      if (breaks[at] < quality) continue;
      quality = breaks[at];
      best = at;
    }
    // The rest has no place to break but is within the hard limit, so it stays whole.
    if (best == line.size()) break;
    out.append(line.substr(start, best - start)).append(lineBreak);
    start = best;
    // A continuation line has to start with a blank, or it would be read as a new field.
    indent = isBlank(line[start]) ? 0 : 1;
    out.append(indent, ' ');
  }
  return out.append(line.substr(start));
}

}  // namespace mime
