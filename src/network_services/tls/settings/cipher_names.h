// The suites and signature algorithms of a TlsConfig as OpenSSL wants them.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include <oxu/network_services/tls/tls_config.h>

namespace network_services {

// These raise eInvalidArgument for a value, or a suite, that has no name.
std::string_view KeyExchangeName(KeyExchange value);
std::string_view AuthenticationName(Authentication value);
std::string_view BulkEncryptionName(BulkEncryption value);
std::string_view DigestName(Digest value);
std::string CipherSuiteToOpenSslName(const CypherSuite& suite);

// Each name once, and anonymous suites excluded unless they are asked for. Empty for no suites.
std::string MakeCipherList(std::span<const CypherSuite> suites);

// The groups that the suites name; empty when none does.
std::string MakeCurvesList(std::span<const CypherSuite> suites);

// Those of TLS 1.3 in a cipher list, which OpenSSL takes in a list of their own.
std::string SelectTls13CipherSuites(std::string_view cipher_list);

// These raise eNotSupported.
int SignatureAlgorithmToNid(const CertificateSignatureAlgorithm& algorithm);
std::vector<int> ConvertSignatureAlgorithms(
    std::span<const CertificateSignatureAlgorithm> algorithms);

}  // namespace network_services
