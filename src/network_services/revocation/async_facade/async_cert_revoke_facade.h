// The revocation checker that downloads with the module's own HTTP stack, on one thread of its own.
#pragma once

#include <memory>

#include "network_services/asio_client/client/http_client_settings.h"
#include "network_services/revocation/contract/async_checker.h"
#include "oxu/runtime/object/object.h"
#include "oxu/runtime/sync/teardown.h"

namespace network_services::certificate_revocation_checker {

class AsyncCertRevokeFacade
    : public oxu::ObjectBase,
      public oxu::Implements<ICertificatesRevocationChecker, ICertificatesRevocationChecker2,
                             IAsyncCertificatesRevocationChecker>,
      public oxu::ThreadOwner {
 public:
  // The settings are those of the client that downloads.
  explicit AsyncCertRevokeFacade(oxu::IServiceLocator* locator,
                                 const network_casablanca::HttpClientSettings& settings = {});
  ~AsyncCertRevokeFacade();

  oxu::result_t CheckCertificatesRevocation(DerChain chain, IRevocationCheckCallback* callback,
                                            IAsyncRequest** request) override;
  oxu::result_t CheckCertificatesRevocation(DerChain chain, oxu::byte_range_t stapled,
                                            CheckPolicy policy, oxu::datetime_t time,
                                            IRevocationCheckCallback* callback,
                                            IAsyncRequest** request) override;
  // A policy of several sources counts as all of them.
  oxu::result_t CheckCertificatesRevocation(const RevocationRequestSettings* settings,
                                            oxu::string_view_t url, DerChain chain,
                                            oxu::byte_range_t stapled, CheckPolicy policy,
                                            oxu::datetime_t time,
                                            IRevocationCheckCallback* callback,
                                            IAsyncRequest** request) override;
  oxu::Task<Known> CheckCertificatesRevocation(
      oxu::string_view_t url, DerChain chain, oxu::byte_range_t stapled, CheckPolicy policy,
      oxu::datetime_t time, const oxu::optional_t<ProxySettings>& proxy, std::uint64_t time_left,
      const oxu::CancellationToken& stop, oxu::ITracer* tracer) override;

  // Downloads nothing: kRevoked when the cache says so of any certificate.
  oxu::Task<Known> CheckInCache(DerChain chain, oxu::datetime_t time);

 private:
  class AsyncCertRevokeFacadeImpl;

  std::unique_ptr<AsyncCertRevokeFacadeImpl> core_;
};

}  // namespace network_services::certificate_revocation_checker
