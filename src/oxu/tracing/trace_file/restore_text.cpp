/*
 * Repairs a text file from its end backwards, block by block. The first passes look for the last
 * byte that isn't zero; from there on, zeros within the text become line ends, one for one, so
 * that no text moves. Then the file is cut to its text and the last line is ended if need be.
 */
#include "oxu/tracing/trace_file/restore_text.h"

#include <algorithm>
#include <iterator>

#include "platform/errors/write_signals.h"

namespace oxu {
namespace {

constexpr std::uint64_t kBlock = 0x4000;

// Threads are killed writing to the end of the file only, which they see as memory of this length.
constexpr std::uint64_t kLastView = 4 << 20;

// Where the text in a range ends.
std::uint8_t* FindEnd(const ByteRange& range) {
  const auto last =
      std::find_if(std::reverse_iterator(range.end), std::reverse_iterator(range.begin),
                   [](std::uint8_t byte) { return byte != 0; });
  // Just behind the last nonzero byte, or range.begin if there are only zeros: 'a', '\n', 0, 0
  // gives begin + 2.
  return last.base();
}

}  // namespace

result_t RestoreText(filesystem::File& file, std::uint64_t* size) {
  const platform::WriteSignalsHeld held;
  std::uint64_t file_size;
  if (const result_t result = file.GetSize(&file_size); Failed(result)) return result;

  std::uint64_t end = 0;  // of the text, once it is found
  bool ends_line = true;
  std::uint8_t block[kBlock];
  for (std::uint64_t begin, rest = file_size; rest != 0; rest = begin) {
    // Blocks start at multiples of kBlock, so only the first read may be short: 40000 bytes are
    // read from 32768, 16384 and 0. The - 1 keeps a size of 32768 from giving an empty block.
    begin = (rest - 1) / kBlock * kBlock;
    ByteRange range{block, block + (rest - begin)};
    if (const result_t result = file.ReadAt(begin, &range); Failed(result)) return result;
    if (end == 0) {
      range.end = FindEnd(range);
      if (range.begin == range.end) continue;
      end = begin + static_cast<std::uint64_t>(range.end - range.begin);
      ends_line = range.end[-1] == '\n';
    }
    // Without zeros behind the text, the rest isn't searched for any.
    if (end == file_size) break;
    if (std::find(range.begin, range.end, 0) != range.end) {
      std::replace(range.begin, range.end, std::uint8_t{0}, std::uint8_t{'\n'});
      if (const result_t result = file.WriteAt(begin, &range); Failed(result)) return result;
    }
    if (file_size - begin >= kLastView) break;
  }

  if (end != file_size) {
    if (const result_t result = file.SetSize(end); Failed(result)) return result;
  }
  if (!ends_line) {
    std::uint8_t line_end[] = {'\r', '\n'};
    ByteRange range{std::begin(line_end), std::end(line_end)};
    if (const result_t result = file.WriteAt(end, &range); Failed(result)) return result;
    end += sizeof line_end;
  }
  *size = end;
  return sOk;
}

}  // namespace oxu
