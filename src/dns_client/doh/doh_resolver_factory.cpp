/*
 * Builds an HTTP client for one DoH server and wraps it in a resolver. How the server's
 * certificates are judged depends on the entry: by the caller's handler if it has one, otherwise
 * with SystemTrustCheck and full revocation checks.
 */
#include "dns_client/doh/doh_resolver_factory.h"

#include "dns_client/doh/doh_certificate_check.h"
#include "dns_client/doh/proxy_doh_dns_client.h"
#include "dns_client/doh/system_trust_check.h"

namespace dns_client {

using namespace oxu;

// The revocation source is made once here and shared by all servers created later.
DohResolverFactory::DohResolverFactory(IServiceLocator* locator, ITracer* tracer,
                                       std::shared_ptr<IIoContextProvider> io)
    : locator_(locator),
      tracer_(tracer),
      io_(std::move(io)),
      revocation_(std::make_shared<DohRevocationSource>(locator, tracer)) {}

std::shared_ptr<IAlternativeResolver> DohResolverFactory::Create(
    const DohServerEntry& server) const {
  if (!IsDohAddress(server.url)) {
    ThrowCheckResultFailedWithMessage(eInvalidArgument, "A DoH server needs an https URL");
  }
  network_casablanca::HttpClientSettings settings;
  settings.httpVersion = network_services::http_client::kHttp2;  // some servers speak nothing else
  settings.dnsResolverSelector = network_casablanca::DnsResolverSelector::kUseOnlySystemDnsResolver;
  if (server.certificateHandler) {
    Trace(tracer_, kTraceInfo) << "doh\tusing custom certificate handler "
                               << server.certificateHandler;
    settings.certificatesHandler = DohCertificateCheck(tracer_.get(), server.certificateHandler);
  } else {
    settings.serverAuthenticationStrategy = network_services::kDontUseCaCertificates;
    settings.tlsConfig.checkCertificateRevocation = true;
    settings.certificateRevocationCheckPolicy = network_services::kRevocationFull;
    // The check is made anew for each server, as it takes the server's URL, but its inner checker
    // comes from the shared source.
    settings.customRevocationChecker =
        Object<SystemTrustCheck>::New(tracer_.get(), io_, server.url, revocation_->GetChecker());
  }
  // It has to be owned by a shared_ptr, because the client calls shared_from_this for every query.
  return std::make_shared<ProxyDohDnsClient>(
      tracer_.get(), io_, network_casablanca::CreateHttpClient(locator_.get(), io_, settings),
      server.url);
}

}  // namespace dns_client
