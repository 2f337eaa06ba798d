// Where factories are found at run time: of objects by class id, of proxies and stubs by the id of
// their interface.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/value/vector.h>

namespace oxu {

struct IPSFactory;

struct IFactoryRegistry : Interface<0x0FF1D94D> {
  // eAlreadyExists when the class has a factory; that one stays.
  virtual result_t Register(clsid_t id, IObjectFactory* factory) = 0;
  virtual result_t Unregister(clsid_t id) = 0;
  virtual result_t GetFactory(clsid_t id, IObjectFactory** out) = 0;
  // For the registry's owner, before anything else.
  virtual result_t Init(IServiceLocator* locator) = 0;
};

// Factories of proxies and stubs, by interface id. Those that are fixed answer eNotSupported when
// something is to be registered or taken out.
struct IPSFactoryProvider : Interface<0xA96F285B> {
  virtual result_t RegisterFactory(iid_t id, IPSFactory* factory) = 0;  // eFound: has one already
  virtual result_t UnregisterFactory(iid_t id) = 0;
  virtual result_t GetFactory(iid_t id, IPSFactory** out) = 0;
  virtual result_t GetIds(vector_t<iid_t>* out) = 0;
};
struct IPSFactoryRegistry : Interface<0x75D05098, IPSFactoryProvider> {};

inline constexpr FactoryClass CLSID_PSFactoryRegistry{0x59E90960};

// Takes providers that are asked, in the order in which they came, for what was not registered
// itself.
struct IPSFactoryProviderRegistry : Interface<0x3E301F74> {
  virtual result_t Register(IPSFactoryProvider* provider) = 0;    // eFound when it is there already
  virtual result_t Unregister(IPSFactoryProvider* provider) = 0;  // eNotFound when it is not
};

}  // namespace oxu
