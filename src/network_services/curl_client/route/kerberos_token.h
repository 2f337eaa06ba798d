// Negotiate. The token is made here, on the request's own thread, and sent as a header: libcurl
// would ask a Kerberos server on the thread that drives all transfers, and knows only the current
// user's tickets. A header leaves no room for a second step, which Kerberos doesn't need and NTLM
// would.
#pragma once

#include <string>
#include <string_view>

#include "network_services/auth/impersonation.h"
#include "network_services/curl_client/request_arguments.h"
#include "network_services/http/request_trace.h"

namespace network_services::http_client {

// In Base64, good for one request; without a name, for the one whom `current_user` chooses. Empty
// when the user gets no ticket for the host. Waits for the Kerberos server.
std::string MakeKerberosToken(const RequestLog& log, const PlainCredentials& credentials,
                              std::string_view host, const ImpersonationHelper& current_user);

}  // namespace network_services::http_client
