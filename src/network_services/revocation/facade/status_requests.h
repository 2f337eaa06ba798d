// The status of single certificates, as a client on libcurl offers it.
#pragma once

#include <functional>
#include <memory>
#include <mutex>

#include <oxu/network_services/revocation/status_requester.h>
#include "oxu/threading/io_context/io_context_provider.h"

namespace network_services::certificate_revocation_checker {

class CertRevokeHelpers;
class StatusQuery;

// To be listed among the interfaces of a client that also has IStatusDownloader. What the requests
// find out, they share with the checkers.
class StatusRequests : public ICertStatusRequester {
 public:
  oxu::result_t TryToRequestCertStatusUsingOcspAsync(
      ICertRevokeCache* cache, const RevocationRequestSettings& settings,
      const http_client::HttpRequestParams& params, oxu::string_view_t url, x509_st* certificate,
      x509_st* issuer, x509_store_st* store, stack_st_X509* checked, oxu::datetime_t time,
      IRevocationRequestCallback* callback, IAsyncRequest** request) override;
  oxu::result_t TryToRequestCertStatusUsingCrlAsync(
      ICertRevokeCache* cache, const RevocationRequestSettings& settings,
      const http_client::HttpRequestParams& params, x509_st* certificate, x509_store_st* store,
      stack_st_X509* checked, oxu::string_view_t url, oxu::datetime_t time,
      IRevocationRequestCallback* callback, IAsyncRequest** request) override;
  oxu::result_t CheckOcspStapplingStatus(ICertRevokeCache* cache, oxu::byte_range_t stapled,
                                         const std::vector<x509_st*>& chain, oxu::datetime_t time,
                                         x509_store_st* store,
                                         IRevocationRequestCallback* callback) override;

 protected:
  ~StatusRequests() = default;

 private:
  using MakeQuery = std::function<std::shared_ptr<StatusQuery>(const CertRevokeHelpers&)>;

  virtual oxu::IServiceLocator* locator() const = 0;  // the client's
  oxu::result_t Request(ICertRevokeCache* cache, const RevocationRequestSettings& settings,
                        const http_client::HttpRequestParams& params,
                        IRevocationRequestCallback* callback, IAsyncRequest** request,
                        const MakeQuery& make_query);

  std::mutex mutex_;
  std::shared_ptr<oxu::IIoContextProvider> io_;  // from the first request on
};

}  // namespace network_services::certificate_revocation_checker
