// Makes and counts the slots of <oxu/thread_slot.h>.
#pragma once

#include <oxu/thread_slot.h>

#include "oxu/object/object.h"
#include "platform/critical_section.h"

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
