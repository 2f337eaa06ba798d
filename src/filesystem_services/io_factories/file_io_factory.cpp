/*
 * Opens files through OpenFileAsIo and hands them out as streams. The factory has no state, and
 * both the factory and its streams leave with a reference that the caller owns.
 */
#include "filesystem_services/io_factories/file_io_factory.h"

#include <oxu/runtime/file_io.h>

#include "oxu/runtime/io/file_io.h"
#include "oxu/runtime/object/object.h"
#include "platform/files/file.h"

namespace oxu {
namespace {

class FileIoFactory : public Implements<IFileIoFactory> {
 public:
  result_t CreateFileA(const char16_t* path, std::uint32_t access, std::uint32_t share,
                       std::uint32_t disposition, std::uint32_t attributes, IIO** out) override {
    if (!path || !out) return eInvalidArgument;
    // The other attributes have no counterpart on this system.
    std::uint32_t options = 0;
    if (attributes & kFileReadOnly) options |= platform::kOptionReadOnly;
    ObjectPtr<IIO> file;
    // The share mode travels in the upper half: share 1 and access 3 make 0x10003. *out is set on
    // success alone.
    const result_t result = OpenFileAsIo(path, share << 16 | access, disposition, file, options);
    if (Succeeded(result)) *out = file.relinquish();
    return result;
  }
};

}  // namespace

IObject* CreateFileIoFactory(const ConstructionContext&) {
  return Object<FileIoFactory>::New().relinquish();
}

}  // namespace oxu
