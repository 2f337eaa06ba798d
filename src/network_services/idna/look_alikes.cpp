#include "network_services/idna/look_alikes.h"

#include <unicase.h>
#include <unictype.h>
#include <uninorm.h>

#include <cstdlib>
#include <memory>
#include <new>
#include <optional>

namespace network_services {
namespace {

constexpr std::string_view kEastAsian = "East Asian";

bool IsAmong(std::u32string_view list, char32_t c) { return list.find(c) != list.npos; }

// Empty for what goes with every alphabet, nothing for what doesn't belong in names.
std::optional<std::string_view> AlphabetOf(char32_t c) {
  // An accent that still stands alone is on a letter that has none: few see it there.
  if (IsAmong(U"ƅɑɡɪꝏ▪▫➖〰", c) || (c >= 0x300 && c < 0x370)) return {};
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
  return IsAmong(U"асԁеһіјӏорԛѕԝхуѵαικνρυωηοτհոսօցզյ০०੦૦୦௦౦೦൦๐໐၀០ഠဝ", c) ||
         IsAmong(U"・ーノ丿一丨〇\u110B\u1173\u1175", c);
}

std::u32string Normalize(uninorm_t form, std::u32string_view text) {
  std::size_t size = 0;
  const std::unique_ptr<std::uint32_t, decltype(&std::free)> normal(
      u32_normalize(form, reinterpret_cast<const std::uint32_t*>(text.data()), text.size(), nullptr,
                    &size),
      &std::free);
  if (!normal) throw std::bad_alloc();
  return {normal.get(), normal.get() + size};
}

}  // namespace

bool IsHidden(char32_t c) {
  return uc_is_general_category_withtable(c, UC_CATEGORY_MASK_Cc) ||
         (uc_is_property_default_ignorable_code_point(c) && !uc_is_property_join_control(c) &&
          !uc_is_property_variation_selector(c));
}

std::u32string AsAsked(std::u32string_view label) {
  std::u32string asked;
  for (const char32_t& typed : label) {
    if (typed == U'ß' || typed == U'ς') {  // "ss" and "σ" are other names
      asked.push_back(typed);
      continue;
    }
    for (const char32_t c : Normalize(UNINORM_NFKD, {&typed, 1})) {
      if (uc_is_property_default_ignorable_code_point(c) && !uc_is_property_join_control(c))
        continue;
      const std::uint32_t letter = c;
      std::uint32_t small[3];
      std::size_t size = std::size(small);
      u32_casefold(&letter, 1, nullptr, nullptr, small, &size);
      asked.append(small, small + size);
    }
  }
  return Normalize(UNINORM_NFKC, asked);
}

bool IsObscure(std::u32string_view label, std::string_view at_home) {
  std::string_view foreign;  // the alphabet that isn't Latin
  bool latin = false, looks_latin = true;
  for (std::size_t at = 0; at < label.size(); ++at) {
    const char32_t c = label[at];
    const std::optional<std::string_view> alphabet = AlphabetOf(c);
    if (!alphabet) return true;
    // Nobody sees a mark that stands on nothing or on its like.
    if (uc_is_general_category_withtable(c, UC_CATEGORY_MASK_M) &&
        (at == 0 || label[at - 1] == c)) {
      return true;
    }
    // It joins two of these, and looks like a dot elsewhere.
    if (c == U'·' && (at == 0 || label.substr(at - 1, 3) != U"l·l")) return true;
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
  return latin || (looks_latin && !at_home.empty() && foreign != at_home);
}

}  // namespace network_services
