/*
 * Copies one URL piece into its normal spelling, under rules that the constructor fixes from the
 * piece's type and the options. Append walks the text: with decoding on, a "%" goes to
 * AppendEscapeSequence, which takes a whole UTF-8 run at once, and other units go to AppendUnit
 * one by one. Both hand readable units to AppendVisibly, which has the last word on what is shown.
 * Nothing carries over between calls, so a run of escapes must reach Append in one call.
 */
#include "network_services/url_normalizer/piece_copier.h"

#include <unicase.h>

#include <optional>

#include <oxu/runtime/text/text_convert.h>

#include "network_services/idna/look_alikes.h"
#include "network_services/url_normalizer/characters.h"

namespace network_services::url_normalizer {
namespace {

constexpr std::size_t kEscapeSize = 3;

bool IsPathOrQuery(Piece type) { return type == Piece::kPath || type == Piece::kQuery; }

// Not in all alphabets: stored URLs have the capitals of the others.
char16_t ToLower(char16_t unit) {
  const bool is_mapped =
      unit <= 0x2CF2 || (unit >= 0xA640 && unit <= 0xA7AA) || (unit >= 0xFF21 && unit <= 0xFF3A);
  return is_mapped ? static_cast<char16_t>(uc_tolower(unit)) : unit;
}

bool IsQuote(char16_t unit) { return unit == '"' || unit == '<' || unit == '>'; }

// How many bytes a UTF-8 sequence claims; one for what begins none.
std::size_t SequenceLength(int lead) {
  return lead < 0xC0 ? 1 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : lead < 0xF8 ? 4 : 1;
}

// The unit that a run of escapes stands for. Sequences of four bytes are never decoded.
std::optional<char16_t> DecodeSequence(std::u16string_view escapes, std::size_t length) {
  // Three bytes give at most 0xFFFF, so the result fits one unit. "%C3%A9" has the lead 0xC3, a
  // length of 2, and gives 0xE9.
  char bytes[3];
  if (length > std::size(bytes) || escapes.size() < length * kEscapeSize) return std::nullopt;
  for (std::size_t index = 0; index < length; ++index) {
    const int byte = EscapedByte(escapes.substr(index * kEscapeSize));
    if (byte < 0) return std::nullopt;
    bytes[index] = static_cast<char>(byte);
  }
  char32_t code_point = 0;
  if (oxu::text::Utf8CharConverter::Decode(bytes, bytes + length, &code_point) != length) {
    return std::nullopt;
  }
  return static_cast<char16_t>(code_point);
}

}  // namespace

// verbatim_ and escape_space_ are read by later initializers, so the fields must keep their order
// of declaration; in_authority_ likewise leans on the order of Piece.
PieceCopier::PieceCopier(Piece type, UrlNormalizeOptions options)
    : decode_(options & option::kDecodeEscapes),
      verbatim_(options & option::kVerbatimPieces),
      lower_case_(!verbatim_ && (type == Piece::kScheme || type == Piece::kHost)),
      in_authority_(type >= Piece::kUserName && type <= Piece::kPort),
      for_people_(options & option::kUnicodeHost),
      escape_space_(IsPathOrQuery(type) && (options & option::kEscapeSpace)),
      plus_as_space_(escape_space_ || (IsPathOrQuery(type) && (options & option::kPlusAsSpace))),
      escape_quotes_(options & option::kEscapeQuotes) {}

void PieceCopier::Append(std::u16string_view text, std::u16string& out) const {
  for (std::size_t at = 0; at < text.size();) {
    if (decode_ && text[at] == '%') {
      at += AppendEscapeSequence(text.substr(at), out);
    } else {
      AppendUnit(text[at++], out);
    }
  }
}

std::size_t PieceCopier::AppendEscapeSequence(std::u16string_view text, std::u16string& out) const {
  const int lead = EscapedByte(text);
  if (lead < 0) {
    out.push_back('%');
    return 1;
  }
  const std::size_t length = SequenceLength(lead);
  // substr stops at the end of the text, so the size returned can be less than claimed and Append
  // does not step past the end.
  const std::u16string_view escapes = text.substr(0, length * kEscapeSize);
  const std::optional<char16_t> unit = DecodeSequence(escapes, length);
  // A decoded unit skips AppendUnit, so "%2B" can give a real plus where a bare "+" becomes a
  // space.
  if (unit && (*unit >= 0x80 || MayDecode(*unit))) {
    AppendVisibly(*unit, out);
  } else {
    // A broken sequence takes in whatever follows, which must not smuggle a quote through.
    for (const char16_t kept : escapes) {
      if (IsQuote(kept)) {
        AppendUnit(kept, out);
      } else {
        out.push_back(verbatim_ ? kept : ToLower(kept));
      }
    }
  }
  return escapes.size();
}

void PieceCopier::AppendUnit(char16_t unit, std::u16string& out) const {
  // First the plus, then the space: with escape_space_ on, "+" thus comes out as "%20".
  if (plus_as_space_ && unit == '+') unit = ' ';
  if ((escape_space_ && unit == ' ') || (escape_quotes_ && IsQuote(unit))) {
    AppendEscape(static_cast<unsigned char>(unit),
                 verbatim_ ? LetterCase::kUpper : LetterCase::kLower, out);
  } else {
    AppendVisibly(lower_case_ ? ToLower(unit) : unit, out);
  }
}

void PieceCopier::AppendVisibly(char16_t unit, std::u16string& out) const {
  if (!for_people_ || !IsHidden(unit)) return out.push_back(unit);
  for (const char byte : oxu::text::ToUtf8Lossy(std::u16string_view(&unit, 1))) {
    AppendEscape(static_cast<unsigned char>(byte), LetterCase::kLower, out);
  }
}

bool PieceCopier::MayDecode(char32_t ascii) const {
  // An escaped "%" stays, or "%2541" would turn into "%41", which reads as another escape.
  if (IsControl(ascii) || IsOneOf(ascii, "#%&=?")) return false;
  if (in_authority_ && EndsOrSplitsAuthority(ascii)) return false;
  return !escape_quotes_ || !IsOneOf(ascii, " !\"$'()*+,/:;<>@[]");
}

}  // namespace network_services::url_normalizer
