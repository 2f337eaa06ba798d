#include "network_services/curl_client/route/proxy_route.h"

#include <algorithm>

#include "network_services/auth/credentials.h"
#include "network_services/curl_client/route/kerberos_token.h"
#include "network_services/curl_client/transfer/ntlm_credentials.h"
#include "network_services/http/printers.h"
#include "network_services/http/result_codes.h"

namespace network_services::http_client {

using namespace oxu;

namespace {

bool IsBadAuth(result_t result, std::uint16_t status) {
  return result == eProxyConnectNoAuth || (result == sOk && status == 407);
}

bool IsOffered(const HttpHeaders& headers, std::uint32_t type) {
  if (type == kProxyAuthAny || type > kProxyAuthNegotiate) return false;
  constexpr std::string_view kWords[] = {"", "Basic", "NTLM", "Negotiate"};
  return OffersScheme(headers, "Proxy-Authenticate", kWords[type]);
}

}  // namespace

CurlProxyRecord CurlProxyRecord::From(const HttpProxySettings& settings) {
  if (settings.Port > 0xFFFF) ThrowCheckResultFailedWithMessage(eInvalidArgument, "proxy port");
  return {std::string(ToView(settings.Host)),
          static_cast<std::uint16_t>(settings.Port),
          ToCredentials(settings.AuthorizationSettings),
          {}};
}

TraceStream& operator<<(TraceStream& stream, const CurlProxyRecord& proxy) {
  if (proxy.host.empty()) return stream << "[empty]";
  stream << "[\"" << proxy.host << ":" << proxy.port << "\", ";
  const PlainCredentials& credentials = proxy.credentials;
  if (credentials.type == kProxyAuthAny) return stream << "no auth]";
  return stream << (credentials.type == kProxyAuthNtlm        ? "ntlm"
                    : credentials.type == kProxyAuthNegotiate ? "negotiate"
                                                              : "basic")
                << (credentials.userName.empty() ? " without authstr]" : " with authstr]");
}

void ProxyRoute::ResolveProxyForRequest(const std::string& text, bool https, bool body_may_wait,
                                        std::uint32_t timeout_ms) {
  url_ = string_t(text.data(), text.size());
  resolved_.clear();
  if (sources_.custom) {
    log_(kTraceWarning) << ": Use custom proxy settings for " << url();
    resolved_.push_back(*sources_.custom);
  } else {
    log_(kTraceWarning) << ": ResolveProxy for " << url();
    const result_t result = sources_.provider->ResolveProxy(
        text::ToWideLossy(url_), kResolveProxyMode, timeout_ms, &resolved_);
    if (Failed(result)) {
      log_(kTraceWarning) << ": ResolveProxy failed: " << HttpsResultCodeWithText(result);
    }
    // The user has named a proxy that can't be used, and doesn't want to go around it.
    if (result == eNotSupported || result == eInvalidArgument) ThrowCheckResultFailed(result);
  }
  for (ProxySettings& proxy : resolved_) LeaveSchemeOpenIfUnusable(proxy);
  if (!sources_.custom) SkipUnsupportedProxyTypes();

  index_ = 0;
  working_ = resolved_;
  for (ProxySettings& proxy : working_) {
    // In the clear, credentials go only to a proxy that has asked for them. And the first step of
    // NTLM has no body: a proxy that doesn't ask would pass it on as the whole request.
    std::uint32_t& type = proxy.proxyAuth.authType;
    if (!https && ((type == kProxyAuthNtlm && body_may_wait) ||
                   sources_.cache.NeedsAutomaticAuth(wstring_view_t(proxy.proxyHost)))) {
      type = kProxyAuthAny;
    }
    log_(kTraceDebug) << " Proxy: " << ProxyText{proxy}
                      << (type == kProxyAuthAny ? " auto auth was set" : " auth was set");
  }
}

CurlProxyRecord ProxyRoute::Record() {
  const ProxySettings* const proxy = ProxyInUse();
  if (!proxy) return {};
  if (proxy->proxyAuth.authType == kProxyAuthNegotiate && token_.empty()) {
    token_ = MakeToken(*proxy);
    // The proxy will say what else it takes.
    if (token_.empty()) working_[index_].proxyAuth.authType = kProxyAuthAny;
  }
  CurlProxyRecord record = RecordOf(*proxy);
  record.token = std::exchange(token_, {});
  return record;
}

CurlProxyRecord ProxyRoute::RecordOf(const ProxySettings& proxy) const {
  CurlProxyRecord record{std::string(ToView(text::ToUtf8(proxy.proxyHost))), proxy.proxyPort};
  const std::uint32_t type = proxy.proxyAuth.authType;
  if (type == kProxyAuthAny || type > kProxyAuthNegotiate) return record;
  record.credentials.type = type;
  if (HasCredentials(proxy)) {
    const auto [name, password] =
        GetPlaintextAuth(log_.tracer(), sources_.cryptor, proxy.proxyAuth);
    record.credentials.userName = text::ToUtf8(name);
    record.credentials.password = ToSecureUtf8({password.data(), password.size()});
  }
  return record;
}

void ProxyRoute::ReportProxySuccess() {
  if (!sources_.provider) return;
  if (sources_.unix_socket)
    return void(log_(kTraceDebug) << " dont UpdateProxy for unix socket mode");
  const ProxySettings* proxy = ProxyInUse();
  if (!proxy) {
    log_(kTraceInfo) << " UpdateProxy for " << url();
    return UpdateProxy({}, sOk);
  }
  // A body that passed unasked says nothing against the log-on that others need.
  if (proxy->proxyAuth.authType == kProxyAuthAny &&
      resolved_[index_].proxyAuth.authType == kProxyAuthNtlm &&
      !sources_.cache.NeedsAutomaticAuth(wstring_view_t(proxy->proxyHost))) {
    proxy = &resolved_[index_];
  }
  UpdateProxy(*proxy, sOk);
  const bool auth_was_set = proxy->proxyAuth.authType != kProxyAuthAny;
  log_(kTraceDebug) << " UpdateProxyInfo " << ProxyText{*proxy} << " : "
                    << (auth_was_set ? "Auth" : "NoAuth");
  sources_.cache.RecordSuccess(wstring_view_t(proxy->proxyHost), auth_was_set);
}

std::function<void()> ProxyRoute::MakeSuccessReport() const {
  const ProxySettings* const proxy = ProxyInUse();
  if (!sources_.provider || !proxy || sources_.unix_socket) return {};
  return [provider = ObjectPtr(sources_.provider), url = text::ToWideLossy(url_), proxy = *proxy] {
    provider->UpdateProxy(url, proxy, sOk);
  };
}

void ProxyRoute::ReportProxyFailure(result_t result, std::uint16_t status) {
  if (!sources_.provider || sources_.unix_socket) return;
  const ProxySettings* const proxy = ProxyInUse();
  if (!proxy) {
    const bool unreachable = result == eTimeout || result == eCouldntResolveProxy ||
                             result == eCouldntResolveHost || result == eCouldntConnect ||
                             result == eProxyConnectNoAuth;
    const result_t outcome = unreachable ? eProxyUnreachable : eUnspecified;
    log_(kTraceInfo) << " UpdateProxy for " << url() << ": direct connect failed: " << Hex(outcome);
    return UpdateProxy({}, outcome);
  }
  const bool bad_auth = IsBadAuth(result, status);
  if (bad_auth && (proxy->proxyAuth.authType == kProxyAuthAny || !HasCredentials(*proxy))) return;
  const result_t outcome = bad_auth ? eProxyAccessDenied : eProxyUnreachable;
  log_(kTraceInfo) << " UpdateProxy for " << url() << " " << ProxyText{*proxy}
                   << (bad_auth ? ": BadAuth " : " CantConnect") << " : " << Hex(outcome);
  UpdateProxy(*proxy, outcome);
}

ProxyRoute::Next ProxyRoute::ProxyAuthRetry(result_t result, const HttpResponseParams& response,
                                            const Prompt& prompt) {
  const ProxySettings* const proxy = ProxyInUse();
  if (proxy && IsBadAuth(result, response.StatusCode)) {
    if (proxy->proxyAuth.authType == kProxyAuthAny) {
      const Next next = TryOfferedSchemes(response.HeaderFields, prompt);
      if (next != Next::kGiveUp) return next;
    } else {
      log_(kTraceInfo) << " eProxyConnectNoAuth | 407: " << ProxyText{*proxy};
      RememberRefusal(*proxy);
      if (CheckProxyAuthSupport(*proxy) != Support::kSkip && prompt(*proxy)) return Next::kPrompt;
    }
  }
  while (index_ + 1 < working_.size()) {
    ++index_;
    const Next next = TryProxyAuth(ProxySettings(working_[index_]), prompt);
    if (next != Next::kGiveUp) return next;
  }
  return Next::kGiveUp;
}

// The proxy's own scheme first, then the strongest.
ProxyRoute::Next ProxyRoute::TryOfferedSchemes(const HttpHeaders& headers, const Prompt& prompt) {
  log_(kTraceInfo) << " proxy_authentication::Auto: parsing headers " << headers.size();
  const ProxyAuthentication& original = resolved_[index_].proxyAuth;
  const ProxySettings in_use = working_[index_];
  if (IsOffered(headers, original.authType)) {
    log_(kTraceInfo) << " set original auth";
    ProxySettings candidate = in_use;
    candidate.proxyAuth = original;
    if (const Next next = TryScheme(candidate, prompt); next != Next::kGiveUp) return next;
  }
  for (const std::uint32_t type : {kProxyAuthNegotiate, kProxyAuthNtlm, kProxyAuthBasic}) {
    if (!IsOffered(headers, type)) continue;
    ProxySettings candidate = in_use;
    if (original.authType == kProxyAuthAny && HasCredentials(resolved_[index_])) {
      candidate.proxyAuth = original;
    }
    candidate.proxyAuth.authType = type;
    if (const Next next = TryScheme(candidate, prompt); next != Next::kGiveUp) return next;
  }
  return Next::kGiveUp;
}

// One that the user has no ticket for is left out.
ProxyRoute::Next ProxyRoute::TryScheme(const ProxySettings& candidate, const Prompt& prompt) {
  if (candidate.proxyAuth.authType == kProxyAuthNegotiate && Allows(kAllowNegotiate)) {
    token_ = MakeToken(candidate);
    if (token_.empty()) return Next::kGiveUp;
  }
  return TryProxyAuth(candidate, prompt);
}

ProxyRoute::Next ProxyRoute::TryProxyAuth(const ProxySettings& candidate, const Prompt& prompt) {
  const Support support = CheckProxyAuthSupport(candidate);
  if (support == Support::kSkip) return Next::kGiveUp;
  working_[index_] = candidate;
  if (support == Support::kUsable) return Retry();
  return prompt(candidate) ? Next::kPrompt : Next::kGiveUp;
}

ProxyRoute::Next ProxyRoute::Retry() const {
  log_(kTraceInfo) << ": try next proxy: " << ProxyText{working_[index_]} << " # " << index_;
  return Next::kRetry;
}

// Who answers without a person would try a wrong password until the account is locked.
bool ProxyRoute::OnPromptAnswered(const ProxySettings& settings) {
  if (WasRefused(settings)) {
    log_(kTraceWarning) << ": Async prompt returns what was refused";
    return OnPromptFailed(eProxyAccessDenied);
  }
  // One that names nobody may help once, when the user has got a ticket meanwhile.
  if (!HasCredentials(settings)) refused_.push_back({RecordOf(settings).host, settings.proxyPort});
  resolved_[index_] = working_[index_] = settings;
  no_ticket_for_.clear();
  log_(kTraceInfo) << ": Proxy settings has been updated via async prompt, try next proxy: "
                   << ProxyText{settings} << " # " << index_;
  return true;
}

bool ProxyRoute::OnPromptFailed(result_t result) {
  log_(kTraceInfo) << ": Async prompt returns fail code : " << HttpsResultCodeWithText(result);
  if (result == eCancelled || index_ + 1 >= working_.size()) return false;
  ++index_;
  Retry();
  return true;
}

bool ProxyRoute::HasCredentials(const ProxySettings& proxy) const {
  return network_services::HasCredentials(sources_.cryptor, proxy.proxyAuth);
}

// Such an entry would be dropped, and the request go around its proxy. The proxy may well take
// another scheme, or the prompt supply what is missing.
void ProxyRoute::LeaveSchemeOpenIfUnusable(ProxySettings& proxy) const {
  std::uint32_t& type = proxy.proxyAuth.authType;
  if (type == kProxyAuthBasic && !HasCredentials(proxy)) {
    log_(kTraceWarning) << " got basic auth without creds. Replace it with Auto auth";
    type = kProxyAuthAny;
  } else if (type == kProxyAuthNtlm && !HasCredentials(proxy) && !CanLogCurrentUserOn()) {
    type = kProxyAuthAny;
  }
}

bool ProxyRoute::CanLogCurrentUserOn() const {
  return Allows(kAllowNtlmAsCurrentUser) && CanAskWinbind(sources_.current_user);
}

ProxyRoute::Support ProxyRoute::CheckProxyAuthSupport(const ProxySettings& proxy) const {
  const auto with_credentials = [&](const char* missing) {
    if (HasCredentials(proxy)) return Support::kUsable;
    log_(kTraceInfo) << " Proxy [" << ProxyText{proxy} << "] : " << missing;
    return Support::kNeedsCredentials;
  };
  const std::uint32_t type = proxy.proxyAuth.authType;
  if (type == kProxyAuthAny) return Support::kUsable;
  if (type == kProxyAuthBasic && Allows(kAllowBasic)) {
    return with_credentials("is supported by flags. but no creds were found");
  }
  if (type == kProxyAuthNtlm && !HasCredentials(proxy) && CanLogCurrentUserOn()) {
    return Support::kUsable;
  }
  if (type == kProxyAuthNtlm && Allows(kAllowNtlmWithPassword) &&
      ToNtlmCredentials(RecordOf(proxy).credentials)) {
    return with_credentials("not supported by flags (no creds). skipping.");
  }
  if (type == kProxyAuthNegotiate && Allows(kAllowNegotiate)) return Support::kUsable;
  log_(kTraceInfo) << " Proxy " << ProxyText{proxy} << ": not supported by flags. skipping";
  return Support::kSkip;
}

std::string ProxyRoute::MakeToken(const ProxySettings& proxy) {
  const CurlProxyRecord record = RecordOf(proxy);
  std::string whose = std::string(ToView(record.credentials.userName)) + "@" + record.host;
  if (whose == no_ticket_for_) return {};
  std::string token =
      MakeKerberosToken(log_, record.credentials, record.host, sources_.current_user);
  if (token.empty()) no_ticket_for_ = std::move(whose);
  return token;
}

void ProxyRoute::RememberRefusal(const ProxySettings& proxy) {
  if (HasCredentials(proxy)) refused_.push_back(RecordOf(proxy));
}

bool ProxyRoute::WasRefused(const ProxySettings& proxy) const {
  const auto [name, password] =
      HasCredentials(proxy) ? GetPlaintextAuth(log_.tracer(), sources_.cryptor, proxy.proxyAuth)
                            : PlaintextAuth();
  const string_t host = text::ToUtf8(proxy.proxyHost), user = text::ToUtf8(name);
  const secure_string_t secret = ToSecureUtf8({password.data(), password.size()});
  return std::ranges::any_of(refused_, [&](const CurlProxyRecord& refused) {
    return refused.host == ToView(host) && refused.port == proxy.proxyPort &&
           refused.credentials.userName == user && refused.credentials.password == secret;
  });
}

void ProxyRoute::SkipUnsupportedProxyTypes() {
  ProxyList kept;
  for (const ProxySettings& proxy : resolved_) {
    if (CheckProxyAuthSupport(proxy) != Support::kUsable) continue;
    log_(kTraceDebug) << " Proxy resolved: " << ProxyText{proxy};
    kept.push_back(proxy);
  }
  if (kept.size() != resolved_.size()) {
    log_(kTraceDebug) << " SkipUnsupportedProxyTypes: result proxy vector " << kept.size() << " / "
                      << resolved_.size();
  }
  // The user has named proxies, and doesn't want to go around them.
  if (kept.empty() && !resolved_.empty()) ThrowCheckResultFailed(eNotSupported);
  resolved_ = std::move(kept);
}

const ProxySettings* ProxyRoute::ProxyInUse() const {
  return index_ < working_.size() && !working_[index_].proxyHost.empty() ? &working_[index_]
                                                                         : nullptr;
}

void ProxyRoute::UpdateProxy(const ProxySettings& proxy, result_t outcome) const {
  sources_.provider->UpdateProxy(text::ToWideLossy(url_), proxy, outcome);
}

}  // namespace network_services::http_client
