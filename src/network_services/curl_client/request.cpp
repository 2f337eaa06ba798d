#include "network_services/curl_client/request.h"

#include <algorithm>

#include "network_services/curl_client/transfer/ntlm_credentials.h"
#include "network_services/http/configuration.h"
#include "network_services/http/error_statistics.h"
#include "network_services/http/headers.h"
#include "network_services/http/masked_trace.h"
#include "network_services/tls/features.h"
#include "network_services/tls/session/session_cache.h"

namespace network_services::http_client {

using namespace oxu;
using namespace certificate_revocation_checker;

namespace {

ObjectPtr<ICertificatesRevocationChecker2> FindRevocationChecker(ITracer* tracer,
                                                                 IServiceLocator* locator) {
  ObjectPtr<ICertificatesRevocationChecker2> checker;
  result_t result = GetInterface(locator, checker);
  if (Succeeded(result)) return checker;
  Trace(tracer, kTraceInfo) << kTag << "Cant get ICertificatesRevocationChecker2 "
                            << ResultCodeWithText{result};

  ObjectPtr<ICertificatesRevocationChecker> older;
  if (result = GetInterface(locator, older); Failed(result)) {
    Trace(tracer, kTraceInfo)
        << kTag << "Cant get certificate_revocation_checker::ICertificatesRevocationChecker "
        << ResultCodeWithText{result};
  } else if (result = QueryInterface(older.get(), checker); Failed(result)) {
    Trace(tracer, kTraceError) << kTag << "Cant query ICertificatesRevocationChecker2 "
                               << ResultCodeWithText{result};
    ThrowCheckResultFailed(result);
  }
  return checker;
}

// For less, it is quicker to send a body that the server refuses than to ask it first. Older
// versions of libcurl ask before any PUT, and wait a second for servers that don't answer.
constexpr std::uint64_t kSmallestAnnouncedBody = 1024 * 1024;

void CheckCredentials(const PlainCredentials& credentials, const ClientContext& context) {
  if (AsksWinbind(credentials) &&
      !CanAskWinbind(context.facades.transfers->processor().impersonation())) {
    ThrowCheckResultFailedWithMessage(eNotSupported, "NTLM needs a user name");
  }
}

}  // namespace

RequestServices::RequestServices(ITracer* tracer, IServiceLocator* locator,
                                 const ClientSettings& settings) {
  if (ObjectPtr<ITracerCategoryFilter> filter; Succeeded(GetInterface(locator, filter))) {
    Trace(tracer, kTraceInfo) << kTag << "Using ITracerCategoryFilter";
    can_trace_protected = filter->CheckCategory(kProtectedMessagesCategory) == sOk;
  }
  GetInterface(locator, error_sink);
  Trace(tracer, kTraceInfo) << kTag << (error_sink ? "Using" : "Cant get") << " IHttpsErrorSink";

  if (settings.tls->config.checkCertificateRevocation) {
    revocation = FindRevocationChecker(tracer, locator);
    if (Succeeded(GetInterface(locator, verification_policy))) {
      Trace(tracer, kTraceInfo) << kTag << "Found m_certVerificationPolicy!";
    }
  }

  if (settings.Has(kHttpClientBoundConnectionCache)) {
    Trace(tracer, kTraceInfo) << kTag << "local ssl session cache is used";
    session_cache = MakePrivateSessionCache(tracer);
  } else if (const result_t result = GetInterface(locator, session_cache); Failed(result)) {
    Trace(tracer, kTraceError) << kTag
                               << "Cant get ssl session cache : " << ResultCodeWithText{result};
  }

  if (const result_t result = GetInterface(locator, cryptor); Failed(result)) {
    Trace(tracer, kTraceError) << kTag << "Cant get IMemoryCryptor " << ResultCodeWithText{result};
  } else {
    Trace(tracer, kTraceDebug) << kTag << "Using IMemoryCryptor";
  }
}

Request::Request(const RequestLog& log, ClientContext client, RequestDescription description)
    : log(log),
      context(std::move(client)),
      settings(*context.settings),
      services(log.tracer(), &context.locator, settings),
      type(description.type),
      accept_encoding(description.accept_encoding.empty() ? settings.accept_encoding
                                                          : description.accept_encoding),
      unix_socket(TakeUnixSocketPath(description.url)),
      given_sni(std::move(description.sni)),
      content_length(FindContentLength(description.params.HeaderFields)),
      url(CurlUrl::Parse(std::move(description.url))),
      params(std::move(description.params)),
      credentials(std::move(description.credentials)),
      resolvers(settings.resolvers),
      bodies(log, std::move(description.input), std::move(description.output)),
      callback(std::move(description.callback)),
      longest_time(description.longest_time),
      timings(log.tracer()) {
  CheckHeaders(params.HeaderFields);
  if (!accept_encoding.empty()) CheckHeaders({{"Accept-Encoding", string_t(accept_encoding)}});
  CheckCredentials(credentials, context);
  AddHeaderUnlessGiven("User-Agent", "QvHttpClientCurl/" + GetModuleVersionString());
  if (description.address) ConnectByAddress(*description.address);
  if (!resolvers.disable_fallback) {
    resolvers.disable_fallback =
        IsFeatureTrue(&context.locator, log.tracer(), kDisableFallbackFeature);
  }
}

void Request::ConnectByAddress(const ip_t& address) {
  host_for_cert = url.host;
  if (given_sni.empty()) log(kTraceInfo) << " request will use sni " << host_for_cert;
  AddHeaderUnlessGiven("Host", url.HostHeader(host_for_cert));
  url = url.WithAddress(address);
  log(kTraceInfo) << " Url was rebuilt to " << MaskedUrl{url.text}
                  << " : hostForCert = " << host_for_cert;
}

void Request::AddHeaderUnlessGiven(std::string_view name, std::string_view value) {
  const auto named = [&](const HttpHeaderItem& header) { return header.Name == name; };
  if (std::ranges::any_of(params.HeaderFields, named)) return;
  params.HeaderFields.push_back({string_t(name), string_t(value)});
}

void Request::Redirect(CurlUrl location) {
  log(kTraceInfo) << ": redirect to url: " << MaskedUrl{location.text};
  const bool same_host = location.host == url.host;
  const bool same_origin = (same_host || location.host == host_for_cert) &&
                           location.https == url.https && location.port == url.port;
  url = std::move(location);

  if (!same_host && !host_for_cert.empty()) {
    if (given_sni.empty()) {
      log(kTraceNotable) << " sni is cleared for redirect request to different host";
    }
    host_for_cert.clear();
  }
  if (same_origin) return;
  credentials = {};
  for (const char* name : {"Authorization", "Cookie", "Host"}) {
    RemoveHeaders(params.HeaderFields, name);
  }
  if (!host_for_cert.empty()) AddHeaderUnlessGiven("Host", url.HostHeader(host_for_cert));
}

std::uint32_t Request::RemainingTime() const {
  if (longest_time == 0) return UINT32_MAX;
  const std::uint64_t elapsed = timings.ElapsedMilliseconds();
  return elapsed < longest_time ? longest_time - static_cast<std::uint32_t>(elapsed) : 1;
}

std::uint32_t Request::ConnectTimeout() const {
  return std::min(params.ConnectionTimeOut != 0 ? params.ConnectionTimeOut : 30'000,
                  RemainingTime());
}

std::chrono::milliseconds Request::StandstillLimit() const {
  return std::chrono::milliseconds(params.RequestTimeOut != 0 ? params.RequestTimeOut : 60'000);
}

bool Request::HasHeader(std::string_view name) const {
  return std::ranges::any_of(params.HeaderFields, [&](const HttpHeaderItem& header) {
    return text::EqualsIgnoreCaseAscii(header.Name, name);
  });
}

bool Request::AsksBeforeBody() const {
  return bodies.announced() > kSmallestAnnouncedBody && !expect_refused && !HasHeader("Expect");
}

HttpRequestInfo Request::Info(HttpRequestParams of_request) const {
  return {text::ToWideLossy(url.text), type, std::move(of_request)};
}

void Request::TraceDescription() const {
  const TlsSettings& tls = *settings.tls;
  const bool has_handler = settings.certificate_handler || settings.older_certificate_handler;
  Trace(log.tracer(), kTraceNotable)
      << kTag << "New request (Req " << log.request() << "): HTTP " << HttpMethodToString(type)
      << " \"" << MaskedUrl{url.text} << "\" [hdrs: " << params.HeaderFields.size()
      << ", timeouts: " << params.ConnectionTimeOut << "/" << params.RequestTimeOut
      << ", redirs: " << params.MaximumRedirectsCount
      << ", auth: " << (credentials.type != kProxyAuthAny ? "yes" : "no") << ", certpath: \""
      << params.SslCerificatesFile << "\"], IOs: " << bodies.input() << "/" << bodies.output()
      << ", ciphers: " << tls.cipher_list << ", cert-hndl " << (has_handler ? "" : "not ") << "set"
      << ", ca blobs: " << tls.ca_certificates.size() << ", cipher info: " << tls.curves_list
      << ", sigalgs: " << tls.signature_algorithms.size()
      << ", pubkeysizeRsa: " << tls.config.certificateRsaPublicKeySize
      << ", pubkeysizeEcdsa: " << tls.config.certificateECDSAPublicKeySize << ", certRevoke "
      << tls.config.checkCertificateRevocation << ", m_supportedTlsVersion "
      << tls.config.supportedTlsVersion << ", useDnsClientForProxy "
      << resolvers.use_dns_client_for_proxy << ", m_disableFallbackToSystemDnsResolver "
      << resolvers.disable_fallback << ", oidForLeaf "
      << (tls.purpose_oid.empty() ? "no" : "present") << ", customProxySettings "
      << (settings.custom_proxy ? "present" : "no") << " : parentClient: " << context.client.get()
      << " : canTraceProtectedMessage " << services.can_trace_protected;
}

}  // namespace network_services::http_client
