// Base64 for bodies (RFC 2045).
#pragma once

#include "mime_parser/codecs/stage.h"

namespace Encoding {

// Lines of 72 characters. Only a full one ends in CR LF.
class Base64Encoder final : public Stage {
 public:
  using Stage::Stage;
  void write(std::string_view bytes) override;
  void finish() override;

 private:
  std::string line_;
};

// Skips what is not of the alphabet, and ends for good at the first "=". A last group without "="
// is dropped.
class Base64Decoder final : public Stage {
 public:
  using Stage::Stage;
  void write(std::string_view bytes) override;
  void finish() override;

 private:
  char* decode(unsigned char c, char* out);

  std::uint32_t group_ = 0;
  int held_ = 0;  // characters in the group
  bool ended_ = false;
};

}  // namespace Encoding
