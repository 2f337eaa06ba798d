// The road of one request through all that it meets: the selector, either stack, a proxy that the
// environment names, the module's DNS client, TLS, revocation with its cache, and a file.
#include <arpa/inet.h>

#include <cstdlib>
#include <fstream>

#include <gtest/gtest.h>

#include <oxu/dns_client/resolver.h>
#include <oxu/host/host.h>
#include <oxu/network_services/http/http_client_factory.h>
#include <oxu/runtime/file_io.h>

#include "support/dns/dnsmasq.h"
#include "support/revocation/status_answers.h"
#include "support/servers/nginx.h"
#include "support/servers/squid.h"
#include "support/wait_for.h"

namespace network_services::http_client {
namespace {

using namespace oxu;

class OneDnsServer : public Implements<dns_client::IDnsServerList> {
 public:
  explicit OneDnsServer(std::uint16_t port) : port_(port) {}
  result_t GetDnsServers(vector_t<dns_client::DnsServerAddress>* servers, bool* changed) override {
    *servers = {{port_, htonl(INADDR_LOOPBACK)}};
    *changed = false;
    return sOk;
  }
  result_t ClearCachedSystemDnsServers() override { return sOk; }

 private:
  const std::uint16_t port_;
};

// Keeps the status of the answer, or the failure.
struct Completion : Implements<IHttpRequestCallbackC> {
  result_t RequestCompleted(result_t result, const HttpResponseView* response) override {
    outcome = Failed(result) ? result : response->statusCode;
    ++calls;
    return sOk;
  }
  std::atomic<result_t> outcome = eNotInitialized;
  std::atomic<int> calls = 0;
};

// A host from its start to its end.
class Program {
 public:
  Program(bool own_stack, const std::filesystem::path& data, std::uint16_t dns_port,
          const TestCertificate& root)
      : host_({.data_folder = data}) {
    if (own_stack) {
      host_.flags().Set("HttpClient.PplIsSupportedByProductFilter", "true");
      host_.flags().Set("HttpClient.UsePplInProduction", "1");
    }
    host_.Provide<dns_client::IDnsServerList>(MakeObject<OneDnsServer>(dns_port));
    const std::vector<std::uint8_t> der = root.Der();
    const CertificateBlob trusted{der, kCertificateDer};
    HttpClientConfig config;
    config.caCertificates = {&trusted, &trusted + 1};
    config.dnsUsage = kDnsClientAlsoForProxy;
    config.tlsConfig.checkCertificateRevocation = true;
    ThrowIfFailed(host_.Get<IHttpClientFactory3>()->CreateHttpClientEx(config, client_.Ref()));
  }

  ObjectPtr<IHttpAsyncOperation2> Start(const std::string& url, const std::string& file,
                                        Completion* completion) {
    ObjectPtr<IIO> output;
    ThrowIfFailed(host_.Make<IFileIoFactory>(CLSID_FileIoFactory)
                      ->CreateFileA((host_.data_folder() / file).u16string().c_str(), kFileWrite, 0,
                                    kFileCreateAlways, kFileNormal, output.Ref()));
    ObjectPtr<IHttpAsyncOperation2> request;
    ThrowIfFailed(client_->SendRequestAsync(url, HttpRequestParamsView(), RequestType::kGet,
                                            nullptr, output.get(), completion, request.Ref()));
    return request;
  }

  result_t Download(const std::string& url, const std::string& file) {
    const auto completion = MakeObject<Completion>();
    Start(url, file, completion.get())->Wait();
    return completion->outcome;
  }

 private:
  host::Host host_;
  ObjectPtr<IHttpRequestSender4> client_;
};

std::ptrdiff_t CountEntries(const char* folder) {
  return std::distance(std::filesystem::directory_iterator(folder), {});
}

// The parameter: whether it is the module's own stack.
class Road : public testing::TestWithParam<bool> {
 protected:
  Road() {
    authority_.Serve("all.crl", MakeCrl(issuer_, {.revoked = {revoked_}}));
    server_.Serve("file", content_);
    for (const char* name : {"http_proxy", "all_proxy", "ALL_PROXY", "no_proxy", "NO_PROXY"}) {
      unsetenv(name);
    }
    const std::string port = std::to_string(proxy_.port());
    setenv("https_proxy", ("http://anna:secret@proxy.test:" + port).c_str(), 1);
  }

  TestCertificate IssueLeaf() const {
    return issuer_.Issue({.crl_urls = {authority_.HttpUrl("/all.crl")}});
  }
  Program StartProgram() const { return {GetParam(), data_.path(), dns_.port(), issuer_}; }

  const std::string content_ = std::string(300'000, 'x') + "end";
  const Nginx authority_;
  const TestCertificate issuer_ = TestCertificate::Root();
  const TestCertificate good_ = IssueLeaf();
  const TestCertificate revoked_ = IssueLeaf();
  const Nginx server_{{.certificates = good_.ChainPem(),
                       .key = good_.KeyPem(),
                       .directives = "location /slow { limit_rate 1k; alias $folder/www/file; }"}};
  const Squid proxy_{{.user = "anna", .password = "secret"}};
  const dns_client::Dnsmasq dns_{{"--host-record=proxy.test,127.0.0.1"}};
  const TemporaryFolder data_;
};

INSTANTIATE_TEST_SUITE_P(, Road, testing::Bool(),
                         [](const auto& info) { return info.param ? "OwnStack" : "Libcurl"; });

TEST_P(Road, LeadsThroughEverythingIntoAFile) {
  EXPECT_EQ(StartProgram().Download(server_.HttpsUrl("/file"), "first"), 200);
  EXPECT_TRUE(data_.Read("first") == content_);
  const std::vector<Squid::Request> tunnels = proxy_.Requests(1);
  ASSERT_FALSE(tunnels.empty());
  EXPECT_EQ(tunnels.front().method, "CONNECT");

  // The next run of the program finds the list on the disk.
  const Nginx impostor({.certificates = revoked_.ChainPem(), .key = revoked_.KeyPem()});
  impostor.Serve("file", content_);
  EXPECT_EQ(StartProgram().Download(impostor.HttpsUrl("/file"), "second"), eInvalidPeerCertificate);
  EXPECT_EQ(data_.Read("second"), "");
  EXPECT_EQ(authority_.Requests(1).size(), 1u);
  WaitFor([] { return host::Module().CanUnload(); });
}

// OXU_TEST_ROUNDS=1000 for a long run.
TEST_P(Road, CanBeBuiltAndTornDownAgainAndAgain) {
  const char* const wanted = std::getenv("OXU_TEST_ROUNDS");
  const int rounds = wanted ? std::atoi(wanted) : 20;
  const auto round = [&](bool finishes_one) {
    const auto unfinished = MakeObject<Completion>();
    {
      Program program = StartProgram();
      const auto request = program.Start(server_.HttpsUrl("/slow"), "slow", unfinished.get());
      if (finishes_one) {
        EXPECT_EQ(program.Download(server_.HttpsUrl("/file"), "file"), 200);
      }
      request->Cancel();
    }
    // On libcurl a request keeps its client until it has ended, also beyond the host's end.
    WaitFor([] { return host::Module().CanUnload(); });
    EXPECT_EQ(unfinished->calls, 1);
  };

  round(true);  // the libraries below keep a few things for good
  const std::ptrdiff_t threads = CountEntries("/proc/self/task");
  const std::ptrdiff_t descriptors = CountEntries("/proc/self/fd");
  for (int count = 0; count < rounds && !HasFailure(); ++count) round(count % 2 == 0);
  WaitFor([&] { return CountEntries("/proc/self/task") <= threads; });  // the last may be leaving
  EXPECT_LE(CountEntries("/proc/self/fd"), descriptors);
}

}  // namespace
}  // namespace network_services::http_client
