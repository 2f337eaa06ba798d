#include "format_recognizer/agent/data_window.h"

namespace format_recognizer {

using namespace oxu;

result_t ReadUpTo(IIO& io, std::span<std::uint8_t> buffer, Bytes& read) {
  std::size_t filled = 0;
  while (filled < buffer.size()) {
    const auto wanted = static_cast<std::uint32_t>(buffer.size() - filled);
    std::uint32_t count = 0;
    if (const result_t result = io.Read(&buffer[filled], wanted, &count); Failed(result)) {
      return result;
    }
    if (count == 0) break;
    filled += std::min(count, wanted);
  }
  read = {buffer.data(), filled};
  return sOk;
}

result_t DataWindow::Read(std::uint64_t offset, std::uint64_t count, Bytes& bytes) {
  bytes = ReadSome(offset, count);
  return bytes.size() == count ? sOk : beyond_end_;
}

Bytes DataWindow::ReadSome(std::uint64_t offset, std::uint64_t count) {
  std::int64_t position;
  if (__builtin_add_overflow(base_, offset, &position)) return {};
  if (!io_) return data_.Part(static_cast<std::uint64_t>(position), count);

  if (count > capacity_ || Failed(io_->Seek(kSeekBegin, position, nullptr))) return {};
  if (buffer_.size() < count) buffer_.resize(count);
  Bytes bytes;
  return Succeeded(ReadUpTo(*io_, {buffer_.data(), count}, bytes)) ? bytes : Bytes();
}

}  // namespace format_recognizer
