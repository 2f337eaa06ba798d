#include "network_services/http/configuration.h"

#include <oxu/runtime/get_interface.h>
#include <oxu/runtime/text/hex_text.h>

#include "network_services/http/request_trace.h"
#include "openssl/binding.h"
#include "openssl/module_ref.h"

namespace network_services::http_client {

using namespace oxu;

HttpClientConfig FromOldestConfig(const HttpClientConfig& config) {
  HttpClientConfig converted;
  converted.tlsConfig = config.tlsConfig;
  converted.caCertificates = config.caCertificates;
  converted.httpProtocolVersion = config.httpProtocolVersion;
  converted.multiplexingSupport = config.multiplexingSupport;
  converted.serverAuthenticationStrategy = config.serverAuthenticationStrategy;
  converted.connectionIdleTimeout = config.connectionIdleTimeout;
  converted.maximumConnections = config.maximumConnections;
  converted.redirectProtocols = config.redirectProtocols;
  converted.connectionObserver = config.connectionObserver;
  converted.certificateHandler = config.certificateHandler;
  converted.dnsResolver = config.dnsResolver;
  converted.impersonationStrategy = config.impersonationStrategy;
  converted.proxyAuthorizationFlags = config.proxyAuthorizationFlags;
  return converted;
}

HttpClientConfig FromOlderConfig(const HttpClientConfig& config) {
  HttpClientConfig converted = FromOldestConfig(config);
  if (config.flags & 0x1) converted.flags |= kNeedToReportHttpsErrors;
  if (config.flags & 0x2) converted.flags |= kReportZevVerdicts;
  return converted;
}

HttpClientConfig FromShortTlsConfig(const ShortTlsConfig& config) {
  HttpClientConfig converted;
  TlsConfig& tls = converted.tlsConfig;
  tls.certificateRsaPublicKeySize = config.certificateRsaPublicKeySizeInBytes;
  tls.serverCertificateSignatureAlgorithms = config.serverCertificateSignatureAlgorithms;
  tls.cypherSuites = config.cypherSuites;
  tls.supportedTlsVersion = config.supportedTlsVersion;
  converted.flags = kNeedToReportHttpsErrors | kNeedToUseTrustedTimeProvider;
  return converted;
}

ShortTlsConfig QvInfrastructureTlsConfig() {
  constexpr std::pair<BulkEncryption, Digest> kCiphers[] = {
      {BulkEncryption::kAes256Gcm, Digest::kSha384},
      {BulkEncryption::kAes128Gcm, Digest::kSha256},
      {BulkEncryption::kAes256, Digest::kSha384},
      {BulkEncryption::kAes128, Digest::kSha256}};
  ShortTlsConfig config;
  for (const auto digest :
       {SignatureDigest::kSha256, SignatureDigest::kSha384, SignatureDigest::kSha512}) {
    config.serverCertificateSignatureAlgorithms.push_back({SignatureEncryption::kRsa, digest});
  }
  for (const auto exchange : {KeyExchange::kEcdheP256, KeyExchange::kEcdheP384}) {
    for (const auto& [cipher, digest] : kCiphers) {
      config.cypherSuites.push_back({exchange, Authentication::kRsa, cipher, digest});
    }
  }
  config.certificateRsaPublicKeySizeInBytes = 256;
  config.supportedTlsVersion = kTls12;
  return config;
}

void CheckCertificateOidFormat(ITracer* tracer, byte_range_t oid) {
  if (oid.empty()) return;
  const CryptoSslModuleRef module;
  const std::uint8_t* at = oid.data();
  ASN1_OBJECT* const decoded = d2i_ASN1_OBJECT(nullptr, &at, static_cast<long>(oid.size()));
  if (decoded) return ASN1_OBJECT_free(decoded);
  ERR_clear_error();
  Trace(tracer, kTraceError) << kTag << "CheckCertificateOid: bad oid format0x"
                             << text::BytesToHex(oid.data(), oid.size());
  ThrowCheckResultFailed(eInvalidArgument);
}

vector_t<vector_t<std::uint8_t>> GetTestRootCertificates(IServiceLocator* locator,
                                                         ITracer* tracer) {
  ObjectPtr<ITestRootCertificateProvider> provider;
  if (Failed(GetInterface(locator, provider))) return {};
  Trace(tracer, kTraceNotable) << kTag << " TEST ROOT CERTIFICATE PROVIDER WAS FOUND";
  vector_t<vector_t<std::uint8_t>> roots;
  const result_t result = provider->GetCertificates(&roots);
  if (Succeeded(result) && result != sFalse) return roots;
  Trace(tracer, kTraceError) << kTag << "ReplaceCertificates failed " << ResultCodeWithText{result};
  return {};
}

}  // namespace network_services::http_client
