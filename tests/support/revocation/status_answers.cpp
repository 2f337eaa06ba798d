/*
 * Plays the certificate authority for revocation tests by building OCSP answers and CRLs with
 * OpenSSL and returning them as DER. Both builders fill an object, add optional oddities and sign
 * last, because the signature covers all that was added before. Times are offsets from one fixed
 * start, which makes an answer's limits comparable with TestTime. TestChain supplies the matching
 * certificates, root first.
 */
#include "support/revocation/status_answers.h"

#include <stdexcept>

#include <openssl/ocsp.h>
#include <openssl/rsa.h>
#include <openssl/x509v3.h>

namespace oxu {
namespace {

// Turns a null result into an exception, so the callers can use what they get without checking it.
// The deleter is the object's own OpenSSL function.
template <class T>
std::shared_ptr<T> Own(T* object, void (*free)(T*)) {
  if (!object) throw std::runtime_error("OpenSSL made no object");
  return {object, free};
}

std::time_t Start() {
  // Fixed at the first call, so equal offsets give equal times however long the test runs.
  static const std::time_t start = std::time(nullptr);
  return start;
}

std::shared_ptr<ASN1_TIME> At(std::optional<std::chrono::seconds> offset) {
  // Null stands for a time that is left out, as OpenSSL takes it for an OCSP entry's next update.
  if (!offset) return nullptr;
  return Own(ASN1_TIME_set(nullptr, Start() + offset->count()), ASN1_TIME_free);
}

template <class T>
std::string ToDer(const std::shared_ptr<T>& object, int (*encode)(const T*, unsigned char**)) {
  // With no buffer, encode only returns the length. The second call writes the bytes and moves the
  // pointer it is given, which is why it gets a separate one.
  std::string bytes(encode(object.get(), nullptr), '\0');
  auto* end = reinterpret_cast<unsigned char*>(bytes.data());
  encode(object.get(), &end);
  return bytes;
}

std::shared_ptr<X509_EXTENSION> OddExtension() {
  const auto kind = Own(OBJ_txt2obj("1.2.3.4", 1), ASN1_OBJECT_free);
  const auto value = Own(ASN1_OCTET_STRING_new(), ASN1_OCTET_STRING_free);
  // The 1 marks the extension as critical, so a reader that doesn't know its kind may not just
  // ignore it.
  return Own(X509_EXTENSION_create_by_OBJ(nullptr, kind.get(), 1, value.get()),
             X509_EXTENSION_free);
}

// The serial and the time are copied, so the caller keeps its own and may reuse them. The list
// takes over the entry, which therefore isn't freed here.
void Revoke(X509_CRL* list, ASN1_INTEGER* serial, ASN1_TIME* time) {
  X509_REVOKED* const entry = X509_REVOKED_new();
  X509_REVOKED_set_serialNumber(entry, serial);
  X509_REVOKED_set_revocationDate(entry, time);
  X509_CRL_add0_revoked(list, entry);
}

void Sign(X509_CRL* list, EVP_PKEY* key, bool pss) {
  const auto context = Own(EVP_MD_CTX_new(), EVP_MD_CTX_free);
  EVP_PKEY_CTX* settings = nullptr;
  // Ed25519 does its own hashing, and OpenSSL refuses a digest for it.
  const bool hashes = !EVP_PKEY_is_a(key, "ED25519");
  EVP_DigestSignInit(context.get(), &settings, hashes ? EVP_sha256() : nullptr, nullptr, key);
  // The settings exist only after the init call and belong to the context. This padding needs an
  // RSA key.
  if (pss) EVP_PKEY_CTX_set_rsa_padding(settings, RSA_PKCS1_PSS_PADDING);
  X509_CRL_sign_ctx(list, context.get());
}

}  // namespace

datetime_t TestTime(std::chrono::seconds offset) {
  // Moves from the Unix epoch to that of datetime_t before scaling to its ticks, so the result is
  // the same moment that At gives for this offset.
  const std::int64_t seconds = datetime::kUnixEpochSeconds + Start() + offset.count();
  return {static_cast<std::uint64_t>(seconds * datetime::kSecond)};
}

std::string MakeOcspAnswer(const TestCertificate& certificate, const OcspOptions& options) {
  const TestCertificate& signer = options.signer ? *options.signer : certificate.issuer();
  // Names the certificate by its real issuer, even if another signer is set. Without a digest,
  // OpenSSL uses SHA-1.
  const auto id = Own(OCSP_cert_to_id(nullptr, certificate.x509(), certificate.issuer().x509()),
                      OCSP_CERTID_free);
  const auto basic = Own(OCSP_BASICRESP_new(), OCSP_BASICRESP_free);
  // The status is passed as a number, so OcspOptions::Status must keep OpenSSL's order: good 0,
  // revoked 1, unknown 2. Reason and revocation time count only for a revoked one.
  OCSP_basic_add1_status(basic.get(), id.get(), options.status, OCSP_REVOKED_STATUS_KEYCOMPROMISE,
                         At(options.this_update).get(), At(options.this_update).get(),
                         At(options.next_update).get());
  if (options.second_status) {
    OCSP_basic_add1_status(basic.get(), id.get(), *options.second_status,
                           OCSP_REVOKED_STATUS_KEYCOMPROMISE, At(options.this_update).get(),
                           At(options.this_update).get(), At(options.next_update).get());
  }
  if (options.odd) OCSP_BASICRESP_add_ext(basic.get(), OddExtension().get(), -1);
  // The issuer's certificate is left out, as the client has it already; another signer's has to
  // come along to be found.
  OCSP_basic_sign(basic.get(), signer.x509(), signer.key(), EVP_sha256(), nullptr,
                  options.signer ? 0 : OCSP_NOCERTS);
  return ToDer(
      Own(OCSP_response_create(OCSP_RESPONSE_STATUS_SUCCESSFUL, basic.get()), OCSP_RESPONSE_free),
      i2d_OCSP_RESPONSE);
}

std::string MakeCrl(const TestCertificate& issuer, const CrlOptions& options) {
  const auto list = Own(X509_CRL_new(), X509_CRL_free);
  const auto issued = At(options.this_update);
  // Extensions are allowed only from version 2 on.
  X509_CRL_set_version(list.get(), X509_CRL_VERSION_2);
  X509_CRL_set_issuer_name(list.get(), X509_get_subject_name(issuer.x509()));
  X509_CRL_set1_lastUpdate(list.get(), issued.get());
  if (options.next_update) X509_CRL_set1_nextUpdate(list.get(), At(options.next_update).get());

  for (const TestCertificate& certificate : options.revoked) {
    Revoke(list.get(), X509_get_serialNumber(certificate.x509()), issued.get());
  }
  const auto number = Own(ASN1_INTEGER_new(), ASN1_INTEGER_free);
  for (std::uint64_t index = 1; index <= options.further_entries; ++index) {
    // The product wraps at 64 bits, so index 2 gives 0x3C6EF372FE94F82A. The factor is odd, so
    // different indexes never give the same serial.
    ASN1_INTEGER_set_uint64(number.get(), index * 0x9E3779B97F4A7C15);  // scattered, like real ones
    Revoke(list.get(), number.get(), issued.get());
  }

  if (options.delta) {
    // Names CRL number 1 as the base that the delta builds on. The extension is critical.
    ASN1_INTEGER_set(number.get(), 1);
    X509_CRL_add1_ext_i2d(list.get(), NID_delta_crl, number.get(), 1, 0);
  }
  if (!options.scope.empty()) {
    X509V3_CTX context;
    X509V3_set_ctx(&context, issuer.x509(), nullptr, nullptr, list.get(), 0);
    // Raises if OpenSSL can't parse the scope text.
    const auto scope = Own(X509V3_EXT_nconf_nid(nullptr, &context, NID_issuing_distribution_point,
                                                options.scope.c_str()),
                           X509_EXTENSION_free);
    X509_CRL_add_ext(list.get(), scope.get(), -1);
  }
  if (options.odd) X509_CRL_add_ext(list.get(), OddExtension().get(), -1);
  if (options.odd_entry) {
    // Needs at least one entry, from revoked or further_entries.
    X509_REVOKED* const entry = sk_X509_REVOKED_value(X509_CRL_get_REVOKED(list.get()), 0);
    X509_REVOKED_add_ext(entry, OddExtension().get(), -1);
  }
  // Another signer changes only the key; the list still carries the issuer's name.
  Sign(list.get(), options.signer.value_or(issuer).key(), options.pss);
  return ToDer(list, i2d_X509_CRL);
}

TestChain::TestChain(const TestCertificate& last) {
  // Inserting at the front turns the walk from leaf to root around: leaf, intermediate, root
  // become root, intermediate, leaf. The chain has to end in a self-signed certificate, or the
  // loop doesn't stop.
  for (const TestCertificate* certificate = &last;; certificate = &certificate->issuer()) {
    certificates_.insert(certificates_.begin(), certificate->Der());
    if (certificate->is_self_signed()) break;
  }
  // The ranges point into certificates_, so they are made once it is complete. A copied object's
  // ranges would still point into the first one, hence the deleted copy constructor.
  ranges_.assign(certificates_.begin(), certificates_.end());
}

}  // namespace oxu
