// DoH servers whose certificates the system's CAs have signed, and may have revoked since.
#include <gtest/gtest.h>

#include <future>

#include <oxu/host/host.h>
#include <oxu/network_services/proxy/proxy_settings_provider.h>

#include "support/collecting_tracer.h"
#include "support/dns/scripted_dns_server.h"
#include "support/revocation/status_answers.h"
#include "support/servers/scripted_server.h"
#include "support/temporary_folder.h"
#include "support/wait_for.h"

namespace dns_client {
namespace {

using namespace oxu;

// Gives each test a root CA of its own, which the module is made to trust, and a host whose DNS
// server is scripted. The tests differ in what the certificates say about revocation and in who
// answers for it.
class DohRevocation : public testing::Test {
 protected:
  DohRevocation() {
    // Set before SetUp makes the factory, so the resolvers find the test's root.
    setenv("SSL_CERT_FILE", root_.WriteFiles(folder_.path(), "root").chain.c_str(), 1);
    host_->Withhold(proxy_settings_provider::IProxySettingsProvider::Id);
    host_->Provide<IDnsServerList>(MakeObject<FakeDnsServerList>(dns_.port()));
  }
  ~DohRevocation() override {
    // The host goes first, then the wait lets the module finish. Only after that is the variable
    // taken away, as work in the background could still need it.
    const host::Module module;
    host_.reset();
    WaitFor([&] { return module.CanUnload(); });
    unsetenv("SSL_CERT_FILE");
  }

  // Through a new server and resolver. A server that is not trusted must not hear the question.
  bool Resolves(const TestCertificate& certificate, const std::string& staple = {}) {
    // A new server for each lookup, so its requests are those of this lookup alone.
    const ScriptedServer server(
        {.certificates = certificate.ChainPem(), .key = certificate.KeyPem(), .staple = staple},
        AnswerRequests([](const ScriptedServer::Request& request) {
          return HttpAnswer(200, ReceivedQuery(request.body).Answer({"192.0.2.1"}));
        }));
    ObjectPtr<ISyncDohResolver> resolver;
    ThrowIfFailed(factory_->CreateSyncDohResolver({{string_t(server.Url())}}, resolver.Ref()));
    vector_t<ip_t> addresses;
    // A new name each time, host1.test, host2.test and so on, keeps an earlier answer from
    // standing in for a connection.
    const string_t name("host" + std::to_string(++lookups_) + ".test");
    const bool resolved = resolver->ResolveDomainName(name, 20'000, &addresses) == sOk;
    // Checks both ways: a refused server has seen no request, and a successful lookup has really
    // asked it.
    EXPECT_EQ(server.Requests().empty(), !resolved);
    return resolved;
  }

  // The first lookup may give up on a responder that is slow. Its answer counts for the next ones.
  void ExpectRefusedSoon(const TestCertificate& certificate) {
    WaitFor([&] { return !Resolves(certificate); });
  }

  void SetUp() override { factory_ = host_->Make<ISyncDohResolverFactory>(CLSID_HostResolver); }
  // Runs before the destructor, which waits for the module and must not find the factory still
  // held.
  void TearDown() override { factory_.reset(); }

  const TemporaryFolder folder_;
  const TestCertificate root_ = TestCertificate::Root();
  const ScriptedDnsServer dns_;
  const ObjectPtr<CollectingTracer> tracer_ = MakeObject<CollectingTracer>();
  // Declared after the tracer and the DNS server it uses. It is optional so that the destructor
  // can end it before waiting.
  std::optional<host::Host> host_{host::HostOptions{.tracer = tracer_}};
  ObjectPtr<ISyncDohResolverFactory> factory_;
  int lookups_ = 0;
};

TEST_F(DohRevocation, BelievesTheStapledAnswer) {
  // Nothing answers at this port, so the verdict can only come from the staple.
  const ReservedPort closed;
  const CertificateOptions options{.ocsp_urls = {"http://127.0.0.1:" + closed.text()}};
  const TestCertificate good = root_.Issue(options), revoked = root_.Issue(options);
  EXPECT_TRUE(Resolves(good, MakeOcspAnswer(good)));
  EXPECT_FALSE(Resolves(revoked, MakeOcspAnswer(revoked, {.status = OcspOptions::kRevoked})));
  EXPECT_TRUE(tracer_->Contains("verified err 0x80092010 - CRYPT_E_REVOKED: "));
  // Nobody has revoked this one; it is refused because it demands a staple and the server sends
  // none.
  EXPECT_FALSE(Resolves(root_.Issue({.must_staple = true})));
}

TEST_F(DohRevocation, TakesAForgedStapleForNone) {
  // The certificates need the server's address, and the list needs the certificates. The handler
  // therefore waits for a list that is made last; the future is shared because several requests
  // may read it.
  std::promise<std::string> list;
  const ScriptedServer lists(AnswerRequests([list = list.get_future().share()](const auto&) {
    return HttpAnswer(200, list.get(), "Content-Type: application/pkix-crl\r\n");
  }));
  const CertificateOptions options{.crl_urls = {lists.Url("/root.crl")}};
  const TestCertificate good = root_.Issue(options), revoked = root_.Issue(options);
  list.set_value(MakeCrl(root_, {.revoked = {revoked}}));
  const auto forged = [](const TestCertificate& certificate) {
    // The signer has nothing to do with the root that issued the certificate.
    return MakeOcspAnswer(certificate, {.signer = TestCertificate::SelfSigned()});
  };

  // The forged answer calls the certificate good, but the list must win.
  WaitFor([&] { return !Resolves(revoked, forged(revoked)); });
  EXPECT_TRUE(Resolves(good, forged(good)));
  const TestCertificate must_staple = root_.Issue({.must_staple = true});
  EXPECT_FALSE(Resolves(must_staple, forged(must_staple)));
  // The same certificate passes with a genuine answer, so the refusal above was due to the
  // forgery.
  EXPECT_TRUE(Resolves(must_staple, MakeOcspAnswer(must_staple)));
}

TEST_F(DohRevocation, FetchesListsWithoutTheHostsDnsClient) {
  std::promise<std::string> list;
  const ScriptedServer lists(AnswerRequests([list = list.get_future().share()](const auto&) {
    return HttpAnswer(200, list.get(), "Content-Type: application/pkix-crl\r\n");
  }));
  // With a name in the address, fetching the list takes a name lookup. The count at the end shows
  // that it didn't go to the host's DNS server.
  const CertificateOptions options{.crl_urls = {lists.Url("/root.crl", "localhost")}};
  const TestCertificate revoked = root_.Issue(options);
  const TestCertificate revoked_ca = root_.IssueCa("Intermediate", options);
  list.set_value(MakeCrl(root_, {.revoked = {revoked, revoked_ca}}));

  ExpectRefusedSoon(revoked);
  // The server's own certificate is not on the list here; its issuer is.
  ExpectRefusedSoon(revoked_ca.Issue());
  // Names the same list without being on it, so fetching a list doesn't refuse by itself.
  EXPECT_TRUE(Resolves(root_.Issue(options)));
  EXPECT_EQ(dns_.queries(), 0u);
}

TEST_F(DohRevocation, HasOnlyTheCacheWhileRespondersAreOutOfReach) {
  // Takes connections but never answers, unlike the closed port below.
  const ScriptedServer silent([](ScriptedServer::Connection& peer) { peer.WaitForClose(); });
  const CertificateOptions options{.ocsp_urls = {silent.Url()}};
  EXPECT_TRUE(Resolves(root_.Issue(options)));
  EXPECT_TRUE(tracer_->Contains("Checking revocation through cache only"));

  // The issuer's responder fails first, and must not hide what is known of the server.
  const ReservedPort closed;
  const CertificateOptions offline{.ocsp_urls = {"http://127.0.0.1:" + closed.text()}};
  const TestCertificate revoked = root_.IssueCa("Intermediate", offline).Issue(offline);
  // The order matters. Nothing is known at first, so the lookup passes; the staple then brings the
  // revocation, and the last lookup, without a staple, must still remember it.
  EXPECT_TRUE(Resolves(revoked));
  EXPECT_FALSE(Resolves(revoked, MakeOcspAnswer(revoked, {.status = OcspOptions::kRevoked})));
  EXPECT_FALSE(Resolves(revoked));
}

}  // namespace
}  // namespace dns_client
