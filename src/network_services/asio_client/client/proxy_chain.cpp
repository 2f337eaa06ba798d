#include "network_services/asio_client/client/proxy_chain.h"

#include <string>

#include <oxu/runtime/get_interface.h>

#include "network_services/asio_client/client/auth/basic_authorization.h"
#include "network_services/http/headers.h"
#include "network_services/http/result_codes.h"
#include "network_services/http/secret_memory.h"
#include "oxu/runtime/sync/guards.h"
#include "oxu/runtime/trace/boundary.h"

namespace network_casablanca {

using namespace oxu;
using namespace network_services;
using http::HttpsResultCodeWithText;

namespace {

constexpr std::uint32_t kAnyNtlm = http::kAllowNtlmAsCurrentUser | http::kAllowNtlmWithPassword;

// The flags that allow this way to authenticate, each of which will do; 0 when it needs none.
std::uint32_t FlagsFor(const ProxyAuthentication& auth, IMemoryCryptor* cryptor) {
  switch (auth.authType) {
    case kProxyAuthBasic:
      return http::kAllowBasic;
    case kProxyAuthNtlm:
      return HasCredentials(cryptor, auth) ? http::kAllowNtlmWithPassword : kAnyNtlm;
    case kProxyAuthNegotiate:
      return http::kAllowNegotiate;
  }
  return 0;
}

bool IsUnreachable(result_t result) {
  return result == eCouldntResolveHost || result == eCouldntResolveProxy ||
         result == eCouldntConnect || result == eProxyConnectNoAuth || result == eTimeout;
}

}  // namespace

ProxyList FilterProxiesByAuthorization(const ProxyList& proxies, std::uint32_t flags,
                                       IMemoryCryptor* cryptor) {
  ProxyList allowed;
  for (const ProxySettings& proxy : proxies) {
    const std::uint32_t needed = FlagsFor(proxy.proxyAuth, cryptor);
    if (needed == 0 || needed & flags) allowed.push_back(proxy);
  }
  return allowed;
}

std::uint32_t ProxyAuthenticateSchemes(const HttpHeaders& headers, std::uint32_t flags) {
  constexpr struct {
    const char* name;
    std::uint32_t flags;
    OfferedSchemes scheme;
  } kSchemes[] = {{"basic", http::kAllowBasic, kOffersBasic},
                  {"ntlm", kAnyNtlm, kOffersNtlm},
                  {"negotiate", http::kAllowNegotiate, kOffersNegotiate}};

  std::uint32_t offered = 0;
  for (const auto& known : kSchemes) {
    if (flags & known.flags && http::OffersScheme(headers, "Proxy-Authenticate", known.name)) {
      offered |= known.scheme;
    }
  }
  return offered;
}

ProxyChain::ProxyChain(ClientServices& client, ITracer* tracer, const RequestSettings& request,
                       const network::RequestTarget& target, CancellationToken stop,
                       ConnectLimit& limit, std::function<void()> on_asking)
    : client_(client),
      tracer_(tracer),
      request_(request),
      target_(target),
      stop_(std::move(stop)),
      limit_(limit),
      on_asking_(std::move(on_asking)) {
  if (!request.customProxySettings && client.proxy_provider) {
    provider_ = client.proxy_provider;
    credentials_source_ =
        QueryInterfaceOrThrow<proxy_settings_provider::ProxySettingsProviderCompatible>(
            provider_.get());
  }
  const char* const presence = provider_ ? "present" : "no";
  Trace(tracer_, kTraceInfo) << "ProxySettingsProviderCompatible : " << presence;
  Trace(tracer_, kTraceInfo) << "ProxySettingsProvider: " << presence;
}

Step<> ProxyChain::Load() {
  Clear();
  if (request_.m_endpoint && request_.endpointOptions & http::kConnectDirectly) co_return;

  ProxyList found;
  if (request_.customProxySettings) {
    Trace(tracer_, kTraceInfo) << "Use custom proxy settings for request";
    found.push_back(*request_.customProxySettings);
  } else if (provider_) {
    const auto asked = provider_->ResolveProxy(target_.url(), stop_, kResolveProxyMode);
    found = co_await UntilStopped(asked, stop_);
  }
  proxies_ = FilterProxiesByAuthorization(found, client_.settings.proxyAuthorizationFlags,
                                          client_.cryptor.get());
  if (empty() && !found.empty()) ThrowCheckResultFailed(eProxyConnectNoAuth);
  if (empty()) co_return;
  Trace(tracer_, kTraceInfo) << "Got proxy settings " << proxies_.size();
  Trace(tracer_, kTraceInfo) << "Need to establish proxy connection for "
                             << (target_.is_https() ? "HTTPS" : "HTTP");
}

void ProxyChain::Clear() {
  proxies_.clear();
  index_ = 0;
  BeginEntry();
}

void ProxyChain::BeginEntry() {
  credentials_ = Credentials::kKnown;
  may_name_nobody_ = true;
  chose_scheme_ = false;
  refused_schemes_ = 0;
  ResetAuthentication();
}

const ProxySettings& ProxyChain::current() const { return empty() ? direct_ : proxies_[index_]; }

string_t ProxyChain::GetHost() const { return text::ToUtf8Lossy(current().proxyHost); }

string_t ProxyChain::GetHostAndPort() const {
  string_t text = GetHost();
  text.append(":").append(std::to_string(current().proxyPort));
  return text;
}

string_t ProxyChain::GetUserName() const {
  return text::ToUtf8(
      GetPlaintextAuth(tracer_, client_.cryptor.get(), current().proxyAuth).userName);
}

string_t ProxyChain::GetIdentity() const {
  string_t identity;
  for (const ProxySettings& proxy : proxies_) {
    const auto user = GetPlaintextAuth(tracer_, client_.cryptor.get(), proxy.proxyAuth).userName;
    identity.append(text::ToUtf8(proxy.proxyHost)).append(":");
    identity.append(std::to_string(proxy.proxyPort)).append(" ");
    identity.append(text::ToUtf8(user)).append("\n");
  }
  return identity;
}

bool ProxyChain::HasCredentials() const {
  return network_services::HasCredentials(client_.cryptor.get(), current().proxyAuth);
}

bool ProxyChain::NeedsLogin() const {
  return current().proxyAuth.authType == kProxyAuthNtlm && !HasCredentials() &&
         (client_.settings.proxyAuthorizationFlags & kAnyNtlm) == http::kAllowNtlmWithPassword;
}

Step<> ProxyChain::Prepare() {
  const std::uint32_t type = current().proxyAuth.authType;
  if (exchange_ || !InUse() || (type != kProxyAuthNtlm && type != kProxyAuthNegotiate)) co_return;
  try {
    co_await BeginExchange();
  } catch (const CheckFailedException&) {
    TraceCurrentException(tracer_, nullptr);
    // A password that is meant for this scheme isn't shown in another one.
    if (!HasCredentials()) auth().authType = kProxyAuthAny;
  }
}

Step<> ProxyChain::BeginExchange() {
  const TokenExchange::Parameters parameters{
      .tracer = ObjectPtr(tracer_),
      .credentials = GetPlaintextAuth(tracer_, client_.cryptor.get(), auth()),
      .negotiate = auth().authType == kProxyAuthNegotiate,
      .impersonation = client_.proxy_impersonation,
      .host = GetHost()};
  exchange_ = co_await TokenExchange::Begin(parameters);
}

void ProxyChain::AddHeaders(HttpHeaders& headers) {
  headers.push_back({"Proxy-Connection", "Keep-Alive"});
  if (exchange_) {
    exchange_->AddHeader(headers, "Proxy-Authorization");
  } else if (auth().authType == kProxyAuthBasic) {
    const secure_string_t value =
        MakeBasicAuthorization(tracer_, GetPlaintextAuth(tracer_, client_.cryptor.get(), auth()));
    if (!value.empty())
      headers.push_back({"Proxy-Authorization", string_t(value, http::SecretMemory())});
  }
}

void ProxyChain::OnAccepted() {
  if (exchange_) exchange_->Finish();
  if (credentials_ != Credentials::kNew) return;
  UpdateProxyAuthentication(sOk, 0);
  credentials_ = Credentials::kReported;
}

void ProxyChain::OnConnectionReleased() {
  if (exchange_ && exchange_->IsFinished()) ResetAuthentication();
}

Step<bool> ProxyChain::HandleAuthenticationRequired(const HttpHeaders& headers) {
  const std::uint32_t type = auth().authType;
  if (type == kProxyAuthAny) co_return co_await ChooseScheme(headers);
  if (type > kProxyAuthNegotiate) {
    if (!TryNextProxy(eProxyConnectNoAuth, 407)) ThrowCheckResultFailed(eProxyConnectNoAuth);
    co_return true;
  }

  if (type == kProxyAuthBasic) {
    Trace(tracer_, kTraceInfo) << "Request credentials for basic auth ";
  } else {
    const char* const name = type == kProxyAuthNtlm ? "ntlm" : "negotiate";
    if (exchange_ && exchange_->TakeChallenge(headers, "Proxy-Authenticate")) {
      Trace(tracer_, kTraceInfo) << " Got " << name << " token from server";
      co_return true;
    }
    // It takes no such token, whatever the password: Kerberos alone, for instance, and not NTLM.
    if (exchange_ && !exchange_->IsFinished() && (chose_scheme_ || !HasCredentials())) {
      refused_schemes_ |= type == kProxyAuthNtlm ? kOffersNtlm : kOffersNegotiate;
      ResetAuthentication();
      co_return co_await ChooseScheme(headers);
    }
    Trace(tracer_, kTraceInfo) << " Request credentials for " << name << " auth ";
  }
  UpdateProxyAuthentication(eProxyAccessDenied, 407);
  co_return co_await RequestCredentials();
}

// A scheme for which this user has nothing to show, no ticket for instance, gives way to the next.
Step<bool> ProxyChain::ChooseScheme(const HttpHeaders& headers) {
  const std::uint32_t offered =
      ProxyAuthenticateSchemes(headers, client_.settings.proxyAuthorizationFlags);
  Trace(tracer_, kTraceInfo) << "Got supported proxy types " << offered;
  const std::uint32_t untried = offered & ~refused_schemes_;
  chose_scheme_ = true;

  if (untried & kOffersNegotiate) {
    const bool usable = co_await TryScheme(kProxyAuthNegotiate);
    if (usable) co_return true;
  }
  if (untried & kOffersNtlm) {
    auth().authType = kProxyAuthNtlm;
    if (NeedsLogin()) {
      Trace(tracer_, kTraceInfo) << "Only ntlm with login is supported request for user & login";
      co_return co_await RequestCredentials();
    }
    const bool usable = co_await TryScheme(kProxyAuthNtlm);
    if (usable) co_return true;
  }
  if (offered & kOffersBasic) {
    auth().authType = kProxyAuthBasic;
    if (HasCredentials()) {
      Trace(tracer_, kTraceInfo) << " Try basic auth";
      co_return true;
    }
    Trace(tracer_, kTraceInfo) << " Request credentials for basic auth ";
  }
  if (offered != 0) co_return co_await RequestCredentials();

  if (target_.is_https()) {
    if (!TryNextProxy(eProxyConnectNoAuth, 407)) ThrowCheckResultFailed(eProxyConnectNoAuth);
    co_return true;
  }
  if (Advance()) co_return true;
  Trace(tracer_, kTraceInfo) << "Return 407 to client";
  co_return false;
}

Step<bool> ProxyChain::TryScheme(ProxyAuthType type) {
  auth().authType = type;
  Trace(tracer_, kTraceInfo) << "Try " << (type == kProxyAuthNtlm ? "NTLM" : "Negotiate")
                             << " auth " << (HasCredentials() ? "with login" : "without login");
  try {
    co_await BeginExchange();
    co_return true;
  } catch (const CheckFailedException&) {
    TraceCurrentException(tracer_, nullptr);
    co_return false;
  }
}

Step<bool> ProxyChain::RequestCredentials() {
  ResetAuthentication();
  if (!credentials_source_) {
    if (target_.is_https()) ThrowCheckResultFailed(eProxyConnectNoAuth);
    co_return false;
  }

  result_t failure;
  try {
    const ProxyAuthentication answer = co_await AskForCredentials();
    const bool is_new = network_services::HasCredentials(client_.cryptor.get(), answer)
                            ? !HaveSameCredentials(client_.cryptor.get(), answer, auth())
                            : std::exchange(may_name_nobody_, false);
    if (is_new) {
      Trace(tracer_, kTraceInfo) << "Got new credentials ";
      auth() = answer;
      credentials_ = Credentials::kNew;
      refused_schemes_ = 0;
      co_return true;
    }
    failure = eProxyAccessDenied;  // they would be refused for ever
  } catch (...) {
    failure = ResultOf(std::current_exception());
  }
  Trace(tracer_, kTraceError) << "Cant get credentials " << HttpsResultCodeWithText(failure);
  if (stop_.IsStopRequested()) ThrowCheckResultFailed(eCancelled);
  if (failure == eCancelled) co_return false;
  if (Advance()) co_return true;
  if (failure == eProxyAccessDenied && !target_.is_https()) co_return false;
  ThrowCheckResultFailed(eProxyConnectNoAuth);
}

// Takes as long as somebody types.
Step<ProxyAuthentication> ProxyChain::AskForCredentials() {
  on_asking_();
  limit_.Pause();
  const ScopeGuard resume([this] { limit_.Resume(); });
  const auto asked = credentials_source_->GetProxyAuthentication(current(), stop_);
  const ProxySettings answer = co_await UntilStopped(asked, stop_);
  co_return answer.proxyAuth;
}

bool ProxyChain::TryNextProxy(result_t result, std::uint16_t status) {
  Trace(tracer_, kTraceInfo) << "Try next proxy - update proxy";
  UpdateProxyAuthentication(result, status);
  return Advance();
}

bool ProxyChain::Advance() {
  if (index_ + 1 >= proxies_.size()) return false;
  ++index_;
  BeginEntry();
  Trace(tracer_, kTraceInfo) << "Try next proxy " << current().proxyHost << " : "
                             << current().proxyPort;
  return true;
}

void ProxyChain::UpdateProxyAuthentication(result_t result, std::uint16_t status) {
  if (!provider_) return;
  const ProxySettings& proxy = current();
  const bool denied = status == 403 || status == 407;

  if (Succeeded(result) && !denied) {
    if (credentials_ == Credentials::kReported) return;
    if (empty()) {
      Trace(tracer_, kTraceInfo) << "UpdateProxyAuthentication suceeded direct connection";
    } else {
      Trace(tracer_, kTraceInfo) << "UpdateProxyAuthentication suceeded proxy " << proxy.proxyHost
                                 << " : " << proxy.proxyPort;
    }
    return Report(sOk);
  }

  if (empty()) {
    if (!IsUnreachable(result)) return;
    Trace(tracer_, kTraceInfo) << "UpdateProxyAuthentication failed direct request "
                               << ": result " << HttpsResultCodeWithText(result) << " / " << status;
    return Report(eProxyUnreachable);
  }

  const bool automatic = proxy.proxyAuth.authType == kProxyAuthAny;
  // Who is forbidden a page has been recognised, and need not type his password again.
  if (denied && (status == 403 || automatic || !HasCredentials())) {
    Trace(tracer_, kTraceInfo)
        << "Dont UpdateProxyAuthentication for 403/407 when no creds were used (creds "
        << HasCredentials() << "; autoAuth " << automatic << ")";
    return;
  }
  Trace(tracer_, kTraceInfo) << "UpdateProxyAuthentication failed proxy request " << proxy.proxyHost
                             << " : " << proxy.proxyPort << ": result "
                             << HttpsResultCodeWithText(result) << " / " << status;
  Report(denied ? eProxyAccessDenied : eProxyUnreachable);
}

void ProxyChain::Report(result_t outcome) const {
  Guarded(tracer_, nullptr, [&] { provider_->UpdateProxy(target_.url(), current(), outcome); });
}

}  // namespace network_casablanca
