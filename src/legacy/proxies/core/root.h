// The root of the older framework, and what is made with it.
#pragma once

#include <oxu/legacy/varnel.h>
#include <oxu/runtime/io.h>
#include <oxu/runtime/services.h>

#include "legacy/varnel/varnel_error.h"
#include "legacy/varnel/varnel_object_holder.h"

namespace oxu::vl_oxu {

// The module knows one root: the one that the latest locator had to offer. Null before that.
varnel::cRoot* CachedRoot();
result_t RefreshRoot(IServiceLocator* locator);

// Takes over what a creating call has given, even one that failed, and maps its code. A success
// without an object is eNoObjectCreated.
inline constexpr result_t eNoObjectCreated = static_cast<result_t>(0x800000C7);
template <class T>
result_t TakeCreated(varnel::tERROR error, T* object, VarnelObjectHolder<T>* holder) {
  *holder = {object, true};
  return Succeeded(error) && !object ? eNoObjectCreated : VarnelErrorToOxuResult(error);
}

// A child that is not yet started. eNotInitialized without a parent.
template <class T>
result_t CreateChild(varnel::cObject* parent, varnel::tIID iid, varnel::tPID pid,
                     VarnelObjectHolder<T>* child) {
  if (!parent) return eNotInitialized;
  varnel::cObject* made = nullptr;
  const varnel::tERROR error = parent->sysCreateObject(&made, iid, pid, 0);
  return TakeCreated(error, static_cast<T*>(made), child);
}

inline result_t Start(varnel::cObject& object) {
  return VarnelErrorToOxuResult(object.sysCreateObjectDone());
}

// A name as the older framework's operations take it. Holds nothing for a null text.
result_t MakeName(const char16_t* text, VarnelObjectHolder<varnel::cString>* name);

}  // namespace oxu::vl_oxu

namespace oxu::proxy {

// Has the host's IVarnelProxyService make a proxy, which on success takes the IO from its holder.
result_t CreateOxuProxy(IServiceLocator* locator, vl_oxu::VarnelObjectHolder<varnel::cIO>& io,
                        IIO** out);

}  // namespace oxu::proxy
