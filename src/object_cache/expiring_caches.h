// The two classes that hosts make: caches with a time to live in seconds.
#pragma once

#include <oxu/runtime/services.h>

namespace oxu::object_cache {

IObject* CreateRollbackInfoObjectsCache(const ConstructionContext& context);
IObject* CreateOrixObjectsCache(const ConstructionContext& context);

}  // namespace oxu::object_cache
