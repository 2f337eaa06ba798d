// Code that lives in other libraries and is looked for at run time.
#pragma once

#include <cstdint>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/text/string_view.h>

#include "platform/process/shared_library.h"

namespace oxu {

// Holds one loaded library. What can't be found raises oxu::exception with the system's error
// number and, for what, "oxu.moduleName" or "oxu.symbolName".
class SharedLibrary {
 public:
  // Loads a library in place of the one that was held. A name without a folder is looked for where
  // the system's loader looks. The loader's own words of a failure are in "oxu.loaderMessage".
  void Load(wstring_view_t name);

  // Never null.
  void* GetSymbol(const char* name) const;

  template <class Function>
  Function* GetFunction(const char* name) const {
    return reinterpret_cast<Function*>(GetSymbol(name));
  }

 private:
  platform::SharedLibrary library_;
};

// Holds a loaded library and answers failures instead of raising them.
using ModuleHandle = platform::SharedLibrary;

// Holds a library that someone else loaded, and doesn't keep it loaded.
class UnownedModuleHandle {
 public:
  // Answers a system error number, 0 when the library is loaded. No name means the program itself.
  std::uint32_t Open(wstring_view_t name) { return platform::FindLoadedLibrary(name, &handle_); }

  void* get() const { return handle_; }

 private:
  void* handle_ = nullptr;
};

// The library that an address lies in, without keeping it loaded. Answers a system error number; no
// address gives no library and 0.
std::uint32_t GetModuleHandleByAddress(const void* address, void** handle);

}  // namespace oxu
