// The main value and the parameters of a structured field (RFC 2045, RFC 2231).
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace mime {

struct HeaderParam {
  HeaderParam() = default;
  HeaderParam(std::string_view name, std::string_view value) : name(name) { assign(value); }

  // Quotes around `text` are no part of the value. One that is no token is written in quotes too.
  // REQUIRES: no line break in it, and no other quote or backslash that is not escaped.
  void assign(std::string_view text);
  // An empty value leaves the bare name.
  std::string toString() const;

  std::string name;
  std::string value;     // without quotes and line breaks; backslashes stay
  std::string rawValue;  // as written, when that was on several lines
  bool quoted = false;
  bool extended = false;
  std::int32_t section = -1;
};

struct StructuredValue {
  std::string value;
  std::vector<HeaderParam> params;
};

// Of a text without comments. Reading ends silently at the first item that fits no rule.
StructuredValue parseStructuredValue(std::string_view text);

struct ParamValue {
  struct Options {
    bool decode2047 = true;
    bool decode2231 = true;
  };

  // The first of `params`, joined with the later sections of its name.
  ParamValue(std::span<const HeaderParam> params, Options options);

  std::string text;  // in `charset`
  std::string charset;
  std::string language;
  bool multiSection = false;
  bool decoded2047 = false;
  bool decoded2231 = false;

 private:
  void append(const HeaderParam& param, Options options);
};

bool isTokenByte(unsigned char c);

// Of the quoted string, folded or not, whose opening quote begins `text`.
struct QuotedString {
  std::size_t size;  // with the quotes, or up to where reading it failed
  bool closed;
};
QuotedString scanQuotedString(std::string_view text);

// Takes a whole quoted string off `text`, with its quotes. Empty when there is none.
std::string_view takeQuotedString(std::string_view& text);

}  // namespace mime
