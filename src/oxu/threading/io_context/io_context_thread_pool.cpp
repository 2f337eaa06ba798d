#include "oxu/threading/io_context/io_context_thread_pool.h"

#include <boost/asio/post.hpp>

#include <oxu/runtime/get_interface.h>

#include "oxu/runtime/sync/teardown.h"
#include "oxu/runtime/trace/boundary.h"
#include "oxu/runtime/trace/prefix_tracer.h"

namespace oxu {
namespace {

class Scheduler final : public pplx::scheduler_interface {
 public:
  Scheduler(std::shared_ptr<IoContextThreadPool> pool, ObjectPtr<ITracer> tracer)
      : pool_(std::move(pool)), tracer_(std::move(tracer)) {
    Trace(tracer_, kTraceInfo) << "Scheduler " << this;
  }
  ~Scheduler() { Trace(tracer_, kTraceInfo) << "~Scheduler " << this; }

  void schedule(pplx::TaskProc_t function, void* parameter) override {
    boost::asio::post(pool_->GetIoContext(), [function, parameter] { function(parameter); });
  }

 private:
  const std::shared_ptr<IoContextThreadPool> pool_;
  const ObjectPtr<ITracer> tracer_;
};

}  // namespace

IoContextThreadPool::IoContextThreadPool(ObjectPtr<ITracer> tracer, wstring_view_t name)
    : tracer_(std::move(tracer)), name_(name) {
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

void IoContextThreadPool::Run() {
  SetCurrentThreadDescription(name_);
  Trace(tracer_, kTraceInfo) << this << " IoContext started  " << name_;
  // A handler that raises, perhaps because of what came from the network, costs no other one its
  // turn.
  while (Failed(Guarded(tracer_, "iocontext::run", [&] { context_.run(); }))) {
    Trace(tracer_, kTraceError) << this << " iocontext::run " << name_ << " threw exception";
  }
  Trace(tracer_, kTraceInfo) << this << " IoContext stopped  " << name_;
}

std::shared_ptr<IoContextThreadPool> CreateIoContextThreadPool(IServiceLocator* locator,
                                                               wstring_view_t name) {
  const ObjectPtr<ITracer> tracer = GetInterfaceOrThrow<ITracer>(locator);
  return MakeThreadOwner<IoContextThreadPool>(MakePrefixTracer("pplx", tracer), name);
}

}  // namespace oxu
