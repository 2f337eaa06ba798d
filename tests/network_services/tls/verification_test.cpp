// Whole handshakes of a TlsVerificationContext: with a server of OpenSSL in memory, and with nginx.
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <oxu/host/trust_service.h>
#include <oxu/network_services/http/http_errors.h>

#include "network_services/tls/session/session_cache.h"
#include "network_services/tls/settings/context_setup.h"
#include "network_services/tls/settings/policy_digest.h"
#include "network_services/tls/verification/system_store.h"
#include "network_services/tls/verification_context.h"
#include "openssl/handles.h"
#include "oxu/runtime/crypto/memory_cryptor.h"
#include "oxu/runtime/time/clock.h"
#include "raised.h"
#include "support/ca/test_ca.h"
#include "support/servers/nginx.h"
#include "support/test_services.h"

namespace network_services {
namespace {

using namespace std::chrono_literals;
namespace zev = crypto::zev;
using oxu::TestCertificate;
using oxu::openssl::SslContextPtr;
using oxu::openssl::SslPtr;
using testing::ElementsAre;
using Codes = std::vector<oxu::result_t>;

// Valid from 48 to 24 hours ago: expired by the machine's clock, yet still valid at the default
// time of FixedTime, which lies 36 hours back.
const oxu::CertificateOptions kExpired{.not_before = -48h, .not_after = -24h};
// The test servers answer to localhost by default, so whatever an authority with this constraint
// issues to them lies outside its permitted names.
const oxu::CertificateOptions kConstrained{
    .extensions = {{"nameConstraints", "critical,permitted;DNS:example.test"}}};

// Accepts whatever it is given, however weak.
SslContextPtr MakeServer(const TestCertificate& certificate, bool sends_issuers = true) {
  SslContextPtr server(SSL_CTX_new(TLS_server_method()));
  // At level 0 OpenSSL lets the server load an RSA key of 1024 bits or a SHA-1 signature, so that
  // a refusal in these tests comes from the client and not from this setup.
  SSL_CTX_set_security_level(server.get(), 0);
  EXPECT_EQ(SSL_CTX_use_certificate(server.get(), certificate.x509()), 1);
  EXPECT_EQ(SSL_CTX_use_PrivateKey(server.get(), certificate.key()), 1);
  // Climbs from the issuer towards the root and stops before it, so the server never sends a
  // self-signed issuer. For a certificate straight from the root, nothing is added. The add1 call
  // takes its own reference, so the certificate may be a temporary that dies before the server
  // does.
  for (auto* ca = &certificate.issuer(); sends_issuers && !ca->is_self_signed();
       ca = &ca->issuer()) {
    SSL_CTX_add1_chain_cert(server.get(), ca->x509());
  }
  return server;
}

// A clock that stands still until a test moves it. The time is written even when the result is a
// failure, so a caller that ignored the result would go on with a plausible time.
struct FixedTime : oxu::Implements<ITrustedTimeProvider> {
  oxu::result_t GetTrustedTime(oxu::datetime_t* out) override {
    *out = time;
    return result;
  }
  oxu::datetime_t time{oxu::datetime::Current().ticks - 36 * oxu::datetime::kHour};
  oxu::result_t result = oxu::sOk;
};

// One connection of a client.
struct Client {
  // The context is set up before SSL_new, because an SSL object copies its settings from the
  // context when it is made. Setup can throw, for instance on a client key that doesn't fit, and
  // then the constructor throws as well.
  Client(oxu::ITracer* tracer, const TlsRequestPolicy& policy, const char* host = "localhost",
         ITrustedTimeProvider* time = nullptr, bool http2 = false)
      : tls(std::in_place, tracer, policy) {
    tls->SetupSslContext(context.get(), {}, host, http2, time);
    ssl.reset(SSL_new(context.get()));
    tls->SetupSsl(443, ssl.get(), host);
    SSL_set_connect_state(ssl.get());
  }

  bool Handshake(const SslContextPtr& server) {
    // The SSL object holds a reference to its context, so the server may be a temporary in the
    // caller's expression and the peer still works afterwards.
    peer.reset(SSL_new(server.get()));
    SSL_set_accept_state(peer.get());
    BIO* near = nullptr;
    BIO* far = nullptr;
    ::BIO_new_bio_pair(&near, 0, &far, 0);
    // With the same BIO for reading and writing, SSL_set_bio takes over a single reference, so
    // each SSL object owns its half of the pair and nothing is freed by hand.
    SSL_set_bio(ssl.get(), near, near);
    SSL_set_bio(peer.get(), far, far);
    int done = 0;
    // Each call goes as far as the bytes in the pair allow. In a full TLS 1.2 handshake the client
    // sends its hello in round 1 and its key exchange in round 2, and reads the server's Finished
    // in round 3; a fourth round leaves some slack. A finished side keeps returning 1, so the sum
    // of the last round tells whether both are done. Both must count: under TLS 1.3 the client is
    // done before the server has judged the client's certificate.
    for (int round = 0; round < 4; ++round) {
      done = (SSL_do_handshake(ssl.get()) == 1) + (SSL_do_handshake(peer.get()) == 1);
    }
    // A refused handshake leaves its errors in the thread's queue, where they would confuse the
    // next OpenSSL call that looks there.
    ERR_clear_error();
    return done == 2;
  }

  // Session tickets come before the first data.
  void ReadAnswer() {
    // Under TLS 1.3 the client takes in the tickets during SSL_read and not during the handshake.
    // A test that wants a session to resume must therefore call this after Handshake. It needs the
    // peer in memory, so it can't follow a handshake with nginx.
    char byte = 0;
    EXPECT_EQ(SSL_write(peer.get(), &byte, 1), 1);
    EXPECT_EQ(SSL_read(ssl.get(), &byte, 1), 1);
    // OpenSSL takes a connection that is freed without a shutdown for a broken one and drops its
    // session from the server's cache.
    SSL_shutdown(peer.get());
  }

  // The socket blocks, so one call runs the handshake to its end. Only the client's side is known
  // here, and the peer stays empty.
  bool Handshake(const Nginx& server) {
    const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
    const sockaddr_in address{AF_INET, htons(server.https_port()), {htonl(INADDR_LOOPBACK)}, {}};
    EXPECT_EQ(connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    // BIO_CLOSE hands the socket to the BIO, which closes it when the SSL object is freed.
    BIO* const bio = ::BIO_new_socket(socket, BIO_CLOSE);
    SSL_set_bio(ssl.get(), bio, bio);
    const bool done = SSL_do_handshake(ssl.get()) == 1;
    ERR_clear_error();
    return done;
  }

  // The codes in the order in which they were reported; empty if nothing was held against the
  // server.
  Codes Reports() {
    Codes codes;
    for (const auto& report : tls->errors().verification) codes.push_back(report.code);
    return codes;
  }
  bool IsResumed() const { return SSL_session_reused(ssl.get()); }

  // Members die in reverse order, so both SSL objects go before the verification context that they
  // call back, unless a test resets it earlier on purpose.
  SslContextPtr context{SSL_CTX_new(TLS_client_method())};
  std::optional<TlsVerificationContext> tls;
  SslPtr ssl;
  SslPtr peer;
};

// The clients of one test share a session cache through their policies, so one of them can resume
// what another has stored. Each test gets a new fixture and so starts with an empty cache.
class VerificationTest : public testing::Test {
 protected:
  TlsRequestPolicy Policy(const TlsOptions& options) const {
    return {.trust = {std::make_shared<TlsSettings>(tracer_, options)}, .session_cache = cache_};
  }
  // Replaces the roots in the given options by the fixture's own. The pointers lead into the
  // fixture, so the policy must not outlive it.
  TlsRequestPolicy TrustingRoot(TlsOptions options = {}) const {
    options.ca_certificates = {&root_blob_, &root_blob_ + 1};
    return Policy(options);
  }
  // Knows the root only through the kit's trust service.
  TlsRequestPolicy TrustingService(const TestCertificate& root, TlsOptions options = {}) {
    // The locator is shared by the whole test, so a later call with another root changes the
    // service for policies that look it up afterwards.
    services_.locator->Set(
        oxu::host::MakeTrustService(root.WriteFiles(folder_.path(), "ca").chain));
    options.strategy = kUseZevTrust;
    TlsRequestPolicy policy = Policy(options);
    policy.trust.trust_checker =
        std::make_shared<ZevCertificatesChecker>(services_.locator.get(), tracer_, "zev", true);
    return policy;
  }
  // Tells whether this connection was resumed, and on the way collects tickets for the next one.
  // The first call for a server and policy therefore yields false even if all is well, and the
  // second shows whether a session was kept.
  bool Resumes(const TlsRequestPolicy& policy, const SslContextPtr& server) {
    Client client(tracer_, policy);
    EXPECT_TRUE(client.Handshake(server));
    client.ReadAnswer();
    return client.IsResumed();
  }

  // Comes first, so it is constructed before the other members and destroyed after them.
  const oxu::CryptoSslModuleRef module_;
  oxu::TestServices services_;
  oxu::ITracer* const tracer_ = services_.tracer.get();
  const oxu::ObjectPtr<ISslSessionCache> cache_ = MakePrivateSessionCache(tracer_);
  const TemporaryFolder folder_;
  // The order of these members matters: the intermediate is issued by the root, the bytes are
  // taken from the root, and the blob is made from those bytes.
  const TestCertificate root_ = TestCertificate::Root();
  const TestCertificate ca_ = root_.IssueCa("Intermediate");
  const std::vector<std::uint8_t> root_der_ = root_.Der();
  const CertificateBlob root_blob_{root_der_};
};

TEST_F(VerificationTest, JudgesChainsAlikeByGivenRootsAndByTheTrustService) {
  static constexpr std::uint8_t kClientAuth[] = {6, 8, 0x2b, 6, 1, 5, 5, 7, 3, 2};
  const TlsOptions purpose{.purpose_oid = std::span(kClientAuth)};
  // The list binds the server's certificate but not the signature of the root on itself: the root
  // is made with the default digest, and the case "allowed signatures" still passes.
  const TlsOptions sha384{.config = {.serverCertificateSignatureAlgorithms = {
                                         {SignatureEncryption::kEcdsa, SignatureDigest::kSha384}}}};
  // Itself signed with SHA-384, so that the digest of the server's certificate alone decides
  // between "allowed signatures" and "other signature".
  const auto ca384 = root_.IssueCa("SHA-384", {.digest = "SHA384"});
  const auto rsa = ca_.Issue({.rsa_bits = 2048});
  // The smallest key sizes are in bytes. An RSA key of 2048 bits has 2048 / 8 = 256, so it passes
  // a minimum of 256 and fails one of 257. The default EC key passes 32 and fails 48.
  const struct {
    const char* name;
    TestCertificate server;
    // Several checks may object to one chain: "issued by a server" expects the same code three
    // times.
    Codes reports;  // none: it is accepted
    TlsOptions options = {};
  } cases[] = {
      {"good", ca_.Issue(), {}},
      {"straight from the root", root_.Issue(), {}},
      {"expired", ca_.Issue(kExpired), {eServerCertificateHasExpired}},
      {"expired, straight from the root", root_.Issue(kExpired), {eServerCertificateHasExpired}},
      {"not yet valid", ca_.Issue({.not_before = 1h}), {eServerCertificateIsNotYetValid}},
      {"expired issuer", root_.IssueCa("Old", kExpired).Issue(), {eServerCertificateHasExpired}},
      {"wrong host", ca_.Issue({.names = {"other.test"}}), {eInvalidPeerCertificate}},
      {"any host", ca_.Issue({.names = {"other.test"}}), {}, {.skip_host_name_check = true}},
      {"self-signed", TestCertificate::SelfSigned(), {eInvalidPeerCertificate}},
      {"foreign root",
       TestCertificate::Root("Other").IssueCa("CA").Issue(),
       {eInvalidPeerCertificate}},
      {"issued by a server", ca_.Issue({.names = {"a.test"}}).Issue(),
       Codes(3, eInvalidPeerCertificate)},
      {"not for servers",
       root_.Issue({.extended_key_usage = "clientAuth"}),
       {eInvalidPeerCertificate}},
      {"beyond its issuer's names",
       root_.IssueCa("Bound", kConstrained).Issue(),
       {eInvalidPeerCertificate}},
      {"signed over SHA-1", ca_.Issue({.digest = "SHA1"}), {eInvalidPeerCertificate}},
      {"RSA of 1024 bits", ca_.Issue({.rsa_bits = 1024}), {eInvalidPeerCertificate}},
      {"RSA large enough", rsa, {}, {.config = {.certificateRsaPublicKeySize = 256}}},
      {"RSA too small",
       rsa,
       {eUnexpectedKeySize},
       {.config = {.certificateRsaPublicKeySize = 257}}},
      {"EC large enough", ca_.Issue(), {}, {.config = {.certificateECDSAPublicKeySize = 32}}},
      {"EC too small",
       ca_.Issue(),
       {eUnexpectedKeySize},
       {.config = {.certificateECDSAPublicKeySize = 48}}},
      {"allowed signatures", ca384.Issue({.digest = "SHA384"}), {}, sha384},
      {"other signature", ca384.Issue(), {eUnexpectedSignatureAlgorithm}, sha384},
      {"other signature, straight from the root",
       root_.Issue(),
       {eUnexpectedSignatureAlgorithm},
       sha384},
      {"has the purpose", ca_.Issue(), {}, purpose},
      {"other purpose",
       ca_.Issue({.extended_key_usage = "serverAuth"}),
       {eInvalidPeerCertificate},
       purpose},
      {"no purpose", ca_.Issue({.extended_key_usage = ""}), {eInvalidPeerCertificate}, purpose},
  };
  for (const auto& [name, certificate, reports, options] : cases) {
    SCOPED_TRACE(name);
    const SslContextPtr server = MakeServer(certificate);
    // With given roots the exact codes and their order are compared, and the last report has to be
    // the final error.
    Client by_root(tracer_, TrustingRoot(options));
    EXPECT_EQ(by_root.Handshake(server), reports.empty());
    EXPECT_EQ(by_root.Reports(), reports);
    EXPECT_EQ(by_root.tls->certificate_error(), reports.empty() ? oxu::sOk : reports.back());

    // With the trust service only the verdict must agree; the codes may differ from those above.
    Client by_service(tracer_, TrustingService(root_, options));
    EXPECT_EQ(by_service.Handshake(server), reports.empty());
    EXPECT_EQ(by_service.tls->certificate_error() == oxu::sOk, reports.empty());
  }
}

TEST_F(VerificationTest, ReportsTellTheServerAndItsChain) {
  Client client(tracer_, TrustingRoot());
  // The expired certificate is the intermediate, one step above the server, hence the depth of 1
  // below. The server sends two certificates, and the third in the report is the root that the
  // client knows.
  ASSERT_FALSE(client.Handshake(MakeServer(root_.IssueCa("Old", kExpired).Issue())));
  // Neither the general connection error nor the reset may add to the report of the certificate or
  // wipe it out, since the host reads it after both.
  client.tls->SslConnectError();
  client.tls->Reset();
  ASSERT_EQ(client.tls->errors().verification.size(), 1u);
  const CertificateErrorInfo& report = client.tls->errors().verification.front();
  EXPECT_EQ(report.host, "localhost");
  EXPECT_EQ(report.depth, 1);
  ASSERT_EQ(report.chain.certificates.size(), 3u);
  EXPECT_EQ(report.chain.certificates.front().issuer, "'/CN=Old'");
}

TEST_F(VerificationTest, OnlyTheExplicitOptOutAcceptsAnyServer) {
  // Wrong in two ways, by issuer and by name, so the opt-out has to cover both.
  const SslContextPtr server = MakeServer(TestCertificate::SelfSigned({.names = {"other.test"}}));
  EXPECT_TRUE(Client(tracer_, Policy({.strategy = kDontUseCaCertificates})).Handshake(server));
  // Roots that are given outweigh the opt-out. The last case has neither roots nor opt-out, and
  // there even a faultless server is refused.
  EXPECT_FALSE(
      Client(tracer_, TrustingRoot({.strategy = kDontUseCaCertificates})).Handshake(server));
  EXPECT_FALSE(Client(tracer_, Policy({})).Handshake(MakeServer(ca_.Issue())));
}

TEST_F(VerificationTest, TheTrustServiceMindsWhatItsRootForbids) {
  const auto root = TestCertificate::Root("Bound", kConstrained);
  Client client(tracer_, TrustingService(root));
  EXPECT_FALSE(client.Handshake(MakeServer(root.IssueCa("CA").Issue())));
  // One value for each certificate that the server sent. The same kind of chain under an
  // unconstrained root gives "3,3".
  EXPECT_EQ(client.tls->trust_flags(), "1,1");
}

TEST_F(VerificationTest, TheTrustServiceCanBeSwitchedOff) {
  // Only the exact word "true" switches the service off. With "True" and "1" it stays at work and
  // the server is accepted; with "true" nobody is left who knows the root, and the server is
  // refused.
  for (const char* value : {"True", "1", "true"}) {
    services_.flags->Set("HttpClient.DisableZevChecks", value);
    EXPECT_EQ(Client(tracer_, TrustingService(root_)).Handshake(MakeServer(ca_.Issue())),
              value != std::string("true"));
  }
}

// Answers the flags that it is given.
struct ScriptedTrust : oxu::Implements<zev::IZevService, zev::IZevCertificateVerifier> {
  struct Answer : oxu::Implements<zev::IZevVerificationResult> {
    explicit Answer(std::uint32_t flags) : flags(flags) {}
    oxu::result_t GetVerificationResultFlags(std::uint32_t* out) override {
      *out = flags;
      return oxu::sOk;
    }
    std::uint32_t flags;
  };

  oxu::result_t CreateVerifier(std::uint32_t, std::uint32_t mode, oxu::IObject** out) override {
    EXPECT_EQ(mode, 2u);
    // Hands out itself as the verifier, so a test can change the script after the checker was
    // made.
    return QueryInterface(0, reinterpret_cast<void**>(out));
  }
  oxu::result_t VerifyTlsCertificates(oxu::range_t<const oxu::byte_range_t*>,
                                      oxu::byte_range_t purpose, Results* results) override {
    // The purpose is set as the hexadecimal text "2bF0" in a flag and has to arrive as two bytes,
    // whatever the case of its letters.
    EXPECT_THAT(std::vector(purpose.begin(), purpose.end()), ElementsAre(0x2b, 0xf0));
    // The answers are delivered even along with a failing result, so the checker must look at the
    // result too and not at the answers alone.
    for (const std::uint32_t each : flags) results->push_back(oxu::MakeObject<Answer>(each));
    return result;
  }

  std::vector<std::uint32_t> flags;
  oxu::result_t result = oxu::sOk;
};

TEST_F(VerificationTest, WeighsTheTrustServiceAgainstOpenSsl) {
  const auto service = oxu::MakeObject<ScriptedTrust>();
  services_.locator->Set(oxu::ObjectPtr<zev::IZevService>(service));
  services_.flags->Set("HttpClient.ZevPurposeOid", "2bF0");
  const ZevCertificatesChecker checker(services_.locator.get(), tracer_, "zev", false);
  // The first row keeps all three certificates although OpenSSL faulted the last with 8; the
  // second is cut to two, which drops the last one and forgives the 1 on the second. A fault on
  // the server's own certificate in a longer chain is not forgiven: see {2, 1}. Clean flags of
  // OpenSSL don't suffice if the service answers {1, 0}, nor does one answer for two certificates,
  // nor an empty chain. Of the failing results, verification in part is tolerated and not being
  // ready is not.
  const struct {
    std::vector<std::uint32_t> service, openssl;
    std::size_t accepted_length;  // 0: refused
    oxu::result_t result = oxu::sOk;
  } cases[] = {
      {{3, 1, 3}, {0, 0, 8}, 3},
      {{1, 3, 0}, {0, 1, 2}, 2},
      {{3, 3}, {2, 1}, 0},
      {{0, 3}, {0, 9}, 0},
      {{1, 0}, {0, 0}, 0},
      {{0, 2}, {0, 0}, 2},
      {{0, 0}, {0, 1}, 0},
      {{3}, {0, 0}, 0},
      {{}, {}, 0},
      {{3}, {8}, 1, zev::eVerifiedInPart},
      {{3}, {0}, 0, oxu::eNotReady},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(&each - cases);
    service->flags = each.service;
    service->result = each.result;
    std::vector<CertificateCheckResult> chain;
    // The certificates stay without bytes, since the scripted service doesn't read them.
    for (const std::uint32_t flags : each.openssl) chain.push_back({{}, flags});
    CertificateCheckResults results(chain);
    std::string text;
    ASSERT_EQ(checker.CheckCertificatesByZev(results, text), each.accepted_length != 0);
    if (each.accepted_length == 0) continue;
    EXPECT_EQ(results.size(), each.accepted_length);
    // The certificate at which the accepted chain ends has its faults cleared, such as the 8 in
    // the first row.
    EXPECT_EQ(results.back().flags, 0u);
  }
}

TEST_F(VerificationTest, TheHandlerHasTheLastWord) {
  using Calls = std::vector<std::vector<std::uint32_t>>;
  const struct {
    TestCertificate server;
    bool sends_issuers;
    // One inner list for each call of the handler, with the flags from the server's certificate
    // upwards. The constrained issuer shows that it can be asked twice about one chain: first with
    // no fault, then with one on the server.
    Calls calls;
    // A wrong host name still leaves a sound chain to check for revocation. If the handler
    // overrules an expired or untrusted chain, no check follows.
    bool revocation_is_checked;
  } cases[] = {
      {ca_.Issue(), true, {{0, 0, 0}}, true},
      {ca_.Issue({.names = {"other.test"}}), true, {{kCertificateHostNameMismatch, 0, 0}}, true},
      {ca_.Issue(kExpired), true, {{kCertificateValidityError, 0, 0}}, false},
      {TestCertificate::SelfSigned(), true, {{kCertificateTrustError}}, false},
      {ca_.Issue(), false, {{kCertificateOtherError}}, false},
      {ca_.Issue(kExpired), false, {{kCertificateOtherError | kCertificateValidityError}}, false},
      {root_.IssueCa("Bound", kConstrained).Issue(), true, {{0, 0, 0}, {1, 0, 0}}, false},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(&each - cases);
    // Refusal and acceptance run through the same chain. The calls are compared only on
    // acceptance, because a refusal may end the handshake before the second question.
    for (const bool verdict : {false, true}) {
      Calls calls;
      TlsRequestPolicy policy = TrustingRoot({.config = {.checkCertificateRevocation = true}});
      policy.trust.handler = [&](std::span<const CertificateCheckResult> chain) {
        EXPECT_EQ(chain.front().der, oxu::byte_range_t(each.server.Der()));
        calls.emplace_back();
        for (const auto& result : chain) calls.back().push_back(result.flags);
        return verdict;
      };
      Client client(tracer_, policy);
      ASSERT_EQ(client.Handshake(MakeServer(each.server, each.sends_issuers)), verdict);
      if (!verdict) {
        EXPECT_FALSE(client.Reports().empty()) << "the host hears why, whoever refuses";
        continue;
      }
      EXPECT_EQ(calls, each.calls);
      EXPECT_EQ(client.tls->NeedsRevocationCheck(), each.revocation_is_checked);
      EXPECT_EQ(client.tls->certificate_error(), oxu::sOk);
    }
  }
}

TEST_F(VerificationTest, TheHandlerIsShownWhatTheTrustServiceMadeOfTheChain) {
  const auto bound = TestCertificate::Root("Bound", kConstrained);
  const struct {
    TestCertificate trusted, server;
    // Two flags and not three: the root is neither sent by the server nor given in the options, so
    // the handler sees the two certificates that were sent.
    std::vector<std::uint32_t> flags;
  } cases[] = {
      {root_, ca_.Issue(), {0, 0}},
      {bound, bound.IssueCa("CA").Issue(), {kCertificateTrustError, kCertificateOtherError}},
  };
  for (const auto& [trusted, server, flags] : cases) {
    TlsRequestPolicy policy =
        TrustingService(trusted, {.config = {.checkCertificateRevocation = true}});
    std::vector<std::uint32_t> shown;
    policy.trust.handler = [&](std::span<const CertificateCheckResult> chain) {
      // Keeps what the last call showed, should the handler be asked more than once.
      shown.clear();
      for (const auto& result : chain) shown.push_back(result.flags);
      return true;
    };
    Client client(tracer_, policy);
    ASSERT_TRUE(client.Handshake(MakeServer(server)));
    EXPECT_EQ(shown, flags);
    EXPECT_EQ(client.tls->NeedsRevocationCheck(), flags.front() == 0)
        << "it vouches only for faults that it has seen";
  }
}

TEST_F(VerificationTest, AHandlerThatRaisesRefuses) {
  TlsRequestPolicy policy = TrustingRoot();
  // An exception must not travel through the C code of OpenSSL. It ends as a refusal with an
  // ordinary error, and Handshake returns normally.
  policy.trust.handler = [](auto) -> bool { throw std::runtime_error("no opinion"); };
  Client client(tracer_, policy);
  EXPECT_FALSE(client.Handshake(MakeServer(ca_.Issue())));
  EXPECT_EQ(client.tls->certificate_error(), eInvalidPeerCertificate);
}

TEST_F(VerificationTest, SpeaksTls10OnlyWhereItIsAllowedAndTakesNoWeakCertificateThere) {
  // Both keys are RSA and differ only in their size, so the size alone explains the different
  // outcome.
  const auto strong = ca_.Issue({.rsa_bits = 2048}), weak = ca_.Issue({.rsa_bits = 1024});
  // The server speaks nothing but TLS 1.0, so a handshake succeeds only if the client agrees to
  // that version.
  const auto speaks = [&](const TestCertificate& certificate, const TlsOptions& options) {
    const SslContextPtr server = MakeServer(certificate);
    SSL_CTX_set_min_proto_version(server.get(), TLS1_VERSION);
    SSL_CTX_set_max_proto_version(server.get(), TLS1_VERSION);
    return Client(tracer_, TrustingRoot(options)).Handshake(server);
  };
  EXPECT_FALSE(speaks(strong, {}));
  EXPECT_TRUE(speaks(strong, {.allows_tls10 = true}));
  // An explicit lowest version outweighs the permission for TLS 1.0.
  EXPECT_FALSE(speaks(strong, {.config = {.supportedTlsVersion = kTls12}, .allows_tls10 = true}));
  // OpenSSL's security level governs old versions and short keys together, so making room for TLS
  // 1.0 must not let the 1024-bit key in as well.
  EXPECT_FALSE(speaks(weak, {.allows_tls10 = true}));
}

TEST_F(VerificationTest, NamesNoAddressAndNoFinalDotToTheServer) {
  // Server name indication carries host names and no address literals, so null stands for no name
  // at all. "1.test" begins with a digit but is a name and is sent. "App.Test." loses its final
  // dot and its capitals.
  constexpr std::pair<const char*, const char*> kNames[] = {
      {"app.test", "app.test"}, {"App.Test.", "app.test"}, {"127.0.0.1", nullptr},
      {"::1", nullptr},         {"fe80::1%lo", nullptr},   {"1.test", "1.test"}};
  for (const auto& [host, sent] : kNames) {
    // The certificate isn't made for these names, and the test is about what is sent, so the host
    // check is off.
    Client client(tracer_, TrustingRoot({.skip_host_name_check = true}), host);
    ASSERT_TRUE(client.Handshake(MakeServer(ca_.Issue())));
    EXPECT_STREQ(SSL_get_servername(client.peer.get(), TLSEXT_NAMETYPE_host_name), sent) << host;
  }
}

TEST_F(VerificationTest, JudgesByTheTrustedTime) {
  const auto root = TestCertificate::Root("Old", kExpired);
  const auto der = root.Der();
  const CertificateBlob blob{der};
  const TlsRequestPolicy policy = Policy(
      {.config = {.checkCertificateRevocation = true}, .ca_certificates = {&blob, &blob + 1}});
  const auto time = oxu::MakeObject<FixedTime>();
  Client client(tracer_, policy, "localhost", time.get());
  // Root and server have both expired by the machine's clock; the handshake succeeds because the
  // chain is judged at 36 hours ago. The revocation check gets the same time.
  ASSERT_TRUE(client.Handshake(MakeServer(root.Issue(kExpired))));
  EXPECT_EQ(client.tls->BeginRevocationCheck()->time, time->time);

  // The provider still writes a time at which the chain is valid, so this fails only because the
  // error itself is heeded.
  time->result = oxu::eNotReady;
  EXPECT_FALSE(
      Client(tracer_, policy, "localhost", time.get()).Handshake(MakeServer(root.Issue(kExpired))));
}

TEST_F(VerificationTest, ProvesItselfWithTheClientCertificate) {
  const SslContextPtr server = MakeServer(ca_.Issue());
  // The server knows the root but not the intermediate, so the client has to send its whole chain
  // and not just its own certificate.
  X509_STORE_add_cert(SSL_CTX_get_cert_store(server.get()), root_.x509());
  SSL_CTX_set_verify(server.get(), SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT, nullptr);
  const auto cryptor = oxu::MakeObject<oxu::MemoryCryptor>(nullptr);
  const auto own = ca_.Issue();  // whose issuer the server doesn't know
  const std::string weak = TestCertificate::Root("Weak", {.rsa_bits = 1024}).Pem();
  const auto with_key = [&](const std::string& key) {
    // The text also holds an unrelated weak certificate and the private key; neither may disturb
    // the handshake, and the key must not show up in the trace. The key that counts is the
    // encrypted one beside it.
    TlsRequestPolicy policy = TrustingRoot({.client_certificate = ClientCertificateAuth{
                                                oxu::string_t(own.ChainPem() + weak + own.KeyPem()),
                                                cryptor->EncryptBytes(BytesOf(key))}});
    // The cryptor that encrypted the key has to be the one that the policy decrypts it with.
    policy.cryptor = cryptor;
    return policy;
  };
  EXPECT_FALSE(Client(tracer_, TrustingRoot()).Handshake(server));
  SSL_CTX_set_num_tickets(server.get(), 0);
  EXPECT_TRUE(Client(tracer_, with_key(own.KeyPem())).Handshake(server));
  EXPECT_FALSE(services_.tracer->Contains("PRIVATE KEY"));
  // A bad key is refused while the client is being set up, before any handshake. The last one is
  // well formed but belongs to another certificate. The right key in the certificate text doesn't
  // step in for it.
  for (const std::string& key : {std::string(), std::string("junk"), root_.KeyPem()}) {
    EXPECT_EQ(Raised([&] { Client(tracer_, with_key(key)); }), eInvalidPeerCertificate);
  }
}

TEST_F(VerificationTest, ResumesSessionsOnlyUnderThePolicyThatTheyPassed) {
  for (const int version : {TLS1_2_VERSION, TLS1_3_VERSION}) {
    // Only a handler can accept this server, so any later success under another policy would have
    // to come from a resumed session.
    const SslContextPtr server = MakeServer(TestCertificate::SelfSigned());
    SSL_CTX_set_max_proto_version(server.get(), version);
    TlsRequestPolicy lax = TrustingRoot();
    lax.trust.handler = [](auto) { return true; };
    lax.policy_id = NewPolicyId();
    // The first connection fills the cache and the second resumes from it, which proves that there
    // is a session for the policies below to be tempted by.
    EXPECT_FALSE(Resumes(lax, server));
    EXPECT_TRUE(Resumes(lax, server));

    EXPECT_FALSE(Client(tracer_, TrustingRoot()).Handshake(server));
    TlsRequestPolicy strict = lax;
    // A resumed handshake brings no certificate, so the handler would never be asked. The new id
    // sets this policy apart from the one it was copied from.
    strict.trust.handler = [](auto) { return false; };
    strict.policy_id = NewPolicyId();
    EXPECT_FALSE(Client(tracer_, strict).Handshake(server));
  }
}

TEST_F(VerificationTest, ResumingDoesNotProlongTheTrustInAServer) {
  const SslContextPtr server = MakeServer(ca_.Issue());
  EXPECT_FALSE(Resumes(TrustingRoot(), server));
  // Counts stores by the text of the trace, so that text is part of the test. The check for more
  // than zero below keeps a changed wording from passing unnoticed.
  const auto stores = [&] {
    return std::ranges::count_if(services_.tracer->lines(), [](const auto& line) {
      return line.text.find("Session was stored") != std::string::npos;
    });
  };
  const auto after_the_check = stores();
  EXPECT_GT(after_the_check, 0);
  // A server may send new tickets on a resumed connection. Storing them would let a server that
  // was judged once be resumed without end, so the count has to stay the same.
  EXPECT_TRUE(Resumes(TrustingRoot(), server));
  EXPECT_TRUE(Resumes(TrustingRoot(), server));
  EXPECT_EQ(stores(), after_the_check);
}

TEST_F(VerificationTest, StoresASessionOnlyAfterItsRevocationCheck) {
  const auto certificate = ca_.Issue();
  const SslContextPtr server = MakeServer(certificate);
  const TlsRequestPolicy policy = TrustingRoot({.config = {.checkCertificateRevocation = true}});
  // The order matters: each round needs a full handshake with a check to begin, which shows that
  // the round before it stored nothing. A good status that is fresh for 0 isn't worth storing,
  // whether the ticket comes before or after the verdict. Only the last row leaves a session
  // behind.
  const struct {
    std::uint8_t status;
    oxu::duration_t fresh_for;
    oxu::result_t result;
    bool ticket_comes_later = false;
  } kVerdicts[] = {{1, 60'000, eServerCertificateIsRevoked},
                   {2, 60'000, eInvalidPeerCertificate},
                   {0, 0, oxu::sOk},
                   {0, 0, oxu::sOk, true},
                   {0, 60'000, oxu::sOk}};
  for (const auto& [status, fresh_for, result, ticket_comes_later] : kVerdicts) {
    Client client(tracer_, policy);
    ASSERT_TRUE(client.Handshake(server));
    // A ticket that comes before the verdict has to wait for it; one that comes later has to be
    // measured by a verdict already given.
    if (!ticket_comes_later) client.ReadAnswer();
    const auto check = client.tls->BeginRevocationCheck();
    ASSERT_TRUE(check);
    // The chain runs from the root down to the server, the reverse of the order in which a server
    // sends it.
    ASSERT_EQ(check->chain.size(), 3u);
    EXPECT_EQ(oxu::byte_range_t(check->chain.back()), oxu::byte_range_t(certificate.Der()));
    EXPECT_EQ(Raised([&, status = status, fresh_for = fresh_for] {
                client.tls->EndRevocationCheck(status, fresh_for);
              }),
              result);
    if (ticket_comes_later) client.ReadAnswer();
  }
  Client client(tracer_, policy);
  ASSERT_TRUE(client.Handshake(server));
  EXPECT_TRUE(client.IsResumed());
  // The resumed connection relies on the check that its session has passed, so there is none to
  // begin.
  EXPECT_FALSE(client.tls->BeginRevocationCheck());
}

// Also after the machine has slept.
TEST_F(VerificationTest, ResumesNoSessionWhoseRevocationCheckIsDueAgain) {
  const SslContextPtr server = MakeServer(ca_.Issue());
  const auto time = oxu::MakeObject<FixedTime>();
  // The certificates are valid now, so the clock starts at the present and not 36 hours ago.
  time->time = oxu::datetime::Current();
  const auto resumes = [&] {
    Client client(tracer_, TrustingRoot({.config = {.checkCertificateRevocation = true}}),
                  "localhost", time.get());
    EXPECT_TRUE(client.Handshake(server));
    // The verdict is good for 60 seconds by the given clock. It is passed on resumed connections
    // too, where it must not extend the life of the session.
    client.tls->EndRevocationCheck(0, 60'000);
    client.ReadAnswer();
    return client.IsResumed();
  };
  EXPECT_FALSE(resumes());
  // At 59 seconds the session is still good, and at 60 it no longer is. Had the second connection
  // renewed it, the third would have resumed as well.
  time->time.ticks += 59 * oxu::datetime::kSecond;
  EXPECT_TRUE(resumes());
  time->time.ticks += oxu::datetime::kSecond;
  EXPECT_FALSE(resumes());
}

TEST_F(VerificationTest, TheRevocationCheckGetsTheIssuerThatOnlyTheTrustServiceKnows) {
  Client client(tracer_, TrustingService(root_, {.config = {.checkCertificateRevocation = true}}));
  ASSERT_TRUE(client.Handshake(MakeServer(ca_.Issue())));
  EXPECT_EQ(client.tls->trust_flags(), "3,3");
  ASSERT_TRUE(client.tls->NeedsRevocationCheck());
  const auto check = client.tls->BeginRevocationCheck();
  // The server sent two certificates and the options name no root, so the first of the three can
  // only come from the trust service.
  ASSERT_EQ(check->chain.size(), 3u);
  EXPECT_EQ(oxu::byte_range_t(check->chain[0]), oxu::byte_range_t(root_.Der()));
  EXPECT_EQ(oxu::byte_range_t(check->chain[1]), oxu::byte_range_t(ca_.Der()));
}

TEST_F(VerificationTest, AConnectionMayOutliveItsRequest) {
  const SslContextPtr server = MakeServer(ca_.Issue());
  Client early(tracer_, TrustingRoot());
  // With its verification context gone, the connection has nobody to judge the server, and it must
  // refuse rather than accept or touch the dead object.
  early.tls.reset();
  EXPECT_FALSE(early.Handshake(server));

  Client late(tracer_, TrustingRoot());
  ASSERT_TRUE(late.Handshake(server));
  // Tickets arrive on this thread while the context is being destroyed on the other, so the
  // callbacks have to cope with both at once. The thread is declared after the client and
  // therefore joined before the client dies.
  const std::jthread reader([&] { late.ReadAnswer(); });
  late.tls.reset();
}

TEST_F(VerificationTest, ACertificateThatMustBeStapledNeedsItsStaple) {
  const auto certificate = ca_.Issue({.must_staple = true});
  const TlsRequestPolicy policy = TrustingRoot({.config = {.checkCertificateRevocation = true}});
  const Nginx silent({.certificates = certificate.ChainPem(), .key = certificate.KeyPem()});
  Client owed(tracer_, policy);
  // The handshake itself succeeds; the missing staple is noticed when the revocation check begins.
  ASSERT_TRUE(owed.Handshake(silent));
  EXPECT_EQ(Raised([&] { owed.tls->BeginRevocationCheck(); }), eInvalidPeerCertificate);
  EXPECT_EQ(owed.Reports(), Codes{eCertificateUntrustedByOscpStappling});

  // Must not contain a zero byte, because the string is built from a plain literal and would end
  // there. The bytes have to reach the check unchanged.
  const std::string try_later = "\x30\x03\x0a\x01\x03";
  const Nginx stapling(
      {.certificates = certificate.ChainPem(), .key = certificate.KeyPem(), .staple = try_later});
  Client served(tracer_, policy);
  ASSERT_TRUE(served.Handshake(stapling));
  EXPECT_EQ(oxu::byte_range_t(served.tls->BeginRevocationCheck()->stapled_response),
            BytesOf(try_later));
}

TEST_F(VerificationTest, AgreesOnVersionAndProtocolWithNginx) {
  const auto certificate = ca_.Issue();
  const Nginx server({.certificates = certificate.ChainPem(), .key = certificate.KeyPem()});
  for (const bool http2 : {false, true}) {
    Client client(tracer_, TrustingRoot(), "127.0.0.1", nullptr, http2);
    ASSERT_TRUE(client.Handshake(server));
    EXPECT_EQ(IsHttp2Selected(client.ssl.get()), http2);
  }

  const SslContextPtr old = MakeServer(certificate);
  SSL_CTX_set_max_proto_version(old.get(), TLS1_2_VERSION);
  const auto from = [&](std::uint8_t version) {
    return TrustingRoot({.config = {.supportedTlsVersion = version}});
  };
  EXPECT_TRUE(Client(tracer_, from(kTls12)).Handshake(old));
  Client modern(tracer_, from(kTls13));
  EXPECT_FALSE(modern.Handshake(old));
  // No certificate was faulted here, so the connection error becomes the report. Where a
  // certificate has been reported, this call adds nothing.
  modern.tls->SslConnectError();
  EXPECT_EQ(modern.Reports(), Codes{eSslConnectError});
  // An unknown version is refused while the client is being set up and not quietly replaced by
  // another.
  EXPECT_EQ(Raised([&] { Client(tracer_, from(11)); }), oxu::eNotSupported);
}

TEST_F(VerificationTest, ACustomServerNameIsSentButNotTrusted) {
  TlsRequestPolicy policy = TrustingRoot();
  policy.custom_sni = "front.test";
  // The certificate fits the name that is sent but not the host that was asked for, and the host
  // decides. In the second handshake it is the other way round.
  EXPECT_FALSE(Client(tracer_, policy).Handshake(MakeServer(ca_.Issue({.names = {"front.test"}}))));
  Client client(tracer_, policy);
  ASSERT_TRUE(client.Handshake(MakeServer(ca_.Issue())));
  EXPECT_STREQ(::SSL_get_servername(client.peer.get(), TLSEXT_NAMETYPE_host_name), "front.test");
}

TEST_F(VerificationTest, AsksTheSystemsOwnStore) {
  // OpenSSL looks up this variable for its default store. It holds for the whole process, so it is
  // unset at the end to keep other tests from trusting this root.
  setenv("SSL_CERT_FILE", root_.WriteFiles(folder_.path(), "system").chain.c_str(), 1);
  const auto status = [&](const TestCertificate& server, const char* url = "https://localhost/a") {
    // The ranges below only point to bytes, so both certificates need named variables that live
    // until the call is over.
    const auto own = server.Der();
    const auto issuer = server.issuer().Der();
    const oxu::byte_range_t chain[] = {own, issuer};
    return CheckChainBySystemPolicy(tracer_, url, chain);
  };
  const auto trusted = [&](auto... arguments) { return status(arguments...).trusted(); };
  EXPECT_TRUE(trusted(ca_.Issue()));
  // The brackets and the port belong to the URL and not to the name that is compared with the
  // certificate.
  EXPECT_TRUE(trusted(ca_.Issue(), "https://[::1]:8443/"));
  EXPECT_FALSE(trusted(ca_.Issue(), "https://other.test/"));
  EXPECT_FALSE(trusted(ca_.Issue({.extended_key_usage = "clientAuth"})));
  EXPECT_FALSE(trusted(ca_.Issue({.digest = "SHA1"})));
  EXPECT_FALSE(trusted(ca_.Issue({.rsa_bits = 1024})));
  EXPECT_EQ(status(TestCertificate::Root("Other").Issue()).error, kUntrustedRoot);
  EXPECT_EQ(status(ca_.Issue(kExpired)).error, kCertificateExpired);
  // Two certificates go in and three come out, because the root is added from the store.
  EXPECT_EQ(status(ca_.Issue()).chain.size(), 3u);
  // An empty chain is a mistake of the caller and throws, while a bad chain is an ordinary answer
  // with an error in it.
  EXPECT_THROW(CheckChainBySystemPolicy(tracer_, "https://localhost/", {}),
               oxu::CheckFailedException);
  unsetenv("SSL_CERT_FILE");
}

}  // namespace
}  // namespace network_services
