#include "mime_parser/parser/parser.h"

#include <memory>
#include <utility>

#include "mime_parser/codecs/characters.h"
#include "mime_parser/streams/stream_buffer.h"

namespace mime {
namespace {

// `text` is what follows the two hyphens of a line.
bool beginsWithBoundary(std::string_view text, std::string_view boundary) {
  if (boundary.empty() || !take(text, boundary)) return false;
  if (boundary.find_first_not_of('-') != boundary.npos) return true;
  take(text, "--");
  return text.find('-') == text.npos;  // or every ruled line would match
}

}  // namespace

Parser::Parser(ParserHandler* handler, std::uint32_t headerLimit)
    : handler_(handler),
      headerLimit_(headerLimit),
      splitter_([this](const Chunk& line, const Chunk& lineBreak) { dispatch(line, lineBreak); }) {
  buildChain();
}

void Parser::buildChain() {
  if (!handler_) return;
  chainHead_ = handler_;
  const auto prepend = [this](HandlerFilter& filter) {
    filter.setNext(*std::exchange(chainHead_, &filter));
  };
  uuDetectFilter_.setListener(uuDetector);
  if (uuDetector) prepend(uuDetectFilter_);
  if (paramLineFilter) prepend(paramLineFilter_);
}

std::uint64_t Parser::parse(std::streambuf& input) {
  raise(&ParserHandler::handleEnterLevel, depth_);
  const auto block = std::make_unique_for_overwrite<char[]>(kBlockSize);
  std::uint64_t total = 0;
  while (isActive()) {
    const auto size = static_cast<std::size_t>(input.sgetn(block.get(), kBlockSize));
    feed({{block.get(), size}, total});
    total += size;
    if (size == 0) break;
  }
  finish();
  return total;
}

void Parser::feed(const Chunk& block) {
  if (!isActive()) return;
  finished_ = false;
  splitter_.feed(block);
}

void Parser::finish() {
  if (finished_) return;
  splitter_.flush();
  finished_ = true;
  if (state_ != State::Headers && sectionHasLines_) handOut(curLineBreak_);
  endSection(curLineBreak_.offset + curLineBreak_.text.size());
  leaveLevels(0);
  raise(&ParserHandler::handleMessageEnd);
  reset();
}

void Parser::reset() {
  splitter_.reset();
  paramLineFilter_.resetState();
  uuDetectFilter_.reset();
  restartSection();
  state_ = State::Headers;
  headers_.clear();
  headerLineBreak_.clear();
  boundaries_.clear();
  depth_ = 0;
  insideLine_ = false;
}

void Parser::dispatch(const Chunk& line, const Chunk& lineBreak) {
  if (!isActive()) return;
  prevLineBreak_ = curLineBreak_;
  curLineBreak_ = lineBreak;
  const bool continued = std::exchange(insideLine_, lineBreak.text.empty());

  if (state_ == State::Headers) {
    readHeaderLine(line, continued);
  } else if (continued || !line.text.starts_with("--") || !readDelimiter(line)) {
    readData({line.text.substr(0, line.text.size() - lineBreak.text.size()), line.offset});
  }
}

void Parser::readHeaderLine(const Chunk& line, bool continued) {
  if (headers_.completedCount() >= headerLimit_) throw HeaderLimitReached();
  if (!continued) {
    if (!isBlank(line.text.front()) && consistsOf(line.text, isSpaceOrNul)) {
      completeHeaders(line);
      return;
    }
    if (readDelimiter(line)) return;
  }
  raise(&ParserHandler::handleHeaderChunk, line);
  headers_.addLine(line.text, continued);

  const std::string& lineBreak = curLineBreak_.text;
  if (!lineBreak.empty() && lineBreak != headerLineBreak_) {
    headerLineBreak_ = headerLineBreak_.empty() ? lineBreak : "\r\n";
  }
}

void Parser::raiseHeaderEnd(const Chunk& terminator) {
  if (!headerLineBreak_.empty()) headers_.setLineBreak(lineBreakStyle(headerLineBreak_));
  headerLineBreak_.clear();
  raise(&ParserHandler::handleHeaderEnd, HeaderEndEvent{headers_, terminator});
}

void Parser::completeHeaders(const Chunk& terminator) {
  raiseHeaderEnd(terminator);
  restartSection();
  const ContentKind kind = headers_.getContentKind();
  if (kind == ContentKind::Other) {
    state_ = State::Body;
    return;
  }

  if (depth_ == kDeepestLevel || boundaries_.size() == kMostBoundaries) throw NestingLimitReached();
  raise(&ParserHandler::handleEnterLevel, ++depth_);
  if (kind == ContentKind::Message) {
    headers_.clear();
  } else {
    state_ = State::Preamble;
    boundaries_.push_back({headers_.getBoundary(), depth_});
  }
}

// A line break is data only once a further line follows: before a delimiter it belongs to that.
void Parser::readData(const Chunk& content) {
  if (sectionHasLines_) handOut(prevLineBreak_);
  sectionHasLines_ = true;
  handOut(content);
}

void Parser::handOut(const Chunk& data) {
  if (data.text.empty() || !isActive()) return;
  sectionHasData_ = true;
  if (state_ == State::Body) {
    chainHead_->handleBodyChunk(data);
  } else if (state_ == State::Preamble) {
    chainHead_->handlePreambleChunk(data);
  } else {
    chainHead_->handleEpilogueChunk(data);
  }
}

bool Parser::readDelimiter(const Chunk& line) {
  std::string_view rest = line.text;
  if (rest.size() < 4 || !take(rest, "--") || consistsOf(rest, IsSpace)) return false;
  const std::optional<std::size_t> index = matchBoundary(rest);
  if (!index) return false;

  const std::uint32_t depth = boundaries_[*index].depth;
  BoundaryEvent event{{}, line, {{}, line.offset}};
  Boundary& found = event.boundary;
  found.boundary = boundaries_[*index].boundary;
  rest.remove_prefix(found.boundary.size());
  found.closing = take(rest, "--");
  found.suffix = rest;
  if (found.closing) boundaries_.resize(*index);

  endSection(line.offset);
  leaveLevels(depth);
  if (sectionHasLines_) {
    event.precedingLineBreak = prevLineBreak_;
    found.prefix = prevLineBreak_.text;
  }
  raise(&ParserHandler::handleBoundary, event);

  state_ = found.closing ? State::Epilogue : State::Headers;
  headers_.clear();
  restartSection();
  return true;
}

std::optional<std::size_t> Parser::matchBoundary(std::string_view text) {
  for (std::size_t index = boundaries_.size(); index-- > 0;) {
    if (beginsWithBoundary(text, boundaries_[index].boundary)) return index;
  }
  if (boundaries_.empty() || !boundaries_.back().boundary.empty()) return std::nullopt;
  // With its line break, so that only the very same line matches later, and no closing one.
  boundaries_.back().boundary = text;
  return boundaries_.size() - 1;
}

void Parser::endSection(std::uint64_t offset) {
  switch (state_) {
    case State::Headers:
      if (!headers_.isEmpty()) raiseHeaderEnd({{}, offset});
      break;
    case State::Body:
      raise(&ParserHandler::handleBodyEnd);
      break;
    case State::Preamble:
      if (sectionHasData_) raise(&ParserHandler::handlePreambleEnd);
      break;
    case State::Epilogue:
      if (sectionHasData_) raise(&ParserHandler::handleEpilogueEnd);
      break;
  }
}

void Parser::leaveLevels(std::uint32_t depth) {
  if (depth < depth_) raise(&ParserHandler::handleLeaveLevels, std::exchange(depth_, depth), depth);
}

void Parser::restartSection() { sectionHasLines_ = sectionHasData_ = false; }

void Parser::resumeHeaders(const HeaderList& headers) {
  if (state_ == State::Preamble) {
    boundaries_.pop_back();
    --depth_;
  }
  state_ = State::Headers;
  headers_ = headers;
  restartSection();
}

}  // namespace mime
