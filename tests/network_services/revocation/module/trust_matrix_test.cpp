// What the module promises of HTTPS: whatever a client trusts by, and whoever else has a say, it
// accepts the good servers and refuses the bad ones.
#include <oxu/host/request_outcome.h>
#include <oxu/host/trust_service.h>
#include <oxu/network_services/http/http_client_factory.h>

#include "pki.h"

namespace network_services::certificate_revocation_checker {
namespace {

using namespace http_client;

struct Stack {
  const char* name;
  FactoryClass factory;
  std::uint32_t http_version;
};

class TrustMatrix : public PkiFixture, public testing::WithParamInterface<Stack> {
 protected:
  struct Server {
    const char* name;
    bool good;
    TestCertificate certificate;
    std::string staple = {};
  };

  std::vector<Server> MakeServers() {
    const OcspOptions revoked{.status = OcspOptions::kRevoked};
    const auto with_answer = [&](const char* path, const TestCertificate& certificate,
                                 const OcspOptions& options) {
      Reply(path, OcspReply(MakeOcspAnswer(certificate, options)));
      return certificate;
    };
    const TestCertificate by_crl = Issue({}, {"/crl"});
    Reply("/crl", CrlReply(MakeCrl(issuer_, {.revoked = {by_crl}})));
    const TestCertificate by_staple = Issue({"/stapled"});
    const TestCertificate revoked_ca =
        root_.IssueCa("Revoked", {.crl_urls = {server_.Url("/ca-crl")}});
    Reply("/ca-crl", CrlReply(MakeCrl(root_, {.revoked = {revoked_ca}})));
    const TestCertificate below_root = root_.Issue({.ocsp_urls = {server_.Url("/below-root")}});
    return {
        {"good", true, with_answer("/good", Issue({"/good"}), {})},
        {"good, without sources", true, issuer_.Issue()},
        {"revoked by OCSP", false, with_answer("/revoked", Issue({"/revoked"}), revoked)},
        {"revoked by CRL", false, by_crl},
        {"revoked by its staple", false, by_staple, MakeOcspAnswer(by_staple, revoked)},
        {"revoked intermediate", false, revoked_ca.Issue()},
        {"revoked below the root", false, with_answer("/below-root", below_root, revoked)},
        {"dead responder", false, Issue({"/lost"})},
        {"owes a staple", false, issuer_.Issue({.must_staple = true})},
        {"of another name", false, issuer_.Issue({.names = {"other.test"}})},
        {"expired", false, issuer_.Issue({.not_before = -48h, .not_after = -24h})},
        {"of a foreign CA", false, TestCertificate::Root("Foreign").IssueCa("CA").Issue()},
        {"self-signed", false, TestCertificate::SelfSigned()},
    };
  }
};

constexpr Stack kStacks[] = {
    {"Libcurl", CLSID_AdvancedHttpClientFactoryForUpdaterOld, kHttp11},
    {"OwnStack", CLSID_HttpClientFactoryPplImpl, kHttp11},
    {"OwnStackOverHttp2", CLSID_HttpClientFactoryPplImpl, kHttp2},
};
INSTANTIATE_TEST_SUITE_P(, TrustMatrix, testing::ValuesIn(kStacks),
                         [](const auto& info) { return std::string(info.param.name); });

TEST_P(TrustMatrix, AcceptsTheGoodServersAndNoOthers) {
  host_->Provide(host::MakeTrustService(root_.WriteFiles(data_.path(), "root").chain));
  const std::vector<Server> servers = MakeServers();
  std::vector<std::unique_ptr<Nginx>> running;
  for (const Server& server : servers) {
    running.push_back(std::make_unique<Nginx>(
        Nginx::Options{.certificates = server.certificate.ChainPem(),
                       .key = server.certificate.KeyPem(),
                       .staple = server.staple,
                       .directives = "location / { return 200 content; }"}));
  }

  const std::vector<std::uint8_t> root = root_.Der();
  const CertificateBlob roots[] = {{root, kCertificateDer}};
  const struct {
    const char* name;
    std::uint32_t strategy;
    bool has_roots;
  } kTrusts[] = {{"CA certificates", kUseCaCertificates, true},
                 {"trust service", kUseZevTrust, false},
                 {"trust service, second mode", kUseZevTrustSecondMode, false},
                 {"CA certificates and trust service", kUseZevTrust, true}};
  const auto factory = host_->Make<IHttpClientFactory3>(GetParam().factory);
  for (const auto& trust : kTrusts) {
    for (const bool has_handler : {false, true}) {
      const auto handler = MakeObject<host::RequestOutcome>();
      HttpClientConfig config;
      config.dnsUsage = kDnsSystemResolver;
      config.httpProtocolVersion = GetParam().http_version;
      config.tlsConfig.checkCertificateRevocation = true;
      config.serverAuthenticationStrategy = trust.strategy;
      if (trust.has_roots) config.caCertificates = {roots, std::end(roots)};
      if (has_handler) config.certificateHandler = handler.get();
      ObjectPtr<IHttpRequestSender4> client;
      ThrowIfFailed(factory->CreateHttpClientEx(config, client.Ref()));

      std::vector<std::pair<ObjectPtr<host::RequestOutcome>, ObjectPtr<IHttpAsyncOperation2>>>
          requests(servers.size());
      for (std::size_t index = 0; index < servers.size(); ++index) {
        auto& [outcome, operation] = requests[index];
        outcome = MakeObject<host::RequestOutcome>();
        ThrowIfFailed(client->SendRequestAsync(running[index]->HttpsUrl("/"),
                                               HttpRequestParamsView(), RequestType::kGet, nullptr,
                                               nullptr, outcome.get(), operation.Ref()));
      }
      for (std::size_t index = 0; index < servers.size(); ++index) {
        const auto& [outcome, operation] = requests[index];
        operation->Wait();
        std::string refusal;
        try {
          outcome->ThrowIfFailed();
        } catch (const std::exception& error) {
          refusal = error.what();
        }
        EXPECT_EQ(refusal.empty(), servers[index].good)
            << servers[index].name << ", by " << trust.name
            << (has_handler ? ", with" : ", without") << " a handler: " << refusal;
      }
    }
  }
}

}  // namespace
}  // namespace network_services::certificate_revocation_checker
