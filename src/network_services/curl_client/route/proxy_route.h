// The proxies that one request may go through, in their order, and the way from one that failed or
// asked for credentials to the next attempt. For one thread at a time.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include <oxu/network_services/proxy/proxy_settings_provider.h>
#include <oxu/runtime/crypto.h>

#include "network_services/auth/impersonation.h"
#include "network_services/curl_client/request_arguments.h"
#include "network_services/curl_client/route/proxy_auth_cache.h"
#include "network_services/http/headers.h"
#include "network_services/http/masked_trace.h"
#include "network_services/http/request_trace.h"

namespace network_services::http_client {

// What libcurl is told. Without a host the connection is direct.
struct CurlProxyRecord {
  static CurlProxyRecord From(const HttpProxySettings& settings);

  std::string host;
  std::uint16_t port = 0;
  PlainCredentials credentials = {};
  std::string token = {};  // for Negotiate, and for one transfer only
};
oxu::TraceStream& operator<<(oxu::TraceStream& stream, const CurlProxyRecord& proxy);

class ProxyRoute {
 public:
  // All outlive the route.
  struct Sources {
    IProxySettingsProvider* provider;  // may be null
    const ProxySettings* custom;       // may be null; holds over the provider's list
    oxu::IMemoryCryptor* cryptor;      // may be null
    ProxyAuthCache& cache;
    const ImpersonationHelper& current_user;
    std::uint32_t auth_flags;
    bool unix_socket;  // nothing is reported about these
  };

  enum class Next {
    kRetry,   // with Record()
    kPrompt,  // a prompt has started: OnPromptAnswered or OnPromptFailed goes on
    kGiveUp,
  };

  // Answers whether it has started a prompt for the proxy's credentials.
  using Prompt = std::function<bool(const ProxySettings&)>;

  ProxyRoute(const RequestLog& log, const Sources& sources) : log_(log), sources_(sources) {}

  // Without one the request goes through the proxy that its client was told, if any.
  bool HasSource() const { return sources_.provider || sources_.custom; }

  // Makes the list for a URL. Its first entry is then in use. `body_may_wait`: there is one, which
  // can be sent twice.
  void ResolveProxyForRequest(const std::string& url, bool https, bool body_may_wait,
                              std::uint32_t timeout_ms);
  // For the next transfer. May wait for a Kerberos server.
  CurlProxyRecord Record();

  void ReportProxySuccess();
  // The same news for the provider alone, from any thread: a check that the request waits for may
  // go through this proxy too. Empty when there is none.
  std::function<void()> MakeSuccessReport() const;
  void ReportProxyFailure(oxu::result_t result, std::uint16_t status);

  Next ProxyAuthRetry(oxu::result_t result, const HttpResponseParams& response,
                      const Prompt& prompt);
  // These answer whether there is something new to try.
  bool OnPromptAnswered(const ProxySettings& settings);
  bool OnPromptFailed(oxu::result_t result);

 private:
  enum class Support { kUsable, kSkip, kNeedsCredentials };

  CurlProxyRecord RecordOf(const ProxySettings& proxy) const;
  bool HasCredentials(const ProxySettings& proxy) const;
  bool Allows(std::uint32_t flag) const { return (sources_.auth_flags & flag) != 0; }
  bool CanLogCurrentUserOn() const;  // by NTLM
  void LeaveSchemeOpenIfUnusable(ProxySettings& proxy) const;
  Support CheckProxyAuthSupport(const ProxySettings& proxy) const;
  std::string MakeToken(const ProxySettings& proxy);
  void RememberRefusal(const ProxySettings& proxy);
  bool WasRefused(const ProxySettings& proxy) const;
  void SkipUnsupportedProxyTypes();

  Next TryOfferedSchemes(const HttpHeaders& headers, const Prompt& prompt);
  Next TryScheme(const ProxySettings& candidate, const Prompt& prompt);
  Next TryProxyAuth(const ProxySettings& candidate, const Prompt& prompt);
  Next Retry() const;

  const ProxySettings* ProxyInUse() const;
  MaskedUrl url() const { return {ToView(url_)}; }
  void UpdateProxy(const ProxySettings& proxy, oxu::result_t outcome) const;

  const RequestLog& log_;
  const Sources sources_;
  oxu::string_t url_;
  ProxyList resolved_;
  ProxyList working_;  // the same, with the authentication that was chosen for this request
  std::size_t index_ = 0;
  std::string token_;          // made for the next transfer
  std::string no_ticket_for_;  // "user@proxy", which is not worth another wait
  std::vector<CurlProxyRecord> refused_;
};

}  // namespace network_services::http_client
