#include "network_services/asio_wrapper/thread_pool_task.h"

#include "network_services/socket/trace_prefix.h"
#include "oxu/runtime/object/object.h"
#include "oxu/runtime/sync/teardown.h"
#include "oxu/runtime/trace/prefix_tracer.h"

namespace network_services::http_client {

using namespace oxu;

namespace {

class ThreadPoolLambdaTask : public Implements<IRunnable> {
 public:
  ThreadPoolLambdaTask(TracerRef tracer, std::function<void()> closure, Completion<> completion)
      : tracer_(MakePrefixTracer(
            MakeObjectTracePrefix("", reinterpret_cast<std::uintptr_t>(this) & 0xFFFF), tracer)),
        completion_(std::move(completion)),
        closure_(std::move(closure)) {
    Trace(tracer_, kTraceInfo) << "ThreadPoolLambdaTask";
  }
  ~ThreadPoolLambdaTask() { Trace(tracer_, kTraceInfo) << "~ThreadPoolLambdaTask"; }

  result_t Run(void*) override {
    const ModuleThreadScope scope;  // the pool may be the host's own
    try {
      Trace(tracer_, kTraceInfo) << "Run {";
      std::exchange(closure_, nullptr)();
      Trace(tracer_, kTraceInfo) << "Run }";
      completion_.Set();
    } catch (...) {
      if (detail::IsThreadEnding()) throw;
      Trace(tracer_, kTraceError) << "Func failed";
      completion_.Fail(std::current_exception());
    }
    return sOk;
  }

 private:
  const ObjectPtr<ITracer> tracer_;
  const Completion<> completion_;
  std::function<void()> closure_;
};

}  // namespace

Task<> RunOnThreadPool(TracerRef tracer, IThreadPool2& pool, const TaskScheduler& scheduler,
                       std::function<void()> closure) {
  const Completion<> completion(scheduler);
  const result_t added = Guarded(tracer, nullptr, [&] {
    const auto task = Object<ThreadPoolLambdaTask>::New(tracer, std::move(closure), completion);
    ThrowIfFailed(pool.AddTask(task.get(), nullptr));
  });
  if (Failed(added)) completion.Fail(added);
  return completion.GetTask();
}

}  // namespace network_services::http_client
