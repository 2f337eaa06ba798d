#include "network_services/idna/look_alikes.h"

#include <unicase.h>
#include <unictype.h>
#include <uninorm.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <new>
#include <optional>

#include <oxu/runtime/text/text_convert.h>

#include "network_services/idna/letter_case.h"

namespace network_services {
namespace {

constexpr std::string_view kEastAsian = "East Asian";

bool IsAmong(std::u32string_view list, char32_t c) { return list.find(c) != list.npos; }

// Empty for what goes with every alphabet, nothing for what doesn't belong in names.
std::optional<std::string_view> AlphabetOf(char32_t c) {
  if (uc_is_property_default_ignorable_code_point(c) || IsAmong(U"ƅɑɡɪ▪▫➖〰\u0337\u0338", c))
    return {};
  if (uc_is_property_emoji(c) || IsAmong(U"-_·ʻʼ", c)) return "";
  if (IsAmong(U"・ー〆", c)) return kEastAsian;
  if (!uc_is_property_xid_continue(c) && !IsAmong(U"׳״་", c)) return {};

  const uc_script_t* const script = uc_script(c);
  const std::string_view name = script ? script->name : "";
  if (name == "Inherited") return "";
  // Small letters without a capital are signs of phonetics: small capitals, clicks and the like.
  if (name == "Latin" && uc_toupper(c) == c && c != U'ß') return {};
  for (const char* const mixed : {"Han", "Hiragana", "Katakana", "Hangul", "Bopomofo"}) {
    if (name == mixed) return kEastAsian;
  }
  // The others that Unicode recommends for names. What it doesn't has whole alphabets like Latin.
  for (const char* const usual :
       {"Latin",      "Cyrillic", "Greek",    "Arabic",  "Armenian", "Bengali",
        "Devanagari", "Ethiopic", "Georgian", "Hebrew",  "Gujarati", "Gurmukhi",
        "Kannada",    "Khmer",    "Lao",      "Myanmar", "Oriya",    "Sinhala",
        "Malayalam",  "Tamil",    "Telugu",   "Thaana",  "Thai",     "Tibetan"}) {
    if (name == usual) return usual;
  }
  return {};
}

// Whether a letter can pass for a Latin one, or for a sign of the URL, among Latin letters.
bool LooksLatin(char32_t c) {
  return IsAmong(U"асԁеһіјӏорԛѕԝхуѵαικνρυωηοτհոսօցզյ", c) ||
         IsAmong(U"・ーノ丿一丨〇\u110B\u1173\u1175", c);
}

// Nobody sees a mark that stands on nothing or on its like, nor the dot on a letter that has one.
bool IsLostMark(char32_t before, char32_t c) {
  return uc_is_general_category_withtable(c, UC_CATEGORY_MASK_M) &&
         (before == 0 || before == c || (c == U'\u0307' && uc_is_property_soft_dotted(before)));
}

}  // namespace

bool IsHidden(char32_t c) {
  return uc_is_property_default_ignorable_code_point(c) && !uc_is_property_join_control(c) &&
         !uc_is_property_variation_selector(c);
}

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

bool IsObscure(std::u16string_view label, bool among_latin) {
  std::string_view foreign;  // the alphabet that isn't Latin
  bool latin = false, looks_latin = true;
  char32_t before = 0;
  for (const char16_t *at = label.data(), *const end = at + label.size(); at != end;) {
    char32_t c = 0;
    at += oxu::text::Utf16CharConverter::Decode(at, end, &c);
    const std::optional<std::string_view> alphabet = AlphabetOf(c);
    if (!alphabet || IsLostMark(before, c)) return true;
    // It joins two of these, and looks like a dot elsewhere.
    if (c == U'·' && (before != U'l' || at == end || *at != u'l')) return true;
    before = c;
    if (*alphabet == "Latin") {
      latin = true;
    } else if (!alphabet->empty()) {
      if (!foreign.empty() && foreign != *alphabet) return true;
      foreign = *alphabet;
      looks_latin &= LooksLatin(c);
    }
  }
  if (foreign.empty()) return false;
  if (foreign == kEastAsian) return latin && looks_latin;
  return latin || (among_latin && looks_latin);
}

}  // namespace network_services
