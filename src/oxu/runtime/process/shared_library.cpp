/*
 * Wraps the platform's library calls: loading and symbol lookup turn failures into exceptions that
 * name what was missing, while the address lookup returns an error number.
 */
#include "oxu/runtime/process/shared_library.h"

namespace oxu {

void SharedLibrary::Load(wstring_view_t name) {
  std::string reason;
  const platform::Error error = library_.Open(name, &reason);
  if (!error) return;
  exception failure("Can't load module", OsError{error});
  failure.SetProperty("oxu.moduleName", wstring_t(name));
  if (!reason.empty()) failure.SetProperty("oxu.loaderMessage", string_t(reason));
  throw failure;
}

void* SharedLibrary::GetSymbol(const char* name) const {
  if (void* const symbol = library_.Symbol(name)) return symbol;
  exception failure("Can't get symbol", OsError{platform::kSymbolNotFound});
  failure.SetProperty("oxu.symbolName", string_t(name));
  throw failure;
}

std::uint32_t GetModuleHandleByAddress(const void* address, void** handle) {
  *handle = nullptr;
  // A null address skips the lookup and counts as success, with the handle left null.
  return address ? platform::FindLibraryOf(address, handle) : platform::kNoError;
}

}  // namespace oxu
