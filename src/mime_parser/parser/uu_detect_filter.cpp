#include "mime_parser/parser/uu_detect_filter.h"

#include <optional>

#include "mime_parser/codecs/characters.h"
#include "mime_parser/codecs/uuencode.h"

namespace mime {
namespace {

constexpr std::string_view kBegin = "begin";

struct BeginLine {
  std::string_view mode;
  std::string_view fileName;
};

bool isGap(unsigned char c) { return !isVisible(c); }

// A quoted one keeps its quotes and escapes.
std::string_view takeFileName(std::string_view& text) {
  if (text.starts_with('"')) {
    for (std::size_t at = 1; at < text.size() && static_cast<unsigned char>(text[at]) < 0x7F;
         ++at) {
      if (text[at] == '\\') {
        ++at;
      } else if (text[at] == '"') {
        const std::string_view name = text.substr(0, at + 1);
        text.remove_prefix(name.size());
        return name;
      }
    }
  }
  return takeWhile(text, isVisible);
}

// "begin 644 name"
std::optional<BeginLine> readStrictBegin(std::string_view line) {
  line.remove_prefix(kBegin.size());
  if (takeWhile(line, IsSpace).empty()) return std::nullopt;
  const std::string_view mode = takeWhile(line, IsDigit);
  if (mode.size() < 3 || takeWhile(line, IsSpace).empty()) return std::nullopt;
  const std::string_view name = takeFileName(line);
  if (name.empty() || !line.empty()) return std::nullopt;
  return BeginLine{mode, name};
}

// "begin 644", "begin name" or "begin name word"
std::optional<BeginLine> readRelaxedBegin(std::string_view line) {
  line.remove_prefix(kBegin.size());
  if (isBlank(line.front())) {
    const std::string_view mode = TrimEnd(line.substr(1), isBlank);
    if (mode.size() >= 3 && consistsOf(mode, IsDigit)) return BeginLine{mode, {}};
  }
  if (takeWhile(line, isGap).empty()) return std::nullopt;
  const std::string_view name = takeFileName(line);
  if (name.empty()) return std::nullopt;
  const bool fits =
      consistsOf(line, isBlank) ||
      (!takeWhile(line, isGap).empty() && !takeFileName(line).empty() && consistsOf(line, isGap));
  if (!fits) return std::nullopt;
  return BeginLine{{}, name};
}

bool isUuData(std::string_view line) {
  std::string decoded;
  Encoding::StringSink sink(decoded);
  Encoding::UuDecoder decoder(sink);
  decoder.write(line);
  decoder.finish();
  return !decoded.empty();
}

}  // namespace

void UuDetectFilter::reset() {
  heldBegin_.text.clear();
  heldNext_.text.clear();
  inBlock_ = false;
}

void UuDetectFilter::handleHeaderEnd(const HeaderEndEvent& event) {
  scanning_ = event.headers.getTransferEncoding().kind == TransferEncoding::kNone;
  getNext()->handleHeaderEnd(event);
}

void UuDetectFilter::handleBodyChunk(const Chunk& chunk) {
  if (!heldBegin_.text.empty()) {
    if (heldNext_.text.empty()) {
      heldNext_ = chunk;
      return;
    }
    if (const auto begin = readRelaxedBegin(heldBegin_.text); begin && isUuData(chunk.text)) {
      beginBlock(begin->mode, begin->fileName);
    }
    releaseHeld();
  }

  if (inBlock_) {
    getNext()->handleBodyChunk(chunk);
    if (Encoding::isUuEndLine(chunk.text)) endBlock();
    return;
  }
  if (scanning_ && chunk.text.size() > kBegin.size() + 1 && chunk.text.starts_with(kBegin)) {
    const auto begin = readStrictBegin(chunk.text);
    if (!begin) {
      heldBegin_ = chunk;
      return;
    }
    beginBlock(begin->mode, begin->fileName);
  }
  getNext()->handleBodyChunk(chunk);
}

void UuDetectFilter::handleBodyEnd() {
  if (inBlock_) endBlock();
  releaseHeld();
  getNext()->handleBodyEnd();
}

void UuDetectFilter::beginBlock(std::string_view mode, std::string_view fileName) {
  listener_->uuBegin(mode, fileName);
  inBlock_ = true;
}

void UuDetectFilter::endBlock() {
  listener_->uuEnd();
  inBlock_ = false;
}

void UuDetectFilter::releaseHeld() {
  for (HeldChunk* held : {&heldBegin_, &heldNext_}) {
    if (!held->text.empty()) getNext()->handleBodyChunk(*held);
    held->text.clear();
  }
}

}  // namespace mime
