// Makes the synchronisation objects of <oxu/threading/sync_objects.h>.
#pragma once

#include <oxu/runtime/services.h>

namespace oxu {

// A new factory with one reference, which is the caller's. It needs no services. Raises
// std::bad_alloc.
IObject* CreateSyncPrimitivesFactory(const ConstructionContext& context);

}  // namespace oxu
