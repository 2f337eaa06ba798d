// The ways to a timer.
#pragma once

#include <oxu/runtime/services.h>

#include "oxu/runtime/object/factory.h"

namespace oxu {

// The Dispatcher of CLSID_Timer and CLSID_SharedPoolTimer.
result_t GetTimerClassFactory(IServiceLocator* locator, clsid_t id, IObjectFactory** out);

// Makes an ITimerFactory with one reference, which is the caller's. The timer that it shares comes
// from the context or from its locator. Raises what keeps it from being made.
IObject* CreateTimerFactory(const ConstructionContext& context);

}  // namespace oxu
