// Whether data is text, and of which kind, by its first 4096 bytes.

#include <oxu/runtime/text/string_view.h>

#include "format_recognizer/text/csv_score.h"
#include "format_recognizer/text/text_agents.h"
#include "format_recognizer/text/text_probes.h"

namespace format_recognizer {
namespace {

constexpr std::uint32_t kWindowSize = 4096;
constexpr std::uint32_t kEnoughToGuess = 256;
constexpr std::string_view kUtf8Mark = "\xEF\xBB\xBF";

// UTF-16 and UTF-32 in both byte orders: the little-endian mark of UTF-32 begins with that of
// UTF-16.
bool HasWideMark(Bytes data) {
  return data.Matches(0, "\xFE\xFF") || data.Matches(0, "\xFF\xFE") ||
         data.Matches(0, "\0\0\xFE\xFF"sv);
}

// A few zeros are tolerated: one for every 200 bytes of `extent`.
bool IsBinary(Bytes text, std::uint64_t extent) {
  std::uint64_t zeros_left = extent / 200;
  for (const std::uint8_t byte : text) {
    if (byte >= ' ' || byte == '\t' || byte == '\n' || byte == '\f' || byte == '\r') continue;
    // Other control bytes are binary at once. Of 4096 bytes 20 zeros pass and the 21st doesn't;
    // below 200 bytes the first one fails.
    if (byte != 0 || zeros_left-- == 0) return true;
  }
  return false;
}

// With its empty line; all of the text when there is none.
Bytes HeaderOf(Bytes text) {
  constexpr std::string_view kEnd = "\r\n\r\n";
  const std::uint64_t end = text.Find(kEnd);
  return end == Bytes::kNowhere ? text : text.First(end + kEnd.size());
}

Bytes SkipSpaces(Bytes text) { return text.From(text.text().find_first_not_of(" \t\n\v\f\r")); }

Bytes SkipPast(Bytes text, std::string_view end) {
  return text.From(text.Find(end)).From(end.size());
}

bool BeginsWith(Bytes text, std::string_view beginning) {
  return oxu::text::StartsWithIgnoreCaseAscii(text.text(), beginning);
}

// Whether only declarations and comments come before the HTML element or its document type.
bool IsHtmlDocument(Bytes text) {
  constexpr std::string_view kComment = "<!--";
  constexpr std::string_view kDocumentType = "<!doctype";
  for (;;) {
    text = SkipSpaces(text);
    if (BeginsWith(text, "<?") || BeginsWith(text, "<meta")) {
      text = SkipPast(text, ">");
    } else if (BeginsWith(text, kComment)) {
      // The opening is dropped first, since "<!-->" has "-->" in it and would end itself.
      text = SkipPast(text.From(kComment.size()), "-->");
    } else if (BeginsWith(text, kDocumentType)) {
      const Bytes rest = text.From(kDocumentType.size());
      const Bytes type = SkipSpaces(rest);
      // There must be a space before the type, so "<!doctypehtml" fails.
      return type.size() < rest.size() && BeginsWith(type, "html");
    } else {
      return BeginsWith(text, "<html");
    }
  }
}

Answer Recognize(Bytes data, const Request& request) {
  if (data.size() < 4) return request.ShortInput();
  // Wide text often has many zeros and would fail as binary, so it is answered by its mark alone.
  if (HasWideMark(data)) return request.IfWanted(GeneralTxt, 20);
  const Bytes text = data.Part(data.Matches(0, kUtf8Mark) ? kUtf8Mark.size() : 0, kWindowSize);
  const Bytes header = HeaderOf(text);
  // Only the header is tested yet, since the body of a mail is exempt; its zeros are measured by
  // the whole text. This goes before the test of size, so that binary data is refused without
  // waiting.
  if (IsBinary(header, text.size())) return eNotMatched;
  if (request.partial && text.size() < kEnoughToGuess) return eBufferTooSmall;

  Answer answer;
  if (request.partial && text.size() < kWindowSize) answer.MarkPartial();
  const auto add = [&](Format format, std::uint32_t confidence) {
    // A format that isn't wanted is dropped, but still ends the search below.
    if (request.Wants(format)) answer.PutInFront(format, confidence);
  };

  // The first test that finds something decides, from mail through the known kinds and CSV to
  // plain text.
  if (const auto mail = ProbeMailHeader(header.text())) {
    add(*mail, 90);  // the body of a mail may be anything
  } else if (const Bytes body = text.From(header.size()); IsBinary(body, body.size())) {
    // Without an empty line the header was the whole text, and the body is empty and passes.
    return eNotMatched;
  } else if (const auto format = ProbeText(text.text()); format == ExecutableScripts) {
    add(*format, 100);
  } else if (format) {
    // Added first, and so placed behind the format that comes next.
    if (IsHtmlDocument(text)) add(GeneralHtmlStrict, 90);
    add(*format, 90);
  } else if (const std::uint32_t score = ScoreCsv(text.text())) {
    add(GeneralCsv, score);
  } else {
    // Also reached when ScoreCsv finds nothing regular and gives 0.
    add(GeneralTxt, 20);
  }
  return answer;
}

consteval Terms TextTerms(std::uint32_t subformat, std::uint8_t accuracy) {
  return {subformat, 4, kWindowSize, kLastResortCost, accuracy};
}

constexpr auto kCapabilities = Capabilities({GeneralTxt, GeneralCsv, GeneralHtml, GeneralHtmlStrict,
                                             GeneralXml, OfficeEml, OfficeVdx, TextMht},
                                            TextTerms(0, 75)) +
                               Capabilities({ExecutableVbs, ExecutableBat}, TextTerms(1, 75)) +
                               Capabilities({ExecutableScripts}, TextTerms(1, 100));

}  // namespace

// The window is counted from behind the UTF-8 mark, so up to 3 + 4096 bytes are used.
constinit const Agent TextAgent{kCapabilities, Recognize, nullptr, kUtf8Mark.size() + kWindowSize};

}  // namespace format_recognizer
