/*
 * Keeps one header field as its raw bytes, and derives the name, the value and the way to read it
 * from them. Parsing happens again after each change, so the derived members always match the raw
 * text. Changes to parameters cut the value into items that together are exactly the old text,
 * replace or remove some and join them again, which leaves untouched parameters as they were
 * written. Chunks can be added until the first such rewrite, and not after it. A separate check
 * tells whether a line looks like a header at all.
 */
#include "mime_parser/headers/header_field.h"

#include <algorithm>
#include <initializer_list>
#include <stdexcept>

#include <oxu/runtime/text/string_view.h>

#include "mime_parser/codecs/characters.h"
#include "mime_parser/headers/field_text.h"

namespace mime {
namespace {

constexpr int kDeepestComment = 128;

bool beginsWithOneOf(std::string_view name, std::initializer_list<std::string_view> prefixes) {
  return std::any_of(prefixes.begin(), prefixes.end(), [&](std::string_view prefix) {
    return oxu::text::StartsWithIgnoreCaseAscii(name, prefix);
  });
}

// After anything but kTaken the text is unchanged.
enum class Comment { kTaken, kUnclosed, kTooDeep };

// REQUIRES: the text starts with a parenthesis. Nested comments count as part of the outer one:
// "(a(b)c)x" leaves "x".
Comment takeComment(std::string_view& text) {
  int depth = 0;
  for (std::size_t at = 0; at < text.size(); ++at) {
    if (text[at] == '\\') {
      // An escaped parenthesis neither opens nor closes.
      ++at;
    } else if (text[at] == '(' && ++depth > kDeepestComment) {
      return Comment::kTooDeep;
    } else if (text[at] == ')' && --depth == 0) {
      text.remove_prefix(at + 1);
      return Comment::kTaken;
    }
  }
  return Comment::kUnclosed;
}

// With the colon and the blanks around it. Empty, and nothing taken, when there is none.
std::string takeFieldName(std::string_view& text) {
  std::string_view rest = text;
  std::string name;
  for (bool comments = true; !rest.empty() && !IsSpace(rest.front()) && rest.front() != ':';) {
    if (comments && rest.front() == '(') {
      const Comment comment = takeComment(rest);
      if (comment == Comment::kTooDeep) return {};
      // After an unclosed comment, this and later parentheses are ordinary bytes of the name,
      // which also avoids searching to the end again for each.
      comments = comment == Comment::kTaken;
    } else {
      name += rest.front();
      rest.remove_prefix(1);
    }
  }
  takeWhile(rest, isBlank);
  // The caller's text is still whole here, so that a line without a name becomes all value.
  if (name.empty() || !take(rest, ":")) return {};
  takeWhile(rest, isBlank);
  text = rest;
  return name;
}

// Calls back with each comment, each quoted string outside of those and each other byte. Looks at
// no byte more than twice, however many parentheses and quotes stay open.
template <class Callback>
void walk(std::string_view text, Callback callback) {
  const bool hasComments = text.find('(') != text.npos;
  // For each opening parenthesis the index of its closing one. Zero means none, since a closing
  // one that has a partner can't be at index 0.
  std::vector<std::size_t> closedAt(hasComments ? text.size() : 0);
  std::vector<std::size_t> open;
  // This pass ignores quotes. Pairs that start inside a quoted string do no harm, because the
  // second pass steps over the string in one piece.
  for (std::size_t at = 0; at < closedAt.size(); ++at) {
    if (text[at] == '(') {
      open.push_back(at);
    } else if (text[at] == '\\' && !open.empty()) {
      ++at;
    } else if (text[at] == ')' && !open.empty()) {
      closedAt[open.back()] = at;
      open.pop_back();
    }
  }

  QuotedStrings strings;
  for (std::size_t at = 0; at < text.size();) {
    std::string_view rest = text.substr(at);
    const std::string_view quoted = strings.take(rest);
    // The first test also guards the index, as the vector is empty without parentheses.
    const bool comment = hasComments && closedAt[at] != 0;
    // A comment "(ab)" at 3 closes at 6 and has 4 bytes. An unclosed parenthesis comes as a single
    // byte.
    const std::size_t size = !quoted.empty() ? quoted.size() : comment ? closedAt[at] + 1 - at : 1;
    callback(text.substr(at, size), comment);
    at += size;
  }
}

std::string withoutComments(std::string_view text) {
  if (text.find('(') == text.npos) return std::string(text);
  std::string clean;
  walk(text, [&](std::string_view piece, bool comment) {
    if (!comment) clean += piece;
  });
  return clean;
}

// The main value, and then the parameters, each with the semicolon or, where that is missing, the
// fold before it.
std::vector<std::string_view> splitItems(std::string_view text) {
  // The items are views into `text` and leave no gap, so joining them gives it back. There is at
  // least one, even for an empty text.
  std::vector<std::string_view> items;
  std::size_t start = 0;  // of the last item
  bool hasText = false;   // it, besides its semicolon and comments
  walk(text, [&](std::string_view piece, bool comment) {
    const std::size_t at = piece.data() - text.data();
    bool begins = piece == ";";
    // Only the first break of a fold is considered, and only behind some text. "text/plain\r\n
    // charset=x" is split at the fold, but in "a;\r\n name=x" the semicolon has begun the item
    // already.
    if (isBreak(piece.front()) && hasText && !isBreak(text[at - 1])) {
      std::string_view line = text.substr(at);
      takeWhile(line, isBreak);
      takeWhile(line, isBlank);
      begins = !line.empty() && isTokenByte(line.front()) && !paramNameOf(line).empty();
    }
    if (begins) {
      items.push_back(text.substr(start, at - start));
      start = at;
      hasText = false;
    }
    hasText |= piece != ";" && !comment && !IsSpace(piece.front());
  });
  items.push_back(text.substr(start));
  return items;
}

// Removes the parameters of that name.
void removeParam(std::vector<std::string_view>& items, std::string_view name) {
  const auto isNamed = [&](std::string_view item) {
    const std::string clean = withoutComments(item);
    std::string_view rest = clean;
    take(rest, ";");
    return oxu::text::EqualsIgnoreCaseAscii(paramNameOf(rest), name);
  };
  // The main value is never a candidate.
  auto end = items.begin() + 1;
  bool semicolonLeft = false;  // of a removed one, for the next, which may have none
  for (auto item = end; item != items.end(); ++item) {
    if (isNamed(*item)) {
      semicolonLeft |= item->starts_with(';');
      continue;
    }
    // Removing "; x=1" before "\r\n y=2" leaves ";" and "\r\n y=2". The removed item has freed the
    // slot for the extra semicolon, so `end` can't overtake `item`.
    if (std::exchange(semicolonLeft, false) && !item->starts_with(';')) *end++ = ";";
    *end++ = *item;
  }
  items.erase(end, items.end());
}

}  // namespace

HeaderField::HeaderField(std::string rawData) : rawData_(std::move(rawData)) { parse(); }

// For the continuation lines, after the first line was given to the constructor.
void HeaderField::addChunk(std::string_view line) {
  if (modified_) throw std::runtime_error("addChunk() not allowed after manual header changing");
  if (rawData_.empty()) throw std::runtime_error("rawData_ couldn't be NUL here");
  rawData_ += line;
  parse();
}

void HeaderField::parse() {
  std::string_view text = rawData_;
  name_ = takeFieldName(text);
  // An offset and not a view, so it does not depend on where the string keeps its bytes. Without a
  // name it is 0.
  valueStart_ = rawData_.size() - text.size();
  // These are prefixes, so "received" also covers "received-spf". In such fields parentheses are
  // text and there are no parameters.
  structured_ =
      !beginsWithOneOf(name_, {"received", "subject", "user-agent", "x-", "content-description"});
  value_ = structured_ ? parseStructuredValue(withoutComments(text), "").value
                       : std::string(TrimEnd(text, isBreak));
}

// Three cases: a content- field gives its main value without parameters, another structured one
// the whole value without comments but with its line breaks, and the rest the value up to the last
// break.
std::string HeaderField::text() const {
  return structured_ && !beginsWithOneOf(name_, {"content-"}) ? withoutComments(rawValue())
                                                              : value_;
}

std::vector<HeaderParam> HeaderField::params(std::optional<std::string_view> only) const {
  if (!structured_) return {};
  return parseStructuredValue(withoutComments(rawValue()), only).params;
}

std::string HeaderField::readParam(std::string_view name) const {
  const std::vector<HeaderParam> found = params(name);
  if (found.empty()) throw HeaderParamNotFound(name);
  return paramText(found);
}

void HeaderField::setValue(std::string_view value) {
  const std::string_view written = TrimEnd(rawValue(), IsSpace);
  // Folded together with the name, which takes up room on the first line.
  const std::string line = FoldFieldLine(name_, name_ + ": " + std::string(value), lineBreak());
  if (oxu::text::EqualsIgnoreCaseAscii(name_, "content-type") ||
      oxu::text::EqualsIgnoreCaseAscii(name_, "content-disposition")) {
    if (value == value_) return;
    // Old parameters stay unless the new value brings its own: setting "text/html; charset=c" on
    // "text/plain; charset=a; name=b" gives "text/html; charset=c; name=b".
    std::vector<std::string_view> items = splitItems(written);
    // It may come with parameters of its own.
    for (const HeaderParam& param : parseStructuredValue(withoutComments(value)).params) {
      removeParam(items, param.name);
    }
    items.front() = line;
    rewrite(items);
  } else if (value != written) {
    rewrite({line});
  }
}

void HeaderField::setParam(std::string_view name, std::string_view value) {
  std::vector<HeaderParam> known = params(name);
  if (known.empty()) known.emplace_back().name = name;
  // A parameter that exists keeps the spelling of its name and its quotes.
  const HeaderParam& param = known.front();
  const bool enclosed = value.size() >= 2 && value.front() == '"' && value.back() == '"';
  if (enclosed) value = value.substr(1, value.size() - 2);
  // An empty value, or one with a blank or another byte that no token has, can't be read back
  // without quotes.
  const bool quoted = param.quoted || enclosed || value.empty() || !consistsOf(value, isTokenByte);
  const std::string_view quote = quoted ? "\"" : "";
  std::string item = " " + param.name + "=";
  item.append(quote).append(value).append(quote);
  // Starts a line of its own: adding charset to "text/plain; name=a" gives "text/plain;", then "
  // charset=utf-8; name=a".
  item = ";" + lineBreak() + FoldFieldLine(name_, item, lineBreak());

  std::vector<std::string_view> items = splitItems(TrimEnd(rawValue(), IsSpace));
  removeParam(items, name);
  // Behind a parameter that can't be read, this one couldn't be either.
  if (items.size() > 1 && !items[1].starts_with(';')) items.insert(items.begin() + 1, ";");
  // Goes directly behind the main value, and so in front of a semicolon inserted just before.
  items.insert(items.begin() + 1, item);
  const std::string line = (name_.empty() ? "" : name_ + ": ") + std::string(items.front());
  // The items only refer to `line` and `item`, which have to live until the rewrite is done.
  items.front() = line;
  rewrite(items);
}

void HeaderField::rewrite(const std::vector<std::string_view>& items) {
  // The items can point into rawData_, so the new text is complete before it replaces the old.
  std::string text;
  for (const std::string_view item : items) text += item;
  rawData_ = std::move(text.append(lineBreak()));
  parse();
  modified_ = true;
}

std::string HeaderField::lineBreak() const {
  std::string_view rest = rawData_;
  // Follows the first break that the field has, so that a rewrite keeps to the style of the mail.
  takeWhile(rest, [](char c) { return !isBreak(c); });
  if (rest.empty()) return "\r\n";
  // Several CRs before an LF count as one break: "\r\r\n" is taken with 3 bytes, a lone CR or LF
  // with 1.
  const std::size_t afterCrs = rest.find_first_not_of('\r');
  return std::string(lineBreakStyle(
      rest.substr(0, afterCrs != rest.npos && rest[afterCrs] == '\n' ? afterCrs + 1 : 1)));
}

bool isHeaderLine(std::string_view line) {
  static constexpr std::string_view kKnown[] = {
      "from",        "to",         "cc",          "bcc",         "sender",   "message-id",
      "in-reply-to", "references", "keywords",    "subject",     "comments", "encrypted",
      "date",        "received",   "return-path", "mime-version"};

  // The name, the colon and two bytes of the value have to fit in here.
  // "Content-Transfer-Encoding: " takes 27 and leaves 3.
  line = line.substr(0, 30);
  const std::string_view name =
      takeWhile(line, [](char c) { return !isControl(c) && c != ' ' && c != ':'; });
  takeWhile(line, isBlank);
  if (!take(line, ":")) return false;
  takeWhile(line, isBlank);
  // A field whose value is empty or starts on the next line is not recognised.
  if (line.size() < 2 || IsSpace(line.front())) return false;
  return beginsWithOneOf(name, {"content-", "resent-", "x-"}) ||
         std::any_of(std::begin(kKnown), std::end(kKnown), [&](std::string_view known) {
           return oxu::text::EqualsIgnoreCaseAscii(name, known);
         });
}

}  // namespace mime
