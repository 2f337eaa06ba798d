// A caller's resolver, which blocks, as the asynchronous one that the stack asks: each question is
// one call on a pool of two threads.
#pragma once

#include <oxu/dns_client/resolver.h>
#include <oxu/network_services/http/http_client.h>
#include <oxu/runtime/implements.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/tracer.h>

#include "oxu/runtime/sync/teardown.h"
#include "oxu/threading/io_context/task.h"

namespace network_services::http_client {

class AsyncCustomDnsResolverWrapper : public oxu::Implements<dns_client::IDnsResolver>,
                                      public oxu::ThreadOwner {
 public:
  // Raises when the locator has no thread pool to give.
  AsyncCustomDnsResolverWrapper(oxu::IServiceLocator* locator, ICustomDnsResolver* resolver,
                                oxu::TaskScheduler scheduler);
  ~AsyncCustomDnsResolverWrapper();

  // Any failure of the resolver is eCouldntResolveHost. A stop counts only before the call.
  oxu::Task<dns_client::DnsResolveResult> ResolveAsync(oxu::string_view_t host,
                                                       std::uint32_t cache_mode,
                                                       const oxu::CancellationToken& token,
                                                       dns_client::TimeLimit timeout) override;

  // Cancels the questions that wait, and returns when the resolver has answered the others.
  void Stop();

 private:
  dns_client::DnsResolveResult ResolveDomainName(const oxu::string_t& host,
                                                 std::uint32_t timeout) const;

  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const oxu::TaskScheduler scheduler_;
  const oxu::ObjectPtr<ICustomDnsResolver> resolver_;
  const oxu::ObjectPtr<oxu::IThreadPool2> pool_;
};

}  // namespace network_services::http_client
