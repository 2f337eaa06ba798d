// The revocation check as the module's own HTTP stack asks for it.
#pragma once

#include <oxu/runtime/tracer.h>
#include <oxu/threading/task.h>

#include "network_services/revocation/contract/known.h"
#include "oxu/runtime/sync/cancellation.h"

namespace network_services::certificate_revocation_checker {

struct IAsyncCertificatesRevocationChecker : oxu::Interface<kAsyncCertificatesRevocationCheckerId> {
  // Raises nothing: failures are the task's. A revoked certificate is no failure but a status,
  // which the caller must look at. No argument needs to outlive the call; `tracer` may be null.
  // `time_left` is that of the request for connecting, in milliseconds.
  virtual oxu::Task<Known> CheckCertificatesRevocation(
      oxu::string_view_t url, DerChain chain, oxu::byte_range_t stapled, CheckPolicy policy,
      oxu::datetime_t time, const oxu::optional_t<ProxySettings>& proxy, std::uint64_t time_left,
      const oxu::CancellationToken& stop, oxu::ITracer* tracer) = 0;
};

}  // namespace network_services::certificate_revocation_checker
