// Splitting URL text into its components, and putting it together again.
//
//   UrlParts parts = ParseUrl("https://example.com:8443/a/b?c");  // host "example.com", path "a/b"
//   parts.host = "192.0.2.1";
//   const string_t direct = ComposeUrl(parts);
//
// Nothing is decoded or escaped: only the ASCII delimiters mean anything.
#pragma once

#include <stdexcept>

#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/text/string_view.h>

namespace oxu::network {

class UrlSyntaxError : public std::logic_error {
 public:
  using std::logic_error::logic_error;
};

// Owns nothing: the components lie in the text that was parsed, or wherever they were pointed.
template <class Char>
struct BasicUrlParts {
  using View = basic_string_view_t<Char>;

  View scheme{};
  View login{};
  View password{};
  View host{};  // an IPv6 literal keeps its brackets
  View port{};
  View path{};  // without the slash that ends the authority
  View query{};
  View fragment{};

  // The component's delimiter is there, with no text. Never set together with a text.
  bool loginEmpty = false;
  bool passwordEmpty = false;
  bool queryEmpty = false;
  bool fragmentEmpty = false;
};

using UrlParts = BasicUrlParts<char>;
using WideUrlParts = BasicUrlParts<char16_t>;

// Also takes what people type: "host:80/path", "login@host", a leading "URL:". Allocates nothing.
// Raises UrlSyntaxError.
UrlParts ParseUrl(string_view_t text);
WideUrlParts ParseUrl(wstring_view_t text);

// The inverse of ParseUrl, save that a slash with nothing after it is dropped, and that a path
// without an authority gains the slashes that are usual for its scheme. Raises UrlSyntaxError for
// components that make no URL.
string_t ComposeUrl(const UrlParts& parts);
wstring_t ComposeUrl(const WideUrlParts& parts);

}  // namespace oxu::network
