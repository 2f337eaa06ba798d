// Where the module's services keep what has to outlive the process. The host brings it.
#pragma once

#include <oxu/serialization/storage.h>

namespace oxu {

// The root of a tree whose nodes may share their names. It may reach the disk whole, when it is
// flushed, but never in part.
struct IPersistentStorage : Interface<0x0EECD30A, IStorage> {};

}  // namespace oxu
