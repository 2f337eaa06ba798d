#include "dns_client/service/host_resolver.h"

#include "dns_client/service/settings_json.h"

namespace dns_client {

using namespace oxu;

namespace {
constexpr char kHostResolverTag[] = "dnsclnt\t";
}

ObjectPtr<PplxDnsClient> HostResolver::GetClient() {
  const std::lock_guard guard(mutex_);
  if (ended_) ThrowCheckResultFailed(eInvalidState);
  if (!client_) {
    ObjectPtr<PplxDnsClient> client;
    ThrowIfFailed(Object<PplxDnsClient>::CreateInstance(GetServiceLocator(), client));
    if (settings_) ThrowIfFailed(client->SetSettings(*settings_));
    client_ = std::move(client);
  }
  return client_;
}

template <class Call>
result_t HostResolver::Forward(Call call) {
  return Guarded(tracer(), kHostResolverTag, [&] { return call(*GetClient()); });
}

template <class... Arguments>
Task<DnsResolveResult> HostResolver::ForwardAsync(const Arguments&... arguments) {
  try {
    return GetClient()->ResolveAsync(arguments...);
  } catch (...) {
    return FailedTask<DnsResolveResult>(TraceCurrentException(tracer(), kHostResolverTag));
  }
}

Task<DnsResolveResult> HostResolver::ResolveAsync(string_view_t host, std::uint32_t cache_mode,
                                                  const CancellationToken& token,
                                                  TimeLimit timeout) {
  return ForwardAsync(host, cache_mode, token, timeout);
}

Task<DnsResolveResult> HostResolver::ResolveAsync(string_view_t host,
                                                  const CancellationToken& token,
                                                  TimeLimit timeout) {
  return ForwardAsync(host, token, timeout);
}

result_t HostResolver::ResolveHost(string_view_t host, vector_t<string_t>* addresses) {
  return Forward([&](PplxDnsClient& client) { return client.ResolveHost(host, addresses); });
}

result_t HostResolver::ResolveHostWithTimeout(string_view_t host, vector_t<string_t>* addresses,
                                              std::uint32_t timeout_ms) {
  return Forward([&](PplxDnsClient& client) {
    return client.ResolveHostWithTimeout(host, addresses, timeout_ms);
  });
}

result_t HostResolver::ResolveHostAddressTtlWithTimeout(string_view_t host,
                                                        std::uint32_t timeout_ms,
                                                        vector_t<string_t>* addresses,
                                                        std::uint32_t* ttl) {
  return Forward([&](PplxDnsClient& client) {
    return client.ResolveHostAddressTtlWithTimeout(host, timeout_ms, addresses, ttl);
  });
}

result_t HostResolver::ResolveHostOnDnsServersWithTimeout(string_view_t host,
                                                          range_t<const ip_t*> servers,
                                                          vector_t<ip_t>* addresses,
                                                          std::uint32_t timeout_ms) {
  return Forward([&](PplxDnsClient& client) {
    return client.ResolveHostOnDnsServersWithTimeout(host, servers, addresses, timeout_ms);
  });
}

result_t HostResolver::RefreshDnsServersList() {
  return Forward([](PplxDnsClient& client) { return client.RefreshDnsServersList(); });
}

result_t HostResolver::ResolveHostOnDnsServersWithTimeout(string_view_t host,
                                                          const DnsServers& servers,
                                                          vector_t<ip_t>* addresses,
                                                          std::uint32_t timeout_ms) {
  return Forward([&](PplxDnsClient& client) {
    return client.ResolveHostOnDnsServersWithTimeout(host, servers, addresses, timeout_ms);
  });
}

result_t HostResolver::CreateSyncDohResolver(const vector_t<DohServerEntry>& servers,
                                             ISyncDohResolver** resolver) {
  return Forward([&](PplxDnsClient& client) {
    return client.CreateSyncDohResolverFor(this, servers, resolver);
  });
}

result_t HostResolver::SetSettings(const ConstructParameters& settings) {
  return Guarded(tracer(), kHostResolverTag, [&] {
    const std::lock_guard guard(mutex_);
    if (client_) return client_->SetSettings(settings);
    const string_t json = SettingsToJson(GetServiceLocator(), settings);
    Trace(tracer(), kTraceInfo) << kHostResolverTag << "-> SetSettings " << json;
    settings_ = settings;
    return sOk;
  });
}

result_t HostResolver::GetSettings(ConstructParameters* settings) {
  if (!settings) return eInvalidArgument;
  return Guarded(tracer(), kHostResolverTag, [&] {
    const std::lock_guard guard(mutex_);
    if (client_) return client_->GetSettings(settings);
    *settings = settings_.value_or(ConstructParameters());
    return sOk;
  });
}

result_t HostResolver::Shutdown() {
  ObjectPtr<PplxDnsClient> client;  // dies without the lock
  {
    const std::lock_guard guard(mutex_);
    ended_ = true;
    client.swap(client_);
  }
  if (client) client->EndLookups();
  return sOk;
}

}  // namespace dns_client
