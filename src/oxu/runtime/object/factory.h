// Object factories, and the tables that lead from class ids to them.
#pragma once

#include <span>

#include "oxu/runtime/object/object.h"

namespace oxu {

// Stores a new reference to the factory of `id` in `*out`. One that serves several ids answers
// eNotImplemented, with a null `*out`, for an id that is not its own.
using Dispatcher = result_t (*)(IServiceLocator* locator, clsid_t id, IObjectFactory** out);

struct ClassEntry {
  clsid_t id;
  Dispatcher factory;
};

// Asks the table's entry for `id`; eNotImplemented, with a null `*out`, when it has none.
inline result_t DispatchClass(std::span<const ClassEntry> table, IServiceLocator* locator,
                              clsid_t id, IObjectFactory** out) {
  for (const ClassEntry& entry : table) {
    if (entry.id == id) return entry.factory(locator, id, out);
  }
  *out = nullptr;
  return eNotImplemented;
}

namespace detail {

class FactoryBase : public Implements<IObjectFactory> {
 public:
  // Unlike other objects, factories null `*out` when they lack the interface.
  result_t QueryInterface(iid_t id, void** out) override {
    const result_t result = Implements::QueryInterface(id, out);
    if (Failed(result)) *out = nullptr;
    return result;
  }
};

template <class T>
class ComponentFactory : public FactoryBase {
 public:
  result_t CreateInstance(IServiceLocator* locator, iid_t id, void** out) override {
    ObjectPtr<T> object;
    const result_t result = Object<T>::CreateInstance(locator, object);
    return Failed(result) ? result : object->QueryInterface(id, out);
  }
};

inline constexpr char kFreeObjectFailed[] = "Object2Factory";
inline constexpr char kProcessHeapFailed[] = "Can't create object";

template <const char* kFailure, class T, class... Locator>
class FreeFactory : public FactoryBase {
 public:
  result_t CreateInstance(IServiceLocator* locator, iid_t id, void** out) override {
    try {
      return Object<T>::New(Locator(locator)...)->QueryInterface(id, out);
    } catch (...) {
      return TraceCurrentExceptionFor(locator, kFailure);
    }
  }
};

template <class Factory>
result_t GetFactory(IServiceLocator* locator, clsid_t, IObjectFactory** out) {
  *out = nullptr;
  return Guarded(locator, kConstructionFailed,
                 [out] { *out = Object<Factory>::New().relinquish(); });
}

}  // namespace detail

// The factory of a component: makes T(locator) in memory of the locator's allocator.
template <class T>
inline constexpr Dispatcher kComponentFactory = &detail::GetFactory<detail::ComponentFactory<T>>;

// The factory of objects that need no service: makes T() on the process heap. One that looks for
// optional services is given the locator, which may be null: kFreeFactory<T, IServiceLocator*>.
template <class T, class... Locator>
inline constexpr Dispatcher kFreeFactory =
    &detail::GetFactory<detail::FreeFactory<detail::kFreeObjectFailed, T, Locator...>>;

// The factory of a component that lives on the process heap, whatever the locator's allocator is.
template <class T>
inline constexpr Dispatcher kProcessHeapFactory =
    &detail::GetFactory<detail::FreeFactory<detail::kProcessHeapFailed, T, IServiceLocator*>>;

}  // namespace oxu
