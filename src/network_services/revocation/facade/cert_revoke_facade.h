// The revocation checker that downloads with the client on libcurl.
#pragma once

#include <array>

#include <oxu/network_services/http/http_client_factory.h>

#include "network_services/revocation/contract/status_downloader.h"
#include "network_services/revocation/facade/facade_core.h"
#include "oxu/runtime/object/factory.h"
#include "oxu/runtime/sync/teardown.h"

namespace network_services::certificate_revocation_checker {

// Takes a chain of certificates to check for revocation and gives the caller a request object,
// while the outcome goes to a callback. The three overloads differ in how much the caller settles:
// from the chain alone up to settings, URL, stapled answer, policy and time. The checks share one
// FacadeCore, a factory of HTTP clients and the downloaders.
class CertRevokeFacade
    : public ObjectBase,
      public Implements<ICertificatesRevocationChecker, ICertificatesRevocationChecker2>,
      public ThreadOwner {
 public:
  // `classes` makes the factory of the clients: CLSID_AdvancedHttpClientFactoryForUpdaterOld.
  CertRevokeFacade(IServiceLocator* locator, Dispatcher classes);
  ~CertRevokeFacade();

  result_t CheckCertificatesRevocation(DerChain chain, IRevocationCheckCallback* callback,
                                       IAsyncRequest** request) override;
  result_t CheckCertificatesRevocation(DerChain chain, oxu::byte_range_t stapled,
                                       CheckPolicy policy, datetime_t time,
                                       IRevocationCheckCallback* callback,
                                       IAsyncRequest** request) override;
  result_t CheckCertificatesRevocation(const RevocationRequestSettings* settings, string_view_t url,
                                       DerChain chain, oxu::byte_range_t stapled,
                                       CheckPolicy policy, datetime_t time,
                                       IRevocationCheckCallback* callback,
                                       IAsyncRequest** request) override;

 private:
  datetime_t CurrentTime() const;
  ObjectPtr<IStatusDownloader> GetRequester(std::uint32_t impersonation_strategy);

  const ObjectPtr<ITracer> tagged_tracer_;
  // Declared before the members below, so it is destroyed after them. Its Close() must have
  // returned before that, because a download may still use them and FacadeCore doesn't close
  // itself.
  FacadeCore core_;
  ObjectPtr<ITrustedTimeProvider> trusted_time_;  // may be null
  ObjectPtr<http_client::IHttpClientFactory> client_factory_;

  platform::CriticalSection section_;
  // There is a place for strategies 0 and 1 only; 2 would index past the end.
  std::array<ObjectPtr<IStatusDownloader>, 2> requesters_;  // by impersonation strategy
};

// The facade as a class of the dispatcher that also knows the clients' factory:
//
//   {CLSID_CertRevokeFacade, kComponentFactory<CertRevokeFacadeOf<GetObjectFactory>>}
template <Dispatcher kClasses>
class CertRevokeFacadeOf : public CertRevokeFacade {
 public:
  // Binds the dispatcher at compile time, so that a component factory that passes just a locator
  // can construct the class.
  explicit CertRevokeFacadeOf(IServiceLocator* locator) : CertRevokeFacade(locator, kClasses) {}
};

}  // namespace network_services::certificate_revocation_checker
