// Resolved addresses, kept for as long as their answer allows. Any thread may call any operation.
#pragma once

#include <oxu/dns_client/resolver.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/tracer.h>

namespace dns_client {

// Hosts are compared byte for byte.
struct IAsyncDnsClientCache : oxu::Interface<0x453A7042> {
  virtual oxu::result_t ClearCache() = 0;
  virtual void AddToCache(const oxu::string_t& host, const DnsResolveResult& result) = 0;
  // The time to live is what remains of it. A miss leaves `result` as it is.
  virtual bool GetFromCache(const oxu::string_t& host, DnsResolveResult* result) = 0;
};

// Over the host's IExternalDnsClientCache when the locator has one. Without a locator it is always
// the module's own.
oxu::ObjectPtr<IAsyncDnsClientCache> CreateAsyncDnsClientCache(oxu::IServiceLocator* locator,
                                                               oxu::ITracer* tracer);

}  // namespace dns_client
