// Which servers are trusted, and what is remembered of them, on either stack.
#include <oxu/host/trust_service.h>
#include <oxu/network_services/tls/https_errors.h>
#include <oxu/network_services/tls/tls_services.h>
#include <oxu/runtime/crypto.h>

#include "client_fixture.h"

namespace network_services::http_client {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

// Gives a fixed verdict and keeps what it was shown, so that a test can compare it afterwards.
class Handler : public Implements<ICertificateHandler> {
 public:
  explicit Handler(result_t verdict) : verdict_(verdict) {}

  result_t ValidateCertificateChain(const CertificateRequestView& request,
                                    range_t<const CertificateView*> chain) override {
    // The URL and the certificate are copied because the arguments are only views, which need not
    // outlive the call. chain[0] is the server's own certificate, so the chain must not be empty.
    url.assign(request.url.begin(), request.url.end());
    first.assign(chain[0].der.begin(), chain[0].der.end());
    status = chain[0].status;
    return verdict_;
  }

  std::string url;
  std::vector<std::uint8_t> first;
  std::uint32_t status = 0;

 private:
  const result_t verdict_;
};

// Collects the codes of reported verification errors. The lock lets reports arrive on another
// thread, and codes() returns a copy so that the caller can compare it without holding the lock.
class ErrorSink : public Implements<IHttpsErrorSink> {
 public:
  result_t HttpsErrorOccurs(const VerificationErrors& errors) override {
    const std::lock_guard lock(mutex_);
    for (const auto& error : errors.verification) codes_.push_back(error.code);
    return sOk;
  }
  std::vector<result_t> codes() {
    const std::lock_guard lock(mutex_);
    return codes_;
  }

 private:
  std::mutex mutex_;
  std::vector<result_t> codes_;
};

TEST_P(EitherStack, RefusesAServerThatIsNotWhoItShouldBe) {
  const auto stranger = TestCertificate::Root("Stranger");
  // This CA may vouch for other.test only, so a certificate it issues for the default names breaks
  // the constraint although its signature is in order.
  const auto limited =
      root_.IssueCa("Limited", {.extensions = {{"nameConstraints", "permitted;DNS:other.test"}}});
  const struct {
    const char* name;
    TestCertificate certificate;
    result_t result;
  } kServers[] = {{"good", root_.IssueCa("Intermediate").Issue(), sOk},
                  {"wrong host", root_.Issue({.names = {"other.test"}}), eInvalidPeerCertificate},
                  {"foreign CA", stranger.Issue(), eInvalidPeerCertificate},
                  {"self-signed", TestCertificate::SelfSigned(), eInvalidPeerCertificate},
                  {"beyond its CA's names", limited.Issue(), eInvalidPeerCertificate},
                  {"expired", root_.Issue({.not_before = -48h, .not_after = -24h}),
                   eServerCertificateHasExpired},
                  {"early", root_.Issue({.not_before = 24h}), eServerCertificateIsNotYetValid}};
  const TemporaryFolder folder;
  // The host's trust service knows only an unrelated root. The good server must pass under both
  // strategies all the same, so the roots in the configuration have to count in each case.
  host_->Provide(host::MakeTrustService(
      TestCertificate::Root("Unrelated").WriteFiles(folder.path(), "ca").chain));

  for (const auto strategy : {kUseCaCertificates, kUseZevTrust}) {
    HttpClientConfig config = Config();
    config.serverAuthenticationStrategy = strategy;
    const Client client = MakeClient(config);
    for (const auto& [name, certificate, result] : kServers) {
      SCOPED_TRACE(name + (" by strategy " + std::to_string(strategy)));
      ScriptedServer server(TlsWith(certificate), AnswerWith(200));
      // With its own CA list the libcurl stack reports one code for all refusals. The expired
      // certificate, for example, gives eInvalidPeerCertificate there, but
      // eServerCertificateHasExpired by the other strategy or on the other stack.
      const bool one_code = OnLibcurl() && strategy == kUseCaCertificates && result != sOk;
      EXPECT_THAT(Send(client, server.Url("/", "localhost")),
                  EndsWith(one_code ? eInvalidPeerCertificate : result));
      // A refusal must come during the handshake, before the request with its headers and body is
      // sent.
      EXPECT_EQ(server.Requests().size(), result == sOk ? 1u : 0u);
    }
  }
}

TEST_P(EitherStack, TakesTheWordOfTheTrustServiceButStillChecksTheName) {
  const TemporaryFolder folder;
  host_->Provide(host::MakeTrustService(root_.WriteFiles(folder.path(), "ca").chain));
  HttpClientConfig config = Config();
  // Without CA certificates this strategy has nothing to judge a server by, so making the client
  // already fails, before any connection.
  config.caCertificates = {};
  Client client;
  EXPECT_EQ(TryMakeClient(config, client), eInvalidArgument);

  // Now the root comes from the trust service alone. Both servers below have certificates from it,
  // so only the name can make the second one fail.
  config.serverAuthenticationStrategy = kUseZevTrust;
  client = MakeClient(config);
  ScriptedServer good(TlsWith(root_.Issue()), AnswerWith(200));
  ScriptedServer wrong(TlsWith(root_.Issue({.names = {"other.test"}})), AnswerWith(200));
  EXPECT_THAT(Send(client, good.Url()), HasStatus(200));
  EXPECT_THAT(Send(client, wrong.Url()), EndsWith(eInvalidPeerCertificate));
}

TEST_P(EitherStack, HoldsACertificateToTheConfiguredDemands) {
  // Static, so that the lambdas below can use the arrays without capturing them; a lambda that
  // captures could not become the plain function pointer that Change is.
  static constexpr std::uint8_t kServerAuth[] = {6, 8, 0x2B, 6, 1, 5, 5, 7, 3, 1};
  static constexpr std::uint8_t kCodeSigning[] = {6, 8, 0x2B, 6, 1, 5, 5, 7, 3, 3};
  using Change = void (*)(HttpClientConfig&);
  // All demands meet the same certificate. Its ECDSA key has size 32, so a demand for 32 passes
  // and one for 48 is refused.
  const std::pair<Change, result_t> kDemands[] = {
      {[](auto& c) { c.tlsConfig.certificateECDSAPublicKeySize = 32; }, sOk},
      {[](auto& c) { c.tlsConfig.certificateECDSAPublicKeySize = 48; }, eUnexpectedKeySize},
      {[](auto& c) {
         c.certOid = {kServerAuth, std::end(kServerAuth)};
       },
       sOk},
      {[](auto& c) {
         c.certOid = {kCodeSigning, std::end(kCodeSigning)};
       },
       eInvalidPeerCertificate},
      {[](auto& c) {
         c.tlsConfig.serverCertificateSignatureAlgorithms.push_back(
             {SignatureEncryption::kEcdsa, SignatureDigest::kSha384});
       },
       eUnexpectedSignatureAlgorithm}};
  ScriptedServer server(TlsWith(root_.Issue()), AnswerWith(200));
  for (const auto& [demand, reported] : kDemands) {
    // A fresh sink for each demand keeps the codes of an earlier one out of the comparison.
    const auto sink = MakeObject<ErrorSink>();
    host_->Provide<IHttpsErrorSink>(sink);
    HttpClientConfig config = Config();
    config.flags |= kNeedToReportHttpsErrors;
    demand(config);
    // Only success or failure is compared here. The exact reason is looked for in the sink, which
    // must hold that one code and no other.
    EXPECT_EQ(Failed(Send(MakeClient(config), server.Url()).result), Failed(reported));
    if (Failed(reported)) {
      EXPECT_THAT(sink->codes(), ElementsAre(reported));
    }
  }
}

TEST_P(EitherStack, SpeaksOnlyTheConfiguredVersionsAndSuites) {
  // The server speaks TLS 1.2 with AES-256 only and answers with the suite in use. Of the calls
  // below, the first matches, the second has no version in common with it and the third no cipher.
  const Nginx server(NginxWith(root_.Issue(),
                               "ssl_protocols TLSv1.2; ssl_ciphers AES256+ECDHE;"
                               "location / { return 200 $ssl_cipher; }"));
  const auto with = [&](std::uint8_t version, BulkEncryption cipher, Digest digest) {
    HttpClientConfig config = Config();
    config.tlsConfig.supportedTlsVersion = version;
    config.tlsConfig.cypherSuites.push_back(
        {KeyExchange::kEcdheP256, Authentication::kEcdsa, cipher, digest});
    return Send(MakeClient(config), server.HttpsUrl());
  };
  EXPECT_EQ(with(kTls12, BulkEncryption::kAes256, Digest::kSha384).body,
            "ECDHE-ECDSA-AES256-SHA384");
  EXPECT_THAT(with(kTls13, BulkEncryption::kAes256, Digest::kSha384), EndsWith(eSslConnectError));
  EXPECT_THAT(with(kTls12, BulkEncryption::kAes128, Digest::kSha256), EndsWith(eSslConnectError));
}

TEST_P(EitherStack, SpeaksTls10OnlyWhenTheHostAllowsIt) {
  // Newer OpenSSL does not negotiate TLS 1.0 at its higher security levels, so the server's level
  // is lowered to 0. Otherwise the handshake would fail whatever the client allowed.
  const Nginx server(NginxWith(root_.Issue(),
                               "ssl_protocols TLSv1; ssl_ciphers DEFAULT@SECLEVEL=0;"
                               "location / { return 200 $ssl_protocol; }"));
  EXPECT_THAT(Send(MakeClient(), server.HttpsUrl()), EndsWith(eSslConnectError));
  // The flag is set while the host is running and has to take effect for the client made next.
  host_->flags().Set(kAllowTls10Flag, "true");
  EXPECT_EQ(Send(MakeClient(), server.HttpsUrl()).body, "TLSv1");
  // A version named in the configuration still holds with the flag set: a client that asks for TLS
  // 1.2 does not go down to 1.0.
  HttpClientConfig modern = Config();
  modern.tlsConfig.supportedTlsVersion = kTls12;
  EXPECT_THAT(Send(MakeClient(modern), server.HttpsUrl()), EndsWith(eSslConnectError));
}

TEST_P(EitherStack, JudgesByTheTrustedTime) {
  struct NextYear : Implements<ITrustedTimeProvider> {
    result_t GetTrustedTime(datetime_t* time) override {
      // Moves the present by 365 days, or 31,536,000 seconds. kUnixEpochSeconds shifts the count
      // from the Unix epoch to that of datetime_t, and kSecond then turns seconds into ticks.
      const auto seconds = std::time(nullptr) + 365 * 86400 + datetime::kUnixEpochSeconds;
      time->ticks = seconds * datetime::kSecond;
      return sOk;
    }
  };
  host_->Provide<ITrustedTimeProvider>(MakeObject<NextYear>());
  ScriptedServer server(TlsWith(root_.Issue()), AnswerWith(200));
  HttpClientConfig config = Config();
  // With no flags the client goes by the system's clock and finds the certificate valid. The
  // client with the default flags goes by the provider, for which the certificate has run out.
  config.flags = 0;
  EXPECT_THAT(Send(MakeClient(config), server.Url()), HasStatus(200));
  EXPECT_TRUE(Failed(Send(MakeClient(), server.Url()).result));
}

TEST_P(EitherStack, GivesAHandlerTheLastWord) {
  // Wrong in two ways, with a root that is not configured and a name that is not the server's, so
  // only the handler can let it pass.
  const auto stranger = TestCertificate::Root("Stranger").Issue({.names = {"other.test"}});
  ScriptedServer bad(TlsWith(stranger), AnswerWith(200));
  ScriptedServer good(TlsWith(root_.Issue()), AnswerWith(200));
  const auto lax = MakeObject<Handler>(sOk);
  // sFalse is enough to refuse: a handler has to answer sOk for the connection to go on.
  const auto strict = MakeObject<Handler>(sFalse);
  HttpClientConfig config = Config();

  config.certificateHandler = lax.get();
  EXPECT_THAT(Send(MakeClient(config), bad.Url("/a")), HasStatus(200));
  EXPECT_EQ(lax->url, bad.Url("/a"));
  EXPECT_EQ(lax->first, stranger.Der());
  EXPECT_EQ(lax->status, 16u | 1u);

  config.certificateHandler = strict.get();
  // The certificate is in order here, so the refusal is the handler's alone, and the server must
  // not have received the request.
  EXPECT_TRUE(Failed(Send(MakeClient(config), good.Url()).result));
  EXPECT_TRUE(good.Requests().empty());
}

TEST_P(EitherStack, LetsNoStrictClientProfitFromWhatALaxOneAccepted) {
  const Nginx server(NginxWith(root_.Issue({.names = {"other.test"}})));
  server.Serve("file", "content");
  const auto handler = MakeObject<Handler>(sOk);
  for (const auto version : {kHttp11, kHttp2}) {
    HttpClientConfig strict = Config();
    strict.httpProtocolVersion = version;
    // Both lax clients accept the wrong name, one by a flag and the other through its handler.
    // Otherwise their configuration equals the strict one, so a cache that ignored this difference
    // would mix them up.
    HttpClientConfig by_flag = strict, by_handler = strict;
    by_flag.flags |= kSkipCheckCertSubject;
    by_handler.certificateHandler = handler.get();
    for (const HttpClientConfig& lax : {by_flag, by_handler}) {
      // Stays alive during the strict request, so that an accepted connection is there to be
      // picked up by mistake. The strict client must make its own check and fail.
      const Client keeps_its_connection = MakeClient(lax);
      EXPECT_THAT(Send(keeps_its_connection, server.HttpsUrl("/file")), HasStatus(200));
      EXPECT_THAT(Send(MakeClient(strict), server.HttpsUrl("/file")),
                  EndsWith(eInvalidPeerCertificate));
    }
  }
}

TEST_P(EitherStack, ResumesSessionsOfTheSamePolicyOnly) {
  for (const std::string protocol : {"TLSv1.2", "TLSv1.3"}) {
    SCOPED_TRACE(protocol);
    const Nginx server(NginxWith(root_.Issue(), "ssl_protocols " + protocol +
                                                    "; location / { return 200 "
                                                    "'$ssl_server_name $ssl_session_reused'; }"));
    // A host name is needed, as TLS sends no server name for a bare IP address.
    const std::string url = server.HttpsUrl("/", "localhost");
    HttpClientConfig config = Config();
    // No connection is kept for reuse, so each request makes a new handshake and shows whether the
    // session was resumed: nginx writes "r" if so and "." if not.
    config.connectionIdleTimeout = 0;
    EXPECT_EQ(Send(MakeClient(config), url).body, "localhost .");
    // This is a new client with the same settings, so sessions must outlive the client that
    // obtained them.
    EXPECT_EQ(Send(MakeClient(config), url).body, "localhost r");
    // The certificate meets this demand too, yet the session must not be resumed, since it was set
    // up under a policy without the demand.
    config.tlsConfig.certificateECDSAPublicKeySize = 32;
    EXPECT_EQ(Send(MakeClient(config), url).body, "localhost .");
  }
}

TEST_P(EitherStack, ConnectsToAGivenAddressUnderTheHostsName) {
  // With absolute_redirect off nginx sends "/" as it stands, so the redirect keeps the host and
  // port of the first URL.
  const Nginx server(NginxWith(root_.Issue({.names = {"app.test"}}), R"(
      absolute_redirect off;
      location /moved { return 302 /; }
      location / { return 200 '$ssl_server_name $http_host'; })"));
  const Client client = MakeClient();
  // The address replaces the lookup of the name, also after the redirect. The server name, the
  // Host header and the certificate check still go by the URL, which is why other.test fails at
  // the same address.
  const Ask ask{.redirects = 1, .address = "127.0.0.1"};
  EXPECT_EQ(Send(client, server.HttpsUrl("/moved", "app.test"), ask).body,
            "app.test app.test:" + std::to_string(server.https_port()));
  EXPECT_THAT(Send(client, server.HttpsUrl("/", "other.test"), ask),
              EndsWith(eInvalidPeerCertificate));
}

TEST_P(EitherStack, SendsACustomServerName) {
  const Nginx server(NginxWith(root_.Issue(), "location / { return 200 $ssl_server_name; }"));
  // The interface pointer holds its own reference, which keeps the client alive after the
  // temporary from MakeClient is gone.
  const auto client = QueryInterfaceOrThrow<IHttpRequestSender2>(MakeClient().get());
  // Both requests use one client and one URL. Reusing the first connection for the second would
  // return "one.test" again, so the custom name has to keep them apart.
  for (const char* name : {"one.test", "two.test"}) {
    const auto outcome = MakeObject<Outcome>();
    ASSERT_EQ(client->SendRequestAsync(string_t(server.HttpsUrl()), name, {}, RequestType::kGet,
                                       nullptr, outcome->output.get(), outcome.get(), nullptr),
              sOk);
    EXPECT_EQ(outcome->Get().body, name);
  }
}

TEST_P(EitherStack, ProvesItselfWithAClientCertificate) {
  const TemporaryFolder folder;
  // Opens the folder to other users, so that nginx can read the CA file whichever account it runs
  // under.
  std::filesystem::permissions(folder.path(), std::filesystem::perms::all);
  // The certificate is optional, so a client without one is still answered and shows up as "NONE"
  // with an empty subject.
  const Nginx server(NginxWith(
      root_.Issue(), "ssl_verify_client optional; ssl_client_certificate " +
                         root_.WriteFiles(folder.path(), "ca").chain.string() +
                         "; location / { return 200 '$ssl_client_verify $ssl_client_s_dn'; }"));
  const auto identity = root_.Issue({.names = {"alice"}});
  const std::string key = identity.KeyPem();
  HttpClientConfig config = Config();
  // The private key goes into the configuration encrypted by the host's memory cryptor, not as
  // plain text.
  config.clientCertificateAuth = ClientCertificateAuth{
      string_t(identity.Pem()),
      host_->Get<IMemoryCryptor>()->EncryptString(secure_string_t(key.data(), key.size()))};
  const Client client = MakeClient(config);
  EXPECT_EQ(Send(client, server.HttpsUrl()).body, "SUCCESS CN=alice");
  EXPECT_EQ(Send(MakeClient(), server.HttpsUrl()).body, "NONE ");
  // Offset 40 lies beyond the PEM "BEGIN" line, so the 20 characters are key data and not a header
  // that any key shares.
  EXPECT_FALSE(tracer_->Contains(key.substr(40, 20)));
}

TEST_P(EitherStack, TellsAnObserverOfItsConnections) {
  struct Observer : Implements<IHttpConnectionObserver, IHttpConnectionObserver2> {
    result_t HandleConnectionEvent(ConnectionEvent event, const ConnectionInfo& info) override {
      events.push_back(event);
      endpoint = info.endpoint;
      return sOk;
    }
    std::vector<ConnectionEvent> events;
    ip_endpoint_t endpoint;
  };
  ScriptedServer server(TlsWith(root_.Issue()), AnswerWith(200));
  const auto observer = MakeObject<Observer>();
  HttpClientConfig config = Config();
  config.connectionObserver = observer.get();
  const Answer answer = Send(MakeClient(config), server.Url());

  using enum ConnectionEvent;
  // Each event must come exactly once, but the test does not settle their order.
  EXPECT_THAT(observer->events,
              testing::UnorderedElementsAre(kConnecting, kTlsHandshakeDone, kConnected));
  const std::string endpoint = "127.0.0.1:" + std::to_string(server.port());
  EXPECT_EQ(observer->endpoint, ParseIpEndpointOrThrow(endpoint));
  EXPECT_EQ(answer.connection, OnLibcurl() ? "127.0.0.1 " + endpoint : "");
}

}  // namespace
}  // namespace network_services::http_client
