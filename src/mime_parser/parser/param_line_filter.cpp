/*
 * Repairs headers whose last parameter was cut off by a stray empty line and so landed at the
 * start of the body. The filter holds back the end of the headers, looks at the first line after
 * it and, if that is a lone parameter, holds this too until the next line decides. An empty line
 * or a header field there joins the parameter to the headers and sets the parser back accordingly;
 * anything else releases the held events in their old order. Events that can't belong to such a
 * repair release them first and then pass on.
 */
#include "mime_parser/parser/param_line_filter.h"

#include <stdexcept>

#include "mime_parser/codecs/characters.h"
#include "mime_parser/parser/parser.h"

namespace mime {
namespace {

constexpr char kDataOperation[] =
    "void __thiscall ParamLineReceived_StateProcessor::handleBodyOrEpilogueChunk(const struct "
    "mime::Chunk &,bool)";

// Whether the field already has something behind a semicolon. For "Content-Type: text/plain;
// charset=x" it does; for "Content-Type: text/plain;" it doesn't, so a parameter may still be to
// come.
bool hasParameter(std::string_view line) {
  const auto isNameByte = [](char c) { return oxu::text::IsLetterOrDigit(c) || c == '-'; };
  if (takeWhile(line, isNameByte).empty()) return false;
  takeWhile(line, isBlank);
  if (!take(line, ":")) return false;
  takeWhile(line, isBlank);
  const std::size_t semicolon = line.find(';');
  return semicolon != 0 && semicolon != line.npos && semicolon + 1 < line.size();
}

// The line must hold one parameter and nothing else: name="a b" passes, while name=a b fails
// because b is left over, and name= fails for want of a value.
bool isParamLine(std::string_view line) {
  if (line.size() >= LineSplitter::kLongestCarry) return false;  // may be only a piece of one
  takeWhile(line, IsSpace);
  const bool named = take(line, "name=") || take(line, "boundary=") || take(line, "charset=") ||
                     take(line, "filename=");
  return named && (!takeQuotedString(line).empty() || !takeWhile(line, isTokenByte).empty()) &&
         consistsOf(line, IsSpace);
}

}  // namespace

void ParamLineFilter::handleHeaderEnd(const HeaderEndEvent& event) {
  const std::string_view last = event.headers.solePendingLine();
  if (state_ != State::Idle || last.empty() || hasParameter(last)) {
    release();
    getNext()->handleHeaderEnd(event);
    return;
  }
  // The event's chunks end with this call, so copies are kept for a later release.
  savedHeaders_ = event.headers;
  terminator_ = event.terminator;
  state_ = State::HeaderReceived;
}

void ParamLineFilter::handleEnterLevel(std::uint32_t level) {
  if (state_ == State::Idle) {
    getNext()->handleEnterLevel(level);
  } else {
    // The next handler must see the end of the headers before the level, so the level waits with
    // it.
    pendingLevel_ = level;
  }
}

void ParamLineFilter::handlePreambleChunk(const Chunk& chunk) {
  // When examine declines, it has already released what was held, so this chunk follows in its
  // proper place.
  if (state_ != State::Idle && examine(chunk, &ParserHandler::handlePreambleChunk)) return;
  getNext()->handlePreambleChunk(chunk);
}

void ParamLineFilter::handleBodyChunk(const Chunk& chunk) {
  if (state_ != State::Idle && examine(chunk, &ParserHandler::handleBodyChunk)) return;
  getNext()->handleBodyChunk(chunk);
}

void ParamLineFilter::handlePreambleEnd() {
  // After a merge the section starts over, so its end isn't reported. A body's end is passed on in
  // either case.
  if (!endSection(&ParserHandler::handlePreambleChunk)) getNext()->handlePreambleEnd();
}

void ParamLineFilter::handleBodyEnd() {
  endSection(&ParserHandler::handleBodyChunk);
  getNext()->handleBodyEnd();  // an empty body ends too
}

void ParamLineFilter::handleHeaderChunk(const Chunk& line) {
  if (state_ == State::ParamLineReceived) {
    resetState();
    throw std::logic_error(
        "void __thiscall ParamLineReceived_StateProcessor::handleHeaderChunk(const struct "
        "mime::Chunk &) should be here");
  }
  release();
  getNext()->handleHeaderChunk(line);
}

void ParamLineFilter::handleMessageEnd() {
  if (state_ == State::ParamLineReceived) {
    resetState();
    throw std::logic_error(
        "void __thiscall ParamLineReceived_StateProcessor::handleMessageEnd(void) should be here");
  }
  release();
  getNext()->handleMessageEnd();
}

void ParamLineFilter::handleEpilogueEnd() {
  release();
  getNext()->handleEpilogueEnd();
}

void ParamLineFilter::handleEpilogueChunk(const Chunk& chunk) {
  release();
  getNext()->handleEpilogueChunk(chunk);
}

void ParamLineFilter::handleBoundary(const BoundaryEvent& event) {
  release();
  getNext()->handleBoundary(event);
}

void ParamLineFilter::handleLeaveLevels(std::uint32_t from, std::uint32_t to) {
  release();
  getNext()->handleLeaveLevels(from, to);
}

void ParamLineFilter::resetState() {
  state_ = State::Idle;
  // An empty text stands for a line break not seen yet. paramLine_ keeps its text, which
  // releaseAsText still sends after this has run.
  paramLineBreak_.text.clear();
  pendingLevel_.reset();
}

// Answers whether the chunk was taken. `data` is the event it came by, for handing held text on as
// the same kind.
bool ParamLineFilter::examine(const Chunk& chunk, DataEvent data) {
  if (state_ == State::HeaderReceived) {
    if (!isParamLine(chunk.text)) {
      release();
      return false;
    }
    paramLine_ = chunk;
    state_ = State::ParamLineReceived;
    return true;
  }

  if (chunk.text.empty()) {
    throw std::logic_error(std::string(kDataOperation) + " chunk couldn't be empty here");
  }
  // Behind the parameter line its own line break comes first, and only the chunk after that shows
  // what follows.
  const bool lineBreak = isBreak(chunk.text.front());
  if (paramLineBreak_.text.empty()) {
    if (!lineBreak)
      throw std::logic_error(std::string(kDataOperation) + " EOL chunk expected here");
    paramLineBreak_ = chunk;
    return true;
  }

  const bool blank = consistsOf(chunk.text, IsSpace);
  if (!blank && !isHeaderLine(chunk.text)) {
    releaseAsText(data);
    return false;
  }
  // A line break alone is an empty line; any other line still lacks its own.
  std::string line(chunk.text);
  // "Subject: x" gets the parser's current line break added, while a chunk that is a line break is
  // complete already.
  if (!lineBreak) line += parser_.curLineBreak_.text;
  mergeParamLine({line, chunk.offset}, blank);
  return true;
}

// Answers true only after a merge. A held header end without a parameter line is simply released.
bool ParamLineFilter::endSection(DataEvent data) {
  if (state_ != State::ParamLineReceived) {
    release();
    return false;
  }
  // A parameter line with no line break, or at the end of the input, has no empty line to confirm
  // it and stays text.
  if (paramLineBreak_.text.empty() || parser_.finished_) {
    releaseAsText(data);
    return false;
  }
  // There was an empty line, whose line break the parser has kept for the delimiter.
  mergeParamLine(parser_.prevLineBreak_, true);
  return true;
}

void ParamLineFilter::mergeParamLine(const Chunk& line, bool blankOnly) {
  paramLine_.text += paramLineBreak_.text;
  // The old empty line goes first, as in the input, and now counts as a line within the headers.
  for (const HeldChunk* held : {&terminator_, &paramLine_}) {
    getNext()->handleHeaderChunk(*held);
    savedHeaders_.addLine(held->text, true);
  }
  if (blankOnly) {
    // The new empty line ends the headers instead. It is copied and the header end sent before the
    // parser starts the section again.
    terminator_ = line;
    release();
    parser_.restartSection();
  } else {
    getNext()->handleHeaderChunk(line);
    savedHeaders_.addLine(line.text);
    // The headers go on, so no end is sent; resetState also drops the waiting level.
    parser_.resumeHeaders(savedHeaders_);
    resetState();
  }
}

void ParamLineFilter::release() {
  if (state_ == State::Idle) return;
  getNext()->handleHeaderEnd({savedHeaders_, terminator_});
  if (pendingLevel_) getNext()->handleEnterLevel(*pendingLevel_);
  resetState();
}

void ParamLineFilter::releaseAsText(DataEvent data) {
  // Copied first, because release clears the member.
  const HeldChunk lineBreak = paramLineBreak_;
  release();
  (getNext()->*data)(paramLine_);
  if (!lineBreak.text.empty()) (getNext()->*data)(lineBreak);
}

}  // namespace mime
