// BinHex 4.0 (RFC 1741).
#pragma once

#include "mime_parser/codecs/stage.h"

namespace Encoding {

// The input becomes the data fork; no runs are built. The header comes with the first byte.
class BinhexEncoder final : public Stage {
 public:
  // Raises BinhexFilesizeRequiredException without an info.
  BinhexEncoder(ByteSink& target, mime::EncodingInfo* info, std::uint32_t flags = 0);
  void write(std::string_view bytes) override;
  void finish() override;

 private:
  void putHeader();
  void putCrc();
  void put(std::string_view bytes);
  void pack(unsigned char byte);
  void putCharacter(std::uint32_t value);

  std::uint64_t taken_ = 0;
  std::uint16_t crc_ = 0;
  std::uint32_t bits_ = 0;
  int bitCount_ = 0;
  int column_ = 0;
};

// Yields the data fork and then the resource fork; checksums are not verified. Text that does not
// begin as BinHex passes through.
class BinhexDecoder final : public Stage {
 public:
  BinhexDecoder(ByteSink& target, mime::EncodingInfo* info, std::uint32_t flags);
  void write(std::string_view bytes) override;
  void finish() override;

 private:
  enum class Mode { kStart, kHeader, kHeaderLine, kWaitColon, kData, kPassThrough };
  enum class Section { kHeader, kDataFork, kDataCrc, kResourceFork, kResourceCrc, kEnd };

  void readIntroduction(char c);
  void unpack(unsigned char c);
  void expand(char byte);
  void accept(char byte);
  void readHeader();

  Mode mode_ = Mode::kStart;
  std::string heldText_;
  std::size_t matched_ = 0;

  std::uint32_t bits_ = 0;
  int bitCount_ = 0;
  bool afterMarker_ = false;
  char last_ = 0;

  Section section_ = Section::kHeader;
  std::string header_;
  std::uint32_t left_ = 0;  // of the section
  std::uint32_t resourceSize_ = 0;
};

}  // namespace Encoding
