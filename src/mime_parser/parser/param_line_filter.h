// Repairs mail whose writer put a parameter of the last header field after the blank line:
//
//   Content-Type: multipart/mixed
//
//   boundary="b"
//
// The end of the header is held back until it is known. A parameter line that is followed by a
// blank line or a header line belongs to the header; followed by anything else, it was text.
#pragma once

#include <cstdint>
#include <optional>

#include "mime_parser/parser/parser_handler.h"

namespace mime {

class Parser;

class ParamLineFilter final : public HandlerFilter {
 public:
  explicit ParamLineFilter(Parser& parser) : parser_(parser) {}

  void handleEpilogueEnd() override;
  void handlePreambleEnd() override;
  void handleBodyEnd() override;
  void handleMessageEnd() override;
  void handleHeaderChunk(const Chunk& line) override;
  void handleHeaderEnd(const HeaderEndEvent& event) override;
  void handleEpilogueChunk(const Chunk& chunk) override;
  void handlePreambleChunk(const Chunk& chunk) override;
  void handleBodyChunk(const Chunk& chunk) override;
  void handleBoundary(const BoundaryEvent& event) override;
  void handleEnterLevel(std::uint32_t level) override;
  void handleLeaveLevels(std::uint32_t from, std::uint32_t to) override;

  // Forgets what is held.
  void resetState();

 private:
  enum class State { Idle, HeaderReceived, ParamLineReceived };
  using DataEvent = void (ParserHandler::*)(const Chunk&);

  // These two answer whether the filter has used the event up.
  bool examine(const Chunk& chunk, DataEvent data);
  bool endSection(DataEvent data);
  void mergeParamLine(const Chunk& line, bool blankOnly);
  void release();
  void releaseAsText(DataEvent data);

  Parser& parser_;
  State state_ = State::Idle;
  HeaderList savedHeaders_;
  HeldChunk terminator_;
  HeldChunk paramLine_;
  HeldChunk paramLineBreak_;
  std::optional<std::uint32_t> pendingLevel_;
};

}  // namespace mime
