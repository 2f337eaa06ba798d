// Quoted-printable (RFC 2045).
#pragma once

#include "mime_parser/codecs/stage.h"

namespace Encoding {

// Line breaks stay as they are when the first 8192 bytes are ASCII text, and are escaped otherwise.
// Blanks and full stops are always escaped. Soft breaks come every 75 characters, counted across
// the hard ones.
class QuotedPrintableEncoder final : public Stage {
 public:
  using Stage::Stage;
  void write(std::string_view bytes) override;
  void finish() override;

 private:
  void encodeLookAhead();
  void encode(unsigned char c);
  void putLiteral(char c);
  void putEscaped(unsigned char c);
  void advance(int width);

  std::string lookAhead_;
  bool detected_ = false;
  bool text_ = true;
  bool heldCr_ = false;  // until the next byte tells whether it begins a line break
  int column_ = 0;
  int lineLength_ = 0;
  char previous_ = 0;
};

// Drops blanks at the end of a line, a CR without LF, and bytes above 0x7E. What is no valid escape
// stays as it stands.
class QuotedPrintableDecoder final : public Stage {
 public:
  QuotedPrintableDecoder(ByteSink& target, mime::EncodingInfo* info, std::uint32_t flags);
  void write(std::string_view bytes) override;
  void finish() override;

 private:
  enum class State { kNormal, kAfterCr, kAfterEquals, kSoftBreak };
  static constexpr std::size_t kHoldSize = 256;

  char* decode(unsigned char c, char* out);
  char* decodeNormal(unsigned char c, char* out);
  char* hold(char c, char* out);
  char* release(char* out);

  State state_ = State::kNormal;
  std::array<char, kHoldSize> held_;
  std::size_t heldCount_ = 0;
  bool extraCr_ = false;
};

}  // namespace Encoding
