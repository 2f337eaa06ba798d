// The properties of a file as the file system shows them under its path.
#pragma once

#include <oxu/runtime/file_io.h>
#include <oxu/runtime/text/string_view.h>

namespace oxu {

// A part of the object that hands it out, and counted with that.
class FileProperties final : public IFileProperties {
 public:
  FileProperties(IObject* owner, wstring_view_t path) : owner_(owner), path_(path) {}

  const wstring_t& path() const { return path_; }

  std::uint32_t AddRef() override { return owner_->AddRef(); }
  std::uint32_t Release() override { return owner_->Release(); }
  result_t QueryInterface(iid_t id, void** out) override { return owner_->QueryInterface(id, out); }

  result_t GetPath(wstring_t* path) override;
  result_t GetAttributes(std::uint32_t* attributes) override;
  result_t GetCreationTime(datetime_t* time) override;
  result_t GetLastWriteTime(datetime_t* time) override;
  result_t GetLastAccessTime(datetime_t* time) override;
  result_t GetSize(std::uint64_t* size) override;
  // Of the attributes only kFileReadOnly can be changed.
  result_t SetAttributes(std::uint32_t attributes) override;
  // The system offers no way to set it.
  result_t SetCreationTime(datetime_t time) override;
  result_t SetLastWriteTime(datetime_t time) override;
  result_t SetLastAccessTime(datetime_t time) override;

 private:
  IObject* const owner_;
  const wstring_t path_;
};

}  // namespace oxu
