/*
 * Serves reads at offsets from a buffer in memory or from a seekable stream. Read insists on the
 * exact count and relies on ReadSome, which cuts a part out of memory or, for a stream, looks in
 * the buffer and calls Fill for what is missing. Fill changes the buffer that earlier results
 * point into, and charges what it reads to a budget set by the constructor.
 */
#include "format_recognizer/agent/data_window.h"

#include <algorithm>

namespace format_recognizer {

using namespace oxu;

result_t ReadUpTo(IIO& io, std::span<std::uint8_t> buffer, Bytes& read) {
  std::size_t filled = 0;
  // A stream may deliver less than was asked for; only a count of 0 is taken as its end.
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

DataWindow::DataWindow(IIO& io, std::uint64_t capacity, result_t beyond_end)
    : io_(&io), capacity_(capacity), beyond_end_(beyond_end) {
  constexpr std::uint64_t kSmallSize = 64 << 10;  // which may be read many times
  std::uint64_t size = 0;
  // A stream of 1 MiB gets 2 MiB + 64 KiB. The limit on the size keeps the doubling from wrapping.
  if (Succeeded(io.GetSize(&size))) left_ = 2 * std::min(size, UINT64_MAX / 4) + kSmallSize;
}

result_t DataWindow::Read(std::uint64_t offset, std::uint64_t count, Bytes& bytes) {
  bytes = ReadSome(offset, count);
  return bytes.size() == count ? sOk : beyond_end_;
}

Bytes DataWindow::ReadSome(std::uint64_t offset, std::uint64_t count) {
  std::int64_t position;
  // Fails when the sum doesn't fit a signed stream position, so a huge offset from the data yields
  // nothing instead of wrapping to a low one.
  if (__builtin_add_overflow(base_, offset, &position)) return {};
  if (!io_) return data_.Part(static_cast<std::uint64_t>(position), count);

  if (count > capacity_) return {};
  // A position before the buffer wraps to a huge number, which fails Has() below and counts as a
  // leap.
  const std::uint64_t from = static_cast<std::uint64_t>(position) - filled_from_;
  if (ahead_ != 0) {
    const Bytes filled(buffer_.data(), filled_size_);
    if (filled.Has(from, count)) return filled.Part(from, count);
    const bool goes_on = from <= filled.size() + kLeastAhead;
    // Reads that go on raise 4 KiB to 8, 16, 32 and at last 64 KiB; a leap drops it to 128 bytes.
    ahead_ = goes_on ? std::min(ahead_ * 2, kMostAhead) : kLeastAhead;
  }
  // A fault beyond what was asked for does no harm.
  if (!Fill(position, std::max(count, ahead_)) && (ahead_ <= count || !Fill(position, count))) {
    return {};
  }
  return Bytes(buffer_.data(), filled_size_).First(count);
}

bool DataWindow::Fill(std::int64_t position, std::uint64_t count) {
  // What is still there isn't read again, so that no byte is while reads only go on.
  const std::uint64_t from = static_cast<std::uint64_t>(position) - filled_from_;
  // With 4096 bytes buffered from 0 and a read at 4000, 96 bytes move to the front and reading
  // resumes at 4096. It stays below `count`, since ReadSome comes here only when the buffer can't
  // serve the request.
  const std::uint64_t kept = ahead_ != 0 && from < filled_size_ ? filled_size_ - from : 0;
  if (kept != 0) std::copy_n(buffer_.begin() + from, kept, buffer_.begin());
  // Set before anything can fail, so that the buffer's description stays true and a second,
  // shorter try can use the kept bytes.
  filled_from_ = static_cast<std::uint64_t>(position);
  filled_size_ = kept;
  if (count - kept > left_) return false;
  if (Failed(io_->Seek(kSeekBegin, position + kept, nullptr))) return false;
  if (buffer_.size() < count) buffer_.resize(count);
  Bytes read;
  if (Failed(ReadUpTo(*io_, std::span(buffer_).subspan(kept, count - kept), read))) return false;
  filled_size_ = kept + read.size();
  left_ -= read.size();
  return true;
}

}  // namespace format_recognizer
