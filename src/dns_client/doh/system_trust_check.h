// The verdict on a DoH server whose caller has no handler: the system's CAs must prove its name,
// and none of its certificates be known as revoked.
//
// It takes the place of the HTTP client's revocation checker, because that one may take its time:
// the client accepts any handshake, and then sends nothing and keeps no session before this answer.
#pragma once

#include <memory>
#include <mutex>

#include "network_services/revocation/async_facade/async_cert_revoke_facade.h"
#include "network_services/tls/verification/system_store.h"
#include "oxu/threading/io_context/task.h"

namespace dns_client {

namespace revocation = network_services::certificate_revocation_checker;

// One revocation checker for the DoH servers of a DNS client, made when the first needs it. It is
// not the host's, which would ask the DNS client that is waiting for it where the responders are.
class DohRevocationSource {
 public:
  DohRevocationSource(oxu::IServiceLocator* locator, oxu::ITracer* tracer)
      : locator_(locator), tracer_(tracer) {}

  // Null while the host has no ICertRevokeCache.
  oxu::ObjectPtr<revocation::AsyncCertRevokeFacade> GetChecker();

 private:
  const oxu::ObjectPtr<oxu::IServiceLocator> locator_;
  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  std::mutex mutex_;
  oxu::ObjectPtr<revocation::AsyncCertRevokeFacade> checker_;
};

class SystemTrustCheck : public oxu::Implements<revocation::IAsyncCertificatesRevocationChecker> {
 public:
  // Without a checker, every revocation server counts as offline.
  SystemTrustCheck(oxu::ITracer* tracer, std::shared_ptr<oxu::IIoContextProvider> io,
                   oxu::string_view_t url,
                   oxu::ObjectPtr<revocation::AsyncCertRevokeFacade> checker)
      : tracer_(tracer), io_(std::move(io)), url_(url), checker_(std::move(checker)) {}

  // On the I/O thread. kGood for a trusted server alone.
  oxu::Task<revocation::Known> CheckCertificatesRevocation(
      oxu::string_view_t host, revocation::DerChain chain, oxu::byte_range_t stapled,
      revocation::CheckPolicy policy, oxu::datetime_t time,
      const oxu::optional_t<network_services::ProxySettings>& proxy, std::uint64_t time_left,
      const oxu::CancellationToken& stop, oxu::ITracer* tracer) override;

 private:
  using Certificates = std::vector<oxu::bytes_t>;
  using Status = network_services::CertificateStatusError;

  // What the handshake has brought.
  struct Evidence {
    Certificates sent;  // the server's own first
    oxu::bytes_t stapled;
    oxu::datetime_t time;
  };

  oxu::Step<revocation::Known> IsCertificateTrustedByWindowsStorage(
      const Evidence& evidence, const oxu::CancellationToken& stop);
  oxu::Step<network_services::ChainStatus> CheckChain(const Certificates& sent);
  oxu::Step<Status> CheckStaple(revocation::DerChain chain, const Evidence& evidence);
  oxu::Step<Status> CheckOnline(revocation::DerChain chain, oxu::datetime_t time,
                                const oxu::CancellationToken& stop, oxu::duration_t& fresh_for);
  oxu::Step<Status> CheckInCache(revocation::DerChain chain, oxu::datetime_t time);

  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const std::shared_ptr<oxu::IIoContextProvider> io_;
  const oxu::string_t url_;
  const oxu::ObjectPtr<revocation::AsyncCertRevokeFacade> checker_;
};

}  // namespace dns_client
