/*
 * Lets several callers share one thread-local slot through a common pointer variable. The pointer
 * itself tells whether the slot exists: the acquire that finds it null creates the slot, later
 * ones count up, and the release that brings the count to zero destroys it and nulls the pointer.
 */
#include "oxu/threading/thread_slot/thread_slot_factory.h"

#include <cstdint>
#include <mutex>
#include <new>
#include <utility>

#include "oxu/runtime/trace/boundary.h"
#include "platform/threads/thread_slot.h"

namespace oxu {
namespace {

class CountedSlot final : public ThreadLocalSlot {
 public:
  explicit CountedSlot(platform::ThreadSlot value) : value_(std::move(value)) {}

  result_t GetValue(void** out) override {
    *out = value_.Get();
    return sOk;
  }
  result_t SetValue(void* value) override { return Win32ErrorToResult(value_.Set(value)); }

  // Starts at one for the acquire that creates the slot, and changes only with the factory's
  // section_ held.
  std::uint32_t references = 1;

 private:
  const platform::ThreadSlot value_;
};

platform::ThreadSlot NewValue() {
  platform::ThreadSlot value;
  if (const platform::Error error = value.Create(); error != platform::kNoError) {
    throw SystemException("No thread-local slot", OsError{error});
  }
  return value;
}

}  // namespace

result_t ThreadSlotFactory::AcquireSlot(ThreadLocalSlot** slot) {
  return Guarded(tracer(), nullptr, [&] {
    if (!slot) ThrowCheckFailed();
    const std::lock_guard guard(section_);
    if (*slot) {
      ++static_cast<CountedSlot*>(*slot)->references;
    } else {
      // If this or the allocation throws, *slot is still null, so a later acquire starts afresh.
      platform::ThreadSlot value = NewValue();
      *slot = new (allocator().AllocateOrThrow(sizeof(CountedSlot))) CountedSlot(std::move(value));
    }
  });
}

result_t ThreadSlotFactory::ReleaseSlot(ThreadLocalSlot** slot) {
  return Guarded(tracer(), nullptr, [&] {
    if (!slot) ThrowCheckFailed();
    const std::lock_guard guard(section_);
    auto* const counted = static_cast<CountedSlot*>(*slot);
    if (!counted) ThrowCheckFailed();
    if (--counted->references > 0) return;
    *slot = nullptr;
    // Built by placement new in the allocator's memory, so it is destroyed by hand and not with
    // delete.
    counted->~CountedSlot();
    allocator().Deallocate(counted);
  });
}

}  // namespace oxu
