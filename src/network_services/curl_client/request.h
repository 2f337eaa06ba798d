// What a request asks for, where it stands on its way through redirects, and all that it holds on
// to until it ends. For one thread at a time.
#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>

#include <oxu/network_services/revocation/revocation.h>
#include <oxu/network_services/tls/https_errors.h>

#include "network_services/curl_client/client_settings.h"
#include "network_services/curl_client/engine/curl_url.h"
#include "network_services/curl_client/request_arguments.h"
#include "network_services/curl_client/request_callback.h"
#include "network_services/curl_client/transfer/body_streams.h"
#include "network_services/curl_client/transfer/ntlm_credentials.h"
#include "network_services/http/request_timings.h"

namespace network_services::http_client {

struct RequestDescription {
  std::string url;
  RequestType type = RequestType::kGet;
  HttpRequestParams params = {};
  PlainCredentials credentials = {};
  std::string accept_encoding = {};         // empty: the client's
  oxu::optional_t<oxu::ip_t> address = {};  // to connect to
  std::string sni = {};
  oxu::ObjectPtr<oxu::IIO> input = {};
  oxu::ObjectPtr<oxu::IIO> output = {};
  oxu::ObjectPtr<IHttpRequestCallback> callback = {};
  std::uint32_t longest_time = 0;  // of all of it, in milliseconds; 0 for no limit
};

// Those of the host that a request uses. Any may be missing.
struct RequestServices {
  RequestServices(oxu::ITracer* tracer, oxu::IServiceLocator* locator,
                  const ClientSettings& settings);

  bool can_trace_protected = false;
  oxu::ObjectPtr<IHttpsErrorSink> error_sink;
  oxu::ObjectPtr<certificate_revocation_checker::ICertificatesRevocationChecker2> revocation;
  oxu::ObjectPtr<ISslSessionCache> session_cache;
  oxu::ObjectPtr<ICertificateVerificationPolicy> verification_policy;
  oxu::ObjectPtr<oxu::IMemoryCryptor> cryptor;
};

// What has become of a log-on by NTLM.
struct NtlmLogOn {
  bool left_out = false;    // since nobody had asked for it
  bool asked_late = false;  // for it after all: that counts once
};

struct Request {
  // Raises for a URL, a header or credentials that can't be sent, and for a missing service.
  Request(const RequestLog& log, ClientContext context, RequestDescription description);

  // Goes on to `location`, without what was meant for another server alone.
  void Redirect(CurlUrl location);

  // The name that the server's certificate must bear.
  const std::string& ServerName() const { return host_for_cert.empty() ? url.host : host_for_cert; }
  // Also an empty one.
  bool SendsBody() const {
    return type == RequestType::kPost || type == RequestType::kPut ||
           (type == RequestType::kDelete && bodies.input());
  }
  // Without multiplexing HTTP/2 gives a body nothing, and libcurl loses the answer of a server that
  // then wants no more of it.
  std::uint32_t HttpVersion() const { return SendsBody() ? kHttp11 : settings.http_version; }
  std::uint32_t ConnectTimeout() const;
  std::chrono::milliseconds StandstillLimit() const;
  // The size of the body, to which the next transfer is held. A caller's Content-Length, which may
  // be less than there is, holds over it.
  std::uint64_t AnnounceBody() { return bodies.Announce(content_length); }
  // Also one without a value, in any case of letters.
  bool HasHeader(std::string_view name) const;
  // Whether the server is asked, by an "Expect" that isn't the caller's, if it wants that body.
  bool AsksBeforeBody() const;
  // These log the connection on, and libcurl would lend that to the next request of anybody.
  bool MayKeepConnection() const {
    return settings.keep_alive && credentials.type != kProxyAuthNegotiate &&
           !AsksWinbind(credentials) && !lends_log_on_to_proxy;
  }
  HttpRequestInfo Info(HttpRequestParams of_request) const;
  void TraceDescription() const;
  bool LogsOnByNtlm() const { return credentials.type == kProxyAuthNtlm && !server_ntlm.left_out; }
  // Of `longest_time`; never 0.
  std::uint32_t RemainingTime() const;

  const RequestLog& log;
  const ClientContext context;
  const ClientSettings& settings;
  const RequestServices services;
  const RequestType type;
  const std::string accept_encoding;
  const std::string unix_socket;
  const std::string given_sni;  // holds across redirects
  const std::optional<std::uint64_t> content_length;
  CurlUrl url;
  std::string host_for_cert;  // the caller's host, while the URL has an address in its place
  HttpRequestParams params;
  PlainCredentials credentials;
  bool lends_log_on_to_proxy = false;  // the present transfer
  ResolverSet resolvers;
  std::function<void()> on_proxy_passed;  // likewise; may be empty
  int vain_attempts = 0;                  // after one, it takes new connections only
  bool expect_refused = false;            // by the server, which gets the body unasked then
  NtlmLogOn server_ntlm, proxy_ntlm;
  BodyStreams bodies;
  oxu::ObjectPtr<IHttpRequestCallback> callback;
  const std::uint32_t longest_time;
  HttpRequestTimings timings;
  VerificationErrors https_errors;

 private:
  void ConnectByAddress(const oxu::ip_t& address);
  void AddHeaderUnlessGiven(std::string_view name, std::string_view value);
};

}  // namespace network_services::http_client
