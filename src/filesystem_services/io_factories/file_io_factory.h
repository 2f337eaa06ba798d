// Opens files for hosts, as <oxu/runtime/file_io.h> declares it.
#pragma once

#include <oxu/runtime/services.h>

namespace oxu {

// A new factory with one reference, which is the caller's. It needs no services. Raises
// std::bad_alloc.
IObject* CreateFileIoFactory(const ConstructionContext& context);

}  // namespace oxu
