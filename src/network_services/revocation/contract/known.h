// What a check finds out.
#pragma once

#include <oxu/network_services/revocation/revocation.h>

namespace network_services::certificate_revocation_checker {

struct Known {
  CertificateStatus status = CertificateStatus::kUnknown;
  // For how many milliseconds the answers behind it need no refresh. A TLS session, whose
  // resumption checks nothing, may rest on them for as long; on one that is due it may not.
  oxu::duration_t fresh_for = 0;
};

// That of the module's own HTTP client has this too, and is told before CertificateChecked.
struct IKnownCallback : oxu::Interface<0x5B1D90E4> {
  virtual void OnKnown(const Known& known) = 0;
};

}  // namespace network_services::certificate_revocation_checker
