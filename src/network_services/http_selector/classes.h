// The selectors know what they choose between only by class id, and make it with the dispatcher
// that makes them too:
//
//   {CLSID_HttpFactorySelector, kSelectorFactory<HttpFactorySelector, GetObjectFactory>}
#pragma once

#include <oxu/runtime/exception.h>

#include "oxu/runtime/object/factory.h"

namespace network_services {

template <class Selector, oxu::Dispatcher kClasses>
class SelectorOver : public Selector {
 public:
  explicit SelectorOver(oxu::IServiceLocator* locator) : Selector(locator, kClasses) {}
};

template <class Selector, oxu::Dispatcher kClasses>
inline constexpr oxu::Dispatcher kSelectorFactory =
    oxu::kComponentFactory<SelectorOver<Selector, kClasses>>;

// Raises the result of a failure.
template <class Interface>
oxu::ObjectPtr<Interface> CreateChosen(oxu::Dispatcher classes, oxu::IServiceLocator* locator,
                                       oxu::clsid_t id) {
  oxu::ObjectPtr<oxu::IObjectFactory> factory;
  oxu::ThrowIfFailed(classes(locator, id, factory.Ref()));
  void* object = nullptr;
  oxu::ThrowIfFailed(factory->CreateInstance(locator, Interface::Id, &object));
  return oxu::ObjectPtr<Interface>::Adopt(static_cast<Interface*>(object));
}

}  // namespace network_services
