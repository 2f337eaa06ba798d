#include "system_services/drives/database/mask.h"

#include <boost/xpressive/xpressive_dynamic.hpp>

namespace oxu::drives {

MaskMatch MatchMask(std::string_view mask, std::string_view text) {
  namespace xpressive = boost::xpressive;
  // The library recurses along both. No drive has such a name, and no family of them such a mask.
  constexpr std::size_t kLongestText = 128, kLongestMask = 4096;
  if (mask.size() > kLongestMask) return MaskMatch::kInvalidMask;
  if (text.size() > kLongestText) return MaskMatch::kNo;
  try {
    const auto expression = xpressive::cregex::compile(mask.begin(), mask.end());
    const bool matches = xpressive::regex_match(text.data(), text.data() + text.size(), expression);
    return matches ? MaskMatch::kYes : MaskMatch::kNo;
  } catch (const xpressive::regex_error&) {
    return MaskMatch::kInvalidMask;
  }
}

}  // namespace oxu::drives
