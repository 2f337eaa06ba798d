// Finds uuencoded blocks in bodies that have no transfer encoding. All events pass unchanged.
#pragma once

#include <string_view>

#include "mime_parser/parser/parser_handler.h"

namespace mime {

class UuDetectionListener {
 public:
  // Before the begin line is passed on. Either text may be empty.
  virtual void uuBegin(std::string_view mode, std::string_view fileName) = 0;
  // After the end line, or at the end of the body.
  virtual void uuEnd() = 0;

 protected:
  ~UuDetectionListener() = default;
};

class UuDetectFilter final : public HandlerFilter {
 public:
  void setListener(UuDetectionListener* listener) { listener_ = listener; }
  void reset();

  void handleHeaderEnd(const HeaderEndEvent& event) override;
  void handleBodyChunk(const Chunk& chunk) override;
  void handleBodyEnd() override;

 private:
  void beginBlock(std::string_view mode, std::string_view fileName);
  void endBlock();
  void releaseHeld();

  UuDetectionListener* listener_ = nullptr;
  // A doubtful begin line and its line break, until the next line shows whether data follows.
  HeldChunk heldBegin_;
  HeldChunk heldNext_;
  bool scanning_ = false;
  bool inBlock_ = false;
};

}  // namespace mime
