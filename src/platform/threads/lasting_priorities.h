// A new thread takes over its creator's priorities, and nobody would ever raise those that were
// only lowered for a while.
#pragma once

#include <optional>

namespace oxu::platform {

// What a thread had before it was set to the lowest, in the system's own values.
struct LastingPriorities {
  std::optional<int> nice_value;
  std::optional<int> io;
};

// The calling thread's. A Thread that it starts gets these in place of the lowest ones.
LastingPriorities& OwnLastingPriorities();

}  // namespace oxu::platform
