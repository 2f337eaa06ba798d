// The client's side of NTLM and Negotiate over HTTP. Tokens are in Base64, without the name of the
// scheme. Failures raise CheckFailedException.
#pragma once

#include <span>
#include <string>

#include <oxu/network_services/http/http_request.h>

#include "network_services/auth/credentials.h"
#include "network_services/auth/impersonation.h"
#include "platform/security/security_package.h"

namespace network_services {

// For the named user, or without a name for the one whom the thread acts for.
oxu::platform::SecurityCredentials MakeNtlmCredentialsHandleInCurrentUser(oxu::TracerRef tracer,
                                                                          const PlaintextAuth& auth,
                                                                          bool negotiate);

// One exchange. With Negotiate its steps may wait for a Kerberos server.
class TwoStepAuthenticatorHelper {
 public:
  // Takes the credentials while the thread acts as `impersonation` says.
  TwoStepAuthenticatorHelper(oxu::TracerRef tracer, const PlaintextAuth& auth, bool negotiate,
                             const ImpersonationHelper& impersonation);

  // Kerberos knows web servers and proxies under the service class "HTTP", with TLS too.
  std::string FirstStep(oxu::string_view_t service_class, oxu::string_view_t host);

  // Empty when the server needs no more. Raises also what Base64Decode raises.
  std::string SecondStep(oxu::string_view_t challenge);

 private:
  [[noreturn]] void Fail(const char* what, oxu::platform::SecurityStatus status,
                         oxu::SourcePosition at = oxu::SourcePosition::Here()) const;

  const bool negotiate_;
  oxu::platform::SecurityCredentials credentials_;
  oxu::platform::SecurityContext context_;
  std::string target_;
};

// What follows the name of the scheme in the first header of that name that offers it; else empty.
oxu::string_view_t GetAuthChallengeToken(std::span<const http_client::HttpHeaderItem> headers,
                                         oxu::string_view_t name, bool negotiate);

}  // namespace network_services
