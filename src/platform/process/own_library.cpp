#include "platform/process/own_library.h"

#include <dlfcn.h>
#include <limits.h>
#include <link.h>

#include "platform/files/path.h"
#include "platform/process/identity.h"
#include "platform/process/shared_library.h"

namespace oxu::platform {

Error OwnLibraryFolder(std::u16string* folder) {
  static constexpr char kAnchor = 0;
  void* handle = nullptr;
  if (const Error error = FindLibraryOf(&kAnchor, &handle)) return error;
  link_map* map = nullptr;
  if (dlinfo(handle, RTLD_DI_LINKMAP, &map) != 0) return kModuleNotFound;

  if (*map->l_name == '\0') {
    if (const Error error = ProgramPath(folder)) return error;
    folder->erase(folder->rfind(u'/'));
    return kNoError;
  }
  // The name may be relative to a folder that the process has left since; the origin is not.
  char origin[2 * PATH_MAX];
  if (dlinfo(handle, RTLD_DI_ORIGIN, origin) != 0) return kModuleNotFound;
  *folder = WidePath(origin);
  return kNoError;
}

}  // namespace oxu::platform
