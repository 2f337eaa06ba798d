/*
 * Starts revocation checks of certificate chains and reports them to a callback. The shorter
 * overloads fill in defaults and end in the longest one, which builds a RequestContext around an
 * asker from core_, runs it, and hands the outcome to a RevocationCheckOperation. When core_ needs
 * a download, it calls back into this object, which picks an HTTP client by impersonation
 * strategy. Those clients are created on first use and shared by later checks.
 */
#include "network_services/revocation/facade/cert_revoke_facade.h"

#include "network_services/revocation/facade/download.h"
#include "network_services/revocation/facade/request_context.h"
#include "oxu/runtime/sync/guards.h"
#include "oxu/runtime/time/clock.h"
#include "oxu/runtime/trace/prefix_tracer.h"

namespace network_services::certificate_revocation_checker {

using namespace http_client;

CertRevokeFacade::CertRevokeFacade(IServiceLocator* locator, Dispatcher classes)
    : ObjectBase(locator),
      tagged_tracer_(MakePrefixTracer("httpcli\tcert_revoke", tracer())),
      core_(locator, HeaderDialect::kCurl,
            [this](const RevocationRequestSettings& settings, const auto&... download) {
              return Download(GetRequester(settings.impersonationStrategy), {}, settings,
                              download...);
            }) {
  Line(tagged_tracer_, kTraceInfo) << "CertRevokeFacade " << this;
  // Optional: without a provider CurrentTime falls back to the system clock, whereas a missing
  // client factory below makes the constructor throw.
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
  core_.Close();
  // Comes after Close, because a download started through core_ would look up its client here and
  // could fill a slot again.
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
    // Null settings stand for default ones, which is how the shorter overloads call this.
    const RevocationRequestSettings own = settings ? *settings : RevocationRequestSettings();
    // Called for its effect: a strategy out of range or a client that can't be created fails this
    // call at once, before a check is started. It also leaves the client ready for the downloads.
    GetRequester(own.impersonationStrategy);
    // One source for the whole check: the asker and UntilStopped get its token, and the operation
    // gets the source itself, so a stop requested through the operation reaches both.
    const CancellationSource stop;
    const Asker asker = core_.MakeAsker(own, stop.GetToken());
    const auto check = std::make_shared<RequestContext>(
        ChainCheck::Parameters{asker, url, chain, stapled, policy, time}, tagged_tracer_.get(),
        tracer());
    ObjectPtr operation = Object<RevocationCheckOperation>::New(
        check->tracer(), RevocationCheckOperation::Marks{" ", " started", " ended"}, callback,
        stop);
    // This object may be gone afterwards.
    RevocationCheckOperation::Deliver(operation, UntilStopped(check->Run(), stop.GetToken()),
                                      asker.owner);
    // Passes the reference on to the caller, who must release it. With a null request the local
    // pointer drops its reference at the end of the scope. After Deliver use locals and parameters
    // here, not members.
    if (request) *request = operation.relinquish();
  });
}

datetime_t CertRevokeFacade::CurrentTime() const {
  datetime_t time;
  // A provider that fails is treated like none, so the check still gets a time.
  if (!trusted_time_ || Failed(trusted_time_->GetTrustedTime(&time))) return datetime::Current();
  Trace(tagged_tracer_, kTraceInfo) << this << " Using trusted time " << TimeText{time};
  return time;
}

ObjectPtr<IStatusDownloader> CertRevokeFacade::GetRequester(std::uint32_t impersonation_strategy) {
  // The strategy is used as an index into requesters_, so it's checked first. The exception
  // becomes a result in the Guarded call of CheckCertificatesRevocation.
  if (impersonation_strategy >= requesters_.size()) ThrowCheckResultFailed(eInvalidArgument);
  // Held while the client is created, so two checks that need the same strategy at once share one
  // client instead of making two.
  const CriticalSectionGuard guard(section_);
  ObjectPtr<IStatusDownloader>& requester = requesters_[impersonation_strategy];
  if (requester) return requester;

  // What is downloaded carries its own signature. A check of the server that it comes from might
  // lead back to that very server, without end.
  HttpClientConfig config;
  config.tlsConfig.checkCertificateRevocation = false;
  config.serverAuthenticationStrategy = kDontUseCaCertificates;
  config.redirectProtocols = kRedirectToHttp | kRedirectToHttps;
  config.impersonationStrategy = impersonation_strategy;
  ObjectPtr<IHttpRequestSender> client;
  // A failure throws while the slot is still empty, so the next call for this strategy tries
  // again.
  ThrowIfFailed(client_factory_->CreateHttpClient(config, client.Ref()));
  // The client must also offer IStatusDownloader, the interface through which downloads are
  // started.
  ThrowIfFailed(oxu::QueryInterface(client.get(), requester));
  return requester;
}

}  // namespace network_services::certificate_revocation_checker
