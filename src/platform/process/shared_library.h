// Libraries loaded at run time.
#pragma once

#include <string>
#include <string_view>
#include <utility>

#include "platform/errors/error.h"

namespace oxu::platform {

// Holds one loaded library, or none. The library may stay mapped when the holder dies: many can't
// be unloaded.
class SharedLibrary {
 public:
  SharedLibrary() = default;
  SharedLibrary(SharedLibrary&& other) noexcept : handle_(std::exchange(other.handle_, nullptr)) {}
  SharedLibrary& operator=(SharedLibrary&& other) noexcept {
    std::swap(handle_, other.handle_);
    return *this;
  }
  ~SharedLibrary() { Close(); }

  // Looks a name without a folder up where the system's loader looks. All that the library needs is
  // resolved now or the call fails: kModuleNotFound, or kBadImageFormat for a file that is no
  // library for this machine. `reason`, when given, receives the loader's own words.
  Error Open(std::u16string_view name, std::string* reason = nullptr);
  void Close();

  bool is_open() const { return handle_ != nullptr; }

  // Null when the library lacks the symbol.
  void* Symbol(const char* name) const;

 private:
  void* handle_ = nullptr;
};

// The library or program that an address lies in, without keeping it loaded: valid as long as
// someone else holds it. kModuleNotFound when it lies in none.
Error FindLibraryOf(const void* address, void** handle);

}  // namespace oxu::platform
