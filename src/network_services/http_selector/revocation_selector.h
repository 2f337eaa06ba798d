// The revocation checker that downloads with the stack which the host's HTTP factory uses.
#pragma once

#include <oxu/network_services/revocation/revocation.h>

#include "network_services/http_selector/classes.h"
#include "oxu/runtime/object/object.h"

namespace network_services::certificate_revocation_checker {

// Holds one checker, chosen in the constructor, and forwards each call to it with its result
// unchanged. The choice isn't made again, so a later change of the host's features or factory has
// no effect on an existing selector. The members are const after construction, so forwarding needs
// no lock here.
class CertRevokeFacadeSelector
    : public oxu::ObjectBase,
      public oxu::Implements<ICertificatesRevocationChecker, ICertificatesRevocationChecker2> {
 public:
  CertRevokeFacadeSelector(oxu::IServiceLocator* locator, oxu::Dispatcher classes);

  oxu::result_t CheckCertificatesRevocation(DerChain chain, IRevocationCheckCallback* callback,
                                            IAsyncRequest** request) override {
    return checker_->CheckCertificatesRevocation(chain, callback, request);
  }
  oxu::result_t CheckCertificatesRevocation(DerChain chain, oxu::byte_range_t stapled,
                                            CheckPolicy policy, oxu::datetime_t time,
                                            IRevocationCheckCallback* callback,
                                            IAsyncRequest** request) override {
    return checker_->CheckCertificatesRevocation(chain, stapled, policy, time, callback, request);
  }
  oxu::result_t CheckCertificatesRevocation(const RevocationRequestSettings* settings,
                                            oxu::string_view_t url, DerChain chain,
                                            oxu::byte_range_t stapled, CheckPolicy policy,
                                            oxu::datetime_t time,
                                            IRevocationCheckCallback* callback,
                                            IAsyncRequest** request) override {
    // This overload alone goes through the second interface, which the constructor requires: a
    // checker without it makes construction throw, so no null check is needed here.
    return checker2_->CheckCertificatesRevocation(settings, url, chain, stapled, policy, time,
                                                  callback, request);
  }

 private:
  // Must stay declared before checker2_: members are initialized in this order, and checker2_ is
  // queried from this one.
  const oxu::ObjectPtr<ICertificatesRevocationChecker> checker_;
  const oxu::ObjectPtr<ICertificatesRevocationChecker2> checker2_;
};

}  // namespace network_services::certificate_revocation_checker
