/*
 * Tells package formats by searching the text for known type strings. An Office document can get
 * two formats, an exact one and a general one, and only those that the request wants enter the
 * answer. The exact one is sought in a copy without the Default elements, except that binary
 * workbooks are also sought in the whole text.
 */
#include "format_recognizer/archives/zip/content_types.h"

#include <optional>
#include <string>

namespace format_recognizer {
namespace {

bool IsAppPackage(Bytes text) {
  constexpr std::string_view kPrefix = "application/vnd.ms-appx.";
  // Only the first type with the prefix is tested.
  const Bytes type = text.From(text.Find(kPrefix)).From(kPrefix.size());
  return type.Matches(0, "manifest+xml") || type.Matches(0, "blockmap+xml") ||
         type.Matches(0, "signature");
}

// Defaults give the types of embedded documents, which say nothing of the package itself.
std::string WithoutDefaults(Bytes text) {
  std::string rest;
  while (!text.empty()) {
    // Each round keeps what precedes the next default and drops the element up to its ">":
    // `<Types><Default a="b"/><Override/>` becomes `<Types><Override/>`.
    const std::uint64_t element = text.Find("<Default");
    rest += text.First(element).text();
    text = text.From(element);
    text = text.From(text.Find(">")).From(1);
  }
  return rest;
}

// Excel names the type of a binary workbook in a default. That of an embedded one ends otherwise.
bool IsBinaryWorkbook(Bytes text) {
  constexpr std::string_view kType = "application/vnd.ms-excel.sheet.binary";
  for (auto at = text.Find(kType); at != Bytes::kNowhere; at = text.Find(kType, at + 1)) {
    // An embedded workbook's type is passed over and the search goes on; any other ending, even
    // ".macroEnabled.main+xml", settles it.
    if (!text.Matches(at + kType.size(), ".macroEnabled.12")) return true;
  }
  return false;
}

// `text` is `all` without its defaults.
std::optional<Format> FindOfficeFormat(Bytes text, Bytes all, bool macro) {
  // Plain, template, with macros, template with macros.
  constexpr Format kWord[] = {MSOfficeDocx, MSOfficeDotx, MSOfficeDocm, MSOfficeDotm};
  constexpr Format kExcel[] = {MSOfficeXlsx, MSOfficeXltx, MSOfficeXlsm, MSOfficeXltm};
  constexpr Format kPowerPoint[] = {MSOfficePptx, MSOfficePotx, MSOfficePptm, MSOfficePotm};
  // Index into the three tables: a template with macros gives 2 + 1 = 3, which is MSOfficeDotm for
  // Word.
  const int variant = (macro ? 2 : 0) + (text.Contains("template") ? 1 : 0);

  if (text.Contains("application/vnd.openxmlformats-officedocument.wordprocessingml")) {
    return kWord[variant];
  }
  // Must precede the spreadsheetml test, or a binary workbook that also names such a type would
  // pass for one of kExcel.
  if (text.Contains("application/vnd.ms-excel.sheet.binary") || IsBinaryWorkbook(all)) {
    return MSOfficeXlsb;
  }
  if (text.Contains("application/vnd.openxmlformats-officedocument.spreadsheetml")) {
    return text.Contains("application/vnd.ms-excel.addin") ? MSOfficeXlam : kExcel[variant];
  }
  if (text.Contains("application/vnd.openxmlformats-officedocument.presentationml")) {
    if (!text.Contains("slideshow")) return kPowerPoint[variant];
    return macro ? MSOfficePpsm : MSOfficePpsx;
  }
  return std::nullopt;
}

}  // namespace

Answer ClassifyContentTypes(Bytes text, const Request& request, std::uint32_t confidence) {
  Answer answer;
  const auto add = [&](Format format) {
    if (request.Wants(format)) answer.PutInFront(format, confidence);
  };

  if (IsAppPackage(text)) add(ExecutableAppx);
  if (text.Contains("application/vnd.openxmlformats-officedocument")) {
    // Looked for in the defaults too, unlike "template" and the other types.
    const bool macro = text.Contains("macroEnabled");
    const std::string rest = WithoutDefaults(text);
    // The exact format goes in before the general one, because each addition is put in front of
    // the earlier ones.
    if (const auto format = FindOfficeFormat(Bytes(rest), text, macro)) add(*format);
    add(macro ? OfficeMSOfficeMacro : OfficeOpenxml);
  } else if (text.Contains("application/vnd.ms-package.xps")) {
    add(OfficeXps);
  }
  return answer;
}

}  // namespace format_recognizer
