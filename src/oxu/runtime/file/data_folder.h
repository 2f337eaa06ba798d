// Where the host's processes keep their files.
#pragma once

#include <oxu/runtime/host_services.h>
#include <oxu/runtime/services.h>

namespace oxu {

// The locator's answer when it has neither of the services that know it.
inline result_t GetDataFolder(IServiceLocator* locator, wstring_t* path) {
  ObjectPtr<IDataFolder> folder;
  if (Succeeded(GetInterface(locator, folder))) return folder->GetDataFolder(path);
  ObjectPtr<IEnvironment> environment;
  const result_t result = GetInterface(locator, environment);
  return Failed(result) ? result : environment->Expand(u"%Data%", path);
}

}  // namespace oxu
