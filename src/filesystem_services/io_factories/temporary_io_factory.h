// Makes temporary storage for hosts and components, as <oxu/filesystem_services/temporary_io.h>
// declares it.
#pragma once

#include <oxu/runtime/services.h>

namespace oxu {

// A new factory with one reference, which is the caller's. Of the locator it asks for the memory
// cache manager and for the host's folder, "%TempIODirectory%", and it goes on without them.
//
// Raises GetInterfaceException when the locator has no allocator or no tracer.
IObject* CreateTemporaryIoFactory(const ConstructionContext& context);

}  // namespace oxu
