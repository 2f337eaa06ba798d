#include "network_services/idna/look_alikes.h"

#include <unictype.h>
#include <uninorm.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <new>

#include <oxu/runtime/text/text_convert.h>

#include "network_services/idna/letter_case.h"

namespace network_services {
namespace {

bool MayBeInName(char32_t c) {
  constexpr std::uint32_t kWordParts = UC_CATEGORY_MASK_L | UC_CATEGORY_MASK_M | UC_CATEGORY_MASK_N;
  constexpr std::u32string_view kJoiners = U"-_·・";
  return !uc_is_property_default_ignorable_code_point(c) &&
         (uc_is_general_category_withtable(c, kWordParts) || uc_is_property_emoji(c) ||
          kJoiners.find(c) != kJoiners.npos);
}

// Of those that may stand beside others; empty for what belongs to all.
std::string_view AlphabetOf(char32_t c) {
  const uc_script_t* const script = uc_script(c);
  const std::string_view name = script ? script->name : "";
  if (name == "Common" || name == "Inherited") return {};
  for (const char* const east_asian : {"Han", "Hiragana", "Katakana", "Hangul", "Bopomofo"}) {
    if (name == east_asian) return "East Asian";
  }
  return name;
}

}  // namespace

std::u16string AsTyped(std::u16string_view label) {
  std::u16string small;
  std::ranges::transform(label, std::back_inserter(small), ToLower);
  std::size_t size = 0;
  const std::unique_ptr<std::uint16_t, decltype(&std::free)> plain(
      u16_normalize(UNINORM_NFKC, reinterpret_cast<const std::uint16_t*>(small.data()),
                    small.size(), nullptr, &size),
      &std::free);
  if (!plain) throw std::bad_alloc();
  return {plain.get(), plain.get() + size};
}

bool IsObscure(std::u16string_view label) {
  std::string_view foreign;  // the alphabet that isn't Latin
  bool latin = false;
  for (const char16_t *at = label.data(), *const end = at + label.size(); at != end;) {
    char32_t c = 0;
    at += oxu::text::Utf16CharConverter::Decode(at, end, &c);
    if (!MayBeInName(c)) return true;
    const std::string_view alphabet = AlphabetOf(c);
    if (alphabet == "Latin") {
      latin = true;
    } else if (!alphabet.empty()) {
      if (!foreign.empty() && foreign != alphabet) return true;
      foreign = alphabet;
    }
  }
  return latin && !foreign.empty() && foreign != "East Asian";
}

bool LooksLatin(std::u16string_view label) {
  constexpr std::u16string_view kLikeLatin = u"асԁеһіјӏорԛѕԝхуѵαικνρυωηοτ0123456789-_";
  return label.find_first_not_of(kLikeLatin) == label.npos;
}

}  // namespace network_services
