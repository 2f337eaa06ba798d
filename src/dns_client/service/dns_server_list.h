// The system's DNS servers: its file is read again when it has changed, is older than the lifetime,
// or when somebody asks for it. Any thread may call any operation.
#pragma once

#include <chrono>
#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include <oxu/dns_client/resolver.h>
#include <oxu/runtime/implements.h>
#include <oxu/runtime/tracer.h>

#include "platform/resolver/file_state.h"
#include "platform/resolver/name_servers.h"

namespace dns_client {

class DnsServerList : public oxu::Implements<IDnsServerList> {
 public:
  using Time = std::chrono::steady_clock::time_point;

  static constexpr std::chrono::seconds kLifetime{300};

  explicit DnsServerList(oxu::ITracer* tracer,
                         std::u16string_view path = oxu::platform::kResolverConfiguration,
                         std::function<Time()> now = std::chrono::steady_clock::now)
      : tracer_(tracer), path_(path), now_(std::move(now)) {}

  oxu::result_t GetDnsServers(oxu::vector_t<DnsServerAddress>* servers, bool* changed) override;
  oxu::result_t ClearCachedSystemDnsServers() override;

 private:
  oxu::platform::Error Read(oxu::vector_t<DnsServerAddress>* servers) const;

  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const std::u16string path_;
  const std::function<Time()> now_;

  std::mutex mutex_;
  oxu::platform::FileState state_;
  std::optional<oxu::vector_t<DnsServerAddress>> servers_;
  Time stale_at_ = Time::min();
};

}  // namespace dns_client
