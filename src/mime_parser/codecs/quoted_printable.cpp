/*
 * Converts bytes to quoted-printable and back, block by block; finish() must follow the last
 * write() to put out what is still held. The encoder keeps the start of its input until it knows
 * whether that is text, then sends each byte through encode(), which chooses a literal or an
 * escape, and advance(), which puts in soft breaks. The decoder runs decodeStretch() over plain
 * input and falls back on decode(), a state machine, where a byte's meaning depends on its
 * neighbours. What may yet be dropped waits in `held_`, from one block to the next if need be.
 */
#include "mime_parser/codecs/quoted_printable.h"

#include <cstring>
#include <utility>

#include <oxu/runtime/text/ascii.h>

#include "mime_parser/codecs/characters.h"

namespace Encoding {
namespace {

constexpr std::size_t kLookAheadSize = 8192;
constexpr int kLastColumn = 75;

// What is no hex digit has a negative value, and the sign survives the shift and the OR, so one
// test of the combined value covers both digits.
constexpr auto kHexValues = [] {
  std::array<std::int8_t, 256> values{};
  for (int c = 0; c < 256; ++c) values[c] = static_cast<std::int8_t>(oxu::text::HexDigitValue(c));
  return values;
}();

// Whether eight bytes all stand for themselves: each test leaves the top bit of a byte that fails.
bool areLiterals(const unsigned char* bytes) {
  constexpr std::uint64_t kOnes = 0x0101010101010101;
  std::uint64_t word;
  std::memcpy(&word, bytes, sizeof word);
  // Borrows and carries can cross into the next byte, but they start only at a byte that fails
  // itself, so the answer for all eight stays right. An equals sign, for example, becomes 0 by the
  // XOR and 0xFF by the subtraction.
  const std::uint64_t control = word - kOnes * ' ';
  const std::uint64_t high = word | (word + kOnes);
  const std::uint64_t equals = (word ^ kOnes * '=') - kOnes;
  return ((control | high | equals) & kOnes * 0x80) == 0;
}

// Decodes while no state is needed, which is nearly always. Blanks that may turn out to end a line
// are left in the input.
char* decodeStretch(const unsigned char*& from, const unsigned char* end, char* out) {
  const unsigned char* in = from;
  for (;;) {
    const unsigned char* const run = in;
    for (; end - in >= 8 && areLiterals(in); in += 8, out += 8) std::memcpy(out, in, 8);
    while (in != end && *in >= ' ' && *in < 0x7F && *in != '=') *out++ = static_cast<char>(*in++);
    // Blanks before a valid escape or a soft break don't end a line and may stay written. Before
    // anything else, or when too few bytes are left to tell, they are given back, so that the
    // caller holds them.
    if (end - in < 3 || *in != '=') {
      while (in != run && in[-1] == ' ') --in, --out;
      break;
    }
    if (const int value = kHexValues[in[1]] << 4 | kHexValues[in[2]]; value >= 0) {
      *out++ = static_cast<char>(value);
    } else if (in[1] != '\r' || in[2] != '\n') {
      break;
    }
    in += 3;
  }
  from = in;
  return out;
}

}  // namespace

void QuotedPrintableEncoder::write(std::string_view bytes) {
  if (!detected_) {
    std::string_view window = bytes.substr(0, kLookAheadSize - lookAhead_.size());
    const std::string_view text = mime::takeWhile(
        window, [](unsigned char c) { return mime::isVisible(c) || mime::IsSpace(c); });
    lookAhead_ += text;
    bytes.remove_prefix(text.size());
    // A window with a byte left over holds something that is not text, which settles the matter at
    // once; otherwise the decision waits for 8192 bytes or finish().
    text_ = window.empty();
    if (text_ && lookAhead_.size() < kLookAheadSize) return;
    encodeLookAhead();
  }
  for (const char c : bytes) encode(c);
  drain();
}

void QuotedPrintableEncoder::finish() {
  if (!detected_) encodeLookAhead();
  if (heldCr_) putEscaped('\r');
  drain();
}

void QuotedPrintableEncoder::encodeLookAhead() {
  detected_ = true;
  for (const char c : lookAhead_) encode(c);
}

void QuotedPrintableEncoder::encode(unsigned char c) {
  if (std::exchange(heldCr_, false)) {
    if (c == '\n') {
      putLiteral('\r');
      // Bypasses advance(), which could put a soft break between CR and LF. The column may so
      // reach 76, and the next character then starts with a soft break.
      out_ += '\n';  // never after a soft break
      ++column_;
      lineLength_ = 0;
      return;
    }
    putEscaped('\r');  // a decoder would drop it
  }
  // Two hyphens at the start of a line could be taken for a delimiter of the enclosing multipart.
  const bool secondHyphen = c == '-' && previous_ == '-' && lineLength_ == 1;
  if (text_ && c == '\r') {
    heldCr_ = true;
  } else if (text_ && c == '\n') {
    putLiteral('\n');
    lineLength_ = 0;
  } else if (mime::isVisible(c) && c != '.' && c != '=' && !secondHyphen) {
    putLiteral(static_cast<char>(c));
  } else {
    putEscaped(c);
  }
  previous_ = static_cast<char>(c);
}

void QuotedPrintableEncoder::putLiteral(char c) {
  advance(1);
  out_ += c;
}

void QuotedPrintableEncoder::putEscaped(unsigned char c) {
  advance(3);
  out_ += {'=', oxu::text::kUpperHexDigits[c >> 4], oxu::text::kUpperHexDigits[c & 15]};
}

void QuotedPrintableEncoder::advance(int width) {
  // Breaks before the whole width, so an escape is never split: at column 73 an escape would end
  // at 76, so it moves to the next line. The equals sign of the break is the 76th character at
  // most.
  if (column_ + width > kLastColumn) {
    out_ += "=\r\n";
    column_ = lineLength_ = 0;
  }
  column_ += width;
  lineLength_ += width;
}

QuotedPrintableDecoder::QuotedPrintableDecoder(ByteSink& target, mime::EncodingInfo* info,
                                               std::uint32_t flags)
    : Stage(target, info, flags) {
  info_.qpFlag = flags & setQpFlag;
}

void QuotedPrintableDecoder::write(std::string_view bytes) {
  const auto* in = reinterpret_cast<const unsigned char*>(bytes.data());
  const auto* const end = in + bytes.size();
  // Each input byte yields at most one byte besides the held ones, except that with keepCr a line
  // feed may also bring the CR that ended the block before; the extra byte is for that.
  char* out = room(bytes.size() + heldCount_ + 1);
  while (in != end) {
    if (state_ == State::kNormal && heldCount_ == 0) {
      out = decodeStretch(in, end, out);
      while (in != end && *in == ' ') out = hold(static_cast<char>(*in++), out);
      if (in == end) break;
    }
    out = decode(*in++, out);
  }
  drain(out);
}

void QuotedPrintableDecoder::finish() {
  // The pending CR itself is not in `held_` and is lost here. Blanks or an unfinished escape at
  // the end of the input are held, and go out as they stand.
  if (state_ == State::kAfterCr) info_.lossy = true;
  drain(release(room(heldCount_)));
}

char* QuotedPrintableDecoder::decode(unsigned char c, char* out) {
  if (c > 0x7E) {
    info_.lossy = true;
    return out;
  }
  switch (state_) {
    case State::kNormal:
      break;
    case State::kAfterCr:
      if (c == '\r') {
        extraCr_ = true;
        return hold('\r', out);
      }
      // Drops the blanks before the CR and the further CRs after it, whether or not a line feed
      // follows.
      heldCount_ = 0;
      if (c != '\n') {
        info_.lossy = true;
        break;
      }
      info_.sawCrLf = true;
      info_.sawExtraCr |= extraCr_;
      state_ = State::kNormal;
      if (flags_ & keepCr) *out++ = '\r';
      *out++ = '\n';
      return out;
    case State::kAfterEquals:
      if (kHexValues[c] >= 0) {
        if (heldCount_ == 1) return hold(static_cast<char>(c), out);
        *out++ = static_cast<char>(oxu::text::HexDigitValue(held_[1]) << 4 | kHexValues[c]);
        heldCount_ = 0;
        state_ = State::kNormal;
        return out;
      }
      // One digit without a second, as in "=4x": the "=4" goes out as text, and the current byte
      // is decoded afresh, since it may begin an escape of its own.
      if (heldCount_ == 2) {
        out = release(out);
        break;
      }
      state_ = State::kSoftBreak;
      [[fallthrough]];
    case State::kSoftBreak:
      if (mime::isBlank(c) || c == '\r') return hold(static_cast<char>(c), out);
      if (c == '\n') {
        heldCount_ = 0;
        state_ = State::kNormal;
        return out;
      }
      out = release(out);
      break;
  }
  return decodeNormal(c, out);
}

char* QuotedPrintableDecoder::decodeNormal(unsigned char c, char* out) {
  state_ = State::kNormal;
  switch (c) {
    case ' ':
    case '\t':
      return hold(static_cast<char>(c), out);
    case '\r':
      state_ = State::kAfterCr;
      extraCr_ = false;
      return out;
    case '=':
      state_ = State::kAfterEquals;
      return hold('=', release(out));
    case '\n':
      info_.sawBareLf = true;
      heldCount_ = 0;
      break;
    default:
      out = release(out);
  }
  *out++ = static_cast<char>(c);
  return out;
}

char* QuotedPrintableDecoder::hold(char c, char* out) {
  // A full buffer is written out rather than dropped, so of a very long run of blanks at the end
  // of a line only the part after the last 256 can still go.
  held_[heldCount_++] = c;
  return heldCount_ == kHoldSize ? release(out) : out;
}

char* QuotedPrintableDecoder::release(char* out) {
  return std::copy_n(held_.data(), std::exchange(heldCount_, 0), out);
}

}  // namespace Encoding
