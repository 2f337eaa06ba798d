// The end of a growing file as memory: writing there costs no system call, and what is written
// outlives the process, however that ends.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <utility>

#include "platform/files/file.h"

namespace oxu::platform {

class MappedView {
 public:
  MappedView() = default;
  MappedView(MappedView&& other) noexcept { *this = std::move(other); }
  MappedView& operator=(MappedView&& other) noexcept {
    std::swap(memory_, other.memory_);
    std::swap(begin_, other.begin_);
    std::swap(end_, other.end_);
    return *this;
  }
  ~MappedView() { Unmap(); }

  // Maps the bytes from `begin`, a multiple of 64 KiB, to `end` of a file that is open for reading
  // and writing, in place of what was mapped before. The file becomes `end` bytes long, and the
  // space is taken at once: a full disk is an error here and no signal later. After a failure the
  // former view and the length of the file are as they were.
  Error Map(const File& file, std::uint64_t begin, std::uint64_t end);
  void Unmap();

  std::uint64_t end() const { return end_; }

  // Writes texts one behind the other to `offset` of the file; the view must reach that far.
  // Several threads may write at once. The last text is written first: the end of a line separates
  // it from the next one even if the process is killed in between.
  //
  // kGeneralFailure when the file has been shortened by someone else, or its device fails.
  Error Write(std::uint64_t offset, std::span<const std::string_view> texts) const;

 private:
  char* memory_ = nullptr;
  std::uint64_t begin_ = 0;
  std::uint64_t end_ = 0;
};

}  // namespace oxu::platform
