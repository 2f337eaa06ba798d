#include "platform/files/mapped_view.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdio>

#include "platform/errors/fault_guard.h"
#include "platform/errors/native_error.h"
#include "platform/errors/write_signals.h"

namespace oxu::platform {
namespace {

void CopyLastFirst(char* end, std::span<const std::string_view> texts) {
  for (auto text = texts.rbegin(); text != texts.rend(); ++text) {
    end -= text->size();
    text->copy(end, text->size());
    std::atomic_signal_fence(std::memory_order_release);
  }
}

// Writes zeros in as few calls as possible: the system keeps what is written at once in large
// pages, which are mapped and filled many times faster than small ones.
Error WriteZeros(int descriptor, std::uint64_t begin, std::uint64_t end) {
  static char zeros[0x10000];
  iovec blocks[64];
  while (begin < end) {
    int count = 0;
    for (std::uint64_t at = begin; at < end && count < 64; ++count) {
      const std::size_t size = std::min<std::uint64_t>(end - at, sizeof zeros);
      blocks[count] = {zeros, size};
      at += size;
    }
    const ssize_t written = RetryInterrupted(
        [&] { return pwritev(descriptor, blocks, count, static_cast<off_t>(begin)); });
    if (written < 0) return LastError().number();
    if (written == 0) return kDiskFull;
    begin += static_cast<std::uint64_t>(written);
  }
  return kNoError;
}

// Makes the file longer, with space that is really there.
Error Extend(int descriptor, std::uint64_t from, std::uint64_t to) {
  const WriteSignalsHeld held;
  int error;
  do {
    error = posix_fallocate(descriptor, static_cast<off_t>(from), static_cast<off_t>(to - from));
  } while (error == EINTR);
  return error == 0 ? WriteZeros(descriptor, from, to) : TranslateErrno(error);
}

// The system takes its time to take apart the memory of a process that was killed, and keeps the
// file open until then. Memory of a second opening, which holds no lock, keeps nobody waiting.
File OpenAgain(int descriptor) {
  char path[32];
  std::snprintf(path, sizeof path, "/proc/self/fd/%d", descriptor);
  return File(open(path, O_RDWR | O_CLOEXEC));
}

}  // namespace

Error MappedView::Map(const File& file, std::uint64_t begin, std::uint64_t end) {
  HandleBusErrors();
  std::uint64_t former_size;
  if (const Error error = file.GetSize(&former_size)) return error;

  const int descriptor = file.descriptor();
  const std::size_t size = end - begin;
  Error error = former_size < end ? Extend(descriptor, former_size, end) : kNoError;
  void* memory = MAP_FAILED;
  if (!error) {
    const File again = OpenAgain(descriptor);
    memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED,
                  again.is_open() ? again.descriptor() : descriptor, static_cast<off_t>(begin));
    if (memory == MAP_FAILED) error = LastError().number();
  }
  if (error) {
    [[maybe_unused]] const int restored = ftruncate(descriptor, static_cast<off_t>(former_size));
    return error;
  }
  // All pages at once cost less than a fault for each. Where that fails, they come one by one.
  madvise(memory, size, MADV_POPULATE_WRITE);

  Unmap();
  memory_ = static_cast<char*>(memory);
  begin_ = begin;
  end_ = end;
  return kNoError;
}

void MappedView::Unmap() {
  if (memory_) munmap(memory_, end_ - begin_);
  memory_ = nullptr;
  begin_ = end_ = 0;
}

Error MappedView::Write(std::uint64_t offset, std::span<const std::string_view> texts) const {
  char* const begin = memory_ + (offset - begin_);
  char* end = begin;
  for (const std::string_view text : texts) end += text.size();
  const int fault =
      CatchFaults([&] { CopyLastFirst(end, texts); }, reinterpret_cast<std::uintptr_t>(begin),
                  reinterpret_cast<std::uintptr_t>(end));
  return fault ? kGeneralFailure : kNoError;
}

}  // namespace oxu::platform
