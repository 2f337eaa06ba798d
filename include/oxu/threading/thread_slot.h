// Values of which every thread has its own, shared by those who know the same pointer.
#pragma once

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/object.h>

namespace oxu {

inline constexpr FactoryClass CLSID_ThreadSlotFactory{0x4887D3F5};

// Null on a thread that has not set it. Whoever sets a value frees it, too, on the same thread.
struct ThreadLocalSlot {
  virtual result_t GetValue(void** out) = 0;
  virtual result_t SetValue(void* value) = 0;

 protected:
  ~ThreadLocalSlot() = default;
};

// All who share a pointer use the same factory, which guards it. The pointer begins as null.
struct IThreadSlotFactory : Interface<0xDCF1A7DF> {
  // The first one makes the slot; it fails when the system has no more of them.
  virtual result_t AcquireSlot(ThreadLocalSlot** slot) = 0;
  // The last one frees it and sets the pointer to null.
  virtual result_t ReleaseSlot(ThreadLocalSlot** slot) = 0;
};

}  // namespace oxu
