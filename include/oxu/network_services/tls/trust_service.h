// The host's judge of certificates, which the clients ask under the strategy kUseZevTrust.
#pragma once

#include <cstdint>

#include <oxu/runtime/crypto.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/value/range.h>
#include <oxu/runtime/value/vector.h>

namespace crypto::zev {

// A certificate that is signed but not trusted condemns a chain that has no trusted one. With
// neither flag the service has no opinion.
enum VerificationFlags : std::uint32_t { kSigned = 1, kTrusted = 2 };

// A verifier may answer this together with all its results.
inline constexpr auto eVerifiedInPart = static_cast<oxu::result_t>(0x80000106);

struct IZevVerificationResult : oxu::Interface<oxu::IObject::Id> {
  virtual oxu::result_t GetVerificationResultFlags(std::uint32_t* flags) = 0;
};

// A trusted result may have this too. Servers don't send their roots, and nobody can be asked about
// a certificate without its issuer: where this is missing, the revocation of the topmost
// certificate that a server sends is not checked.
struct IZevTrustedIssuer : oxu::Interface<0x6A1F03D7> {
  // In DER; none for a certificate that is trusted in its own right.
  virtual oxu::result_t GetIssuer(oxu::bytes_t* issuer) = 0;
};

// Called during handshakes, on the clients' threads, by several at once.
struct IZevCertificateVerifier : oxu::Interface<0x1CE2F771> {
  using Results = oxu::vector_t<oxu::ObjectPtr<IZevVerificationResult>>;

  // One result for each DER certificate; the server's own comes first. `purpose` is the content of
  // an object identifier: the bytes that the feature "HttpClient.ZevPurposeOid" has in hexadecimal,
  // none without it.
  virtual oxu::result_t VerifyTlsCertificates(oxu::range_t<const oxu::byte_range_t*> certificates,
                                              oxu::byte_range_t purpose, Results* results) = 0;
};

inline constexpr std::uint32_t kCertificateVerifier = 1;

struct IZevService : oxu::Interface<0x498B121B> {
  // Of the kind kCertificateVerifier, an IZevCertificateVerifier; `mode` is 1 or 2.
  virtual oxu::result_t CreateVerifier(std::uint32_t kind, std::uint32_t mode,
                                       oxu::IObject** verifier) = 0;
};

}  // namespace crypto::zev
