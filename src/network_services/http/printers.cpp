#include "network_services/http/printers.h"

#include <span>

#include <oxu/runtime/text/hex_text.h>

#include "network_services/http/result_codes.h"

namespace network_services::http_client {

using oxu::TraceStream;

namespace {

const char* YesOr(const char* no, bool yes) { return yes ? "yes" : no; }

template <class Enum>
const char* NameOf(Enum value, std::initializer_list<const char*> names) {
  const auto index = static_cast<std::size_t>(value);
  return index < names.size() ? std::data(names)[index] : "Unk";
}

void WriteTlsConfig(TraceStream& stream, const TlsConfig& tls) {
  stream << "certificateRsaPublicKeySize: " << tls.certificateRsaPublicKeySize
         << "certificateECDSAPublicKeySize: " << tls.certificateECDSAPublicKeySize
         << "; supportedTlsVersion: " << tls.supportedTlsVersion
         << "; checkCertificateRevocation: " << tls.checkCertificateRevocation
         << "; serverCertificateSignatureAlgorithms: "
         << tls.serverCertificateSignatureAlgorithms.size()
         << "; cypherSuites: " << tls.cypherSuites.size();
}

}  // namespace

TraceStream& operator<<(TraceStream& stream, const HttpClientConfig& config) {
  const auto has = [&](HttpClientFlags flag) { return (config.flags & flag) != 0; };
  stream << "caCertificates: " << config.caCertificates.size()
         << "; serverAuthenticationStrategy: " << config.serverAuthenticationStrategy
         << "; connectionIdleTimeout: " << config.connectionIdleTimeout.value_or(0)
         << "; maximumConnections: " << config.maximumConnections
         << "; redirectProtocols: " << config.redirectProtocols
         << "; connectionObserver: " << config.connectionObserver
         << "; certificateHandler: " << config.certificateHandler
         << "; dnsResolver: " << config.dnsResolver
         << "; impersonationStrategy: " << config.impersonationStrategy
         << "; httpProtocolVertion: " << (config.httpProtocolVersion ? "http2.0" : "http1.1")
         << "; multiplexingSupport: " << (config.multiplexingSupport ? "http2multiplexing" : "none")
         << "\nTlsConfig: ";
  WriteTlsConfig(stream, config.tlsConfig);
  return stream << " needToReportHttpsErrors " << has(kNeedToReportHttpsErrors)
                << " needToSendHttpQuality " << !has(kStatisticsClient)
                << " needToUseTrustedTimeProvider " << has(kNeedToUseTrustedTimeProvider)
                << " useDnsClientForProxy " << (config.dnsUsage == kDnsClientAlsoForProxy)
                << " useSystemDns " << (config.dnsUsage == kDnsSystemResolver) << " certOid "
                << (config.certOid.empty() ? "no" : "present") << " skipCheckCertSubject "
                << has(kSkipCheckCertSubject) << " proxySettings "
                << YesOr("empty", config.proxySettings.has_value())
                << " certificateRevocationCheckPolicy "
                << config.certificateRevocationCheckPolicy.value_or(0) << " clientCertificateAuth "
                << YesOr("empty", config.clientCertificateAuth.has_value())
                << " disableFallbackToSystemDnsResolver "
                << YesOr("no", has(kDisableFallbackToSystemDnsResolver)) << " reportZevVerdicts "
                << YesOr("no", has(kReportZevVerdicts));
}

TraceStream& operator<<(TraceStream& stream, const HttpErrorInfo& info) {
  const RequestInfo& request = info.requestInfo;
  stream << " type " << request.requestType << " host " << request.host << " path 0x"
         << oxu::text::BytesToHex(request.path.data(), request.path.size()) << " serverEndpoint "
         << request.serverEndpoint << " httpClientFeaturesFlags " << info.httpClientFeaturesFlags
         << " versionId " << info.versionId << " overallErrorCode "
         << HttpsResultCodeWithText(static_cast<oxu::result_t>(info.overallErrorCode))
         << " resultHttpStatusCode " << info.resultHttpStatusCode << " proxyAuth " << info.proxyAuth
         << " requestDurationMs " << info.requestDurationMs << " requestInfoFlags "
         << info.requestInfoFlags << " underlyingLibraryErrorCode  "
         << info.underlyingLibraryErrorCode << " underlyingLibraryErrorType  "
         << info.underlyingLibraryErrorType << " sslErrorCode   " << info.sslErrorCode;
  const auto write = [&](const char* label, const oxu::optional_t<std::uint32_t>& duration) {
    stream << label;
    duration ? stream << *duration : stream << "None";
  };
  write(" dnsResolveDuration ", info.dnsResolveDuration);
  write(" proxyConnectDuration ", info.proxyConnectDuration);
  write(" serverConnectDuration ", info.serverConnectDuration);
  write(" certificateRevocationCheckDuration ", info.certificateRevocationCheckDuration);
  write(" httpRequestDuration ", info.httpRequestDuration);
  return stream;
}

TraceStream& operator<<(TraceStream& stream, const ConnectionInfo& connection) {
  stream << "ConnectionInfo endpoint '" << connection.endpoint << "': host '" << connection.host
         << "': proxy ";
  if (!connection.proxy) return stream << "null";
  return stream << "'" << connection.proxy->host << " " << connection.proxy->port << "'";
}

TraceStream& operator<<(TraceStream& stream, ProgressText text) {
  const HttpProgressInfo& progress = text.progress;
  return stream << "(cur/tot): " << progress.UploadProcessedSize << "/" << progress.UploadFullSize
                << " sent, " << progress.DownloadCurrentSize << "/" << progress.DownloadFullSize
                << " rcvd";
}

TraceStream& operator<<(TraceStream& stream, ProxyText text) {
  const auto& [host, port, auth, type] = text.proxy;
  if (type != kProxyTypeServer) stream << "unknown type: " << type << ", ";
  if (host.empty()) {
    stream << "direct ";
  } else {
    stream << "'" << host << ":" << port << "', ";
  }
  if (auth.authType <= kProxyAuthNegotiate) {
    stream << NameOf(auth.authType, {"auto", "basic", "ntlm", "negotiate"});
  } else {
    stream << "unk (" << auth.authType << ")";
  }
  return stream << " auth" << (auth.userName.empty() ? ", no plain creds" : ", creds")
                << (auth.encryptedUserName.empty() ? ", no encrypted creds" : ", encrypted creds");
}

TraceStream& operator<<(TraceStream& stream, SignatureAlgorithmText text) {
  return stream << "{" << NameOf(text.algorithm.signatureEncryptionAlgorithm, {"RSA", "ECDSA"})
                << ","
                << NameOf(text.algorithm.signatureAlgorithm, {"SHA1", "SHA256", "SHA384", "SHA512"})
                << "}";
}

}  // namespace network_services::http_client
