// TLS settings, and certificates both as a caller's CAs and as a server's.
#include <bit>
#include <cstdlib>

#include <fuzzer/FuzzedDataProvider.h>

#include <oxu/runtime/exception.h>

#include "network_services/tls/certificates/checks.h"
#include "network_services/tls/certificates/parse.h"
#include "network_services/tls/settings/context_setup.h"
#include "network_services/tls/verification/chain_verifier.h"
#include "support/ca/test_ca.h"
#include "support/collecting_tracer.h"

namespace network_services {
namespace {

// Made-up bytes are hardly ever a certificate, so they mostly alter a real one.
std::vector<std::uint8_t> ConsumeCertificate(FuzzedDataProvider& input, bool pem) {
  static const auto real = oxu::TestCertificate::Root().Issue({.must_staple = true});
  if (input.ConsumeBool()) return input.ConsumeRemainingBytes<std::uint8_t>();
  const std::string text = real.Pem();
  std::vector<std::uint8_t> bytes = real.Der();
  if (pem) bytes.assign(text.begin(), text.end());
  while (input.remaining_bytes() != 0) {
    const std::size_t place = input.ConsumeIntegral<std::uint16_t>() % bytes.size();
    bytes[place] = input.ConsumeIntegral<std::uint8_t>();
  }
  return bytes;
}

TlsConfig ConsumeConfig(FuzzedDataProvider& input) {
  TlsConfig config;
  config.certificateRsaPublicKeySize = input.ConsumeIntegral<std::uint8_t>();
  config.certificateECDSAPublicKeySize = input.ConsumeIntegral<std::uint8_t>();
  config.supportedTlsVersion = input.ConsumeIntegral<std::uint8_t>();
  while (input.ConsumeBool()) {
    config.cypherSuites.push_back(
        std::bit_cast<CypherSuite>(input.ConsumeIntegral<std::uint32_t>()));
  }
  while (input.ConsumeBool()) {
    config.serverCertificateSignatureAlgorithms.push_back(
        std::bit_cast<CertificateSignatureAlgorithm>(input.ConsumeIntegral<std::uint16_t>()));
  }
  return config;
}

// Nothing is trusted, so it must be refused.
void VerifyAsServer(oxu::TracerRef tracer, X509* certificate, ChainVerifier& verifier) {
  IsMustStapleCertificate(tracer, certificate);
  const oxu::openssl::X509StoreContextPtr store(X509_STORE_CTX_new());
  X509_STORE_CTX_init(store.get(), nullptr, certificate, nullptr);
  X509_STORE_CTX_set_app_data(store.get(), &verifier);
  X509_STORE_CTX_set_verify_cb(store.get(), [](int ok, X509_STORE_CTX* store) -> int {
    return static_cast<ChainVerifier*>(X509_STORE_CTX_get_app_data(store))->Verify(ok, store);
  });
  if (X509_verify_cert(store.get()) == 1) std::abort();
}

void Try(FuzzedDataProvider& input) {
  const auto tracer = oxu::MakeObject<oxu::CollectingTracer>();
  TlsOptions options{.config = ConsumeConfig(input)};
  const std::string host = input.ConsumeBool() ? input.ConsumeRandomLengthString(40) : "localhost";
  const auto purpose = input.ConsumeBytes<std::uint8_t>(input.ConsumeIntegralInRange(0, 12));
  const bool pem = input.ConsumeBool();
  const std::vector<std::uint8_t> certificate = ConsumeCertificate(input, pem);
  const CertificateBlob blob{certificate, pem};
  options.purpose_oid = purpose;
  options.ca_certificates = {&blob, &blob + 1};
  const auto settings = std::make_shared<TlsSettings>(tracer, options);

  ChainVerifier verifier(tracer, {settings}, {host});
  VerifyAsServer(tracer, settings->ca_certificates.front().get(), verifier);

  const oxu::openssl::SslContextPtr context(SSL_CTX_new(TLS_client_method()));
  AddCaCertificatesToStore(tracer, context.get(), *settings);
  SetTlsVersion(context.get(), settings->config.supportedTlsVersion);
  SetCipherList(tracer, context.get(), settings->cipher_list);
  SetCurvesList(tracer, context.get(), settings->curves_list);
}

}  // namespace
}  // namespace network_services

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const oxu::CryptoSslModuleRef module;
  FuzzedDataProvider input(data, size);
  try {
    network_services::Try(input);
  } catch (const oxu::exception&) {
  }
  ERR_clear_error();
  return 0;
}
