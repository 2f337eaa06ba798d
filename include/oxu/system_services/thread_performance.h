// The performance manager's hold on single threads.
#pragma once

#include <oxu/runtime/object.h>

namespace oxu {

// A thread's stay in a scenario, in which its CPU and I/O priorities are restricted.
struct IPerformanceScope : Interface<0x92B7EC4F> {
  virtual result_t Reserved() = 0;
  virtual result_t Leave() = 0;
};

// While it lasts, no other thread changes the restrictions of the frozen one.
struct IPerformanceRevertScope : Interface<0x165F1E80> {
  // Applies a stop of the scenario that arrived meanwhile.
  virtual result_t EndFreeze() = 0;
};

struct IThreadPerformanceControl : Interface<0xA4543023> {
  virtual IObject* Reserved1(void*, void*) = 0;  // always null
  // sFalse and no scope while restrictions are disabled. Releasing a scope does not leave it.
  virtual result_t EnterScenario(void* unused, IPerformanceScope** out) = 0;
  virtual IObject* Reserved2(void*, void*) = 0;  // always null
  // eNotFound, and `*out` is null, when the calling thread is in no scenario.
  virtual result_t FreezeCurrentThread(IPerformanceRevertScope** out) = 0;
};

}  // namespace oxu
