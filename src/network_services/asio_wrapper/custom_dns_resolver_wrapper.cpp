#include "network_services/asio_wrapper/custom_dns_resolver_wrapper.h"

#include <oxu/runtime/get_interface.h>

#include "network_services/asio_wrapper/thread_pool_task.h"
#include "network_services/http/thread_pool_context.h"
#include "oxu/runtime/trace/boundary.h"
#include "oxu/runtime/trace/prefix_tracer.h"

namespace network_services::http_client {

using namespace oxu;
using dns_client::DnsResolveResult;

namespace {

constexpr std::uint32_t kThreads = 2;
constexpr std::uint64_t kDefaultTimeout = 10'000;

}  // namespace

AsyncCustomDnsResolverWrapper::AsyncCustomDnsResolverWrapper(IServiceLocator* locator,
                                                             ICustomDnsResolver* resolver,
                                                             TaskScheduler scheduler)
    : tracer_(MakePrefixTracer("dnscli\tcustom", GetInterfaceOrThrow<ITracer>(locator))),
      scheduler_(std::move(scheduler)),
      resolver_(resolver),
      pool_(CreateThreadPool(locator, kThreads, nullptr)) {
  Trace(tracer_, kTraceDebug) << "AsyncCustomDnsResolverWrapper " << this << " for " << resolver;
}

AsyncCustomDnsResolverWrapper::~AsyncCustomDnsResolverWrapper() {
  Trace(tracer_, kTraceDebug) << "~AsyncCustomDnsResolverWrapper " << this << "{";
  Stop();
  Trace(tracer_, kTraceDebug) << "~AsyncCustomDnsResolverWrapper " << this << "}";
}

void AsyncCustomDnsResolverWrapper::Stop() {
  pool_->CancelAllTasks();
  pool_->WaitForAllTasks();
}

Task<DnsResolveResult> AsyncCustomDnsResolverWrapper::ResolveAsync(string_view_t host,
                                                                   std::uint32_t,
                                                                   const CancellationToken& token,
                                                                   dns_client::TimeLimit timeout) {
  Trace(tracer_, kTraceDebug) << "AsyncCustomDnsResolverWrapper " << this << "->ResolveAsync "
                              << host;
  if (token.IsStopRequested()) throw ResultCodeException(eCancelled);
  const auto answer = std::make_shared<DnsResolveResult>();
  const auto resolve = [this, answer, name = string_t(host),
                        limit = static_cast<std::uint32_t>(timeout.value_or(kDefaultTimeout))] {
    *answer = ResolveDomainName(name, limit);
  };
  // The arguments and this object are not used beyond this line.
  co_await RunOnThreadPool(tracer_, *pool_.get(), scheduler_, resolve);
  co_return std::move(*answer);
}

DnsResolveResult AsyncCustomDnsResolverWrapper::ResolveDomainName(const string_t& host,
                                                                  std::uint32_t timeout) const {
  Trace(tracer_, kTraceInfo) << "-> ResolveDomainName " << host;
  DnsResolveResult answer;
  if (const result_t result = resolver_->ResolveDomainName(host, timeout, &answer);
      Failed(result)) {
    Trace(tracer_, kTraceError) << "ResolveDomainName failed " << ResultCodeWithText{result};
    ThrowCheckResultFailed(eCouldntResolveHost);
  }
  Trace(tracer_, kTraceInfo) << "Host '" << host << "' resolved " << ToString(answer.addresses);
  return answer;
}

}  // namespace network_services::http_client
