// Names and passwords as libcurl's NTLM wants them: it makes a UTF-16 unit of each byte, and sends
// the name in the code page of the server.
#pragma once

#include <optional>

#include "network_services/auth/impersonation.h"
#include "network_services/curl_client/request_arguments.h"

namespace network_services::http_client {

// The password in Latin-1. Nothing when that lacks one of its letters, or ASCII one of the name's:
// the server would count a wrong password.
std::optional<PlainCredentials> ToNtlmCredentials(const PlainCredentials& credentials);

// NTLM without a name: libcurl has winbind log the process's own user on.
inline bool AsksWinbind(const PlainCredentials& credentials) {
  return credentials.type == kProxyAuthNtlm && credentials.userName.empty();
}

// Whether that can be done, and is what `current_user` means.
bool CanAskWinbind(const ImpersonationHelper& current_user);

}  // namespace network_services::http_client
