// Turns the bytes of a mail (RFC 5322, RFC 2046) into events. It builds no tree and decodes
// nothing.
//
// It bears with the usual damage: any line ends, boundaries that were never declared, headers
// without their blank line, multiparts that are never closed.
#pragma once

#include <cstdint>
#include <exception>
#include <optional>
#include <streambuf>
#include <string>
#include <vector>

#include "mime_parser/parser/line_splitter.h"
#include "mime_parser/parser/param_line_filter.h"
#include "mime_parser/parser/parser_handler.h"
#include "mime_parser/parser/uu_detect_filter.h"

namespace mime {

struct HeaderLimitReached : std::exception {
  const char* what() const noexcept override { return "Header limit reached"; }
};

struct NestingLimitReached : std::exception {
  const char* what() const noexcept override { return "Nesting limit reached"; }
};

// After an exception, its own or a handler's, it must be reset.
class Parser {
 public:
  static constexpr std::uint32_t kDeepestLevel = 200;
  // Multiparts that were left without their closing delimiter count too.
  static constexpr std::size_t kMostBoundaries = 1000;

  // `headerLimit`: the most fields in one block. Without a handler nothing is read.
  Parser(ParserHandler* handler, std::uint32_t headerLimit);
  Parser(const Parser&) = delete;
  Parser& operator=(const Parser&) = delete;

  // The filters in front of the handler. A change takes effect with buildChain.
  bool paramLineFilter = true;
  UuDetectionListener* uuDetector = nullptr;
  void buildChain();

  // All of a mail. Answers the number of bytes read.
  std::uint64_t parse(std::streambuf& input);

  // The same in steps. After `finish` the parser is ready for the next mail.
  void feed(const Chunk& block);
  void finish();
  void reset();

 private:
  friend class ParamLineFilter;

  enum class State { Headers, Body, Preamble, Epilogue };
  struct OpenMultipart {
    std::string boundary;  // empty until it is learned from the first line that looks like one
    std::uint32_t depth;
  };

  bool isActive() const { return chainHead_ && chainHead_->isActive(); }
  template <class... Parameters, class... Arguments>
  void raise(void (ParserHandler::*event)(Parameters...), const Arguments&... arguments) {
    if (isActive()) (chainHead_->*event)(arguments...);
  }

  void dispatch(const Chunk& line, const Chunk& lineBreak);
  void readHeaderLine(const Chunk& line, bool continued);
  void raiseHeaderEnd(const Chunk& terminator);
  void completeHeaders(const Chunk& terminator);
  void readData(const Chunk& content);
  void handOut(const Chunk& data);
  bool readDelimiter(const Chunk& line);
  std::optional<std::size_t> matchBoundary(std::string_view text);
  void endSection(std::uint64_t offset);
  void leaveLevels(std::uint32_t depth);
  void restartSection();
  // What followed the blank line was still the header: takes back all that its end had decided.
  void resumeHeaders(const HeaderList& headers);

  ParserHandler* const handler_;
  const std::uint32_t headerLimit_;
  ParamLineFilter paramLineFilter_{*this};
  UuDetectFilter uuDetectFilter_;
  ParserHandler* chainHead_ = nullptr;
  LineSplitter splitter_;

  State state_ = State::Headers;
  HeaderList headers_;
  std::string headerLineBreak_;
  std::vector<OpenMultipart> boundaries_;  // the newest last
  std::uint32_t depth_ = 0;
  bool sectionHasLines_ = false;
  bool sectionHasData_ = false;
  HeldChunk prevLineBreak_;
  HeldChunk curLineBreak_;
  bool insideLine_ = false;  // the last piece had no line break
  bool finished_ = true;
};

}  // namespace mime
