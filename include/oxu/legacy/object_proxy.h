// Objects of the older framework as ours.
//
// A proxy is made empty, and answers ePlatform until an object is attached to it. One caller at a
// time may use it.
//
// All classes of this folder need IGRootProvider, already for their factories.
#pragma once

#include <cstdint>

#include <oxu/legacy/varnel.h>
#include <oxu/runtime/class_id.h>
#include <oxu/runtime/file_io.h>

namespace oxu {

// A cIO as IIO, IDeletableIO, IAccessModeIO, IFileProperties and IIOProperties. Of the properties
// that are set, only the one that deletes the file reaches the object; the proxy keeps the others.
inline constexpr FactoryClass CLSID_VarnelIoProxy{0x621F0CF0};
// The same, and it tells kIoPropertyOsHandle.
inline constexpr FactoryClass CLSID_VarnelFileIoProxy{0xD008F851};
// The same, and it tells kIoPropertySecondHandle and kIoPropertyInnerObject too.
inline constexpr FactoryClass CLSID_VarnelLayeredIoProxy{0x311E10A1};
// Any object; its IIO can do nothing.
inline constexpr FactoryClass CLSID_VarnelObjectProxy{0x75DBFB2A};

// IFileIoFactory, and ITemporaryIoFactory with IPriorityTemporaryIoFactory, over the plug-ins of
// the older framework. They need IVarnelProxyService.
inline constexpr FactoryClass CLSID_NfioFileFactory{0x2077B2FD};
inline constexpr FactoryClass CLSID_VarnelTemporaryIoFactory{0x025856DE};

inline constexpr std::uint32_t kIoPropertySecondHandle = 0x30C02017;
inline constexpr std::uint32_t kIoPropertyInnerObject = 0x30C0201D;  // an IObject
inline constexpr std::uint32_t kIoPropertyDeleteOnClose = 0x20601000;
// Reading it closes an object that is deleted on its close, and gives the close's tERROR.
inline constexpr std::uint32_t kIoPropertyCloseNow = 0x20500173;

struct IVarnelObjectHolder : Interface<0xED04EBA0> {
  // The object, which must be of the proxy's kind, is closed with the proxy. eInvalidArgument while
  // another one is held; the same one again is counted.
  virtual result_t Attach(varnel::cObject* object) = 0;
  // The last one forgets the object without closing it.
  virtual result_t Detach() = 0;
  virtual result_t GetObject(varnel::cObject** object) = 0;
  // The proxy never closes this one.
  virtual result_t AttachBorrowed(varnel::cObject* object) = 0;
};

struct IVarnelObjectAccess : Interface<0x6AF78004> {
  // The address of the held object; eNotMatched for another process. `address` may be null.
  virtual result_t GetObjectForProcess(std::uint32_t process_id, std::uint64_t* address) = 0;
};

// What has to outlive the held object.
struct IParentHolder : Interface<0x122D0A82> {
  virtual IObject* GetParent() = 0;  // without a new reference
  // Takes over the caller's reference.
  virtual void SetParent(IObject* parent) = 0;
};

// The host's choice of a proxy for an object.
struct IVarnelProxyService : Interface<0xDF241B2F> {
  virtual result_t Reserved() = 0;
  // After a success, and only then, the proxy owns the object.
  virtual result_t CreateProxy(iid_t id, varnel::cObject* object, std::uint32_t flags,
                               void** out) = 0;
};

}  // namespace oxu
