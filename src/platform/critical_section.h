// The two locks that everything is built with. Both work with the standard guards.
#pragma once

#include <mutex>
#include <shared_mutex>

namespace oxu::platform {

// A thread that holds it may enter again, and leaves it as many times.
using CriticalSection = std::recursive_mutex;

// Shared by readers or held by one writer; never entered twice by one thread.
using SlimLock = std::shared_mutex;

}  // namespace oxu::platform
