/*
 * Overwrites a stream from its beginning with a new text, then cuts it if it was longer and
 * flushes it. ReplaceContent splits the text where the old content ended, and WriteAt writes each
 * part in pieces, the later part first.
 */
#include "oxu/serialization/storage/stream_content.h"

#include <algorithm>
#include <cstdint>

namespace oxu {
namespace {

result_t WriteAt(IIO& stream, std::uint64_t position, const char* text, std::size_t length) {
  constexpr std::size_t kLargestPiece = 0x10000000;
  result_t result = stream.Seek(kSeekBegin, static_cast<std::int64_t>(position), nullptr);
  while (Succeeded(result) && length != 0) {
    std::uint32_t written = 0;
    const auto piece = static_cast<std::uint32_t>(std::min(length, kLargestPiece));
    result = stream.Write(text, piece, &written);
    if (Succeeded(result) && written == 0) return sFalse;
    text += std::min(written, piece);
    length -= std::min(written, piece);
  }
  return Failed(result) ? result : sOk;
}

}  // namespace

result_t ReplaceContent(IIO& stream, string_view_t text) {
  std::uint64_t old_size = 0;
  if (const result_t result = stream.GetSize(&old_size); Failed(result)) return result;

  // What makes the stream longer is written first: only that can lack room.
  const std::size_t common = std::min<std::uint64_t>(old_size, text.size());
  // With 10 old bytes and 14 new ones, bytes 10 to 13 are written first. If that fails, the old 10
  // are still untouched, and SetSize(10) takes away what was added.
  result_t result = WriteAt(stream, common, text.data() + common, text.size() - common);
  if (result != sOk) {
    (void)stream.SetSize(old_size);
    return result;
  }
  result = WriteAt(stream, 0, text.data(), common);
  if (result == sOk && old_size > text.size()) result = stream.SetSize(text.size());
  return result == sOk ? stream.Flush() : result;
}

}  // namespace oxu
