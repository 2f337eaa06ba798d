#include "network_services/revocation/facade/cert_revoke_facade.h"

#include "oxu/runtime/time/clock.h"
#include "oxu/runtime/trace/prefix_tracer.h"

namespace network_services::certificate_revocation_checker {

using namespace http_client;

CertRevokeFacade::CertRevokeFacade(IServiceLocator* locator, Dispatcher classes)
    : ObjectBase(locator), tagged_tracer_(MakePrefixTracer("httpcli\tcert_revoke", tracer())) {
  Line(tagged_tracer_, kTraceInfo) << "CertRevokeFacade " << this;
  if (const result_t result = GetInterface(locator, cache_); Failed(result)) {
    ThrowCheckResultFailedWithMessage(result, "Cant get ICertRevokeCache from SL");
  }
  GetInterface(locator, trusted_time_);
  Line(tagged_tracer_, kTraceInfo)
      << "Trusted time provider is " << (trusted_time_ ? " " : "not ") << "available";

  ObjectPtr<IObjectFactory> factory;
  ThrowIfFailed(classes(locator, CLSID_AdvancedHttpClientFactoryForUpdaterOld, factory.Ref()));
  ThrowIfFailed(
      factory->CreateInstance(locator, IHttpClientFactory::Id, client_factory_.RefVoid()));
}

CertRevokeFacade::~CertRevokeFacade() {
  Line(tagged_tracer_, kTraceInfo) << "~CertRevokeFacade " << this << " {";
  registry_->Drain(nullptr, [](const ObjectPtr<RequestContext>& check) { check->Close(); });
  requesters_ = {};
  Line(tagged_tracer_, kTraceInfo) << "~CertRevokeFacade " << this << " }";
}

result_t CertRevokeFacade::CheckCertificatesRevocation(DerChain chain,
                                                       IRevocationCheckCallback* callback,
                                                       IAsyncRequest** request) {
  return CheckCertificatesRevocation(chain, {}, kRevocationFull, CurrentTime(), callback, request);
}

result_t CertRevokeFacade::CheckCertificatesRevocation(DerChain chain, oxu::byte_range_t stapled,
                                                       CheckPolicy policy, datetime_t time,
                                                       IRevocationCheckCallback* callback,
                                                       IAsyncRequest** request) {
  return CheckCertificatesRevocation(nullptr, {}, chain, stapled, policy, time, callback, request);
}

result_t CertRevokeFacade::CheckCertificatesRevocation(const RevocationRequestSettings* settings,
                                                       string_view_t url, DerChain chain,
                                                       oxu::byte_range_t stapled,
                                                       CheckPolicy policy, datetime_t time,
                                                       IRevocationCheckCallback* callback,
                                                       IAsyncRequest** request) {
  if (!callback) return eInvalidArgument;
  return Guarded(tracer(), kTag, [&] {
    Trace(tagged_tracer_, kTraceInfo) << "->CheckCertificatesRevocation : " << chain.size();
    const ObjectPtr<ICertStatusRequester> requester =
        GetRequester(settings ? settings->impersonationStrategy : 0);
    ObjectPtr<RequestContext> check = Object<RequestContext>::New(
        RequestContext::Parameters{.locator = GetServiceLocator(),
                                   .tracer = tagged_tracer_.get(),
                                   .cache = cache_.get(),
                                   .requester = requester.get(),
                                   .registry = registry_,
                                   .settings = settings ? *settings : RevocationRequestSettings(),
                                   .url = url,
                                   .chain = chain,
                                   .policy = policy,
                                   .time = time,
                                   .callback = callback});
    check->Start(stapled);  // this object may be gone afterwards
    if (request) *request = check.relinquish();
  });
}

datetime_t CertRevokeFacade::CurrentTime() const {
  datetime_t time;
  if (!trusted_time_ || Failed(trusted_time_->GetTrustedTime(&time))) return datetime::Current();
  Trace(tagged_tracer_, kTraceInfo) << this << " Using trusted time " << TimeText{time};
  return time;
}

ObjectPtr<ICertStatusRequester> CertRevokeFacade::GetRequester(
    std::uint32_t impersonation_strategy) {
  if (impersonation_strategy >= requesters_.size()) ThrowCheckResultFailed(eInvalidArgument);
  const CriticalSectionGuard guard(section_);
  ObjectPtr<ICertStatusRequester>& requester = requesters_[impersonation_strategy];
  if (requester) return requester;

  // What is downloaded carries its own signature. A check of the server that it comes from might
  // lead back to that very server, without end.
  HttpClientConfig config;
  config.tlsConfig.checkCertificateRevocation = false;
  config.serverAuthenticationStrategy = kDontUseCaCertificates;
  config.redirectProtocols = kRedirectToHttp | kRedirectToHttps;
  config.impersonationStrategy = impersonation_strategy;
  ObjectPtr<IHttpRequestSender> client;
  ThrowIfFailed(client_factory_->CreateHttpClient(config, client.Ref()));
  ThrowIfFailed(oxu::QueryInterface(client.get(), requester));
  return requester;
}

}  // namespace network_services::certificate_revocation_checker
