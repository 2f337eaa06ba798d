// Files and temporary storage that the older framework manages.
#pragma once

#include <oxu/filesystem_services/temporary_io.h>
#include <oxu/runtime/file_io.h>

#include "oxu/runtime/object/object.h"

namespace oxu::oxu_proxy {

class NfioFileFactory : public ObjectBase, public ImplementsNulling<IFileIoFactory> {
 public:
  using ObjectBase::ObjectBase;

  result_t CreateFileA(const char16_t* path, std::uint32_t access, std::uint32_t share,
                       std::uint32_t disposition, std::uint32_t flags, IIO** out) override;

 private:
  result_t Open(const char16_t* path, std::uint32_t access_mode, std::uint32_t open_mode,
                IIO** out);
};

class VarnelTemporaryIoFactory
    : public ObjectBase,
      public ImplementsNulling<ITemporaryIoFactory, IPriorityTemporaryIoFactory> {
 public:
  using ObjectBase::ObjectBase;

  result_t CreateTemporaryIo(IIO** out) override { return Create(std::nullopt, out); }
  result_t CreateTemporaryIo(std::uint8_t priority, IIO** out) override {
    return Create(priority, out);
  }

 private:
  result_t Create(std::optional<std::uint8_t> priority, IIO** out);
};

}  // namespace oxu::oxu_proxy
