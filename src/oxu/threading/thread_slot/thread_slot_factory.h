// Makes and counts the slots of <oxu/threading/thread_slot.h>.
#pragma once

#include <oxu/threading/thread_slot.h>

#include "oxu/runtime/object/object.h"
#include "platform/threads/critical_section.h"

namespace oxu {

class ThreadSlotFactory : public ObjectBase, public Implements<IThreadSlotFactory> {
 public:
  explicit ThreadSlotFactory(IServiceLocator* locator) : ObjectBase(locator) {}

  result_t AcquireSlot(ThreadLocalSlot** slot) override;
  result_t ReleaseSlot(ThreadLocalSlot** slot) override;

 private:
  platform::CriticalSection section_;  // guards the callers' pointers and the counts
};

}  // namespace oxu
