/*
 * Checks how TLS settings become what OpenSSL takes, and how certificates, hosts, revocation
 * policies and errors are read and described. Tables of plain numbers become suites through
 * Convert, and refusals are compared by the result code that Raised takes from the exception.
 * Lists are checked first as exact strings, then on a real SSL_CTX that must accept them.
 */
#include <bit>
#include <set>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <boost/system/error_code.hpp>

#include "network_services/tls/certificates/chain_info.h"
#include "network_services/tls/certificates/checks.h"
#include "network_services/tls/certificates/parse.h"
#include "network_services/tls/features.h"
#include "network_services/tls/settings/cipher_names.h"
#include "network_services/tls/settings/context_setup.h"
#include "network_services/tls/ssl_error_exception.h"
#include "raised.h"
#include "support/ca/test_ca.h"
#include "support/test_services.h"

namespace network_services {
namespace {

using oxu::TestCertificate;
using testing::ElementsAre;

using Suites = std::vector<std::array<std::uint8_t, 4>>;

// Reinterprets four bytes as one CypherSuite, which compiles only while that type is trivially
// copyable and four bytes long. Bytes left out of a row, as in {8}, are zero.
std::vector<CypherSuite> Convert(const Suites& numbers) {
  std::vector<CypherSuite> suites;
  for (const auto& suite : numbers) suites.push_back(std::bit_cast<CypherSuite>(suite));
  return suites;
}

class SettingsTest : public testing::Test {
 protected:
  const oxu::CryptoSslModuleRef module_;
  oxu::TestServices services_;
  oxu::ITracer* const tracer_ = services_.tracer.get();
};

TEST_F(SettingsTest, MakesCipherLists) {
  // No suites give an empty list, while one all-zero suite gives DEFAULT. A repeated suite is
  // listed once, and !aNULL ends each list except the empty one and the one that asks for aNULL.
  const std::pair<Suites, const char*> cases[] = {
      {{}, ""},
      {{{0, 0, 0, 0}}, "DEFAULT:!aNULL"},
      {{{1, 1, 1, 2}, {1, 1, 2, 2}, {1, 1, 1, 2}}, "AES128-SHA:AES256-SHA:!aNULL"},
      // A name that begins another one is not that one.
      {{{1, 1, 1, 3}, {1, 1, 1, 2}}, "AES128-SHA256:AES128-SHA:!aNULL"},
      {{{8, 1, 9, 3}, {5, 1, 9, 3}},
       "ECDHE-RSA-CHACHA20-POLY1305:ECDHE-RSA-CHACHA20-POLY1305-SHA256:!aNULL"},
      {{{14, 3, 6, 4}}, "ECDHE-ECDSA-AES256-GCM-SHA384:!aNULL"},
      {{{255, 255, 7, 3}, {0, 0, 1, 0}}, "TLS_AES_128_GCM_SHA256:AES128:!aNULL"},
      {{{0, 255, 0, 0}}, "aNULL"},
  };
  for (const auto& [suites, list] : cases) EXPECT_EQ(MakeCipherList(Convert(suites)), list);
  for (const Suites& bad : {Suites{{0, 1, 1, 0}}, Suites{{15, 1, 1, 1}}, Suites{{1, 1, 11, 1}}}) {
    EXPECT_EQ(Raised([&] { MakeCipherList(Convert(bad)); }), oxu::eInvalidArgument);
  }
  EXPECT_EQ(MakeCurvesList(Convert({{8}, {6}, {8}, {3}})), "P-256:X25519");
  // RSA is not a TLS 1.3 suite and is dropped; the other two come out in a fixed order, not the
  // one given.
  EXPECT_EQ(SelectTls13CipherSuites("TLS_CHACHA20_POLY1305_SHA256:RSA:TLS_AES_128_GCM_SHA256"),
            "TLS_AES_128_GCM_SHA256:TLS_CHACHA20_POLY1305_SHA256");
}

TEST_F(SettingsTest, OpenSslTakesTheLists) {
  // Asks a connection rather than the context, so the protocol versions in force count too. The
  // returned stack belongs to the caller and is freed once the names are copied.
  const auto offered = [&](const Suites& suites) {
    const oxu::openssl::SslContextPtr context(SSL_CTX_new(TLS_client_method()));
    SetTlsVersion(context.get(), kTls12);
    SetCipherList(tracer_, context.get(), MakeCipherList(Convert(suites)));
    SetCurvesList(tracer_, context.get(), MakeCurvesList(Convert(suites)));
    const oxu::openssl::SslPtr connection(SSL_new(context.get()));
    STACK_OF(SSL_CIPHER)* const ciphers = ::SSL_get1_supported_ciphers(connection.get());
    std::vector<std::string> names;
    for (int index = 0; index < sk_SSL_CIPHER_num(ciphers); ++index) {
      names.push_back(SSL_CIPHER_get_name(sk_SSL_CIPHER_value(ciphers, index)));
    }
    sk_SSL_CIPHER_free(ciphers);
    return names;
  };
  EXPECT_THAT(offered({{1, 1, 1, 2}, {1, 1, 2, 2}, {255, 255, 10, 3}}),
              ElementsAre("TLS_AES_128_CCM_SHA256", "AES128-SHA", "AES256-SHA"));
  EXPECT_THAT(offered({{255, 255, 9, 3}}), ElementsAre("TLS_CHACHA20_POLY1305_SHA256"));
  // The first byte feeds both the cipher list and the curve list, so each value from 6 to 14 goes
  // through both setters.
  for (std::uint8_t group = 6; group <= 14; ++group) {
    EXPECT_THAT(offered({{group, 1, 9, 3}}), testing::Contains("ECDHE-RSA-CHACHA20-POLY1305"));
  }
  // MakeCipherList has a name for this suite, so the refusal comes from OpenSSL, as eNotSupported.
  // The error must also leave OpenSSL's per-thread queue, where a later call could take it for its
  // own.
  EXPECT_EQ(Raised([&] { offered({{1, 1, 5, 1}}); }), oxu::eNotSupported);
  EXPECT_TRUE(services_.tracer->Contains("Failed to SSL_CTX_set_cipher_list Ssl error: error:"));
  EXPECT_EQ(ERR_peek_error(), 0u);
}

TEST_F(SettingsTest, ConvertsSignatureAlgorithms) {
  const auto nid = [](std::uint8_t encryption, std::uint8_t digest) {
    return SignatureAlgorithmToNid({SignatureEncryption{encryption}, SignatureDigest{digest}});
  };
  // These are OpenSSL's NIDs: encryption 0 is RSA with SHA-1, SHA-256, SHA-384 and SHA-512, and 1
  // is ECDSA, here with SHA-256 and SHA-384.
  EXPECT_THAT((std::vector{nid(0, 0), nid(0, 1), nid(0, 2), nid(0, 3), nid(1, 1), nid(1, 2)}),
              ElementsAre(65, 668, 669, 670, 794, 795));
  EXPECT_EQ(Raised([&] { nid(1, 0); }), oxu::eNotSupported);
  EXPECT_EQ(Raised([&] { nid(0, 4); }), oxu::eNotSupported);
  EXPECT_EQ(Raised([&] { nid(2, 1); }), oxu::eNotSupported);
}

TEST_F(SettingsTest, ReadsCertificateBlobs) {
  const auto root = TestCertificate::Root();
  // The text before the first block is skipped. This blob gives two certificates and the DER one a
  // third, so indexes 1 and 2 are the same root.
  const std::string pem = "a comment\n" + root.Issue().Pem() + root.Pem();
  auto der = root.Der();
  const CertificateBlob blobs[] = {{BytesOf(pem), kCertificatePem}, {der, kCertificateDer}};
  const Certificates certificates = ConvertCertificateBlobs(tracer_, std::span(blobs));
  ASSERT_EQ(certificates.size(), 3u);
  EXPECT_EQ(::X509_cmp(certificates[1].get(), certificates[2].get()), 0);
  EXPECT_TRUE(services_.tracer->Contains(
      " Found pem #0: subj  : '/CN=localhost' issuer: '/CN=Test root': \nCERT: -----BEGIN"));

  // A byte after the certificate makes the DER invalid. The push may move der's storage, so blobs
  // must not be read from here on.
  der.push_back(0);
  const std::string junk = "junk";
  for (const CertificateBlob& bad : std::initializer_list<CertificateBlob>{
           {der}, {BytesOf(junk)}, {BytesOf(junk), kCertificatePem}, {}, {{}, kCertificatePem}}) {
    EXPECT_EQ(Raised([&] {
                ConvertCertificateBlobs(tracer_, {&bad, &bad + 1});
              }),
              oxu::eInvalidArgument);
  }
  EXPECT_EQ(ERR_peek_error(), 0u);
}

TEST_F(SettingsTest, EveryPartOfAPolicyChangesItsDigest) {
  const std::string pem = TestCertificate::Root().Pem();
  const CertificateBlob ca{BytesOf(pem), kCertificatePem};
  const std::vector<TlsOptions> policies = {
      {},
      {.config = {.certificateRsaPublicKeySize = 1}},
      {.config = {.certificateECDSAPublicKeySize = 1}},
      {.config = {.supportedTlsVersion = kTls13}},
      {.config = {.serverCertificateSignatureAlgorithms = {CertificateSignatureAlgorithm()}}},
      {.config = {.cypherSuites = {CypherSuite()}}},
      {.config = {.checkCertificateRevocation = true}},
      {.ca_certificates = {&ca, &ca + 1}},
      {.strategy = kDontUseCaCertificates},
      {.skip_host_name_check = true},
      {.purpose_oid = ca.data},
      {.client_certificate = ClientCertificateAuth{"a", {1}}},
      {.client_certificate = ClientCertificateAuth{"a", {2}}},
  };
  std::set<std::string> digests;
  // Thirteen policies in two rounds make 26 digests but must leave 13 in the set: equal policies
  // agree, and different ones do not.
  for (int round = 0; round < 2; ++round) {
    for (const TlsOptions& policy : policies) digests.insert(TlsSettings(tracer_, policy).digest);
  }
  EXPECT_EQ(digests.size(), policies.size());
}

TEST_F(SettingsTest, MatchesHosts) {
  const auto certificate = TestCertificate::SelfSigned(
      {.names = {"a.example.test", "*.b.example.test", "10.0.0.1", "fe80::1"},
       .common_name = "common.test"});
  // Letter case, a final dot, and the brackets and zone of an IPv6 address make no difference.
  for (const char* host : {"A.example.test", "a.example.test.", "x.b.example.test", "10.0.0.1",
                           "fe80::1", "[fe80::1]", "[fe80::1%eth0]"}) {
    EXPECT_TRUE(MatchesHost(certificate.x509(), host)) << host;
  }
  // A wildcard stands for exactly one label, the common name does not count beside the listed
  // names, and an IPv4 address with text after it is no match.
  for (const char* host : {"", ".example.test", "b.example.test", "y.x.b.example.test", "10.0.0.2",
                           "common.test", "10.0.0.1%.evil.test", "10.0.0.1 evil"}) {
    EXPECT_FALSE(MatchesHost(certificate.x509(), host)) << host;
  }
}

struct FixedPolicy : oxu::Implements<ICertificateVerificationPolicy> {
  // Writes the policy even when result is a failure, which shows whether the caller heeds the
  // result.
  oxu::result_t GetCertificateVerificationPolicy(std::uint32_t* policy) override {
    *policy = kRevocationCrl | kRevocationOcsp;
    return result;
  }
  oxu::result_t result = oxu::sOk;
};

TEST_F(SettingsTest, ReadsTheRevocationPolicy) {
  oxu::IServiceLocator* const locator = services_.locator.get();
  EXPECT_EQ(GetCertRevokeCheckPolicyFeature(locator, tracer_), 7u);
  // Crl is 4 and OcspStapling is 3, so both make 7, which is also the value without a setting.
  // Names are case-sensitive: crl gives 0.
  const std::pair<const char*, std::uint32_t> cases[] = {
      {"", 7}, {"Crl", 4}, {"crl", 0}, {"OcspStapling;Crl;", 7}, {"OcspStapling", 3}};
  for (const auto& [value, policy] : cases) {
    services_.flags->Set("HttpClient.CertificateVerificationPolicy", value);
    EXPECT_EQ(GetCertRevokeCheckPolicy(locator, tracer_, nullptr), policy) << value;
  }
  const auto narrower = oxu::MakeObject<FixedPolicy>();
  // The flag still holds the loop's last value, which gives 3. The object's 5 can only narrow it:
  // 5 & 3 is 1. When the object fails, its 5 is ignored and 3 stays.
  EXPECT_EQ(GetCertRevokeCheckPolicy(locator, tracer_, narrower.get()), 1u);
  EXPECT_TRUE(services_.tracer->Contains("VerificationPolicy returned 5 : Crl;Ocsp;"));
  narrower->result = oxu::eNotReady;
  EXPECT_EQ(GetCertRevokeCheckPolicy(locator, tracer_, narrower.get()), 3u);
}

TEST_F(SettingsTest, DescribesErrors) {
  OPENSSL_init_ssl(OPENSSL_INIT_LOAD_SSL_STRINGS, nullptr);
  // Has the name of Asio's SSL category but an empty message, so the reason expected below has to
  // come from OpenSSL's own strings.
  const struct : boost::system::error_category {
    const char* name() const noexcept override { return "asio.ssl"; }
    std::string message(int) const override { return {}; }
  } category{};
  const SslErrorException error({0x0A000086, category}, "handshake");
  EXPECT_EQ(oxu::text::ToUtf8(error.GetDescription()),
            "handshake; boost ec: 0x0a000086 result_t: 0x80000040 0x0a000086 SSL error: "
            "'error:0A000086:SSL routines::certificate verify failed': lib 'SSL routines': func "
            "'': reason 'certificate verify failed'");

  const auto root = TestCertificate::Root();
  VerificationErrors errors;
  errors.revocation.push_back({.code = static_cast<oxu::result_t>(0xA0010015),
                               .host = "a.test",
                               .endpoint = oxu::ParseIpEndpointOrThrow("1.2.3.4:443"),
                               .pkiHost = "ocsp.test",
                               .pkiEndpoint = oxu::ParseIpEndpointOrThrow("5.6.7.8:80"),
                               .chain = MakeCertificateChainInfo(std::array{root.x509()}, true),
                               .depth = 2});
  oxu::Trace(tracer_, oxu::kTraceInfo) << errors;
  // The certificate is made anew in each run, so its 40 hex digits are matched by pattern. #2 is
  // the depth set above.
  EXPECT_THAT(services_.tracer->lines().back().text,
              testing::MatchesRegex(
                  "Revocation Error \\[0xa0010015 \\(ServerCertificateIsRevoked\\); a.test : "
                  "1.2.3.4:443; Pki ocsp.test : 5.6.7.8:80; #2;\n"
                  "\\{ issuer '/CN=Test root' [0-9a-f]{40}\\}  ocspStappling: 1]\n"));
}

}  // namespace
}  // namespace network_services
