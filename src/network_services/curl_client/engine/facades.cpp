#include "network_services/curl_client/engine/facades.h"

#include "network_services/http/request_trace.h"
#include "network_services/http/thread_pool_context.h"

namespace network_services::http_client {

using namespace oxu;

namespace {

class StepTask : public Implements<IRunnable> {
 public:
  explicit StepTask(std::function<void()> step) : step_(std::move(step)) {}

  result_t Run(void*) override {
    std::exchange(step_, nullptr)();
    return sOk;
  }

 private:
  std::function<void()> step_;
};

}  // namespace

HttpProcessorFacade::HttpProcessorFacade(IServiceLocator* locator,
                                         std::uint32_t impersonation_strategy)
    : ObjectBase(locator),
      impersonation_strategy_(impersonation_strategy),
      init_(tracer()),
      processor_(Object<AsyncHttpRequestProcessor>::New(locator, impersonation_strategy)),
      pool_(CreateThreadPool(locator, 2, MakeThreadContextGenerator(tracer()).get())) {
  ThrowIfFailed(pool_->AddTask(processor_.get(), nullptr));
}

HttpProcessorFacade::~HttpProcessorFacade() {
  Trace(tracer(), kTraceInfo) << kTag << "~HttpProcessorFacade {";
  processor_->Stop();
  pool_->WaitForAllTasks();
  Trace(tracer(), kTraceInfo) << kTag << "~HttpProcessorFacade }";
}

ObjectPtr<HttpProcessorFacade> HttpProcessorFacade::GetForWaiting() {
  const std::lock_guard lock(mutex_);
  if (!for_waiting_) {
    for_waiting_ = Object<HttpProcessorFacade>::New(GetServiceLocator(), impersonation_strategy_);
  }
  return for_waiting_;
}

ThreadPoolFacade::ThreadPoolFacade(IServiceLocator* locator)
    : ObjectBase(locator),
      pool_(CreateThreadPool(locator, 12, MakeThreadContextGenerator(tracer()).get())) {}

ThreadPoolFacade::~ThreadPoolFacade() {
  Trace(tracer(), kTraceNotable) << kTag << "~ThreadPoolFacade " << this << "{";
  pool_->WaitForAllTasks();
  Trace(tracer(), kTraceNotable) << kTag << "~ThreadPoolFacade }";
}

void ThreadPoolFacade::AddThreadPoolTask(std::function<void()> task) {
  Trace(tracer(), kTraceNotable) << kTag << "AddThreadPoolTask " << this;
  ThrowIfFailed(pool_->AddTask(MakeObject<StepTask>(std::move(task)).get(), nullptr));
}

}  // namespace network_services::http_client
