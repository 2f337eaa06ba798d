#include "dns_client/service/dns_server_list.h"

#include <oxu/runtime/exception.h>

#include "dns_client/udp/async_dns_client_impl.h"
#include "oxu/runtime/trace/trace_stream.h"

namespace dns_client {

using namespace oxu;

result_t DnsServerList::GetDnsServers(vector_t<DnsServerAddress>* servers, bool* changed) {
  const Time now = now_();
  const std::lock_guard guard(mutex_);
  *changed = false;
  if (now >= stale_at_) {
    vector_t<DnsServerAddress> current = Read();
    *changed = servers_ && *servers_ != current;
    servers_ = std::move(current);
    stale_at_ = now + kLifetime;
  }
  *servers = *servers_;
  return sOk;
}

result_t DnsServerList::ClearCachedSystemDnsServers() {
  Trace(tracer_, kTraceInfo) << "ClearCachedSystemDnsServers";
  const std::lock_guard guard(mutex_);
  stale_at_ = Time::min();
  return sOk;
}

vector_t<DnsServerAddress> DnsServerList::Read() const {
  std::vector<std::uint32_t> addresses;
  const platform::Error error = platform::ReadNameServers(path_, &addresses);
  if (error != platform::kNoError) ThrowCheckResultFailed(Win32ErrorToResult(error));
  vector_t<DnsServerAddress> servers;
  for (const std::uint32_t address : addresses) servers.push_back({kDnsPort, address});
  return servers;
}

}  // namespace dns_client
