// Splits a URL in one pass, in the loose forms that people type: without a scheme, with a user and
// no "//", behind "blob:". It decodes nothing, and checks no more than it must to find the pieces.
#pragma once

#include <string_view>

namespace network_services::url_normalizer {

// A path has its "/", a query its "?" and a fragment its "#"; a port doesn't have its ":".
enum class Piece {
  kScheme = 1,
  kUserName,
  kPassword,
  kHost,
  kPort,
  kPath,
  kQuery,
  kFragment,
  kSchemeSeparator,    // ":" or "://"
  kUserInfoSeparator,  // ":" or "@"
  kPortSeparator,
};

// Schemes with a path right behind their colon. Any beginning of their names counts.
enum class OpaqueScheme { kNews, kMailto };

inline constexpr std::string_view kWebSchemes[] = {"http", "https", "ftp", "ftps"};

template <class Char>
struct PieceSink {
  // In the order of the text.
  virtual void OnPiece(Piece type, std::basic_string_view<Char> text) = 0;
  // Before that scheme's piece.
  virtual void OnOpaqueScheme(OpaqueScheme) {}

 protected:
  ~PieceSink() = default;
};

struct UrlParserOptions {
  bool backslash_as_slash = false;
  bool skip_extra_slashes = false;  // after "://"
  bool lenient_scheme = false;      // before "://" it need not begin with a letter
};

// For char and char16_t. After a failure the sink may have been given some pieces.
template <class Char>
bool ParseUrlPieces(std::basic_string_view<Char> url, UrlParserOptions options,
                    PieceSink<Char>& sink);

}  // namespace network_services::url_normalizer
