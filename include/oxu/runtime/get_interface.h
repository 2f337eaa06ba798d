// Services and interfaces that the caller can't go on without.
#pragma once

#include <cstdint>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/tracer.h>

namespace oxu {

// Raises GetInterfaceException when the locator has no such service: with its answer, or with
// eNoInterface when that was a success without a service.
template <Identified T>
ObjectPtr<T> GetInterfaceOrThrow(IServiceLocator* locator, std::uint32_t key = 0,
                                 SourcePosition at = SourcePosition::Here()) {
  ObjectPtr<T> service;
  const result_t result = GetInterface(locator, service, key);
  if (Failed(result)) throw GetInterfaceException(T::Id, key, result, at);
  if (!service) throw GetInterfaceException(T::Id, key, eNoInterface, at);
  return service;
}

// Raises BadQueryInterfaceException when the object lacks the interface.
template <Identified T>
ObjectPtr<T> QueryInterfaceOrThrow(IObject* object, SourcePosition at = SourcePosition::Here()) {
  ObjectPtr<T> found;
  if (Failed(QueryInterface(object, found)) || !found) throw BadQueryInterfaceException(T::Id, at);
  return found;
}

// The tracer of an object that oxuCreateObject makes: what the interface source has, which may be
// none, or else the locator's.
inline ObjectPtr<ITracer> GetTracer(const ConstructionContext& context) {
  if (!context.source) return GetInterfaceOrThrow<ITracer>(context.locator);
  return ObjectPtr<ITracer>::Adopt(static_cast<ITracer*>(context.source->Get(ITracer::Id, 0)));
}

}  // namespace oxu
