// What a caller of the HTTP clients can demand of TLS connections.
#pragma once

#include <cstdint>

#include <oxu/runtime/crypto.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/record.h>
#include <oxu/runtime/value/vector.h>

namespace network_services {

// In the four parts of a suite, kAny leaves the choice open and kNone asks for its absence.

enum class KeyExchange : std::uint8_t {
  kAny = 0,
  kRsa = 1,
  kDh = 2,
  kDhe = 3,
  kEcdh = 4,
  kEcdhe = 5,  // over any group; the following name one
  kEcdheP256 = 6,
  kEcdheP384 = 7,
  kEcdheX25519 = 8,
  kEcdheP521 = 9,
  kFfdhe2048 = 10,
  kFfdhe3072 = 11,
  kFfdhe4096 = 12,
  kFfdhe6144 = 13,
  kFfdhe8192 = 14,
  kNone = 255,
};

enum class Authentication : std::uint8_t { kAny = 0, kRsa = 1, kDss = 2, kEcdsa = 3, kNone = 255 };

enum class BulkEncryption : std::uint8_t {
  kAny = 0,
  kAes128 = 1,
  kAes256 = 2,
  kDes = 3,
  kTripleDes = 4,
  kRc4 = 5,
  kAes256Gcm = 6,
  kAes128Gcm = 7,
  kChaCha20 = 8,
  kChaCha20Poly1305 = 9,
  kAes128Ccm = 10,
  kNone = 255,
};

enum class Digest : std::uint8_t {
  kAny = 0,
  kMd5 = 1,
  kSha = 2,
  kSha256 = 3,
  kSha384 = 4,
  kPoly1305 = 5,
};

// The suites of TLS 1.3 have neither key exchange nor authentication: kNone in both.
struct CypherSuite {
  KeyExchange keyExchangeAlgorithm = KeyExchange::kAny;
  Authentication authenticationAlgorithm = Authentication::kAny;
  BulkEncryption bulkEncryptionAlgorithm = BulkEncryption::kAny;
  Digest digestAlgorithm = Digest::kAny;

  constexpr bool operator==(const CypherSuite&) const = default;
};
OXU_RECORD(CypherSuite, 0xCC5C2E0E, keyExchangeAlgorithm, authenticationAlgorithm,
           bulkEncryptionAlgorithm, digestAlgorithm);
static_assert(sizeof(CypherSuite) == 4);

enum class SignatureEncryption : std::uint8_t { kRsa = 0, kEcdsa = 1 };
enum class SignatureDigest : std::uint8_t { kSha1 = 0, kSha256 = 1, kSha384 = 2, kSha512 = 3 };

// ECDSA goes with SHA-256 and SHA-384 only.
struct CertificateSignatureAlgorithm {
  SignatureEncryption signatureEncryptionAlgorithm = SignatureEncryption::kRsa;
  SignatureDigest signatureAlgorithm = SignatureDigest::kSha1;

  constexpr bool operator==(const CertificateSignatureAlgorithm&) const = default;
};
OXU_RECORD(CertificateSignatureAlgorithm, 0xA96013D7, signatureEncryptionAlgorithm,
           signatureAlgorithm);
static_assert(sizeof(CertificateSignatureAlgorithm) == 2);

// The lowest version that is spoken. kTls10 is what a TlsConfig has that nobody has touched, so TLS
// 1.0 and 1.1 are spoken only in a host whose flag kAllowTls10Flag is "true".
enum TlsVersion : std::uint8_t { kTls10 = 0, kTls12 = 12, kTls13 = 13 };

inline constexpr char kAllowTls10Flag[] = "HttpClient.AllowTls10";

struct TlsConfig {
  // The smallest keys that the server's certificates may have, in bytes; 0 for no limit.
  std::uint32_t certificateRsaPublicKeySize = 0;
  std::uint32_t certificateECDSAPublicKeySize = 0;
  std::uint8_t supportedTlsVersion = kTls10;
  // Empty lists leave the choice to the TLS library.
  oxu::vector_t<CertificateSignatureAlgorithm> serverCertificateSignatureAlgorithms = {};
  oxu::vector_t<CypherSuite> cypherSuites = {};
  bool checkCertificateRevocation = false;
};

namespace stored {

// The short form of a TlsConfig, under the name that stored data knows it by.
struct HttpClientConfig {
  oxu::vector_t<CertificateSignatureAlgorithm> serverCertificateSignatureAlgorithms;
  oxu::vector_t<CypherSuite> cypherSuites;
  std::uint32_t certificateRsaPublicKeySizeInBytes = 0;
  std::uint8_t supportedTlsVersion = kTls10;
};
OXU_RECORD(HttpClientConfig, 0x6179BF3E, serverCertificateSignatureAlgorithms, cypherSuites,
           certificateRsaPublicKeySizeInBytes, supportedTlsVersion);

}  // namespace stored

using ShortTlsConfig = stored::HttpClientConfig;

enum CertificateFormat : std::uint32_t { kCertificateDer = 0, kCertificatePem = 1 };

// One DER certificate, or a PEM text with any number, in the caller's memory.
struct CertificateBlob {
  oxu::byte_range_t data;
  std::uint32_t type = kCertificateDer;
};

// Who decides whether a server's chain is trusted. A client's certificate handler has the last
// word. Like the host's trust service it is asked on the thread that drives the transfers, and all
// other requests stand still until it answers: ICertificateHandler says how to ask a user.
enum ServerAuthenticationStrategy : std::uint32_t {
  kUseCaCertificates = 0,
  // The same while CA certificates are given. Without any, the module's own client accepts EVERY
  // server, and libcurl's none.
  kDontUseCaCertificates = 1,
  // The host's crypto::zev::IZevService, in its modes 1 and 2; the CA certificates where it has no
  // opinion.
  kUseZevTrust = 2,
  kUseZevTrustSecondMode = 3,
};

// What the client proves itself with.
struct ClientCertificateAuth {
  oxu::string_t certificate;         // PEM
  oxu::bytes_t encryptedPrivateKey;  // PEM without a password, encrypted by the IMemoryCryptor
};

}  // namespace network_services
