// The main value and the parameters of a structured field (RFC 2045, RFC 2231).
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace mime {

struct HeaderParam {
  std::string name;
  std::string value;  // without quotes; backslashes and line breaks stay
  bool quoted = false;
  bool extended = false;
  std::int32_t section = -1;
};

struct StructuredValue {
  std::string value;
  std::vector<HeaderParam> params;
};

// Of a text without comments. Reading ends silently at the first item that fits no rule. With
// `only`, just the parameters of that name are kept: there can be millions of others.
StructuredValue parseStructuredValue(std::string_view text,
                                     std::optional<std::string_view> only = std::nullopt);

// Of an item between two semicolons, readable or not. Empty when it has no "=".
std::string_view paramNameOf(std::string_view item);

// What the first of `params` says, joined with the later sections of its name.
std::string paramText(std::span<const HeaderParam> params);

bool isTokenByte(unsigned char c);

// Takes a whole quoted string off `text`, folded or not, with its quotes. Empty when there is none.
std::string_view takeQuotedString(std::string_view& text);

// The same again and again, for what is left of one text. However many quotes stay open, that looks
// at no byte more than twice.
class QuotedStrings {
 public:
  std::string_view take(std::string_view& text);

 private:
  std::size_t unsearched_ = std::string_view::npos;  // bytes at the end
};

}  // namespace mime
