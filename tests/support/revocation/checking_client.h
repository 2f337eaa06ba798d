// An HTTP client of either stack that trusts one root, and makes a new connection for each request.
#pragma once

#include <optional>

#include <oxu/host/host.h>
#include <oxu/network_services/http/http_client_factory.h>

#include "support/ca/test_ca.h"

namespace network_services::http_client {

class CheckingClient {
 public:
  // Without a root it trusts what the host's trust service does.
  CheckingClient(const oxu::host::Host& host, oxu::FactoryClass factory,
                 const std::optional<oxu::TestCertificate>& root, bool check_revocation = true) {
    const std::vector<std::uint8_t> der = root ? root->Der() : std::vector<std::uint8_t>();
    const CertificateBlob roots[] = {{der, kCertificateDer}};
    HttpClientConfig config;
    if (root) config.caCertificates = {roots, roots + 1};
    config.serverAuthenticationStrategy = root ? kUseCaCertificates : kUseZevTrust;
    config.connectionIdleTimeout = 0u;
    config.dnsUsage = kDnsSystemResolver;
    config.tlsConfig.checkCertificateRevocation = check_revocation;
    oxu::ThrowIfFailed(
        host.Make<IHttpClientFactory3>(factory)->CreateHttpClientEx(config, client_.Ref()));
  }

  // The status of the answer, or the failure.
  oxu::result_t Get(const std::string& url) const {
    struct Callback : oxu::Implements<IHttpRequestCallbackC> {
      oxu::result_t RequestCompleted(oxu::result_t result,
                                     const HttpResponseView* response) override {
        outcome = response ? response->statusCode : result;
        return oxu::sOk;
      }
      oxu::result_t outcome = oxu::eUnexpected;
    };
    const auto callback = oxu::MakeObject<Callback>();
    oxu::ObjectPtr<IHttpAsyncOperation2> operation;
    oxu::ThrowIfFailed(client_->SendRequestAsync(url, HttpRequestParamsView(), RequestType::kGet,
                                                 nullptr, nullptr, callback.get(),
                                                 operation.Ref()));
    operation->Wait();
    return callback->outcome;
  }

 private:
  oxu::ObjectPtr<IHttpRequestSender4> client_;
};

}  // namespace network_services::http_client
