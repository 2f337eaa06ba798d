#include "network_services/asio_client/client/auth/server_authorization.h"

#include "network_services/asio_client/client/auth/basic_authorization.h"
#include "network_services/http/secret_memory.h"
#include "oxu/runtime/trace/boundary.h"

namespace network_casablanca {

using namespace oxu;
using namespace network_services;

ServerAuthorization::ServerAuthorization(const ClientServices& client, ITracer* tracer,
                                         const RequestSettings& request, string_view_t host)
    : tracer_(tracer) {
  if (!request.httpAuthorization) {
    if (!HasHeader(request.headers, "Authorization")) {
      basic_ = MakeBasicAuthorization(network::ParseUrl(request.url));
    }
    return;
  }
  const auto& [type, user_name, password] = *request.httpAuthorization;
  if (HasHeader(request.headers, "Authorization")) {
    ThrowCheckResultFailedWithMessage(eInvalidArgument,
                                      "http request must not have Authorization header");
  }
  if (type != kProxyAuthBasic && type != kProxyAuthNtlm && type != kProxyAuthNegotiate) {
    ThrowCheckResultFailedWithMessage(eNotSupported,
                                      "http authorization method is not supported yet");
  }
  if (type != kProxyAuthBasic && client.settings.httpVersion == http::kHttp2) {
    ThrowCheckResultFailedWithMessage(eNotSupported,
                                      "http2 & ntlm/negotiate http auth are not supported");
  }

  PlaintextAuth credentials = GetPlaintextAuth(tracer, client.cryptor.get(), user_name, password);
  if (type == kProxyAuthBasic) {
    basic_ = MakeBasicAuthorization(tracer, credentials);
    return;
  }
  caller_.emplace(client.locator.get(), tracer, ImpersonationHelper::kCaptureCaller);
  parameters_.emplace(ObjectPtr(tracer), std::move(credentials), type == kProxyAuthNegotiate,
                      *caller_, string_t(host));
}

bool ServerAuthorization::TakeChallenge(const HttpHeaders& headers) {
  if (!exchange_) return false;
  Trace(tracer_, kTraceInfo) << "Got http auth response status " << 401;
  if (!exchange_->TakeChallenge(headers, "WWW-Authenticate")) return false;
  Trace(tracer_, kTraceInfo) << "Performing second step http auth";
  return true;
}

Step<> ServerAuthorization::Prepare() {
  if (!parameters_ || exchange_) co_return;
  try {
    exchange_ = co_await TokenExchange::Begin(*parameters_);
  } catch (const CheckFailedException&) {
    TraceCurrentException(tracer_, nullptr);
  }
}

void ServerAuthorization::AddHeader(HttpHeaders& headers) {
  if (!basic_.empty()) headers.push_back({"Authorization", string_t(basic_, http::SecretMemory())});
  if (exchange_) exchange_->AddHeader(headers, "Authorization");
}

void ServerAuthorization::Forget() {
  basic_ = secure_string_t();
  exchange_.reset();
  parameters_.reset();
}

}  // namespace network_casablanca
