// The URL normalizer. It keeps nothing between calls.
#pragma once

#include <oxu/network_services/url_normalizer/url_normalizer.h>

#include "network_services/url_normalizer/normalize_options.h"
#include "oxu/runtime/object/object.h"

namespace network_services::url_normalizer {

// One object serves three interfaces, and its public methods differ only in what they pass on to
// the private ones. An empty URL fails. `url` must not be a view of `*out`, since the output is
// cleared before the URL is read.
class UrlNormalizer : public oxu::ObjectBase,
                      public oxu::Implements<IUrlNormalizerV1, IUrlNormalizer, IUrlTransformer> {
 public:
  explicit UrlNormalizer(oxu::IServiceLocator* locator) : ObjectBase(locator) {}

  oxu::result_t Normalize(oxu::string_view_t url, const UrlForm& mode, oxu::string_t* out) override;
  // `reserved` is not read here, and the scheme is taken leniently.
  oxu::result_t NormalizeEx(oxu::string_view_t url, const void* reserved, const UrlForm& mode,
                            oxu::string_t* out) override;

  // `flags` tell which pieces to keep; the overload without them uses kDefaultNormalizeFlags.
  oxu::result_t Normalize(oxu::string_view_t url, const UrlForm& mode, std::uint32_t flags,
                          oxu::string_t* out) override;
  oxu::result_t NormalizeEx(oxu::string_view_t url, const void* reserved, const UrlForm& mode,
                            std::uint32_t flags, oxu::string_t* out) override;

  // `reserved` must be 0, or the call returns eNotSupported. Any `lenient_scheme` other than 0
  // means yes, and of `options` only kTransformNormalize is looked at.
  oxu::result_t TransformToTechnical8(std::uint32_t reserved, std::uint32_t lenient_scheme,
                                      std::uint32_t options, oxu::range_t<const char*> url,
                                      oxu::string_t* out) override;
  oxu::result_t TransformToTechnical16(std::uint32_t reserved, std::uint32_t lenient_scheme,
                                       std::uint32_t options, oxu::range_t<const char16_t*> url,
                                       oxu::string_t* out) override;
  oxu::result_t TransformToUserFriendly8(std::uint32_t reserved, std::uint32_t lenient_scheme,
                                         std::uint32_t options, oxu::range_t<const char*> url,
                                         oxu::wstring_t* out) override;
  oxu::result_t TransformToUserFriendly16(std::uint32_t reserved, std::uint32_t lenient_scheme,
                                          std::uint32_t options, oxu::range_t<const char16_t*> url,
                                          oxu::wstring_t* out) override;

 private:
  // `operation` is the name for the trace.
  oxu::result_t NormalizeAs(const char* operation, oxu::string_view_t url, UrlForm form,
                            bool lenient, std::uint32_t flags, oxu::string_t* out) const;
  // `options` are the caller's transform bits here, not the UrlNormalizeOptions that Rewrite
  // takes.
  template <class Char, class String>
  oxu::result_t Transform(const char* operation, UrlForm form, std::uint32_t reserved, bool lenient,
                          std::uint32_t options, oxu::range_t<const Char*> url, String* out) const;
  // 8-bit output is appended, so `out` must come in empty. These templates are defined in the .cpp
  // file, so calls to them belong there.
  template <class String>
  oxu::result_t Rewrite(std::u16string_view url, UrlForm form, UrlNormalizeOptions options,
                        String* out) const;
};

}  // namespace network_services::url_normalizer
