// TLS settings, and certificates both as a caller's CAs and as a server's.
#include <bit>
#include <cstdlib>

#include <fuzzer/FuzzedDataProvider.h>

#include <oxu/runtime/exception.h>

#include "network_services/revocation/x509/source_urls.h"
#include "network_services/tls/certificates/chain_info.h"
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
  // Issued once and kept. The URLs and the staple extension give the readers below something to
  // find.
  static const auto real = oxu::TestCertificate::Root().Issue(
      {.ocsp_urls = {"http://ocsp.test/"}, .crl_urls = {"http://crl.test/1"}, .must_staple = true});
  static const std::string text = real.Pem();
  // The order matters: pem serves as the index, false for DER and true for PEM.
  static const std::vector<std::uint8_t> forms[] = {real.Der(), {text.begin(), text.end()}};
  if (input.ConsumeBool()) return input.ConsumeRemainingBytes<std::uint8_t>();
  // A copy, because the real certificate must stay whole for the next input.
  std::vector<std::uint8_t> bytes = forms[pem];
  while (input.remaining_bytes() != 0) {
    // Each change takes two bytes for the place and one for the new value; the remainder keeps the
    // place inside the certificate. If the input ends between them, the value is 0.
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
  // ConsumeBool gives false once the input is used up, so both loops come to an end.
  while (input.ConsumeBool()) {
    // bit_cast lets through any pattern of 32 bits, also one that matches no known suite, and
    // compiles only while the sizes agree.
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
void VerifyAsServer(X509* certificate, ChainVerifier& verifier) {
  const oxu::openssl::X509StoreContextPtr store(X509_STORE_CTX_new());
  // Must come before the two settings below, since it resets the context. The null store leaves no
  // trusted root to end a chain at.
  X509_STORE_CTX_init(store.get(), nullptr, certificate, nullptr);
  X509_STORE_CTX_set_app_data(store.get(), &verifier);
  // OpenSSL takes a plain function here, so the lambda can't capture the verifier and fetches it
  // from the context's app data.
  X509_STORE_CTX_set_verify_cb(store.get(), [](int ok, X509_STORE_CTX* store) -> int {
    return static_cast<ChainVerifier*>(X509_STORE_CTX_get_app_data(store))->Verify(ok, store);
  });
  // Only 1 means accepted; zero and negative results are both refusals.
  if (X509_verify_cert(store.get()) == 1) std::abort();
}

// What is read of a certificate that a trusted issuer has signed.
void ReadAsTrusted(oxu::TracerRef tracer, X509* certificate, const std::string& host,
                   oxu::byte_range_t purpose) {
  // The results of these calls are dropped, as they only have to cope with whatever the
  // certificate holds.
  IsMustStapleCertificate(tracer, certificate);
  MatchesHost(certificate, host);
  CheckCertificateOid(tracer, certificate, purpose);
  CheckServerCertificateSize(tracer, certificate, 256, 32);
  certificate_revocation_checker::UrlList urls;
  certificate_revocation_checker::GetOcspUrls(certificate, &urls);
  certificate_revocation_checker::GetCrlUrls(certificate, &urls);
  MakeCertificateInfo(certificate);
}

// ConsumeCertificate uses up the input, so host, purpose and form have to be taken before it.
void TryCertificate(oxu::TracerRef tracer, FuzzedDataProvider& input) {
  const std::string host = input.ConsumeBool() ? input.ConsumeRandomLengthString(40) : "localhost";
  const auto purpose = input.ConsumeBytes<std::uint8_t>(input.ConsumeIntegralInRange(0, 12));
  const bool pem = input.ConsumeBool();
  const std::vector<std::uint8_t> bytes = ConsumeCertificate(input, pem);
  const CertificateBlob blob{bytes, pem};
  TlsOptions options;
  options.purpose_oid = purpose;
  // A range of just one blob, which lies on the stack and has to stay there while the settings are
  // made.
  options.ca_certificates = {&blob, &blob + 1};
  const auto settings = std::make_shared<TlsSettings>(tracer, options);

  // The settings own the certificate and live until the end of the function.
  X509* const certificate = settings->ca_certificates.front().get();
  ChainVerifier verifier(tracer, {settings}, {host});
  VerifyAsServer(certificate, verifier);
  // Called although the certificate was just refused; otherwise this code would never be reached.
  ReadAsTrusted(tracer, certificate, host, purpose);
}

// The context is shared by all inputs, so whatever a setter leaves alone is still there from an
// earlier one.
void TryConfig(oxu::TracerRef tracer, FuzzedDataProvider& input) {
  // Making one takes longer than all the rest.
  static SSL_CTX* const context = SSL_CTX_new(TLS_client_method());
  const TlsSettings settings(tracer, TlsOptions{.config = ConsumeConfig(input)});
  SetTlsVersion(context, settings.config.supportedTlsVersion);
  SetCipherList(tracer, context, settings.cipher_list);
  SetCurvesList(tracer, context, settings.curves_list);
}

}  // namespace
}  // namespace network_services

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  // Stands before any use of OpenSSL and lives as long as the process.
  static const oxu::CryptoSslModuleRef module;
  FuzzedDataProvider input(data, size);
  const auto tracer = oxu::MakeObject<oxu::CollectingTracer>();
  // An oxu::exception is an ordinary refusal of the input; an exception of another kind goes on
  // and ends the run.
  try {
    // FuzzedDataProvider takes integers and bools from the end of the data, so the lowest bit of
    // the last byte decides, while byte strings come from the front.
    if (input.ConsumeBool()) {
      network_services::TryCertificate(tracer, input);
    } else {
      network_services::TryConfig(tracer, input);
    }
  } catch (const oxu::exception&) {
  }
  // OpenSSL keeps its errors in a queue for each thread, where they would otherwise wait for the
  // next input.
  ERR_clear_error();
  return 0;
}
