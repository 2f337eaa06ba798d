// The ways to a timer.
#pragma once

#include <oxu/services.h>

#include "oxu/object/factory.h"

namespace oxu {

// The Dispatcher of kTimerId and kSharedPoolTimerId.
result_t GetTimerClassFactory(IServiceLocator* locator, clsid_t id, IObjectFactory** out);

// Makes an ITimerFactory with one reference, which is the caller's. The timer that it shares comes
// from the context or from its locator. Raises what keeps it from being made.
IObject* CreateTimerFactory(const ConstructionContext& context);

}  // namespace oxu
