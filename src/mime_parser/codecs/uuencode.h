// Uuencode.
#pragma once

#include "mime_parser/codecs/stage.h"

namespace Encoding {

bool isUuEndLine(std::string_view line);

// The begin line comes with the first byte: empty input has none.
class UuEncoder final : public Stage {
 public:
  using Stage::Stage;
  void write(std::string_view bytes) override;
  void finish() override;

 private:
  void encodeLine();

  std::string line_;
  bool begun_ = false;
};

// Drops the lines whose length is wrong, and all that follows the end line.
class UuDecoder final : public Stage {
 public:
  using Stage::Stage;
  void write(std::string_view bytes) override;
  void finish() override;

 private:
  void gather(std::string& held, std::string_view bytes);
  void completeLine();
  bool decodeLine();

  std::string line_;
  std::string lineBreak_;  // with those of the empty lines that follow
  bool firstLine_ = true;
  bool ended_ = false;
};

}  // namespace Encoding
