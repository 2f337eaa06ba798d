// The names of classes. A constant's type says which export of the module makes its class, so that
// one call of the host kit makes any of them (Host::Make in <oxu/host/host.h>).
//
// Every class needs the IAllocator and the ITracer of its locator, unless its constant says
// otherwise. What it needs beyond them stands beside the constant.
#pragma once

#include <oxu/runtime/object.h>

namespace oxu {

// Made by the factory that oxuGetObjectFactory gives.
struct FactoryClass {
  clsid_t id;
  constexpr operator clsid_t() const { return id; }
};

// Made by oxuCreateObject.
struct DirectClass {
  clsid_t id;
  constexpr operator clsid_t() const { return id; }
};

}  // namespace oxu
