// A function as a task, which the module's pools and timers run.
#pragma once

#include <type_traits>
#include <utility>

#include <oxu/runtime/implements.h>
#include <oxu/threading/thread_pool.h>

namespace oxu::host {

// A function that takes a `void*` is given the context of the thread that runs it.
template <class Function>
ObjectPtr<IRunnable> MakeTask(Function function) {
  class Task : public Implements<IRunnable> {
   public:
    explicit Task(Function function) : function_(std::move(function)) {}
    result_t Run([[maybe_unused]] void* context) override {
      if constexpr (std::is_invocable_v<Function&, void*>) {
        function_(context);
      } else {
        function_();
      }
      return sOk;
    }

   private:
    Function function_;
  };
  return MakeObject<Task>(std::move(function));
}

}  // namespace oxu::host
