// Whatever is made of an answer that says "revoked", it never says "good". What is made of one that
// says "good" is signed anew, as a careless responder might, and so reaches all that comes after
// the signature.
#include "authority.h"
#include "network_services/revocation/x509/ocsp.h"
#include "support/collecting_tracer.h"

using namespace network_services::certificate_revocation_checker;

namespace {

// As it was, if it has nothing to sign.
std::string SignAnew(const std::string& answer, const TestCertificate& signer) {
  const std::uint8_t* first = BytesOf(answer).data();
  const Handle<OCSP_RESPONSE, ::OCSP_RESPONSE_free> old(
      ::d2i_OCSP_RESPONSE(nullptr, &first, static_cast<long>(answer.size())));
  const Handle<OCSP_BASICRESP, ::OCSP_BASICRESP_free> basic(
      old ? ::OCSP_response_get1_basic(old.get()) : nullptr);
  // OpenSSL can only replace a responder that is given by name.
  const ASN1_OCTET_STRING* key_hash = nullptr;
  const X509_NAME* name = nullptr;
  if (!basic || !::OCSP_resp_get0_id(basic.get(), &key_hash, &name) || !name) return answer;
  ::OCSP_basic_sign(basic.get(), signer.x509(), signer.key(), ::EVP_sha256(), nullptr,
                    OCSP_NOCERTS | OCSP_NOTIME);
  const Handle<OCSP_RESPONSE, ::OCSP_RESPONSE_free> signed_anew(
      ::OCSP_response_create(OCSP_RESPONSE_STATUS_SUCCESSFUL, basic.get()));
  std::string bytes(::i2d_OCSP_RESPONSE(signed_anew.get(), nullptr), '\0');
  auto* end = reinterpret_cast<std::uint8_t*>(bytes.data());
  ::i2d_OCSP_RESPONSE(signed_anew.get(), &end);
  return bytes;
}

}  // namespace

// The first byte chooses the answer. Few have a certificate: reading one takes most of the time.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const Authority& authority = *new Authority;
  static const CertId& id = *new CertId(MakeCertId(authority.leaf.x509(), authority.issuer.x509()));
  static const std::string good = MakeOcspAnswer(authority.leaf);
  static const std::string revoked =
      MakeOcspAnswer(authority.leaf, {.status = OcspOptions::kRevoked});
  static const std::string revoked_with_certificate =
      MakeOcspAnswer(authority.leaf, {.status = OcspOptions::kRevoked, .signer = authority.issuer});
  if (size == 0) return 0;

  const auto clears = [&](const std::string& bytes) {
    const auto tracer = MakeObject<CollectingTracer>();  // the lines print the answer
    OcspAnswer answer;
    return Succeeded(ParseOCSPResponse(tracer, *Memo::Get(), BytesOf(bytes), id.get(),
                                       authority.verification(), &answer)) &&
           answer.status != CertificateStatus::kRevoked;
  };
  if (data[0] & 2) {
    clears(SignAnew(MakeInput(data, size, good), authority.issuer));
  } else if (clears(MakeInput(data, size, data[0] < 0xF0 ? revoked : revoked_with_certificate))) {
    std::abort();
  }
  ::ERR_clear_error();
  return 0;
}
