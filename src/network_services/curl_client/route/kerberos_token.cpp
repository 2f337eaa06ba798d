#include "network_services/curl_client/route/kerberos_token.h"

#include <algorithm>

#include <oxu/runtime/text/base64.h>

#include "network_services/auth/authenticator.h"
#include "network_services/http/thread_pool_context.h"
#include "oxu/runtime/trace/boundary.h"

namespace network_services::http_client {

using namespace oxu;

std::string MakeKerberosToken(const RequestLog& log, const PlainCredentials& credentials,
                              std::string_view host, const ImpersonationHelper& current_user) {
  const ScopedPoolWait waiting(ScopedPoolWait::For::kServer);
  std::string token;
  Guarded(log.tracer(), kTag, [&] {
    PlaintextAuth user{text::ToWide(credentials.userName), {}};
    ThrowIfFailed(text::ConvertEx<text::Utf8CharConverter, text::Utf16CharConverter>(
        credentials.password, user.password));
    const ImpersonationHelper as_now(nullptr, log.tracer(), ImpersonationHelper::kCaptureCaller);
    TwoStepAuthenticatorHelper exchange(log.tracer(), user, true,
                                        user.userName.empty() ? current_user : as_now);
    std::string first = exchange.FirstStep("HTTP", host);

    // Without a ticket Negotiate falls back on NTLM.
    platform::SecurityToken bytes;
    text::Base64Decode(first, bytes);
    if (std::ranges::search(bytes, std::string_view("NTLMSSP")).empty()) token = std::move(first);
  });
  if (token.empty()) log(kTraceError) << ": no Kerberos ticket for " << host;
  return token;
}

}  // namespace network_services::http_client
