// Resolving through the operating system. Addresses come in its order, with a time to live of 0.
#pragma once

#include <memory>

#include <oxu/dns_client/resolver.h>
#include <oxu/runtime/tracer.h>

#include "oxu/runtime/sync/cancellation.h"
#include "oxu/threading/io_context/io_context_provider.h"

namespace dns_client {

// Serves any number of resolves, from any thread, until its token stops. They may outlive it.
class SystemDnsResolver {
 public:
  SystemDnsResolver(oxu::ITracer* tracer, std::shared_ptr<oxu::IIoContextProvider> io,
                    oxu::CancellationToken token);
  SystemDnsResolver(const SystemDnsResolver&) = delete;
  SystemDnsResolver& operator=(const SystemDnsResolver&) = delete;
  ~SystemDnsResolver();

  // Fails with the system's error as a BoostErrorCodeException, or with eCancelled as soon as the
  // token stops. The system can't be stopped: its lookup then runs on, and nobody waits for it.
  oxu::Task<DnsResolveResult> ResolveAsync(oxu::string_view_t host) const;

 private:
  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const std::shared_ptr<oxu::IIoContextProvider> io_;
  const oxu::CancellationToken token_;
};

// One resolve, which fails with eNotFound when its time is over.
oxu::Task<DnsResolveResult> ResolveWithSystemResolver(oxu::ObjectPtr<oxu::ITracer> tracer,
                                                      std::shared_ptr<oxu::IIoContextProvider> io,
                                                      oxu::string_view_t host,
                                                      oxu::CancellationToken token,
                                                      TimeLimit timeout);

}  // namespace dns_client
