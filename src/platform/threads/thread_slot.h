// A value of which every thread has its own.
#pragma once

#include <cstdint>
#include <utility>

#include "platform/errors/error.h"

namespace oxu::platform {

// Holds one such value, or none. The system has some thousand for the whole process.
class ThreadSlot {
 public:
  ThreadSlot() = default;
  ThreadSlot(ThreadSlot&& other) noexcept : key_(std::exchange(other.key_, kNone)) {}
  ThreadSlot& operator=(ThreadSlot&&) = delete;
  ~ThreadSlot();

  // Once. The value is null on every thread then. kNoMoreItems when the system has none left.
  Error Create();

  void* Get() const;
  Error Set(void* value) const;

 private:
  static constexpr std::uint32_t kNone = -1;

  std::uint32_t key_ = kNone;
};

}  // namespace oxu::platform
