// A function as a task, which the module's pools and timers run.
#pragma once

#include <utility>

#include <oxu/runtime/implements.h>
#include <oxu/threading/thread_pool.h>

namespace oxu::host {

template <class Function>
ObjectPtr<IRunnable> MakeTask(Function function) {
  class Task : public Implements<IRunnable> {
   public:
    explicit Task(Function function) : function_(std::move(function)) {}
    result_t Run(void*) override {
      function_();
      return sOk;
    }

   private:
    Function function_;
  };
  return MakeObject<Task>(std::move(function));
}

}  // namespace oxu::host
