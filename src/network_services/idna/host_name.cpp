/*
 * Converts host names label by label between Unicode and the "xn--" form. ConvertLabels splits the
 * host, checks lengths and joins the results with ".", while an append function passed to it
 * converts one label. The form for people builds on both directions: it makes the ASCII label
 * first, decodes it again, and shows the Unicode only if that reads as what it is. Punycode itself
 * and the judgement of characters come from the neighbouring modules.
 */
#include "network_services/idna/host_name.h"

#include <algorithm>

#include <oxu/runtime/text/ascii.h>
#include <oxu/runtime/text/text_convert.h>

#include "network_services/idna/look_alikes.h"
#include "network_services/idna/punycode.h"

namespace network_services {

using namespace oxu;
using text::Utf16CharConverter;

namespace {

constexpr std::u16string_view kAcePrefix = u"xn--";
constexpr std::u16string_view kFullStops = u".\u3002\uFF0E\uFF61";
constexpr std::size_t kLongestLabel = 256;
// More than ConvertLabels lets arise: a label has at most 256 units, and a decoded character takes
// at least one of them.
constexpr std::size_t kLongestDecodedLabel = 1024;

std::u32string ToCodePoints(std::u16string_view text) {
  std::u32string code_points;
  for (const char16_t *at = text.data(), *const end = at + text.size(); at != end;) {
    char32_t code_point = 0;
    at += Utf16CharConverter::Decode(at, end, &code_point);
    code_points.push_back(code_point);
  }
  return code_points;
}

bool AppendAsciiLabel(std::u16string_view label, std::u16string* out) {
  // ASCII labels pass unchanged, capitals and an existing "xn--" included.
  if (IsAscii(label)) {
    out->append(label);
    return true;
  }
  const std::u32string typed = ToCodePoints(label);
  std::u32string name = AsAsked(typed);
  // Signs that only look like these must not become them.
  if (name.find_first_of(U" #%./:?@[\\]") != name.npos) name = typed;
  if (name.size() > kLongestLabel) return false;
  std::string ascii(name.begin(), name.end());
  // Folding may leave pure ASCII, which needs no prefix: fullwidth "ＡＢＣ" becomes "abc". "Bücher"
  // becomes "bücher" and then "xn--bcher-kva".
  if (std::ranges::any_of(name, [](char32_t c) { return c >= 0x80; })) {
    if (PunycodeEncode(name, kLongestLabel, &ascii) != PunycodeStatus::kSuccess) return false;
    out->append(kAcePrefix);
  }
  out->append(ascii.begin(), ascii.end());
  return true;
}

bool AppendUnicodeLabel(std::u16string_view label, std::u16string* out) {
  if (label.size() <= kAcePrefix.size() || !StartsWithAcePrefix(label)) {
    out->append(label);
    return true;
  }
  // Cut down to bytes, other characters could turn into delimiters.
  if (!IsAscii(label)) return false;
  const std::string ascii(label.begin() + kAcePrefix.size(), label.end());
  std::u32string code_points;
  if (PunycodeDecode(ascii, kLongestDecodedLabel, &code_points) != PunycodeStatus::kSuccess) {
    return false;
  }
  // The output already holds earlier labels, so the checks below must look at this label's part
  // alone.
  const std::size_t start = out->size();
  for (const char32_t code_point : code_points) {
    char16_t units[2];
    const std::size_t count = Utf16CharConverter::Encode(code_point, units);
    if (count == 0) return false;
    out->append(units, count);
  }
  // No label is encoded to these, which would pass for another host: "xn--bank-" for "bank".
  const std::u16string_view decoded = std::u16string_view(*out).substr(start);
  return !IsAscii(decoded) && decoded.find_first_of(kFullStops) == decoded.npos;
}

// In Unicode, if the name that is asked for reads as what it is.
bool AppendLabelForPeople(std::u16string_view label, std::string_view at_home,
                          std::u16string* out) {
  const std::size_t start = out->size();
  // The ASCII form goes out first and stays there unless the Unicode form passes every check
  // below, so a label that can't be decoded is shown as "xn--" and isn't an error.
  if (!AppendAsciiLabel(label, out)) return false;
  std::u16string small(*out, start), unicode;
  if (!StartsWithAcePrefix(small)) return true;
  // Punycode digits mean the same in either case, so "xn--BCHER-KVA" can be shown as "bücher". The
  // change is made on a copy: a label that stays in ASCII keeps its capitals.
  std::ranges::transform(small, small.begin(), text::ToLowerAscii);
  if (!AppendUnicodeLabel(small, &unicode)) return true;
  const std::u32string name = ToCodePoints(unicode);
  if (AsAsked(name) == name && !IsObscure(name, at_home)) out->replace(start, out->npos, unicode);
  return true;
}

template <class Append>
result_t ConvertLabels(std::u16string_view host, std::u16string_view separators, Append append,
                       std::u16string* out) {
  // Since this comes before the host is read, `host` must not point into `*out`.
  out->clear();
  // Whoever took the result as C text would see another name.
  if (host.empty() || host.find(u'\0') != host.npos) return eUnspecified;
  for (;;) {
    const std::u16string_view label = host.substr(0, host.find_first_of(separators));
    if (label.size() > kLongestLabel) return eOutOfSpace;
    if (!append(label, out)) return eUnspecified;
    // The last label is the one that takes up the rest. A final dot leaves an empty last label, so
    // "a." stays "a.". The output can be empty here if the host had nothing but ignorable
    // characters, such as a soft hyphen.
    if (label.size() == host.size()) return out->empty() ? eUnspecified : sOk;
    out->push_back(u'.');
    host.remove_prefix(label.size() + 1);
  }
}

}  // namespace

result_t HostToAscii(std::u16string_view host, std::u16string* out) {
  return ConvertLabels(host, kFullStops, AppendAsciiLabel, out);
}

result_t HostToUnicode(std::u16string_view host, std::u16string* out) {
  return ConvertLabels(host, u".", AppendUnicodeLabel, out);
}

result_t HostForPeople(std::u16string_view host, std::u16string* out) {
  // A final dot is skipped to find the last label: "shop.GR." gives "GR" and so "Greek",
  // "shop.com" gives "Latin". A last label in Unicode or "xn--" form gives an empty name, which
  // lets any alphabet be at home.
  const std::u16string_view name = host.substr(0, host.find_last_not_of(kFullStops) + 1);
  const std::u16string_view last = name.substr(name.find_last_of(kFullStops) + 1);
  const bool greek = std::ranges::equal(last, std::string_view("gr"), {}, text::ToLowerAscii);
  const bool latin = IsAscii(last) && !StartsWithAcePrefix(last);
  const std::string_view at_home = greek ? "Greek" : latin ? "Latin" : "";
  const auto append = [at_home](std::u16string_view label, std::u16string* shown) {
    return AppendLabelForPeople(label, at_home, shown);
  };
  return ConvertLabels(host, kFullStops, append, out);
}

bool IsAscii(std::u16string_view text) {
  return std::ranges::all_of(text, [](char16_t unit) { return unit < 0x80; });
}

bool StartsWithAcePrefix(std::u16string_view text) {
  return text.size() >= kAcePrefix.size() && (text[0] | 0x20) == 'x' && (text[1] | 0x20) == 'n' &&
         text[2] == '-' && text[3] == '-';
}

}  // namespace network_services
