// What is demanded of single certificates beyond OpenSSL's own verification. Each check answers
// whether the certificate passes, and traces why not.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include <openssl/types.h>

#include <oxu/runtime/crypto.h>
#include <oxu/runtime/text/string_view.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace network_services {

// Its extended key usages must name the purpose, an object identifier in DER.
bool CheckCertificateOid(oxu::TracerRef tracer, const X509* certificate, oxu::byte_range_t purpose);

bool CheckCertificateSignatureAlgorithm(oxu::TracerRef tracer, const X509* certificate,
                                        std::span<const int> allowed_nids);

// The minimums are in bytes. Keys of other types pass, and so does one that can't be read.
bool CheckServerCertificateSize(oxu::TracerRef tracer, const X509* certificate,
                                std::uint32_t minimum_rsa, std::uint32_t minimum_ec);

// Whether it is made out to the host, a name or an address, by the rules of RFC 2818.
bool MatchesHost(X509* certificate, oxu::string_view_t host);

// Whether it promises that its server staples an OCSP response.
bool IsMustStapleCertificate(oxu::TracerRef tracer, const X509* certificate);

// Of an EVP_PKEY type.
std::string_view KeyTypeName(int type);

}  // namespace network_services
