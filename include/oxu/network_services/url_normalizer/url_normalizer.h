// URLs as people type them and pages hold them, in forms that can be compared and stored.
//
// Every operation first empties its output, in which the URL therefore must not lie, and may leave
// a part of a text there when it fails: eUnexpected for what is no URL, eInvalidArgument for
// malformed Unicode and when nothing is left, eUnspecified for an invalid scheme, and
// eExceptionWithoutResult for an empty text. All may be called on any thread at any time.
//
// In URLs of the web a backslash is a slash, as browsers have it.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/range.h>

namespace network_services::url_normalizer {

inline constexpr oxu::FactoryClass CLSID_UrlNormalizer{0x2BCEB3A9};

enum class UrlForm : std::uint32_t {
  kTechnical = 0,     // ASCII: the host in punycode, all else percent-encoded
  kUserFriendly = 1,  // for showing: the host in Unicode, most escapes decoded
  // A key that the many spellings of a page share: in lower case, without user, fragment and "www."
  // (but not "WWW."). Flags don't apply. eNotImplemented for "blob:", eInvalidSymbol for a path
  // that doesn't begin with a slash.
  kLookup = 2,
};

// The host is always kept, the password never.
enum UrlNormalizeFlags : std::uint32_t {
  kKeepScheme = 0x01,
  kKeepUserName = 0x02,
  kKeepPort = 0x04,
  kKeepPath = 0x08,
  kKeepQuery = 0x10,
  kKeepRootPath = 0x20,  // a path that is only "/"
  kVerbatim = 0x40,      // letters keep their case
  kKeepFragment = 0x80,
  kDefaultNormalizeFlags = 0xBD,  // all but the user name and kVerbatim
};

// With the default flags.
struct IUrlNormalizerV1 : oxu::Interface<0x7916923B> {
  virtual oxu::result_t Normalize(oxu::string_view_t url, const UrlForm& mode,
                                  oxu::string_t* out) = 0;
  virtual oxu::result_t NormalizeEx(oxu::string_view_t url, const void* reserved,
                                    const UrlForm& mode, oxu::string_t* out) = 0;
};

struct IUrlNormalizer : oxu::Interface<0xABA741BB> {
  virtual oxu::result_t Normalize(oxu::string_view_t url, const UrlForm& mode, std::uint32_t flags,
                                  oxu::string_t* out) = 0;
  // Lenient: a scheme that isn't kept need not begin with a letter.
  virtual oxu::result_t NormalizeEx(oxu::string_view_t url, const void* reserved,
                                    const UrlForm& mode, std::uint32_t flags,
                                    oxu::string_t* out) = 0;
};

// As with the default flags. Without it every part stays, the password too, and is only re-encoded.
inline constexpr std::uint32_t kTransformNormalize = 1;

// eNotSupported unless `reserved` is 0.
struct IUrlTransformer : oxu::Interface<0x480E498B> {
  virtual oxu::result_t TransformToTechnical8(std::uint32_t reserved, std::uint32_t lenient_scheme,
                                              std::uint32_t options, oxu::range_t<const char*> url,
                                              oxu::string_t* out) = 0;
  virtual oxu::result_t TransformToTechnical16(std::uint32_t reserved, std::uint32_t lenient_scheme,
                                               std::uint32_t options,
                                               oxu::range_t<const char16_t*> url,
                                               oxu::string_t* out) = 0;
  virtual oxu::result_t TransformToUserFriendly8(std::uint32_t reserved,
                                                 std::uint32_t lenient_scheme,
                                                 std::uint32_t options,
                                                 oxu::range_t<const char*> url,
                                                 oxu::wstring_t* out) = 0;
  virtual oxu::result_t TransformToUserFriendly16(std::uint32_t reserved,
                                                  std::uint32_t lenient_scheme,
                                                  std::uint32_t options,
                                                  oxu::range_t<const char16_t*> url,
                                                  oxu::wstring_t* out) = 0;
};

}  // namespace network_services::url_normalizer
