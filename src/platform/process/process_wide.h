#pragma once

#include <atomic>

#include "platform/process/forks.h"

namespace oxu::platform {

// The one T of the process. It is never destroyed, for threads may use it while the process ends.
// A forked process begins with a new one: of the old one's threads it has none, and their locks
// would stay locked. Two threads may make one at the same time, of which one is thrown away.
template <class T>
T& ProcessWide() {
  struct Instance {
    const std::uint32_t generation = Generation();
    T value;
  };
  static constinit std::atomic<Instance*> current = nullptr;
  Instance* known = current.load(std::memory_order_acquire);
  if (known && known->generation == Generation()) return known->value;
  auto* const made = new Instance;
  if (current.compare_exchange_strong(known, made)) return made->value;
  delete made;
  return known->value;
}

}  // namespace oxu::platform
