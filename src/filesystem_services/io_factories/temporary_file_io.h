// A stream over a temporary file.
#pragma once

#include <atomic>
#include <mutex>
#include <shared_mutex>

#include <oxu/runtime/file_io.h>
#include <oxu/runtime/implements.h>

#include "filesystem_services/io_factories/temporary_file.h"
#include "oxu/runtime/file/attributes.h"

namespace oxu {

// The file comes into being when something is to be kept in it. Deleting it empties the stream,
// which can be used further.
class TemporaryFileIo
    : public Implements<IIO, IFileProperties, IDeletableIO, IAccessModeIO, IRandomAccessIO> {
 public:
  // `folder` is that of OpenTemporaryFile.
  explicit TemporaryFileIo(wstring_view_t folder) : folder_(folder) {}

  // Whether the last write at a position has failed for that.
  bool is_folder_full() const { return is_folder_full_; }

  // IIO
  result_t Read(void* buffer, std::uint32_t size, std::uint32_t* read) override;
  result_t Write(const void* data, std::uint32_t size, std::uint32_t* written) override;
  result_t Seek(SeekOrigin origin, std::int64_t offset, std::uint64_t* position) override;
  result_t GetPosition(std::uint64_t* position) override;

  // IIO, IRandomAccessIO and IFileProperties
  result_t GetSize(std::uint64_t* size) override;
  result_t SetSize(std::uint64_t size) override;
  result_t Flush() override;

  // IRandomAccessIO
  result_t ReadAt(std::uint64_t position, ByteRange* range) override;
  result_t WriteAt(std::uint64_t position, ByteRange* range) override;

  // IFileProperties
  result_t GetPath(wstring_t* path) override;
  result_t GetAttributes(std::uint32_t* attributes) override;
  result_t GetCreationTime(datetime_t* time) override;
  result_t GetLastWriteTime(datetime_t* time) override;
  result_t GetLastAccessTime(datetime_t* time) override;
  result_t SetAttributes(std::uint32_t attributes) override;
  result_t SetCreationTime(datetime_t time) override;
  result_t SetLastWriteTime(datetime_t time) override;
  result_t SetLastAccessTime(datetime_t time) override;

  // IDeletableIO
  result_t Delete() override;

  // IAccessModeIO
  result_t GetAccessMode(std::uint32_t* access) override;
  result_t SetAccessMode(std::uint32_t access) override;
  result_t Reserved(std::uint32_t* out) override;

 private:
  // Threads that write at positions may meet here.
  result_t EnsureFile();
  result_t SetTimes(const platform::FileTimes& times);
  template <class T>
  result_t GetFact(T filesystem::FileAttributesData::*fact, T* out) const;

  const wstring_t folder_;
  // Held shared while the file is used: by the calls of a peer, or by a cache that makes room for
  // another thread. Its descriptor's number may be another file's as soon as it is closed.
  mutable std::shared_mutex deleting_;
  std::mutex creating_;
  std::atomic<bool> exists_{false};
  std::atomic<bool> is_folder_full_{false};
  filesystem::File file_;
};

}  // namespace oxu
