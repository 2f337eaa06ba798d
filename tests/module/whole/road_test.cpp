// The road of one request through all that it meets: the selector, either stack, a proxy that the
// environment names, the module's DNS client, TLS, revocation with its cache, and a file.
#include <algorithm>
#include <condition_variable>
#include <cstdlib>
#include <mutex>
#include <optional>

#include <gtest/gtest.h>
#include <openssl/crypto.h>

#include <oxu/dns_client/resolver.h>
#include <oxu/host/host.h>
#include <oxu/network_services/http/http_client_factory.h>
#include <oxu/runtime/file_io.h>

#include "support/dns/dnsmasq.h"
#include "support/dns/scripted_dns_server.h"
#include "support/revocation/status_answers.h"
#include "support/servers/nginx.h"
#include "support/servers/scripted_server.h"
#include "support/servers/squid.h"
#include "support/wait_for.h"

namespace network_services::http_client {
namespace {

using namespace oxu;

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
    host_.Provide<dns_client::IDnsServerList>(MakeObject<dns_client::FakeDnsServerList>(dns_port));
    const std::vector<std::uint8_t> der = root.Der();
    const CertificateBlob trusted{der, kCertificateDer};
    HttpClientConfig config;
    config.caCertificates = {&trusted, &trusted + 1};
    config.dnsUsage = kDnsClientAlsoForProxy;
    config.flags |= kDisableFallbackToSystemDnsResolver;
    config.tlsConfig.checkCertificateRevocation = true;
    ThrowIfFailed(host_.Get<IHttpClientFactory3>()->CreateHttpClientEx(config, client_.Ref()));
    ObjectPtr<IHttpClientRedirectProtocols> only_on_libcurl;
    EXPECT_EQ(Failed(QueryInterface(client_.get(), only_on_libcurl)), own_stack);
  }

  ObjectPtr<IHttpRequestSender4> client() const { return client_; }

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

// The parameter: whether it is the module's own stack.
class Road : public testing::TestWithParam<bool> {
 protected:
  Road() {
    for (const char* name : {"http_proxy", "all_proxy", "ALL_PROXY", "no_proxy", "NO_PROXY"}) {
      unsetenv(name);
    }
    const std::string port = std::to_string(proxy_.port());
    setenv("https_proxy", ("http://anna:secret@proxy.test:" + port).c_str(), 1);
  }

  const host::Module module_;
  const std::string content_ = std::string(300'000, 'x') + "end";
  const TestCertificate issuer_ = TestCertificate::Root();
  const Squid proxy_{{.user = "anna", .password = "secret"}};
};

constexpr auto kNameOfStack = [](const auto& info) { return info.param ? "OwnStack" : "Libcurl"; };
INSTANTIATE_TEST_SUITE_P(, Road, testing::Bool(), kNameOfStack);

TEST_P(Road, LeadsThroughEverythingIntoAFile) {
  const dns_client::Dnsmasq dns({"--host-record=proxy.test,127.0.0.1"});
  Nginx authority;
  const TestCertificate good = issuer_.Issue({.crl_urls = {authority.HttpUrl("/all.crl")}});
  const TestCertificate revoked = issuer_.Issue({.crl_urls = {authority.HttpUrl("/all.crl")}});
  authority.Serve("all.crl", MakeCrl(issuer_, {.revoked = {revoked}}));
  const TemporaryFolder data;
  const auto run_program = [&](const TestCertificate& shown, const std::string& file) {
    const Nginx server({.certificates = shown.ChainPem(), .key = shown.KeyPem()});
    server.Serve("file", content_);
    const result_t outcome = Program(GetParam(), data.path(), dns.port(), issuer_)
                                 .Download(server.HttpsUrl("/file"), file);
    WaitFor([&] { return module_.CanUnload(); });  // so nothing is remembered but on the disk
    return outcome;
  };

  EXPECT_EQ(run_program(good, "first"), 200);
  EXPECT_TRUE(data.Read("first") == content_);
  EXPECT_TRUE(std::ranges::any_of(proxy_.Requests(1), [](const Squid::Request& request) {
    return request.method == "CONNECT";
  }));
  EXPECT_EQ(authority.Requests(1).size(), 1u);

  authority.Stop();
  EXPECT_EQ(run_program(revoked, "second"), eInvalidPeerCertificate);
  EXPECT_EQ(data.Read("second"), "");
  EXPECT_EQ(run_program(good, "third"), 200);
}

// Where a request is when its host ends.
enum class Place { kJustSent, kNameLookup, kHandshake, kRevocationList, kBody };

// Keeps the servers waiting at one place.
class Barrier {
 public:
  void CloseAt(Place place) {
    const std::lock_guard lock(mutex_);
    closed_at_ = place;
    reached_ = false;
  }
  void Open(bool servers_answer) {
    const std::lock_guard lock(mutex_);
    if (!servers_answer) failing_at_ = closed_at_;
    closed_at_.reset();
    opened_.notify_all();
  }
  bool reached() const { return reached_; }

  // False when the server shall give up here.
  bool Pass(Place place) {
    std::unique_lock lock(mutex_);
    if (closed_at_ == place) reached_ = true;
    opened_.wait(lock, [&] { return closed_at_ != place; });
    return failing_at_ != place;
  }

 private:
  std::mutex mutex_;
  std::condition_variable opened_;
  std::optional<Place> closed_at_;
  std::optional<Place> failing_at_;
  std::atomic<bool> reached_ = false;
};

// What becomes of that request.
enum class Fate {
  kAwaited,            // the program lets it finish
  kCancelled,          // and doesn't wait for it
  kAnsweredMeanwhile,  // the servers go on while the host ends
  // After the host's end:
  kAnswered,
  kAnsweredToKeptClient,
  kRevoked,
  kDropped,
};

class Rounds : public Road {
 protected:
  // A program starts, sends a request, and ends when that has come to `place`.
  void Round(Place place, Fate fate) {
    SCOPED_TRACE(testing::Message()
                 << "place " << static_cast<int>(place) << ", fate " << static_cast<int>(fate));
    Barrier barrier;
    const dns_client::ScriptedDnsServer dns([&](const dns_client::ReceivedQuery& query) {
      constexpr std::uint8_t kNoSuchName = 3;
      return std::vector<dns_client::ScriptedDnsServer::Datagram>{
          {barrier.Pass(Place::kNameLookup) ? query.Answer({"127.0.0.1"})
                                            : query.Answer({}, 0, kNoSuchName)}};
    });
    std::string list;
    const ScriptedServer authority([&](ScriptedServer::Connection& peer) {
      if (!peer.ReadRequest() || !barrier.Pass(Place::kRevocationList)) return;
      peer.Send(HttpAnswer(200, list, "Content-Type: application/pkix-crl\r\n"));
    });
    const TestCertificate leaf = issuer_.Issue({.crl_urls = {authority.Url("/all.crl")}});
    list = fate == Fate::kRevoked ? MakeCrl(issuer_, {.revoked = {leaf}}) : MakeCrl(issuer_);
    const ScriptedServer::Tls tls{leaf.ChainPem(), leaf.KeyPem()};
    const std::string answer = HttpAnswer(200, content_);
    const ScriptedServer server([&](ScriptedServer::Connection& peer) {
      if (!barrier.Pass(Place::kHandshake) || !peer.StartTls(tls) || !peer.ReadRequest()) return;
      peer.Send(answer.substr(0, answer.size() / 2));
      if (barrier.Pass(Place::kBody)) peer.Send(answer.substr(answer.size() / 2));
    });
    barrier.CloseAt(place == Place::kJustSent ? Place::kBody : place);

    const TemporaryFolder data;
    const auto completion = MakeObject<Completion>();
    ObjectPtr<IHttpRequestSender4> kept;
    {
      Program program(GetParam(), data.path(), dns.port(), issuer_);
      const auto request = program.Start("https://127.0.0.1:" + std::to_string(server.port()),
                                         "file", completion.get());
      if (place != Place::kJustSent) WaitFor([&] { return barrier.reached(); });
      if (place == Place::kBody) WaitFor([&] { return !data.Read("file").empty(); });
      if (fate != Fate::kRevoked) {
        EXPECT_EQ(completion->calls, 0);
      }
      if (fate == Fate::kAwaited || fate == Fate::kAnsweredMeanwhile) barrier.Open(true);
      if (fate == Fate::kAwaited) request->Wait();
      if (fate == Fate::kCancelled) request->Cancel();
      if (fate == Fate::kAnsweredToKeptClient) kept = program.client();
    }
    // The own stack cancels what runs when its client goes. On libcurl a request keeps its client.
    const bool ended_with_client = GetParam() && !kept;
    if (ended_with_client) {
      EXPECT_EQ(completion->calls, 1);
    }
    const auto has_ended = [&] { return completion->calls != 0; };
    // On libcurl a lookup isn't interrupted.
    if (fate == Fate::kCancelled && place > Place::kNameLookup) WaitFor(has_ended);
    barrier.Open(fate != Fate::kDropped);
    WaitFor(has_ended);
    kept.reset();
    WaitFor([&] { return module_.CanUnload(); });

    EXPECT_EQ(completion->calls, 1);
    const result_t outcome = completion->outcome;
    EXPECT_TRUE(outcome == 200 ? data.Read("file") == content_ : Failed(outcome)) << outcome;
    if (fate == Fate::kAwaited) {
      EXPECT_EQ(outcome, 200);
    } else if (fate == Fate::kRevoked) {
      EXPECT_EQ(data.Read("file"), "");
    } else if (fate == Fate::kAnsweredMeanwhile) {
      // Either may be first.
    } else if (fate == Fate::kCancelled || ended_with_client) {
      EXPECT_EQ(outcome, eCancelled);
    } else if (fate == Fate::kDropped) {
      EXPECT_NE(outcome, 200);
    } else if (place == Place::kBody) {  // before, it may need a service that has ended
      EXPECT_EQ(outcome, 200);
    }
  }
};

INSTANTIATE_TEST_SUITE_P(, Rounds, testing::Bool(), kNameOfStack);

std::ptrdiff_t CountEntries(const char* folder) {
  return std::distance(std::filesystem::directory_iterator(folder), {});
}

// Each case once; OXU_TEST_ROUNDS=1000 for a long run.
TEST_P(Rounds, LeaveNothingBehindWhereverTheHostEnds) {
  std::vector<std::pair<Place, Fate>> cases = {{Place::kJustSent, Fate::kAwaited}};
  for (const Place place : {Place::kJustSent, Place::kNameLookup, Place::kHandshake,
                            Place::kRevocationList, Place::kBody}) {
    for (const Fate fate : {Fate::kCancelled, Fate::kAnsweredMeanwhile, Fate::kAnswered,
                            Fate::kAnsweredToKeptClient, Fate::kDropped}) {
      cases.emplace_back(place, fate);
    }
    if (place != Place::kBody) cases.emplace_back(place, Fate::kRevoked);
  }
  const char* const wanted = std::getenv("OXU_TEST_ROUNDS");
  const std::size_t rounds = wanted ? std::stoul(wanted) : cases.size();

  Round(Place::kBody, Fate::kAwaited);  // the libraries below keep a few things for good
  const std::ptrdiff_t threads = CountEntries("/proc/self/task");
  const std::ptrdiff_t descriptors = CountEntries("/proc/self/fd");
  for (std::size_t count = 0; count < rounds && !HasFailure(); ++count) {
    const auto [place, fate] = cases[count % cases.size()];
    Round(place, fate);
  }
  WaitFor([&] { return CountEntries("/proc/self/task") <= threads; });  // the last may be leaving
  EXPECT_LE(CountEntries("/proc/self/fd"), descriptors);
}

// For a request that is still in its handshake when `main` returns.
TEST(Exit, LeavesOpenSslWorking) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // a fresh process, which hasn't used it yet
  const auto program = [] {
    static constexpr auto kWorks = [] {
      return OPENSSL_init_crypto(OPENSSL_INIT_LOAD_CRYPTO_STRINGS, nullptr) == 1;
    };
    std::atexit([] { std::_Exit(kWorks() ? 0 : 1); });  // runs after all that are added later
    host::Host{};
    if (kWorks()) std::exit(2);
  };
  EXPECT_EXIT(program(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace network_services::http_client
