/*
 * Lets the stream library read from or write to an IIO object, one direction per buffer. Reads and
 * writes run at once on the calling thread, and AsTask turns their outcome into a task. All of
 * them use the IO object's own position, so peeking means reading and seeking back, and anyone
 * else who uses the same object moves the position for this buffer too.
 */
#include "network_services/asio_client/stream/async_iio_stream_buffer.h"

#include <algorithm>
#include <limits>
#include <stdexcept>

namespace network_casablanca {

using namespace oxu;

namespace {

// The IO object counts in 32 bits. A larger count is cut to 4294967295 and the caller gets a short
// count; a plain conversion would turn 4294967296 into 0.
std::uint32_t Capped(std::size_t count) {
  return std::min<std::size_t>(count, std::numeric_limits<std::uint32_t>::max());
}

}  // namespace

InputStream CreateIioInputStream(IIO* io, TaskScheduler scheduler) {
  return StreamBuffer(
      std::make_shared<AsyncIioStreamBuffer>(io, std::move(scheduler), std::ios_base::in));
}

OutputStream CreateIioOutputStream(IIO* io, TaskScheduler scheduler) {
  return StreamBuffer(
      std::make_shared<AsyncIioStreamBuffer>(io, std::move(scheduler), std::ios_base::out));
}

AsyncIioStreamBuffer::AsyncIioStreamBuffer(IIO* io, TaskScheduler scheduler,
                                           std::ios_base::openmode mode)
    : streambuf_state_manager(mode), io_(io), scheduler_(std::move(scheduler)) {
  if ((mode & std::ios_base::in) && (mode & std::ios_base::out)) {
    throw std::invalid_argument("this combination of modes on container stream not supported");
  }
}

// The operation runs before this returns, which is why the callers' lambdas may capture parameters
// and locals by reference. Were it put off to the scheduler, those references would dangle. What
// it raises ends up in the task, not with the caller.
template <class Operation>
auto AsyncIioStreamBuffer::AsTask(Operation operation) -> Task<decltype(operation())> {
  const Completion<decltype(operation())> completion(scheduler_);
  try {
    completion.Set(operation());
  } catch (...) {
    completion.Fail(std::current_exception());
  }
  return completion.GetTask();
}

// A buffer may be made with a null object; its use then raises eNotInitialized here, whereas
// seekoff gives eof.
IIO& AsyncIioStreamBuffer::io() const {
  if (!io_) throw ResultCodeException(eNotInitialized);
  return *io_.get();
}

std::uint64_t AsyncIioStreamBuffer::GetPosition() const {
  std::uint64_t position = 0;
  ThrowIfFailed(io().GetPosition(&position));
  return position;
}

utility::size64_t AsyncIioStreamBuffer::size() const {
  std::uint64_t size = 0;
  ThrowIfFailed(io().GetSize(&size));
  return size;
}

std::size_t AsyncIioStreamBuffer::in_avail() const {
  const std::uint64_t end = size();
  const std::uint64_t position = GetPosition();
  // The position may lie past the end. Without this check the unsigned difference would wrap:
  // position 10 in 4 bytes would give a huge count.
  if (position > end) throw ResultCodeException(eNumericOverflow);
  return end - position;
}

// There is one position for both directions; the direction only decides whether a closed side
// makes the result eof.
auto AsyncIioStreamBuffer::getpos(std::ios_base::openmode direction) const -> pos_type {
  if ((direction & std::ios_base::in) && !can_read()) return traits::eof();
  if ((direction & std::ios_base::out) && !can_write()) return traits::eof();
  return GetPosition();
}

auto AsyncIioStreamBuffer::seekpos(pos_type position, std::ios_base::openmode direction)
    -> pos_type {
  return seekoff(position, std::ios_base::beg, direction);
}

// The direction is ignored, as there is only one position. A failed seek is reported as eof and
// not raised, which _ungetc relies on.
auto AsyncIioStreamBuffer::seekoff(off_type offset, std::ios_base::seekdir way,
                                   std::ios_base::openmode) -> pos_type {
  SeekOrigin origin = kSeekBegin;
  if (way == std::ios_base::cur) {
    origin = kSeekCurrent;
  } else if (way == std::ios_base::end) {
    origin = kSeekEnd;
  } else if (way != std::ios_base::beg) {
    return traits::eof();
  }
  std::uint64_t position = 0;
  if (!io_ || Failed(io_->Seek(origin, offset, &position))) return traits::eof();
  return position;
}

// There is no memory of its own to lend, so it refuses, and callers have to copy through the read
// methods.
bool AsyncIioStreamBuffer::acquire(std::uint8_t*& data, std::size_t& count) {
  data = nullptr;
  count = 0;
  return false;
}

std::size_t AsyncIioStreamBuffer::Write(const std::uint8_t* data, std::size_t count) {
  // Once writing is closed, or with nothing to write, the IO object isn't touched.
  if (!can_write() || count == 0) return 0;
  std::uint32_t written = 0;
  ThrowIfFailed(io().Write(data, Capped(count), &written));
  // Keeps the result within what was asked, even if the IO object reports more.
  return std::min<std::size_t>(written, count);
}

std::size_t AsyncIioStreamBuffer::Read(std::uint8_t* data, std::size_t count, Position position) {
  std::uint32_t read = 0;
  ThrowIfFailed(io().Read(data, Capped(count), &read));
  if (position == Position::kStays) {
    std::uint64_t restored = 0;
    // Goes back by what was really read, not by what was asked: after 3 bytes, by -3. The widening
    // must come before the minus, since negating the 32-bit count would give 4294967293. If the
    // seek fails this raises, though the data has been read.
    ThrowIfFailed(io().Seek(kSeekCurrent, -std::int64_t{read}, &restored));
  }
  return std::min<std::size_t>(read, count);
}

auto AsyncIioStreamBuffer::ReadByte(Position position) -> int_type {
  std::uint8_t byte = 0;
  // Reading nothing, as at the end, gives eof; a read that fails raises instead.
  return Read(&byte, 1, position) == 1 ? byte : traits::eof();
}

auto AsyncIioStreamBuffer::_putc(std::uint8_t byte) -> Task<int_type> {
  return AsTask([&]() -> int_type { return Write(&byte, 1) == 1 ? byte : traits::eof(); });
}

Task<std::size_t> AsyncIioStreamBuffer::_putn(const std::uint8_t* data, std::size_t count) {
  return AsTask([&] { return Write(data, count); });
}

Task<std::size_t> AsyncIioStreamBuffer::_getn(std::uint8_t* data, std::size_t count) {
  return AsTask([&] { return Read(data, count, Position::kMoves); });
}

// Peeks at several bytes. There is no task around it, so failures are raised to the caller
// directly.
std::size_t AsyncIioStreamBuffer::_scopy(std::uint8_t* data, std::size_t count) {
  return Read(data, count, Position::kStays);
}

auto AsyncIioStreamBuffer::_bumpc() -> Task<int_type> {
  return AsTask([&] { return _sbumpc(); });
}

auto AsyncIioStreamBuffer::_getc() -> Task<int_type> {
  return AsTask([&] { return _sgetc(); });
}

auto AsyncIioStreamBuffer::_nextc() -> Task<int_type> {
  return AsTask([&] {
    // Consumes the current byte, then peeks at the next: standing on the first byte of "AB" it
    // gives 'B' and stays there. At the end both calls give eof, so the first result can be
    // ignored.
    _sbumpc();
    return _sgetc();
  });
}

auto AsyncIioStreamBuffer::_ungetc() -> Task<int_type> {
  return AsTask([&] {
    // Steps back one byte and peeks at it: from position 5 it gives the byte at 4 and stays there.
    // If the IO object refuses the step, the result is eof.
    const bool moved = seekoff(-1, std::ios_base::cur, std::ios_base::in) != traits::eof();
    return moved ? _sgetc() : traits::eof();
  });
}

Task<bool> AsyncIioStreamBuffer::_sync() {
  // Nothing is held back here, so there is nothing to write out; the IO object itself isn't
  // flushed.
  return AsTask([] { return true; });
}

}  // namespace network_casablanca
