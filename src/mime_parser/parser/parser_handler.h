// The events that a mail becomes, and the filters that they pass.
#pragma once

#include <cstdint>
#include <string>

#include "mime_parser/headers/header_list.h"
#include "mime_parser/parser/chunk.h"

namespace mime {

// A delimiter line: prefix, "--", boundary, "--" when closing, suffix.
struct Boundary {
  std::string boundary;
  std::string suffix;  // with the line break
  bool closing = false;
  std::string prefix;  // the line break before it, when the section had lines
};

struct HeaderEndEvent {
  HeaderList& headers;  // valid during the call
  Chunk terminator;     // the blank line; empty when a delimiter or the input ended the block
};

struct BoundaryEvent {
  Boundary boundary;
  Chunk line;
  Chunk precedingLineBreak;
};

// Every byte of the input is in exactly one header line, terminator, data chunk or boundary event.
// Data comes line by line, each line break in a chunk of its own.
class ParserHandler {
 public:
  // Only of those that had data.
  virtual void handleEpilogueEnd() {}
  virtual void handlePreambleEnd() {}
  virtual void handleBodyEnd() {}
  // False stops the parser: there are no more events.
  virtual bool isActive() { return true; }
  virtual void handleMessageEnd() {}
  virtual void handleHeaderChunk(const Chunk&) {}
  virtual void handleHeaderEnd(const HeaderEndEvent&) {}
  virtual void handleEpilogueChunk(const Chunk&) {}
  virtual void handlePreambleChunk(const Chunk&) {}
  virtual void handleBodyChunk(const Chunk&) {}
  virtual void handleBoundary(const BoundaryEvent&) {}
  // After the header of a multipart or an embedded message, and with 0 at the start.
  virtual void handleEnterLevel(std::uint32_t /*level*/) {}
  // Before the delimiter, or the end of the input, that ends the levels above `to`.
  virtual void handleLeaveLevels(std::uint32_t /*from*/, std::uint32_t /*to*/) {}
  virtual ~ParserHandler() = default;
};

// Passes everything on; a filter overrides what it changes.
class HandlerFilter : public ParserHandler {
 public:
  void setNext(ParserHandler& next) { next_ = &next; }
  ParserHandler* getNext() const { return next_; }

  void handleEpilogueEnd() override { next_->handleEpilogueEnd(); }
  void handlePreambleEnd() override { next_->handlePreambleEnd(); }
  void handleBodyEnd() override { next_->handleBodyEnd(); }
  bool isActive() override { return next_->isActive(); }
  void handleMessageEnd() override { next_->handleMessageEnd(); }
  void handleHeaderChunk(const Chunk& line) override { next_->handleHeaderChunk(line); }
  void handleHeaderEnd(const HeaderEndEvent& event) override { next_->handleHeaderEnd(event); }
  void handleEpilogueChunk(const Chunk& chunk) override { next_->handleEpilogueChunk(chunk); }
  void handlePreambleChunk(const Chunk& chunk) override { next_->handlePreambleChunk(chunk); }
  void handleBodyChunk(const Chunk& chunk) override { next_->handleBodyChunk(chunk); }
  void handleBoundary(const BoundaryEvent& event) override { next_->handleBoundary(event); }
  void handleEnterLevel(std::uint32_t level) override { next_->handleEnterLevel(level); }
  void handleLeaveLevels(std::uint32_t from, std::uint32_t to) override {
    next_->handleLeaveLevels(from, to);
  }

 private:
  ParserHandler* next_ = nullptr;
};

}  // namespace mime
