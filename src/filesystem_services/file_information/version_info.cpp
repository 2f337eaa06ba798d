/*
 * Turns the raw values of a version block into version numbers, locales and strings. A locale is
 * one 32-bit number, language above code page, and its eight hexadecimal digits name the string
 * table to look in. GetLocaleNames builds on GetLocales, and GetStringsForLocaleName parses such a
 * name and goes on to GetStrings. Outputs are touched after the data has been found, so a failed
 * lookup leaves them as they were.
 */
#include "filesystem_services/file_information/version_info.h"

#include <charconv>

#include <oxu/runtime/text/ascii.h>

#include "filesystem_services/file_information/image_reader.h"
#include "oxu/runtime/trace/failed_call.h"

namespace oxu {
namespace {

constexpr std::size_t kLocaleNameLength = 8;

// Pairs a key in the block with the member it fills, so a further string needs one more row here
// and no change in GetStrings.
constexpr struct {
  std::string_view key;
  wstring_t VersionStrings::*field;
} kStrings[] = {
    {"CompanyName", &VersionStrings::CompanyName},
    {"ProductName", &VersionStrings::ProductName},
    {"FileVersion", &VersionStrings::FileVersion},
    {"ProductVersion", &VersionStrings::ProductVersion},
    {"OriginalFilename", &VersionStrings::OriginalFilename},
    {"FileDescription", &VersionStrings::FileDescription},
};

string_t LocaleName(std::uint32_t locale) {
  string_t name;
  // From the highest four bits down, with leading zeros: 0x040904B0 gives "040904B0".
  for (int shift = 28; shift >= 0; shift -= 4) name += text::kUpperHexDigits[locale >> shift & 15];
  return name;
}

// Two 32-bit numbers, each with its more significant half first.
VersionNumber VersionAt(std::span<const std::uint8_t> bytes, std::size_t at) {
  return {U16(bytes, at + 2), U16(bytes, at), U16(bytes, at + 6), U16(bytes, at + 4)};
}

}  // namespace

result_t VersionInfo::GetFixedVersion(FixedVersion* version) {
  constexpr std::size_t kSize = 52;
  constexpr std::uint32_t kSignature = 0xFEEF04BD;
  const std::span<const std::uint8_t> fixed = block_.QueryBytes({});
  // A missing root gives an empty span and fails the size test, which has to come before the reads
  // at fixed offsets.
  if (fixed.size() < kSize || U32(fixed, 0) != kSignature) return eNotFound;
  *version = {VersionAt(fixed, 8), VersionAt(fixed, 16)};
  return sOk;
}

result_t VersionInfo::GetLocaleNames(vector_t<wstring_t>* names) {
  return Guarded(tracer(), nullptr, [&] {
    vector_t<std::uint32_t> locales;
    const result_t result =
        TraceIfFailed(tracer(), GetLocales(&locales), "GetVersionInfoLocales(intLocales)");
    if (Failed(result)) return result;
    names->clear();
    for (const std::uint32_t locale : locales) names->push_back(text::ToWide(LocaleName(locale)));
    return sOk;
  });
}

result_t VersionInfo::GetLocales(vector_t<std::uint32_t>* locales) {
  return Guarded(tracer(), nullptr, [&] {
    const std::span<const std::uint8_t> pairs = block_.QueryBytes({"VarFileInfo", "Translation"});
    if (pairs.size() < 4) return eNotFound;
    locales->clear();
    for (std::size_t at = 0; at + 4 <= pairs.size(); at += 4) {
      // The language comes first in a pair: 0x0409 and 0x04B0 become 0x040904B0. One to three
      // bytes left over at the end are ignored.
      locales->push_back(std::uint32_t{U16(pairs, at)} << 16 | U16(pairs, at + 2));
    }
    return sOk;
  });
}

result_t VersionInfo::GetStringsForLocaleName(const char16_t* name, VersionStrings* strings) {
  return Guarded(tracer(), nullptr, [&] {
    const string_t digits = text::ToUtf8Lossy(name);
    std::uint32_t locale = 0;
    // Eight digits fill 32 bits exactly, so the number can't overflow. Small letters are accepted
    // too, as GetStrings writes the name anew from the number.
    if (digits.size() != kLocaleNameLength ||
        std::from_chars(digits.begin(), digits.end(), locale, 16).ptr != digits.end()) {
      ThrowCheckFailed();
    }
    return GetStrings(locale, strings);
  });
}

result_t VersionInfo::GetStrings(std::uint32_t locale, VersionStrings* strings) {
  return Guarded(tracer(), nullptr, [&] {
    const string_t table = LocaleName(locale);
    result_t result = eNotFound;
    for (const auto& [key, field] : kStrings) {
      const wstring_t stored = block_.QueryText({"StringFileInfo", table, key});
      const wstring_view_t value = text::Trim(std::u16string_view(stored), text::IsSpace);
      // A string that is missing or blank leaves its field as the caller had it; one string found
      // is enough for sOk.
      if (value.empty()) continue;
      (strings->*field).assign(value);
      result = sOk;
    }
    return result;
  });
}

}  // namespace oxu
