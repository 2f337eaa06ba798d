// The steps by which both clients put their policy into OpenSSL's context and connection objects.
// What OpenSSL refuses is traced and raised, and leaves nothing in the thread's queue of errors.
#pragma once

#include <optional>

#include <openssl/types.h>

#include <oxu/network_services/tls/tls_services.h>

#include "network_services/tls/settings/tls_settings.h"

namespace network_services {

// eNotSupported for a value that is no TlsVersion.
void SetTlsVersion(SSL_CTX* context, std::uint8_t version);

// TLS 1.0 and 1.1, which the system's OpenSSL refuses, with all that belongs to them; certificates
// are judged as ever. After SetTlsVersion.
void AllowTls10(SSL_CTX* context);

// With its issuers, as far as they are given too. eInvalidPeerCertificate when the certificate or
// its key can't be used.
void SetupClientCertificate(oxu::TracerRef tracer, SSL_CTX* context,
                            const ClientCertificateAuth& client, oxu::IMemoryCryptor& cryptor);

// eUnspecified.
void AddCaCertificatesToStore(oxu::TracerRef tracer, SSL_CTX* context, const TlsSettings& settings);

// The suites of all versions; after SetTlsVersion, for a list of TLS 1.3 suites alone raises the
// lowest version. Empty lists leave OpenSSL's own. eNotSupported when none of a list is known.
void SetCipherList(oxu::TracerRef tracer, SSL_CTX* context, const std::string& cipher_list);
void SetCurvesList(oxu::TracerRef tracer, SSL_CTX* context, const std::string& curves_list);

// Has certificates judged at that time.
void SetVerificationTime(oxu::TracerRef tracer, SSL_CTX* context, oxu::datetime_t time);

// The same with the provider's time, which it answers; nothing without a provider or its time.
std::optional<oxu::datetime_t> SetTrustedTime(oxu::TracerRef tracer, SSL_CTX* context,
                                              ITrustedTimeProvider* provider);

void OfferHttp2(oxu::TracerRef tracer, SSL_CTX* context);
bool IsHttp2Selected(const SSL* connection);

// Before the handshake. An address is no name for a server, nor does a name end with a dot there
// (RFC 6066, 3).
void SetServerName(SSL* connection, oxu::string_view_t name);
void RequestOcspStatus(SSL* connection);

// After it. Empty when the server stapled none; lives as long as the connection.
oxu::byte_range_t GetStapledOcspResponse(SSL* connection);

}  // namespace network_services
