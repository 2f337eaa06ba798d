// A file as a stream, and as nothing more.
#pragma once

#include <cstdint>
#include <utility>

#include <oxu/runtime/implements.h>
#include <oxu/runtime/io.h>

#include "oxu/runtime/file/file.h"

namespace oxu {

// A class that derives from it can implement other interfaces besides.
template <class... Others>
class FileStream : public Implements<Others..., IIO> {
 public:
  FileStream() = default;
  explicit FileStream(filesystem::File file) : file_(std::move(file)) {}

  result_t Read(void* buffer, std::uint32_t size, std::uint32_t* read) override {
    return file_.Read(buffer, size, read);
  }
  result_t Write(const void* data, std::uint32_t size, std::uint32_t* written) override {
    return file_.Write(data, size, written);
  }
  result_t Seek(SeekOrigin origin, std::int64_t offset, std::uint64_t* position) override {
    return file_.Seek(origin, offset, position);
  }
  result_t GetPosition(std::uint64_t* position) override { return Seek(kSeekCurrent, 0, position); }
  result_t GetSize(std::uint64_t* size) override { return file_.GetSize(size); }
  result_t SetSize(std::uint64_t size) override { return file_.SetSize(size); }
  result_t Flush() override { return file_.Flush(); }

 protected:
  ~FileStream() = default;

  filesystem::File file_;
};

}  // namespace oxu
