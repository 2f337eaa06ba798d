/*
 * Looks names up over HTTPS on scripted TLS servers and checks which servers are asked, what
 * counts as an answer and whose certificates are accepted. DohTest points OpenSSL at a root
 * certificate of its own before any lookup; ResolveOn then sends one lookup to a list of URLs and
 * returns the addresses or the failure as text. A CertificateHandler given with a URL decides in
 * place of the system's check. The servers record their requests, so a test can also show that a
 * refused server never saw a query.
 */
#include "dns_client/service/host_resolver.h"
#include "dns_client_fixture.h"
#include "support/ca/test_ca.h"
#include "support/servers/scripted_server.h"
#include "support/wait_for.h"

namespace dns_client {
namespace {

using namespace oxu;

// Gives a fixed verdict and copies what it was shown, so the test can compare it after the lookup.
// The code eUnexpected makes it throw instead, to try a handler that fails by exception.
struct CertificateHandler : Implements<IDohCertificateHandler> {
  explicit CertificateHandler(result_t answer) : verdict(answer) {}

  result_t VerifyCertificates(const DohVerification& request,
                              range_t<const DohCertificate*> chain) override {
    host.assign(request.host.begin(), request.host.end());
    first.assign(chain[0].data, chain[0].data + chain[0].size);
    if (verdict == eUnexpected) throw std::runtime_error("out of order");
    return verdict;
  }

  const result_t verdict;
  std::string host;
  std::vector<std::uint8_t> first;
};

ScriptedServer::Script AnswerOverHttp(std::vector<std::string> addresses) {
  // The list is captured by value, because the script runs after this function has returned.
  return AnswerRequests([addresses](const ScriptedServer::Request& request) {
    return HttpAnswer(200, ReceivedQuery(request.body).Answer(addresses));
  });
}

ScriptedServer::Tls TlsOf(const TestCertificate& certificate) {
  return {certificate.ChainPem(), certificate.KeyPem()};
}

class DohTest : public DnsClientFixture {
 protected:
  // One root for the whole program, so the certificates and the roots files of different tests
  // agree.
  static const TestCertificate& SystemRoot() {
    static const TestCertificate root = TestCertificate::Root();
    return root;
  }

  DohTest() {
    folder_.Write("roots.pem", SystemRoot().Pem());
    // OpenSSL takes its default roots from the file this variable names. folder_ is a member, so
    // it exists before this body runs.
    setenv("SSL_CERT_FILE", (folder_.path() / "roots.pem").c_str(), 1);
  }

  // The entries take the handler as a plain pointer, so the caller has to keep it alive until this
  // returns. A failure to create the resolver, as for an http URL, and a failed lookup both come
  // back as text.
  std::string ResolveOn(const std::vector<std::string>& urls,
                        IDohCertificateHandler* handler = nullptr, std::uint32_t timeout = 20'000) {
    vector_t<DohServerEntry> servers;
    for (const std::string& url : urls) servers.push_back({string_t(url), handler});
    ObjectPtr<ISyncDohResolver> resolver;
    result_t result =
        Object<HostResolver>::New(locator())->CreateSyncDohResolver(servers, resolver.Ref());
    vector_t<ip_t> addresses;
    if (Succeeded(result)) result = resolver->ResolveDomainName("a.test", timeout, &addresses);
    return Failed(result) ? std::string(ResultCodeToText(result)) : Join(ToString(addresses));
  }

  const TemporaryFolder folder_;
  const TestCertificate trusted_ = SystemRoot().IssueCa("Intermediate").Issue();
};

TEST_F(DohTest, PostsBothQueriesAndTakesTheFirstAnswerWithAddresses) {
  const ScriptedServer good(TlsOf(trusted_), AnswerOverHttp({"2001:db8::1", "192.0.2.1"}));
  const ScriptedServer empty(TlsOf(trusted_), AnswerOverHttp({}));
  // Has no TLS settings and never writes, so a handshake with it can't finish.
  const ScriptedServer silent([](ScriptedServer::Connection& peer) { peer.WaitForClose(); });
  const ReservedPort closed;
  const std::string silent_url = "https://127.0.0.1:" + std::to_string(silent.port());

  // Only the last of the four can give addresses: the others are empty, silent or closed. It sends
  // IPv6 first, while the result has IPv4 first.
  EXPECT_EQ(ResolveOn({empty.Url(), silent_url, "https://127.0.0.1:" + closed.text(),
                       good.Url("/dns-query")}),
            "192.0.2.1 2001:db8::1");
  // The two requests are the queries for the two address families, each sent in a POST of its own.
  for (const ScriptedServer::Request& request : good.Requests(2)) {
    EXPECT_EQ(request.method + " " + request.target, "POST /dns-query");
    EXPECT_EQ(request.Header("Content-Type"), "application/dns-message");
    EXPECT_EQ(ReceivedQuery(request.body).name, "a.test");
  }

  EXPECT_EQ(ResolveOn({empty.Url()}), "Not found");
  EXPECT_EQ(ResolveOn({silent_url}, nullptr, 50), "Not found");
  EXPECT_EQ(ResolveOn({}), "Not found");
  EXPECT_EQ(ResolveOn({"http://127.0.0.1/"}), "Invalid argument");
}

TEST_F(DohTest, RefusesWhatIsNoAnswer) {
  const ScriptedServer server(
      TlsOf(trusted_), AnswerRequests([](const ScriptedServer::Request& request) {
        // The error page and the oversized body carry this valid answer too, so only the status or
        // the size can be what gets them refused.
        const std::string answer = ReceivedQuery(request.body).Answer({"192.0.2.1"});
        if (request.target == "/failure") return HttpAnswer(500, answer);
        // The redirect leads to a path that would answer properly, so a refusal shows that it
        // isn't followed.
        if (request.target == "/moved") return HttpAnswer(307, "", "Location: /\r\n");
        if (request.target == "/page") return HttpAnswer(200, "<html>");
        if (request.target == "/huge") return HttpAnswer(200, answer + std::string(65536, 0));
        return HttpAnswer(200, answer);
      }));
  EXPECT_EQ(ResolveOn({server.Url()}), "192.0.2.1");
  for (const char* path : {"/failure", "/moved", "/page"}) {
    EXPECT_EQ(ResolveOn({server.Url(path)}), "Invalid result") << path;
  }
  EXPECT_EQ(ResolveOn({server.Url("/huge")}), "Invalid size");
}

TEST_F(DohTest, AsksOnlyServersThatTheSystemTrusts) {
  const std::pair<const char*, TestCertificate> cases[] = {
      {"self-signed", TestCertificate::SelfSigned()},
      {"another root", TestCertificate::Root("Other").IssueCa("Intermediate").Issue()},
      {"a missing root", TestCertificate::Root("Other").Issue()},
      {"another name", SystemRoot().Issue({.names = {"other.test"}})},
      {"expired", SystemRoot().Issue({.not_after = -std::chrono::hours(1)})},
  };
  for (const auto& [what, certificate] : cases) {
    const ScriptedServer server(TlsOf(certificate), AnswerOverHttp({"203.0.113.1"}));
    // The kind of failure may differ from case to case; what matters is that this address isn't
    // handed out.
    EXPECT_NE(ResolveOn({server.Url()}), "203.0.113.1") << what;
    // The certificate has to be judged before the query is sent, or an impostor would learn the
    // name.
    EXPECT_TRUE(server.Requests().empty()) << what;
  }
}

TEST_F(DohTest, LeavesTheVerdictToTheCallersHandler) {
  const ScriptedServer trusted(TlsOf(trusted_), AnswerOverHttp({"192.0.2.1"}));
  // The system would accept this server, so the refusals come from the handler. sFalse is a
  // success code but still refuses: only sOk accepts.
  for (const result_t verdict : {sFalse, eAccessDenied, eUnexpected}) {
    EXPECT_NE(ResolveOn({trusted.Url()}, MakeObject<CertificateHandler>(verdict).get()),
              "192.0.2.1");
  }
  EXPECT_TRUE(trusted.Requests().empty());
  EXPECT_TRUE(services_.tracer->Contains("doh\tcertificate handler exception "));

  // The system doesn't know this root, so the handler can accept what the system would refuse,
  // just as it can refuse what the system accepts.
  const TestCertificate own = TestCertificate::Root("Own").IssueCa("Intermediate").Issue();
  const ScriptedServer unknown(TlsOf(own), AnswerOverHttp({"192.0.2.2"}));
  const auto handler = MakeObject<CertificateHandler>(sOk);
  EXPECT_EQ(ResolveOn({unknown.Url()}, handler.get()), "192.0.2.2");
  EXPECT_EQ(handler->host, "127.0.0.1");
  EXPECT_EQ(handler->first, own.Der());
}

// Else a program that ends after its lookup would take OpenSSL away from under that check.
TEST_F(DohTest, LeavesNoCheckOfALoserRunning) {
  std::string many;
  // Reading 300 copies of the root makes the system's check slow enough to be still running when
  // the other server wins.
  for (int count = 0; count < 300; ++count) many += SystemRoot().Pem();
  folder_.Write("roots.pem", many);
  const ScriptedServer loser(TlsOf(trusted_), [](auto& peer) { peer.WaitForClose(); });
  const ScriptedServer winner(
      TlsOf(TestCertificate::SelfSigned()), [&](ScriptedServer::Connection& peer) {
        // Holds the winning answer back until the loser's check has begun; otherwise the lookup
        // could end before there was any check to wait for.
        WaitFor([&] { return services_.tracer->Contains("CheckCertificateRevocation "); });
        AnswerOverHttp({"192.0.2.1"})(peer);
      });

  const auto handler = MakeObject<CertificateHandler>(sOk);
  ObjectPtr<ISyncDohResolver> resolver;
  ThrowIfFailed(Object<HostResolver>::New(locator())->CreateSyncDohResolver(
      {{string_t(loser.Url())}, {string_t(winner.Url()), handler.get()}}, resolver.Ref()));
  vector_t<ip_t> addresses;
  EXPECT_EQ(resolver->ResolveDomainName("a.test", 20'000, &addresses), sOk);
  // Looked for at once, without waiting: the check's last line has to be there by the time the
  // lookup returns.
  EXPECT_TRUE(services_.tracer->Contains("CertVerifyCertificateChainPolicy result"));
}

// The DoH server has a name, which must not be asked of the client that is waiting for it.
TEST_F(DohTest, TakesThePlaceOfBlockedServers) {
  const ScriptedDnsServer lying(AnswerWith({"203.0.113.1"}));
  const ScriptedServer doh(TlsOf(trusted_), AnswerOverHttp({"192.0.2.1"}));
  UseAsSystemServer(lying);
  const auto client = MakeClient(
      WithBlockingCheck({"127.0.0.1:" + std::to_string(lying.port()), doh.Url("/", "localhost")}));
  // With the client in the locator as the host's resolver, asking it for "localhost" would have
  // the lookup wait for itself.
  Provide<IDnsResolver>(client);
  EXPECT_EQ(Resolve(*client, "a.test"), "192.0.2.1");
  // Both queries belong to the check. The plain address in the settings is this same server, so it
  // wasn't asked for a.test, and "localhost" didn't reach it either.
  EXPECT_EQ(lying.queries(), 2u);
  // The locator would otherwise keep the client alive while the fixture's destructor waits for its
  // objects to go.
  Provide<IDnsResolver>({});
}

TEST_F(DohTest, SpeaksToARealServer) {
  // The scripted server sits behind dnsdist, which takes the HTTPS requests and passes the queries
  // on as plain DNS.
  const ScriptedDnsServer behind(AnswerWith({"192.0.2.1", "2001:db8::1"}));
  const ReservedPort port, plain_port;
  const TestCertificate::Files files = trusted_.WriteFiles(folder_.path(), "server");
  folder_.Write("dnsdist.conf",
                "setSecurityPollSuffix('')\n"
                "setLocal('127.0.0.1:" +
                    plain_port.text() +
                    "')\n"
                    "newServer('127.0.0.1:" +
                    std::to_string(behind.port()) +
                    "'):setUp()\n"
                    "addDOHLocal('127.0.0.1:" +
                    port.text() + "', '" + files.chain.string() + "', '" + files.key.string() +
                    "', '/dns-query')\n");
  const ServerProcess server(
      {"dnsdist", "--supervised", "--disable-syslog", "--config", folder_.path() / "dnsdist.conf"},
      port);
  EXPECT_EQ(ResolveOn({"https://127.0.0.1:" + port.text() + "/dns-query"}), "192.0.2.1 2001:db8::1")
      << server.output();
}

}  // namespace
}  // namespace dns_client
