// The operations of ICertStatusRequester, for a client that only has to start the transfers.
#pragma once

#include <functional>

#include <oxu/runtime/io.h>
#include <oxu/runtime/services.h>

#include "network_services/revocation/contract/status_requester.h"

namespace network_services::certificate_revocation_checker {

// Valid during the call only; the client takes references on the objects.
struct StatusDownload {
  const RevocationRequestSettings& settings;
  oxu::string_view_t url;
  http_client::RequestType type;
  http_client::HttpRequestParams params;
  std::uint32_t longest_time;  // of all of it, in milliseconds
  oxu::IIO* body;              // null for GET
  oxu::IIO* answer;
  http_client::IHttpRequestCallbackA* handler;
};

// Raises when nothing was started.
using StartDownload = std::function<oxu::ObjectPtr<IAsyncRequest>(const StatusDownload&)>;

// These raise nothing. After the client's own arguments come those of the interface.
oxu::result_t TryToRequestCertStatusUsingOcspAsync(
    oxu::IServiceLocator* locator, const StartDownload& start, ICertRevokeCache* cache,
    const RevocationRequestSettings& settings, const http_client::HttpRequestParams& params,
    oxu::string_view_t url, x509_st* certificate, x509_st* issuer, x509_store_st* store,
    stack_st_X509* checked, oxu::datetime_t time, IRevocationRequestCallback* callback,
    IAsyncRequest** request);
oxu::result_t TryToRequestCertStatusUsingCrlAsync(
    oxu::IServiceLocator* locator, const StartDownload& start, ICertRevokeCache* cache,
    const RevocationRequestSettings& settings, const http_client::HttpRequestParams& params,
    x509_st* certificate, x509_store_st* store, stack_st_X509* checked, oxu::string_view_t url,
    oxu::datetime_t time, IRevocationRequestCallback* callback, IAsyncRequest** request);
oxu::result_t CheckOcspStapplingStatus(oxu::IServiceLocator* locator, ICertRevokeCache* cache,
                                       oxu::byte_range_t stapled,
                                       const std::vector<x509_st*>& chain, oxu::datetime_t time,
                                       x509_store_st* store, IRevocationRequestCallback* callback);

}  // namespace network_services::certificate_revocation_checker
