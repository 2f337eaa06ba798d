/*
 * Matches the beginning of the environment's locale against a table of language numbers. The first
 * variable that is set and not empty decides alone.
 */
#include "platform/process/language.h"

#include <string_view>

#include "platform/process/environment.h"

namespace oxu::platform {
namespace {

constexpr std::uint16_t kAmericanEnglish = 0x0409;

// The first beginning that fits counts.
constexpr struct {
  // A longer beginning must stand before the shorter one that also fits: with "pt_" first,
  // "pt_BR.UTF-8" would get 0x0816 instead of 0x0416.
  std::u16string_view locale;
  std::uint16_t id;
} kLanguages[] = {
    {u"ar_", 0x0401},   {u"bg_", 0x0402},   {u"cs_", 0x0405}, {u"da_", 0x0406},   {u"de_", 0x0407},
    {u"el_", 0x0408},   {u"en_GB", 0x0809}, {u"es_", 0x0C0A}, {u"fi_", 0x040B},   {u"fr_", 0x040C},
    {u"he_", 0x040D},   {u"hu_", 0x040E},   {u"it_", 0x0410}, {u"ja_", 0x0411},   {u"ko_", 0x0412},
    {u"nb_", 0x0414},   {u"nl_", 0x0413},   {u"pl_", 0x0415}, {u"pt_BR", 0x0416}, {u"pt_", 0x0816},
    {u"ro_", 0x0418},   {u"ru_", 0x0419},   {u"sv_", 0x041D}, {u"tr_", 0x041F},   {u"uk_", 0x0422},
    {u"zh_TW", 0x0404}, {u"zh_", 0x0804},
};

}  // namespace

std::uint16_t SystemLanguageId() {
  for (const char16_t* variable : {u"LC_ALL", u"LC_MESSAGES", u"LANG"}) {
    const std::optional<std::u16string> locale = EnvironmentVariable(variable);
    if (!locale || locale->empty()) continue;
    for (const auto& language : kLanguages) {
      if (locale->starts_with(language.locale)) return language.id;
    }
    // Reached when the deciding locale has no entry: LC_ALL=C with LANG=de_DE.UTF-8 gives American
    // English, not German.
    break;
  }
  return kAmericanEnglish;
}

}  // namespace oxu::platform
