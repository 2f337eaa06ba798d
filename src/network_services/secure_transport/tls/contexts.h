// TLS contexts from settings. They need a living CryptoSslModuleRef, and raise CheckFailedException
// for settings that can't be used.
#pragma once

#include <string>

#include "network_services/secure_transport/checks.h"
#include "network_services/secure_transport/tls/library.h"

namespace oxu::secure_transport {

openssl::SslContextPtr MakeServerContext(const TlsServerSettings& settings);
openssl::SslContextPtr MakeClientContext(const TlsClientSettings& settings);

openssl::SslContextPtr MakePskServerContext(TracerRef tracer, const TlsPskServerSettings& settings);
// `names` receives OpenSSL's name of the suite.
openssl::SslContextPtr MakePskClientContext(TracerRef tracer, iana_cipher_suite::cipher_suite suite,
                                            std::string* names);

// The suite that one in settings stands for.
constexpr iana_cipher_suite::cipher_suite Resolve(iana_cipher_suite::cipher_suite suite) {
  return suite == iana_cipher_suite::cipher_suite{0xFF, 0xFF}
             ? iana_cipher_suite::cipher_suite{0x13, 0x02}
             : suite;
}

iana_cipher_suite::cipher_suite SuiteOf(const SSL_CIPHER* cipher);

}  // namespace oxu::secure_transport
