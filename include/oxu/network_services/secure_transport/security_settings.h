// The kinds of security that a session can have, and the settings of each.
//
// "Encrypted" means by the host's IMemoryCryptor.
#pragma once

#include <cstdint>

#include <oxu/network_services/secure_transport/secure_session.h>
#include <oxu/runtime/crypto.h>
#include <oxu/runtime/records/credentials.h>
#include <oxu/runtime/value/optional.h>

namespace oxu::remoting {

// TLS with certificates. Certificates and keys are DER; a chain begins with one's own certificate.

using certificate_list_t = range_t<const byte_range_t*>;

enum CipherPolicy : std::uint64_t {
  kDefaultCiphers = 0,  // those of the system's OpenSSL
  kIntegrityOnly = 1,   // NOT encrypted; the server needs an RSA key
  kStrongCiphers = 2,
};

inline constexpr std::int32_t kDefaultChainDepth = -1;

struct TlsServerSettings {
  static constexpr serid_t SerId = 0x83412FB5;

  certificate_list_t certificateChain = {};
  byte_range_t privateKey = {};
  bool verifyPeer = false;  // clients need a certificate under one of the roots
  certificate_list_t rootCertificates = {};
  std::int32_t maxChainDepth = kDefaultChainDepth;
  std::uint64_t ciphers = kDefaultCiphers;
};

// Any server with a certificate under one of the roots is accepted, whatever name that carries.
struct TlsClientSettings {
  static constexpr serid_t SerId = 0xA3027074;

  certificate_list_t rootCertificates = {};
  std::int32_t maxChainDepth = kDefaultChainDepth;
  certificate_list_t certificateChain = {};  // presented when the key is given too
  byte_range_t privateKey = {};
  std::uint64_t ciphers = kDefaultCiphers;
};

// TLS 1.3 with a pre-shared key, which must not be empty.

namespace iana_cipher_suite {

struct cipher_suite {
  std::uint8_t high = 0xFF;  // both 0xFF: TLS_AES_256_GCM_SHA384
  std::uint8_t low = 0xFF;

  bool operator==(const cipher_suite&) const = default;
};

}  // namespace iana_cipher_suite

struct IPresharedKeyCallback : Interface<IObject::Id> {
  // Gives the encrypted key of an identity, or fails. Called within DoHandshake, with the session's
  // TcpClientInfo; it must not call that session. The client has proven nothing yet.
  virtual result_t RequestPresharedKey(RecordRef clientInfo, iana_cipher_suite::cipher_suite suite,
                                       byte_range_t identity, bytes_t* encryptedKey) = 0;
};

struct TlsPskServerSettings {
  static constexpr serid_t SerId = 0xC07BF7AC;

  vector_t<iana_cipher_suite::cipher_suite> allowedCipherSuites = {};  // empty: the library's
  IPresharedKeyCallback* callback = nullptr;
};

struct TlsPskClientSettings {
  static constexpr serid_t SerId = 0x82E05A4A;

  iana_cipher_suite::cipher_suite cipherSuite = {};
  // The identity and the key, encrypted with EncryptBytes: EncryptString adds a terminator, which
  // the server would take for a part of them.
  bytes_t identify = {};
  bytes_t key = {};
};

// The system's security packages. A server has the keys of its process.

enum class sspi_package : std::uint8_t { Nothing = 0, Kerberos = 1, NTLM = 2, Negotiate = 3 };

struct ISspiConnectionCallback : Interface<IObject::Id> {
  // Called within the server's last DoHandshake, whose result a failure becomes; the caller of that
  // has to drop the connection. The thread acts for the client where ImpersonateClient could, and
  // else with the rights of the process: judge the client by its name.
  virtual result_t CheckConnection(ISecurityContextInfo* client) = 0;
};

struct SspiServerSettings {
  static constexpr serid_t SerId = 0x71B2F34C;

  sspi_package package = sspi_package::Nothing;
  ISspiConnectionCallback* callback = nullptr;  // may be null
};

struct SspiClientSettings {
  static constexpr serid_t SerId = 0x38992FAC;

  sspi_package package = sspi_package::Nothing;
  wstring_t targetName = {};  // "service/host"; only NTLM can do without
  // "DOMAIN\user", "user@domain" or "user". Without them, and also with an empty name or password,
  // the client is the user that the creating thread acts for.
  optional_t<Credentials> credentials = {};
};

// A client's settings as they are kept and hashed.

struct TlsSecurity {
  static constexpr serid_t SerId = 0xBEACFE80;

  std::int32_t maxChainDepth = kDefaultChainDepth;
  std::uint64_t ciphers = kDefaultCiphers;
  vector_t<bytes_t> rootCertificates = {};
  vector_t<bytes_t> certificateChain = {};
  bytes_t privateKey = {};
};

struct TlsPskSecurity : TlsPskClientSettings {
  static constexpr serid_t SerId = 0x0B6E35B4;
};

struct SspiSecurity : SspiClientSettings {
  static constexpr serid_t SerId = 0xF75FD968;
};

}  // namespace oxu::remoting
