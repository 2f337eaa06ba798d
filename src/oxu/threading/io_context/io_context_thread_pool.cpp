#include "oxu/threading/io_context/io_context_thread_pool.h"

#include <boost/asio/post.hpp>

#include <oxu/runtime/get_interface.h>

#include "oxu/runtime/sync/teardown.h"
#include "oxu/runtime/trace/boundary.h"
#include "oxu/runtime/trace/prefix_tracer.h"
#include "oxu/threading/io_context/task.h"
#include "platform/process/forks.h"

namespace oxu {
namespace {

// A continuation on its way to the thread. One that a stopped pool drops runs all the same, since
// somebody may be waiting for its task.
class Continuation {
 public:
  Continuation(pplx::TaskProc_t function, void* parameter)
      : function_(function), parameter_(parameter) {}
  Continuation(Continuation&& other) noexcept
      : function_(std::exchange(other.function_, nullptr)), parameter_(other.parameter_) {}
  // Not when asio had no memory for it: then it is posted again.
  ~Continuation() {
    if (std::uncaught_exceptions() == 0) (*this)();
  }

  void operator()() {
    if (const auto function = std::exchange(function_, nullptr)) function(parameter_);
  }

 private:
  pplx::TaskProc_t function_;
  void* parameter_;
};

class Scheduler final : public pplx::scheduler_interface {
 public:
  Scheduler(std::shared_ptr<IoContextThreadPool> pool, ObjectPtr<ITracer> tracer)
      : pool_(std::move(pool)), tracer_(std::move(tracer)) {
    Trace(tracer_, kTraceInfo) << "Scheduler " << this;
  }
  ~Scheduler() { Trace(tracer_, kTraceInfo) << "~Scheduler " << this; }

  void schedule(pplx::TaskProc_t function, void* parameter) override {
    pool_->GetWeakScheduler()->schedule(function, parameter);
  }

 private:
  const std::shared_ptr<IoContextThreadPool> pool_;
  const ObjectPtr<ITracer> tracer_;
};

}  // namespace

// The way into the thread. Tasks hold it, and may outlive the pool.
class IoContextThreadPool::Queue final : public pplx::scheduler_interface {
 public:
  explicit Queue(boost::asio::io_context& context) : context_(&context) {}

  void schedule(pplx::TaskProc_t function, void* parameter) override {
    bool is_open = false;
    Insist([&] {
      const std::lock_guard guard(mutex_);
      is_open = context_;
      if (is_open) boost::asio::post(*context_, Continuation(function, parameter));
    });
    if (!is_open) function(parameter);
  }

  void Close() {
    const std::lock_guard guard(mutex_);
    context_ = nullptr;
  }

 private:
  std::mutex mutex_;
  boost::asio::io_context* context_;
};

IoContextThreadPool::IoContextThreadPool(ObjectPtr<ITracer> tracer, wstring_view_t name)
    : tracer_(std::move(tracer)), name_(name), queue_(std::make_shared<Queue>(context_)) {
  Trace(tracer_, kTraceInfo) << "IoContextThreadPool started " << this << " " << name_;
  thread_ = Thread([this] { Run(); });
}

IoContextThreadPool::~IoContextThreadPool() {
  Trace(tracer_, kTraceInfo) << "IoContextThreadPool stopping " << this << " " << name_;
  work_.reset();
  thread_.Join();
  Trace(tracer_, kTraceInfo) << "IoContextThreadPool stopped " << this << " " << name_;
}

std::shared_ptr<pplx::scheduler_interface> IoContextThreadPool::GetScheduler() {
  const std::lock_guard guard(mutex_);
  std::shared_ptr<pplx::scheduler_interface> scheduler = scheduler_.lock();
  if (!scheduler) {
    scheduler = std::make_shared<Scheduler>(shared_from_this(), tracer_);
    scheduler_ = scheduler;
  }
  return scheduler;
}

std::shared_ptr<pplx::scheduler_interface> IoContextThreadPool::GetWeakScheduler() {
  return queue_;
}

bool IoContextThreadPool::IsOwnThread() const { return platform::ThisThread().io_pool == this; }

void IoContextThreadPool::Run() {
  platform::ThisThread().io_pool = this;
  SetCurrentThreadDescription(name_);
  Trace(tracer_, kTraceInfo) << this << " IoContext started  " << name_;
  // A handler that raises, perhaps because of what came from the network, costs no other one its
  // turn.
  while (Failed(Guarded(tracer_, "iocontext::run", [&] { context_.run(); }))) {
    Trace(tracer_, kTraceError) << this << " iocontext::run " << name_ << " threw exception";
  }
  // What is still pending goes here and now, for it may hold the pool.
  queue_->Close();
  context_.shutdown();
  platform::ThisThread().io_pool = nullptr;
  Trace(tracer_, kTraceInfo) << this << " IoContext stopped  " << name_;
}

std::shared_ptr<pplx::scheduler_interface> CurrentIoScheduler() {
  auto* const pool = static_cast<IoContextThreadPool*>(platform::ThisThread().io_pool);
  return pool ? pool->GetWeakScheduler() : nullptr;
}

std::shared_ptr<IoContextThreadPool> CreateIoContextThreadPool(IServiceLocator* locator,
                                                               wstring_view_t name) {
  const ObjectPtr<ITracer> tracer = GetInterfaceOrThrow<ITracer>(locator);
  return MakeThreadOwner<IoContextThreadPool>(MakePrefixTracer("pplx", tracer), name);
}

}  // namespace oxu
