// A stream over temporary data in the memory cache.
#pragma once

#include <utility>

#include <oxu/runtime/file_io.h>
#include <oxu/runtime/implements.h>

#include "filesystem_services/io_factories/temporary_file_io.h"

namespace oxu {

// How much of the data the cache moves at once.
inline constexpr std::uint32_t kTemporaryIoSector = 65'536;

// Splits a stream between two objects: data and size go through the cache, while path, attributes,
// times, access mode and deletion go to the file. Until data has been put aside there may be no
// file, and the getters for attributes and times then answer eNotReady. position_ has no lock, so
// callers must not run Read, Write and Seek at the same time; ReadAt and WriteAt leave it alone.
class CachedTemporaryIo
    : public Implements<IIO, IFileProperties, IDeletableIO, IAccessModeIO, IRandomAccessIO> {
 public:
  // `cache` stands in front of `file`, which is used by nobody else.
  CachedTemporaryIo(ObjectPtr<TemporaryFileIo> file, ObjectPtr<IRandomAccessIO> cache)
      : file_(std::move(file)), cache_(std::move(cache)) {}

  // IIO
  result_t Read(void* buffer, std::uint32_t size, std::uint32_t* read) override;
  result_t Write(const void* data, std::uint32_t size, std::uint32_t* written) override;
  // An unknown origin leads to the beginning.
  result_t Seek(SeekOrigin origin, std::int64_t offset, std::uint64_t* position) override;
  result_t GetPosition(std::uint64_t* position) override;

  // IIO, IRandomAccessIO and IFileProperties
  result_t GetSize(std::uint64_t* size) override { return cache_->GetSize(size); }
  result_t SetSize(std::uint64_t size) override { return cache_->SetSize(size); }
  // Takes the cache's data as far as the file object, whose own Flush does nothing.
  result_t Flush() override { return cache_->Flush(); }

  // IRandomAccessIO
  result_t ReadAt(std::uint64_t position, ByteRange* range) override;
  result_t WriteAt(std::uint64_t position, ByteRange* range) override;

  // IFileProperties
  result_t GetPath(wstring_t* path) override { return file_->GetPath(path); }
  result_t GetAttributes(std::uint32_t* attributes) override {
    return file_->GetAttributes(attributes);
  }
  result_t GetCreationTime(datetime_t* time) override { return file_->GetCreationTime(time); }
  result_t GetLastWriteTime(datetime_t* time) override { return file_->GetLastWriteTime(time); }
  result_t GetLastAccessTime(datetime_t* time) override { return file_->GetLastAccessTime(time); }
  // The file answers eNotSupported to this and to SetCreationTime.
  result_t SetAttributes(std::uint32_t attributes) override {
    return file_->SetAttributes(attributes);
  }
  result_t SetCreationTime(datetime_t time) override { return file_->SetCreationTime(time); }
  // Creates the file if there is none yet, as does SetLastAccessTime.
  result_t SetLastWriteTime(datetime_t time) override { return file_->SetLastWriteTime(time); }
  result_t SetLastAccessTime(datetime_t time) override { return file_->SetLastAccessTime(time); }

  // IDeletableIO
  result_t Delete() override { return file_->Delete(); }

  // IAccessModeIO
  result_t GetAccessMode(std::uint32_t* access) override { return file_->GetAccessMode(access); }
  // Accepted by the file without effect.
  result_t SetAccessMode(std::uint32_t access) override { return file_->SetAccessMode(access); }
  result_t Reserved(std::uint32_t* out) override { return file_->Reserved(out); }

 private:
  const ObjectPtr<TemporaryFileIo> file_;
  // Members are destroyed in reverse order, so the cache is released while file_ is still held.
  // Swapping the two declarations would undo that.
  const ObjectPtr<IRandomAccessIO> cache_;  // goes first
  std::uint64_t position_ = 0;
};

}  // namespace oxu
