// The status of one certificate, from one source, for those who walk over a chain by themselves.
#pragma once

#include <vector>

#include <oxu/network_services/http/http_request.h>
#include <oxu/network_services/revocation/revocation.h>
#include <oxu/network_services/revocation/revocation_cache.h>

struct x509_st;
struct x509_store_st;
struct stack_st_X509;

namespace network_services::certificate_revocation_checker {

// One of the two is called, once, on any thread: maybe before the request's start has returned. It
// may release the client; it must not wait for a request. An object that also has
// IExtendedRequestInfoCallback is told before from whom the news was downloaded, if it was.
struct IRevocationRequestCallback : oxu::Interface<oxu::IObject::Id> {
  virtual void OnRevokationRequestCompleted(CertificateStatus status) = 0;
  virtual void OnRevokationRequestFailed(oxu::result_t result) = 0;
};

// An interface of the clients on libcurl. Its requests share with the checkers what they find out,
// by the cache. The certificates in `store` and `checked` are trusted; the issuer must be one of
// them, and is the last one checked. No argument needs to outlive the call.
//
// The first two answer sOk with a request, or sFalse when they have reported without one. After a
// failure nothing was started and nothing is reported.
struct ICertStatusRequester : oxu::Interface<0x7C7555D4> {
  virtual oxu::result_t TryToRequestCertStatusUsingOcspAsync(
      ICertRevokeCache* cache, const RevocationRequestSettings& settings,
      const http_client::HttpRequestParams& params, oxu::string_view_t url, x509_st* certificate,
      x509_st* issuer, x509_store_st* store, stack_st_X509* checked, oxu::datetime_t time,
      IRevocationRequestCallback* callback, IAsyncRequest** request) = 0;
  virtual oxu::result_t TryToRequestCertStatusUsingCrlAsync(
      ICertRevokeCache* cache, const RevocationRequestSettings& settings,
      const http_client::HttpRequestParams& params, x509_st* certificate, x509_store_st* store,
      stack_st_X509* checked, oxu::string_view_t url, oxu::datetime_t time,
      IRevocationRequestCallback* callback, IAsyncRequest** request) = 0;
  // For the last certificate of the chain. Reports before it returns.
  virtual oxu::result_t CheckOcspStapplingStatus(ICertRevokeCache* cache, oxu::byte_range_t stapled,
                                                 const std::vector<x509_st*>& chain,
                                                 oxu::datetime_t time, x509_store_st* store,
                                                 IRevocationRequestCallback* callback) = 0;
};

}  // namespace network_services::certificate_revocation_checker
