#include "platform/process/shared_library.h"

#include <dlfcn.h>
#include <elf.h>
#include <link.h>

#include <cstring>
#include <fstream>

#include "platform/files/path.h"

namespace oxu::platform {
namespace {

// Whether the loader found a file but it is none that this process could ever load. The loader
// tells only in words, which begin with the file that it refused.
bool NamesForeignFile(std::string_view reason) {
  const std::size_t colon = reason.find(": ");
  if (colon == reason.npos) return false;
  std::ifstream file(std::string(reason.substr(0, colon)), std::ios::binary);
  if (!file) return false;
  ElfW(Ehdr) header{};
  file.read(reinterpret_cast<char*>(&header), sizeof header);
  if (!file || std::memcmp(header.e_ident, ELFMAG, SELFMAG) != 0) return true;

  ElfW(Ehdr) own{};
  std::ifstream program("/proc/self/exe", std::ios::binary);
  program.read(reinterpret_cast<char*>(&own), sizeof own);
  return program &&
         (header.e_ident[EI_CLASS] != own.e_ident[EI_CLASS] ||
          header.e_ident[EI_DATA] != own.e_ident[EI_DATA] || header.e_machine != own.e_machine);
}

// The handle of something that is loaded, without a reference of our own.
Error Find(const char* name, void** handle) {
  void* const found = dlopen(name, RTLD_LAZY | RTLD_NOLOAD);
  if (!found) return kModuleNotFound;
  dlclose(found);
  *handle = found;
  return kNoError;
}

}  // namespace

Error SharedLibrary::Open(std::u16string_view name, std::string* reason) {
  Close();
  std::string native;
  if (const Error error = NativePath(name, &native)) {
    return error == kPathNotFound ? kModuleNotFound : error;
  }
  handle_ = dlopen(native.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (handle_) return kNoError;
  const char* const words = dlerror();
  const std::string told = words ? words : "";
  if (reason) *reason = told;
  return NamesForeignFile(told) ? kBadImageFormat : kModuleNotFound;
}

void SharedLibrary::Close() {
  if (handle_) dlclose(std::exchange(handle_, nullptr));
}

void* SharedLibrary::Symbol(const char* name) const {
  return handle_ ? dlsym(handle_, name) : nullptr;
}

Error FindLibraryOf(const void* address, void** handle) {
  Dl_info where;
  link_map* map = nullptr;
  if (!dladdr1(address, &where, reinterpret_cast<void**>(&map), RTLD_DL_LINKMAP) || !map) {
    return kModuleNotFound;
  }
  return Find(*map->l_name ? map->l_name : nullptr, handle);
}

}  // namespace oxu::platform
