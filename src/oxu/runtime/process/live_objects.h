// The number of the module's living objects, which tells a host whether it may unload the module.
#pragma once

#include <atomic>
#include <cstdint>

namespace oxu {

inline constinit std::atomic<std::int32_t> ModuleObjectCounter{0};

// Counts for as long as it lives. Every object, factory and proxy of the module holds one.
class LiveObject {
 public:
  LiveObject() { ModuleObjectCounter.fetch_add(1); }
  LiveObject(const LiveObject&) = delete;
  LiveObject& operator=(const LiveObject&) = delete;
  ~LiveObject() { ModuleObjectCounter.fetch_sub(1); }
};

}  // namespace oxu
