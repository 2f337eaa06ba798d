#include "mime_parser/parser/line_splitter.h"

#include <algorithm>

namespace mime {
namespace {

// Where the byte is next, or the size.
std::size_t positionOf(char byte, std::string_view text, std::size_t from) {
  return std::min(text.find(byte, from), text.size());
}

std::size_t endOfCrs(std::string_view text, std::size_t from) {
  while (from < text.size() && text[from] == '\r') ++from;
  return from;
}

}  // namespace

void LineSplitter::feed(Chunk block) {
  if (!carry_.text.empty()) {
    const std::string_view text = block.text;
    const std::size_t lineEnd = carry_.text.back() == '\r' ? 0 : text.find_first_of("\r\n");
    std::size_t end = endOfCrs(text, lineEnd);
    if (end >= text.size()) {
      carry_.text += text;
      limitCarry();
      return;
    }
    if (text[end] == '\n') ++end;
    carry_.text += text.substr(0, end);
    flush();
    block = {text.substr(end), block.offset + end};
  }
  carry_ = split(block, false);
}

void LineSplitter::flush() {
  const Chunk last = split(carry_, true);
  if (!last.text.empty()) callback_(last, {{}, last.offset + last.text.size()});
  reset();
}

void LineSplitter::limitCarry() {
  if (carry_.text.size() <= kLongestCarry) return;
  if (carry_.text.back() == '\r') {
    if (carry_.text.find('\r') + kLongestCarry < carry_.text.size()) flush();
    return;
  }
  // One byte stays, so that the last piece never looks like an empty line.
  const std::size_t size = carry_.text.size() - 1;
  callback_({std::string_view(carry_.text).substr(0, size), carry_.offset},
            {{}, carry_.offset + size});
  carry_.text.erase(0, size);
  carry_.offset += size;
}

// Answers what is left after the last line break. `whole`: no LF follows the data.
Chunk LineSplitter::split(Chunk data, bool whole) {
  const std::string_view text = data.text;
  std::size_t start = 0;
  const auto handOut = [&](std::size_t lineBreak, std::size_t end) {
    callback_({{text.data() + start, end - start}, data.offset + start},
              {{text.data() + lineBreak, end - lineBreak}, data.offset + lineBreak});
    start = end;
  };

  // Each of the two is searched for again only when it has been passed.
  std::size_t cr = positionOf('\r', text, 0);
  std::size_t lf = positionOf('\n', text, 0);
  while (cr != lf) {
    const std::size_t first = std::min(cr, lf);
    const std::size_t end = endOfCrs(text, first);
    if (end == text.size() && !whole) break;
    if (end == lf && end != text.size()) {
      handOut(first, end + 1);
      lf = positionOf('\n', text, start);
    } else {
      for (std::size_t at = first; at < end; ++at) handOut(at, at + 1);
    }
    if (cr < start) cr = positionOf('\r', text, start);
  }
  return {text.substr(start), data.offset + start};
}

}  // namespace mime
