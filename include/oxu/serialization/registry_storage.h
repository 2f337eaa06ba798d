// The registry as a storage: keys are nodes, and every change is there at once.
//
// There is one registry in the process, which begins empty. A host fills it through these nodes or
// loads it from a file, and the module's components read their settings there:
//
//   registry->OpenRegistryStorage("hkcu\\Software\\Proxy", proxy.Ref(), true);
//   proxy->SetValue("Server", &server, nullptr);
//
//   ObjectPtr<IRegistryFile> file;
//   QueryInterface(registry.get(), file);
//   file->Load(u"/etc/host/settings.reg");
//
// Names are found whatever their case. Texts are UTF-8; the registry keeps them as UTF-16. To hear
// of changes, give a node to <oxu/services/handle_monitor.h>.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/services.h>
#include <oxu/serialization/storage.h>

namespace oxu {

inline constexpr FactoryClass CLSID_RegistryStorageFactory{0x6DF6C1D8};

// What a node, and those below it, can do. Other operations answer eAccessDenied.
enum RegistryAccess : std::uint32_t {
  kRegistry64BitView = 0x01,
  kRegistry32BitView = 0x02,  // a tree of its own
  kRegistryReadValues = 0x04,
  kRegistryWriteValues = 0x08,
  kRegistryCreateNodes = 0x10,
  kRegistryEnumerateNodes = 0x20,
  kRegistryWatch = 0x40,
  kRegistryUsualAccess = 0x7C,
};

// A path begins with the name of a root, like "hklm" or "HKEY_LOCAL_MACHINE"; eInvalidArgument when
// it doesn't. Without `create` a missing key is ePathNotFound. The object answers three ids.
struct IRegistryStorageFactory
    : Interface<0x65507D11, Interface<0x0707FE14, Interface<0x7000CE82>>> {
  virtual result_t OpenRegistryStorage(const char* path, IStorage** out, bool create) = 0;
  // `*view` is 0 for the usual view, 1 for the 64-bit and 2 for the 32-bit one.
  virtual result_t OpenRegistryStorageView(const char* path, const std::uint8_t* view, bool create,
                                           IStorage** out) = 0;
  // `*access` is made of RegistryAccess.
  virtual result_t OpenRegistryStorageWithAccess(const char* path, const std::uint32_t* access,
                                                 bool create, IStorage** out) = 0;
};

// The factory answers for it. The file has the text form that registry editors export.
struct IRegistryFile : Interface<0x2D7E91B4> {
  // Makes the whole registry what the file says. After a failure it is as it was.
  virtual result_t Load(const char16_t* path) = 0;
  // At every moment the file is the old one or the new one, whole.
  virtual result_t Save(const char16_t* path) = 0;
};

}  // namespace oxu
