// The memory in which temporary IOs keep their data before it goes to files.
#pragma once

#include <oxu/runtime/object.h>

namespace oxu::host {

class Host;

ObjectPtr<IObject> MakeMemoryCache(const Host& host);

}  // namespace oxu::host
