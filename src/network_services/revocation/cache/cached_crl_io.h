// The file that a CRL is downloaded into. It becomes a part of the cache by a rename, so that the
// cache's folder holds whole files only, and is deleted when that has not happened.
#pragma once

#include <oxu/runtime/io.h>

#include "network_services/revocation/contract/trace_forms.h"
#include "oxu/runtime/file/file.h"
#include "oxu/runtime/object/object.h"

namespace network_services::certificate_revocation_checker {

class CachedCrlIO : public ObjectBase, public Implements<ICrlFileCommitter, IIO> {
 public:
  CachedCrlIO(IServiceLocator* locator, wstring_view_t folder);
  ~CachedCrlIO();

  result_t Commit(wstring_view_t target) override;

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

 private:
  filesystem::File file_;
  wstring_t path_;  // empty once it is committed
};

}  // namespace network_services::certificate_revocation_checker
