// The services through which a host and the module's objects find each other.
#pragma once

#include <cstddef>
#include <cstdint>

#include <oxu/runtime/object.h>

namespace oxu {

// Hands out services by interface id. `key` selects among several services of one interface, 0
// being the default one. `out` receives a new reference.
struct IServiceLocator : Interface<0x84B5BC07> {
  virtual result_t GetInterface(iid_t id, std::uint32_t key, void** out) = 0;
};

// Makes objects of one class, which find their services through `locator`.
struct IObjectFactory : Interface<0x80077A33> {
  virtual result_t CreateInstance(IServiceLocator* locator, iid_t id, void** out) = 0;
};

// Memory for objects, strings and vectors. Blocks are aligned for any type (16 bytes). None of the
// operations raises; the memory may be freed on another thread than the one that took it.
struct IAllocator : Interface<0x9CCA5603> {
  virtual void* Alloc(std::size_t size) = 0;                 // null when there is none
  virtual void* Realloc(void* block, std::size_t size) = 0;  // null allocates, size 0 frees
  virtual void Free(void* block) = 0;
};

// Answers the environment of objects made by oxuCreateObject: an interface with its own reference,
// or null.
struct IInterfaceSource : IObject {
  virtual IObject* Get(iid_t id, std::uint32_t key) = 0;
};

// What a caller of oxuCreateObject passes. The module reads the first and the seventh word; the
// others are the host's.
struct ConstructionContext {
  IServiceLocator* locator = nullptr;
  void* host[5] = {};
  IInterfaceSource* source = nullptr;
};

template <Identified T>
result_t GetInterface(IServiceLocator* locator, ObjectPtr<T>& out, std::uint32_t key = 0) {
  if (!locator) return eInvalidArgument;
  return locator->GetInterface(T::Id, key, out.RefVoid());
}

}  // namespace oxu
