/*
 * Runs requests on a small thread pool and lets each be waited for or cancelled through a handle.
 * Add pairs the work with a cancellation object that the task and the handle share: the task
 * passes it to the work, and the handle falls back on it when the pool can't cancel. The
 * destructor empties the pool before the members go.
 */
#include "system_services/drives/service/request_queue.h"

#include "oxu/runtime/object/object.h"
#include "system_services/drives/pages/drive_trace.h"

namespace oxu::drives {
namespace {

class RequestTask : public Implements<IRunnable> {
 public:
  RequestTask(TracerRef tracer, RequestQueue::Work work,
              ObjectPtr<ISystemDriveCancellation> cancellation)
      : tracer_(tracer), work_(std::move(work)), cancellation_(std::move(cancellation)) {}

  // Guarded keeps an exception from the work from reaching the pool's thread.
  result_t Run(void*) override {
    return Guarded(tracer_, kDriveTag, [this] { work_(cancellation_.get()); });
  }

 private:
  const TracerRef tracer_;
  const RequestQueue::Work work_;
  const ObjectPtr<ISystemDriveCancellation> cancellation_;
};

// An object apart from the task, so that a callback may keep the handle of its own request.
struct RequestHandle : Implements<ITaskHandle> {
  result_t Wait() override { return in_pool->Wait(); }
  result_t WaitFor(duration_t milliseconds) override { return in_pool->WaitFor(milliseconds); }
  // The pool is asked first. If it refuses, the request's own cancellation object is told, which
  // the work was given; without one, the pool's failure is the answer.
  result_t Cancel() override {
    const result_t result = in_pool->Cancel();
    return Failed(result) && cancellation ? cancellation->Cancel() : result;
  }

  ObjectPtr<ITaskHandle> in_pool;
  ObjectPtr<ISystemDriveCancellation> cancellation;
};

}  // namespace

RequestQueue::RequestQueue(IServiceLocator* locator, TracerRef tracer,
                           ISystemDriveInformation& system)
    : tracer_(tracer), system_(system) {
  // The trace gets the actual failure, while the caller gets eNotSupported whatever it was.
  const auto require = [tracer](result_t result, const char* what) {
    if (Succeeded(result)) return;
    DriveTrace(tracer, kTraceError) << what << " is not available: " << ResultCodeWithText{result};
    ThrowIfFailed(eNotSupported);
  };
  // At most three requests run at a time; further ones wait in the pool's queue.
  constexpr ThreadPoolSettings kSettings{
      .maximumThreads = 3, .taskQueueMaxLength = 0xFFFFFFFF, .asyncReservation = true};
  ObjectPtr<IThreadPoolFactory> factory;
  require(GetInterface(locator, factory), "Thread pool factory");
  require(factory->CreateThreadPool(&kSettings, nullptr, pool_.Ref()), "Thread pool");
}

// Cancelling comes first, so that the wait is for work already begun and not for the whole queue.
RequestQueue::~RequestQueue() {
  pool_->CancelAllTasks();
  pool_->WaitForAllTasks();
}

result_t RequestQueue::Add(Work work, ITaskHandle** handle) {
  auto own = Object<RequestHandle>::New();
  system_.CreateCancellation(own->cancellation.Ref());
  const auto task = Object<RequestTask>::New(tracer_, std::move(work), own->cancellation);
  const result_t result = pool_->AddTask(task.get(), handle ? own->in_pool.Ref() : nullptr);
  // The caller receives the reference and has to release it. On failure `*handle` is not written,
  // and the object ends here.
  if (Succeeded(result) && handle) *handle = own.relinquish();
  return result;
}

}  // namespace oxu::drives
