#include "network_services/http_factory/quality_stat_sender.h"

#include <oxu/services/statistics_sender.h>

#include "network_services/http/request_trace.h"
#include "network_services/http/thread_pool_context.h"

namespace network_services::http_client {

using namespace oxu;

namespace {

constexpr char16_t kStatisticName[] = u"0xa38e5722";
static_assert(record::kDeclaration<HttpErrorInfo>.serid == 0xA38E5722);

class HttpQualitySendTask : public ObjectBase, public Implements<IRunnable> {
 public:
  HttpQualitySendTask(IServiceLocator* locator, const HttpErrorInfo& info)
      : ObjectBase(locator), info_(info) {
    TraceStep("");
  }

  result_t Run(void*) override {
    TraceStep(" Run");
    return Guarded(tracer(), nullptr, [&] {
      TraceStep(" Start sending");
      const auto checker = GetInterfaceOrThrow<IStatisticsSendChecker>(GetServiceLocator());
      ObjectPtr<IStatisticsSender> sender;
      const bool wanted = checker->NeedToSend(kStatisticName, sender.Ref()) == sOk && sender;
      Trace(tracer(), kTraceInfo) << kTag << "NeedToSend: " << (wanted ? "true" : "false");
      const anyptr_view_t record(info_);
      if (wanted) ThrowIfFailed(sender->Send(&record));
      TraceStep(" Finish sending");
    });
  }

 private:
  void TraceStep(const char* step) const {
    Trace(tracer(), kTraceInfo) << kTag << "HttpQualitySendTask " << this << step;
  }

  HttpErrorInfo info_;
};

}  // namespace

HttpQualityStatSender::HttpQualityStatSender(IServiceLocator* locator) : ObjectBase(locator) {
  Trace(tracer(), kTraceNotable) << kTag << "HttpQualityStatSender " << this;
  if (Succeeded(GetInterface(locator, telemetry_))) return;
  Trace(tracer(), kTraceNotable) << kTag
                                 << "ITelemetryClient is not available, use threadpool task";
  pool_ = CreateThreadPool(locator, 1, nullptr);
}

HttpQualityStatSender::~HttpQualityStatSender() {
  Trace(tracer(), kTraceNotable) << kTag << "~HttpQualityStatSender " << this << "{";
  if (pool_) pool_->WaitForAllTasks();
  Trace(tracer(), kTraceNotable) << kTag << "~HttpQualityStatSender }";
}

result_t HttpQualityStatSender::SendHttpErrorInfoStat(const HttpErrorInfo& info) {
  Trace(tracer(), kTraceNotable) << kTag << "SendHttpErrorInfoStat using "
                                 << (telemetry_ ? "ITelemetryClient" : "thread pool task");
  return Guarded(tracer(), kTag, [&] {
    if (!telemetry_) {
      return pool_->AddTask(Object<HttpQualitySendTask>::New(GetServiceLocator(), info).get(),
                            nullptr);
    }
    HttpErrorInfo copy = info;
    telemetry_->Send(copy);
    return sOk;
  });
}

}  // namespace network_services::http_client
