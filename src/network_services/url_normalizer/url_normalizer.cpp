/*
 * Rewrites URLs into the form a caller asks for. The public methods only choose a form, leniency
 * and flags; NormalizeAs and Transform then clear the output and, inside Guarded, build the
 * options and widen the text to UTF-16, with helpers that raise on bad input. Both end in Rewrite,
 * where a UrlStorage made for this one call parses, checks and finishes the URL before Write puts
 * it out. The lookup form leaves this path early and is made from the 8-bit text by
 * WriteLookupForm.
 */
#include "network_services/url_normalizer/url_normalizer.h"

#include <bit>

#include "network_services/url_normalizer/characters.h"
#include "network_services/url_normalizer/lookup_form.h"
#include "network_services/url_normalizer/url_storage.h"

namespace network_services::url_normalizer {

using namespace oxu;
using text::Utf16CharConverter;
using text::Utf8CharConverter;

#define OPERATION(name) "network_services::url_normalizer::UrlNormalizer::" name

namespace {

// No flag stands for kEmitPassword: among the callers here only Transform sets it.
constexpr std::pair<UrlNormalizeFlags, UrlNormalizeOptions> kOptionOfFlag[] = {
    {kKeepScheme, option::kEmitScheme},   {kKeepUserName, option::kEmitUserName},
    {kKeepPort, option::kEmitPort},       {kKeepPath, option::kEmitPath},
    {kKeepQuery, option::kEmitQuery},     {kKeepRootPath, option::kKeepRootPath},
    {kVerbatim, option::kVerbatimPieces}, {kKeepFragment, option::kEmitFragment}};

UrlNormalizeOptions MakeOptions(UrlForm form, bool lenient, std::uint32_t flags) {
  UrlNormalizeOptions options = option::kDecodeEscapes | option::kCleanUp;
  if (form == UrlForm::kTechnical) {
    options |= option::kPunycodeHost | option::kEscapeSpace | option::kEscapeQuotes;
  } else if (form == UrlForm::kUserFriendly) {
    options |= option::kUnicodeHost | option::kPlusAsSpace;
  } else {
    // Lookup has no options and must be handled before; it and unknown values raise here.
    ThrowCheckFailed();
  }
  if (lenient) options |= option::kLenientScheme;
  for (const auto& [flag, bit] : kOptionOfFlag) {
    if (flags & flag) options |= bit;
  }
  return options;
}

// These two raise for malformed text.

wstring_t ToUtf16(range_t<const char*> text) {
  wstring_t wide;
  ThrowIfFailed(text::ConvertEx<Utf8CharConverter, Utf16CharConverter>(text, wide));
  return wide;
}

// A low surrogate may stand alone, a high one not.
std::u16string_view ToUtf16(range_t<const char16_t*> text) {
  // A pair comes out as one code point, 0xD83D 0xDE00 as 0x1F600, so a value still in the high
  // range had no partner. The text is only checked, and the view returned still points into the
  // caller's.
  for (const char16_t* at = text.begin(); at != text.end();) {
    char32_t code_point = 0;
    at += Utf16CharConverter::Decode(at, text.end(), &code_point);
    if (code_point >= 0xD800 && code_point < 0xDC00) ThrowResultCodeException(eInvalidArgument);
  }
  return {text.data(), text.size()};
}

void Write(std::u16string_view url, UrlForm, wstring_t& out) { out.assign(url); }

void Write(std::u16string_view url, UrlForm form, string_t& out) {
  // One byte for each unit, rounded up to a power of two: 100 units reserve 128. Text beyond ASCII
  // needs more, and the string then grows.
  out.reserve(std::bit_ceil(url.size()));
  for (const char16_t *at = url.data(), *end = at + url.size(); at != end;) {
    if (*at < 0x80) {
      out.push_back(static_cast<char>(*at++));
      continue;
    }
    char32_t code_point = 0;
    at += Utf16CharConverter::Decode(at, end, &code_point);
    char buffer[4];
    const std::string_view bytes(buffer, Utf8CharConverter::Encode(code_point, buffer));
    // 0xE9 becomes "%C3%A9" in the technical form and stays as its two bytes in the other.
    if (form == UrlForm::kTechnical) {
      for (const char byte : bytes) AppendEscape(byte, LetterCase::kUpper, out);
    } else {
      out.append(bytes);
    }
  }
}

}  // namespace

template <class String>
result_t UrlNormalizer::Rewrite(std::u16string_view url, UrlForm form, UrlNormalizeOptions options,
                                String* out) const {
  UrlStorage storage(options);
  if (!storage.Parse(url)) {
    Trace(tracer(), kTraceError) << OPERATION("Normalize") << "urlStorage.Parse failed";
    return eUnexpected;
  }
  // Text that cannot be split gives eUnexpected; text that can, but is no valid URL, gives
  // eInvalidArgument. In both cases nothing has been written, and `out` stays as the caller
  // cleared it.
  if (!storage.IsUrlValid()) {
    Trace(tracer(), kTraceError) << OPERATION("Normalize")
                                 << "urlStorage.IsUrlValid returned false";
    return eInvalidArgument;
  }
  Write(storage.Finish(), form, *out);
  return sOk;
}

result_t UrlNormalizer::NormalizeAs(const char* operation, string_view_t url, UrlForm form,
                                    bool lenient, std::uint32_t flags, string_t* out) const {
  out->clear();
  return Guarded(tracer(), operation, [&] {
    if (url.empty()) ThrowCheckFailed();
    // Neither `lenient` nor `flags` reaches the lookup form. WriteLookupForm appends, so it needs
    // the `out` cleared above.
    if (form == UrlForm::kLookup) {
      return text::StartsWithIgnoreCaseAscii(url, "blob:") ? eNotImplemented
                                                           : WriteLookupForm(url, *out);
    }
    const UrlNormalizeOptions options = MakeOptions(form, lenient, flags);
    // The wide text is a temporary that lives until Rewrite returns, long enough for the view.
    return Rewrite(ToUtf16(range_t<const char*>(url)), form, options, out);
  });
}

template <class Char, class String>
result_t UrlNormalizer::Transform(const char* operation, UrlForm form, std::uint32_t reserved,
                                  bool lenient, std::uint32_t transform, range_t<const Char*> url,
                                  String* out) const {
  // This test comes before clear(), so eNotSupported leaves the old content of `out` in place.
  if (reserved != 0) return eNotSupported;
  out->clear();
  return Guarded(tracer(), operation, [&] {
    if (url.empty()) ThrowCheckFailed();
    UrlNormalizeOptions options = MakeOptions(form, lenient, kDefaultNormalizeFlags);
    // Without this bit the URL is only respelled: dots and doubled slashes stay, letters keep
    // their case, user name and password are kept. Escapes are still decoded, and the form's own
    // rules for host and spaces still hold.
    if (!(transform & kTransformNormalize)) {
      options &= ~option::kCleanUp;
      options |= option::kEmitUserName | option::kEmitPassword | option::kVerbatimPieces;
    }
    // 8-bit text becomes a temporary copy, 16-bit text is read in place.
    return Rewrite(ToUtf16(url), form, options, out);
  });
}

result_t UrlNormalizer::Normalize(string_view_t url, const UrlForm& mode, string_t* out) {
  return Normalize(url, mode, kDefaultNormalizeFlags, out);
}

result_t UrlNormalizer::NormalizeEx(string_view_t url, const void* reserved, const UrlForm& mode,
                                    string_t* out) {
  return NormalizeEx(url, reserved, mode, kDefaultNormalizeFlags, out);
}

result_t UrlNormalizer::Normalize(string_view_t url, const UrlForm& mode, std::uint32_t flags,
                                  string_t* out) {
  return NormalizeAs(OPERATION("Normalize"), url, mode, false, flags, out);
}

// `reserved` is ignored. Besides the name in the trace, the `true` for a lenient scheme is what
// sets this apart from Normalize.
result_t UrlNormalizer::NormalizeEx(string_view_t url, const void*, const UrlForm& mode,
                                    std::uint32_t flags, string_t* out) {
  return NormalizeAs(OPERATION("NormalizeEx"), url, mode, true, flags, out);
}

// The digits in these names tell the input's unit; the output depends on the form, 8-bit for
// technical and 16-bit for user-friendly.
result_t UrlNormalizer::TransformToTechnical8(std::uint32_t reserved, std::uint32_t lenient_scheme,
                                              std::uint32_t options, range_t<const char*> url,
                                              string_t* out) {
  return Transform(OPERATION("TransformToTechnical8"), UrlForm::kTechnical, reserved,
                   lenient_scheme != 0, options, url, out);
}

result_t UrlNormalizer::TransformToTechnical16(std::uint32_t reserved, std::uint32_t lenient_scheme,
                                               std::uint32_t options, range_t<const char16_t*> url,
                                               string_t* out) {
  return Transform(OPERATION("TransformToTechnical16"), UrlForm::kTechnical, reserved,
                   lenient_scheme != 0, options, url, out);
}

// Output in UTF-16 takes the Write that copies non-ASCII text as it is.
result_t UrlNormalizer::TransformToUserFriendly8(std::uint32_t reserved,
                                                 std::uint32_t lenient_scheme,
                                                 std::uint32_t options, range_t<const char*> url,
                                                 wstring_t* out) {
  return Transform(OPERATION("TransformToUserFriendly8"), UrlForm::kUserFriendly, reserved,
                   lenient_scheme != 0, options, url, out);
}

result_t UrlNormalizer::TransformToUserFriendly16(std::uint32_t reserved,
                                                  std::uint32_t lenient_scheme,
                                                  std::uint32_t options,
                                                  range_t<const char16_t*> url, wstring_t* out) {
  return Transform(OPERATION("TransformToUserFriendly16"), UrlForm::kUserFriendly, reserved,
                   lenient_scheme != 0, options, url, out);
}

#undef OPERATION

}  // namespace network_services::url_normalizer
