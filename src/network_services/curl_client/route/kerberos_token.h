// Negotiate for a user who is given by name and password. libcurl knows only the current user's
// tickets, so the token is made here and sent as a header. That leaves no room for a second step,
// which Kerberos doesn't need and NTLM would.
#pragma once

#include <string>
#include <string_view>

#include "network_services/http/argument_conversions.h"
#include "network_services/http/request_trace.h"

namespace network_services::http_client {

inline bool NegotiatesWithPassword(const PlainCredentials& credentials) {
  return credentials.type == kProxyAuthNegotiate && !credentials.userName.empty();
}

// In Base64, good for one request. Empty when the user gets no ticket for the host. Waits for the
// Kerberos server.
std::string MakeKerberosToken(const RequestLog& log, const PlainCredentials& credentials,
                              std::string_view host);

}  // namespace network_services::http_client
