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
  // Looked at before it is read: what changes meanwhile is read the next time.
  const platform::FileState state = platform::GetFileState(path_);
  if (now >= stale_at_ || state != state_) {
    vector_t<DnsServerAddress> current;
    const platform::Error error = Read(&current);
    if (error && error != platform::kFileNotFound && !servers_) {
      ThrowCheckResultFailed(Win32ErrorToResult(error));
    }
    // While the file is being replaced it may be missing.
    if (!error || !servers_) {
      *changed = servers_ && *servers_ != current;
      servers_ = std::move(current);
      state_ = state;
      stale_at_ = now + kLifetime;
    }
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

platform::Error DnsServerList::Read(vector_t<DnsServerAddress>* servers) const {
  std::vector<std::uint32_t> addresses;
  const platform::Error error = platform::ReadNameServers(path_, &addresses);
  for (const std::uint32_t address : addresses) servers->push_back({kDnsPort, address});
  return error;
}

}  // namespace dns_client
