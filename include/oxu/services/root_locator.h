// The root service locator: the services of the framework, and those that a host adds.
//
//   ObjectPtr<IServiceLocator> locator;
//   factory->CreateInstance(nullptr, IServiceLocator::Id, locator.RefVoid());
//   ObjectPtr<IShutdown> end;
//   QueryInterface(locator.get(), end);
//   ...
//   end->Shutdown();
//
// It can be made without a locator. Given one, it takes its allocator and its tracer from there.
//
// The locator and its services hold each other, so Shutdown must be called in the end, once. It
// lets all services go: those that nobody else holds are gone, with their threads, when it returns.
// The shared pool and the timer are stopped and their tasks awaited, whoever holds them. From then
// on the locator answers eInvalidState.
//
// Found in it are the tracer and the allocator; the registries of <oxu/runtime/value/metainfo.h>
// and <oxu/services/registries.h>; the thread manager, an IThreadPool1 and an ITimer; serializers
// and storage factories; and the two interfaces below. Any other service is looked for in the
// providers, in the order in which they were registered, and then in the table. The first answer
// but eNoInterface counts.
#pragma once

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/shutdown.h>
#include <oxu/runtime/value/range.h>

namespace oxu {

// Needs no locator.
inline constexpr FactoryClass CLSID_RootServiceLocator{0x27C14243};

// Other locators that are asked. They may call this one meanwhile, and register or take out
// providers, too.
struct IServiceProviderRegistry : Interface<0xD7AFC705> {
  virtual result_t RegisterProvider(IServiceLocator* provider) = 0;  // eAlreadyDone: it is there
  // eNotFound when it is not there. A lookup that has begun may still ask it.
  virtual result_t UnregisterProvider(IServiceLocator* provider) = 0;
};

// Single services. The class id is the key by which one of several is chosen; key 0 stands for the
// smallest.
struct IServiceTable : Interface<0x8E3F07A2> {
  // `instance` is asked for each of the interfaces when someone looks for it. eAlreadyDone when the
  // class has an instance; that one stays.
  virtual result_t RegisterService(clsid_t id, range_t<const iid_t*> interfaces,
                                   IObject* instance) = 0;
  virtual result_t UnregisterService(clsid_t id) = 0;  // sFalse when there was none
};

}  // namespace oxu
