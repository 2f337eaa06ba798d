/*
 * Converts bytes to uuencoded lines and back, with `line_` carrying an unfinished line from one
 * write() to the next. The encoder writes a line for every 45 bytes; its finish() adds the short
 * one, the empty one and the end line. The decoder gathers a line with its break, and
 * completeLine() then takes it as begin line, end line or data. Begin and end lines are kept in
 * `info_`, where an encoder given the same info finds them.
 */
#include "mime_parser/codecs/uuencode.h"

#include <utility>

#include "mime_parser/codecs/characters.h"

namespace Encoding {
namespace {

constexpr std::size_t kUuLineBytes = 45;
// A multiple of 4, so that a line that was cut here is never taken for data.
constexpr std::size_t kLongestUuLine = 4096;

// Zero becomes a grave accent, not a blank that might get lost at the end of a line; the decoder's
// mask turns both into 0.
char uuCharacter(std::size_t value) { return value == 0 ? '`' : static_cast<char>(value + ' '); }

}  // namespace

bool isUuEndLine(std::string_view line) {
  return mime::take(line, "end") && mime::consistsOf(line, mime::isSpaceOrNul);
}

void UuEncoder::write(std::string_view bytes) {
  if (!bytes.empty() && !std::exchange(begun_, true)) {
    out_ = info_.uuBeginLine.empty() ? "begin 644 unknownUUEAttachment\r\n" : info_.uuBeginLine;
  }
  while (!bytes.empty()) {
    const std::string_view piece = bytes.substr(0, kUuLineBytes - line_.size());
    bytes.remove_prefix(piece.size());
    line_ += piece;
    if (line_.size() == kUuLineBytes) encodeLine();
  }
  drain();
}

void UuEncoder::finish() {
  if (!line_.empty()) encodeLine();
  encodeLine();  // the empty one
  out_ += info_.uuEndLine.empty() ? "end\r\n" : info_.uuEndLine;
  drain();
}

void UuEncoder::encodeLine() {
  // The length must be written before the padding changes it. The single byte "A" gives "!" for 1,
  // then 41 00 00 as the values 16, 16, 0, 0: "!00``".
  out_ += uuCharacter(line_.size());
  line_.resize((line_.size() + 2) / 3 * 3);
  for (std::size_t at = 0; at < line_.size(); at += 3) {
    const auto* const bytes = reinterpret_cast<const unsigned char*>(&line_[at]);
    const std::uint32_t group = bytes[0] << 16 | bytes[1] << 8 | bytes[2];
    for (int shift = 18; shift >= 0; shift -= 6) out_ += uuCharacter(group >> shift & 63);
  }
  out_ += "\r\n";
  line_.clear();
}

void UuDecoder::write(std::string_view bytes) {
  while (!bytes.empty() && !ended_) {
    // A line is complete only when the next one begins, because its CR and LF may come in
    // different blocks.
    if (!lineBreak_.empty() && !mime::isBreak(bytes.front())) {
      completeLine();
      continue;
    }
    gather(line_, mime::takeWhile(bytes, [](char c) { return !mime::isBreak(c); }));
    gather(lineBreak_, mime::takeWhile(bytes, mime::isBreak));
  }
  info_.uuTrailerSize += bytes.size();
  info_.lossy |= !bytes.empty();
  drain();
}

void UuDecoder::finish() {
  if (!ended_) completeLine();
  drain();
}

void UuDecoder::gather(std::string& held, std::string_view bytes) {
  const std::size_t left = kLongestUuLine - held.size();
  info_.lossy |= bytes.size() > left;
  held += bytes.substr(0, left);
}

void UuDecoder::completeLine() {
  if (isUuEndLine(line_)) {
    info_.uuEndLine = line_ + lineBreak_;
    ended_ = true;
  } else if (firstLine_ && line_.starts_with("begin")) {
    info_.uuBeginLine = line_ + lineBreak_;
  } else if (!decodeLine() && !line_.empty() && line_ != "`" && line_ != " ") {
    info_.lossy = true;
  }
  firstLine_ = false;
  line_.clear();
  lineBreak_.clear();
}

bool UuDecoder::decodeLine() {
  // A length character and whole groups of four, at least one; skipped characters count here, too.
  if (line_.size() <= 4 || line_.size() % 4 != 1) return false;
  const int count = static_cast<unsigned char>(line_.front()) - ' ';
  if (count <= 0 || (count > 63 && !(flags_ & uuAnyLength))) return false;

  const std::size_t start = out_.size();
  std::uint32_t group = 0;
  int held = 0;
  for (const unsigned char c : std::string_view(line_).substr(1)) {
    if (c < ' ' && !(flags_ & uuControlChars)) continue;
    if (c == ' ' && (flags_ & uuSkipSpaces)) continue;
    group = group << 6 | ((c + ' ') & 63);
    if (++held % 4 != 0) continue;
    for (int shift = 16; shift >= 0; shift -= 8) out_ += static_cast<char>(group >> shift);
  }

  // What lies beyond the count must be padding.
  const std::size_t end = start + count;
  // If the length is wrong, the whole line is taken back. "#86)C" gives the three bytes "abc", but
  // with a length character for 2 the "c" would lie beyond the count, and nothing is kept.
  const bool fits = out_.size() >= end && out_.find_first_not_of('\0', end) == out_.npos;
  out_.resize(fits ? end : start);
  return fits;
}

}  // namespace Encoding
