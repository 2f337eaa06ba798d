// A count that waits take from.
#pragma once

#include "platform/threads/waitable.h"

namespace oxu::platform {

class Semaphore final : public Waitable {
 public:
  static constexpr std::uint32_t kMaximum = 0x7FFFFFFF;

  explicit Semaphore(std::uint32_t count = 0) : Waitable(Signal::kUsedUp, count) {}

  // Lets `count` waits pass. kTooManyPosts when more than kMaximum would be left over.
  Error Release(std::uint32_t count = 1) {
    return Give(count, kMaximum) ? kNoError : kTooManyPosts;
  }
};

}  // namespace oxu::platform
