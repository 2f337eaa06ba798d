// The walk of the callback facade, over a client that answers as the test says.
#include <future>
#include <thread>

#include "fixture.h"
#include "network_services/revocation/facade/cert_revoke_facade.h"
#include "support/revocation/check_outcome.h"

namespace network_services::certificate_revocation_checker {
namespace {

using namespace http_client;

// Ends when the test or a cancellation says so, whichever is first.
class ScriptedDownload : public Implements<IAsyncRequest> {
 public:
  explicit ScriptedDownload(const StatusDownload& download)
      : answer_(download.answer), handler_(download.handler) {}

  void End(result_t result, std::string_view body = {}) {
    if (ended_.exchange(true)) return;
    const ObjectPtr<IHttpRequestCallbackA> handler = std::move(handler_);
    if (Failed(result)) return void(handler->RequestCompleted(result, nullptr));
    std::uint32_t written = 0;
    answer_->Write(body.data(), static_cast<std::uint32_t>(body.size()), &written);
    const std::string_view type =
        body_is_list ? "application/pkix-crl" : "application/ocsp-response";
    HttpResponseView response;
    response.contentType = {type.data(), type.data() + type.size()};
    response.statusCode = 200;
    handler->RequestCompleted(sOk, &response);
  }
  result_t Cancel() override { return End(eCancelled), sOk; }
  result_t Wait() override { return eNotImplemented; }
  result_t WaitFor(duration_t) override { return eNotImplemented; }

  bool body_is_list = false;

 private:
  std::atomic<bool> ended_ = false;
  const ObjectPtr<IIO> answer_;
  ObjectPtr<IHttpRequestCallbackA> handler_;
};

// It is the factory of its factory, and that of its clients too.
class ScriptedClient : public Implements<IObjectFactory, IHttpClientFactory, IHttpRequestSender,
                                         IStatusDownloader> {
 public:
  struct Reply {
    result_t result = sOk;
    std::string body;
  };
  static constexpr result_t kPending = 100, kCantStart = 101;

  std::function<Reply(std::string url)> reply;
  std::string asked;
  std::promise<ObjectPtr<ScriptedDownload>> pending;
  std::vector<HttpClientConfig> configs;

  result_t CreateInstance(IServiceLocator*, iid_t id, void** out) override {
    return QueryInterface(id, out);
  }
  result_t CreateHttpClient(const HttpClientConfig& config, IHttpRequestSender** client) override {
    configs.push_back(config);
    return QueryInterface(IHttpRequestSender::Id, reinterpret_cast<void**>(client));
  }
  result_t SendRequestAsync(TextRange, const HttpRequestParamsBase&, RequestType, IIO*, IIO*,
                            IHttpRequestCallbackA*, IHttpAsyncOperation2**) override {
    return eNotImplemented;
  }

  result_t StartDownload(const StatusDownload& download, IAsyncRequest** request) override {
    const std::string url(download.url.substr(std::strlen("http://")));
    asked += url + " ";
    const auto [result, body] = reply(url);
    if (result == kCantStart) return eOutOfMemory;
    const auto started = MakeObject<ScriptedDownload>(download);
    started->body_is_list = download.type == RequestType::kGet;
    *request = ObjectPtr<IAsyncRequest>(started).relinquish();
    if (result != kPending) return started->End(result, body), sOk;
    pending.set_value(started);
    return sOk;
  }
};

class CallbackFacade : public CacheFixture {
 protected:
  CallbackFacade() {
    services_.locator->Set(ObjectPtr<IHttpsErrorSink>(errors_));
    services_.locator->Set(ObjectPtr<IObjectFactory>(client_));
    Restart();
  }
  ~CallbackFacade() override {
    WaitForTeardowns();
    services_.locator->Set(ObjectPtr<ICertRevokeCache>());
  }

  // With an empty cache.
  void Restart() {
    facade_.reset();
    storage_->values.clear();
    Reopen();
    services_.locator->Set(ObjectPtr<ICertRevokeCache>(cache_));
    facade_ = MakeObject<CertRevokeFacade>(
        locator(), [](IServiceLocator* locator, clsid_t, IObjectFactory** out) {
          return locator->GetInterface(IObjectFactory::Id, 0, reinterpret_cast<void**>(out));
        });
  }

  // What a source of that name says, if it isn't down.
  ScriptedClient::Reply Say(const std::string& url, result_t answer) const {
    if (answer > kUnknown || Failed(answer)) return {answer, {}};
    const bool revoked = answer == kRevoked;
    if (url == "issuer") return {sOk, MakeCrl(root_, {.revoked = Only(revoked, issuer_)})};
    if (url[0] == 'c') return {sOk, MakeCrl(issuer_, {.revoked = Only(revoked, leaf_)})};
    return {sOk, MakeOcspAnswer(leaf_, {.status = static_cast<OcspOptions::Status>(answer)})};
  }
  static std::vector<TestCertificate> Only(bool revoked, const TestCertificate& certificate) {
    return revoked ? std::vector{certificate} : std::vector<TestCertificate>();
  }

  result_t Start(
      CheckPolicy policy = kRevocationFull, std::string_view stapled = "",
      std::function<void()> in_callback = [] {}) {
    outcome_ = MakeObject<CheckOutcome>(std::move(in_callback));
    return facade_->CheckCertificatesRevocation(&settings_, "https://me:secret@server.test/a",
                                                chain_.der(), BytesOf(stapled), policy, TestTime(),
                                                outcome_.get(), request_.Ref());
  }
  // And waits until a download has begun that doesn't end.
  ObjectPtr<ScriptedDownload> StartPending(std::function<void()> in_callback = [] {}) {
    client_->pending = {};
    client_->reply = [](const std::string&) {
      return ScriptedClient::Reply{ScriptedClient::kPending, {}};
    };
    EXPECT_EQ(Start(kRevocationOcsp, "", std::move(in_callback)), sOk);
    return client_->pending.get_future().get();
  }

  const TestCertificate root_ = TestCertificate::Root(
      "Root", {.ocsp_urls = {"http://root:ocsp"}, .crl_urls = {"http://root:crl"}});
  const TestCertificate issuer_ = root_.IssueCa("Issuer", {.crl_urls = {"http://issuer"}});
  const TestCertificate leaf_ = issuer_.Issue(
      {.ocsp_urls = {"http://o1", "http://o2"}, .crl_urls = {"http://c1", "http://c2"}});
  const TestChain chain_{leaf_};
  const ObjectPtr<ScriptedClient> client_ = MakeObject<ScriptedClient>();
  const ObjectPtr<RevocationErrors> errors_ = MakeObject<RevocationErrors>();
  ObjectPtr<CertRevokeFacade> facade_;
  RevocationRequestSettings settings_;
  ObjectPtr<CheckOutcome> outcome_;
  ObjectPtr<IAsyncRequest> request_;
};

TEST_F(CallbackFacade, WalksTheSourcesInOrder) {
  constexpr result_t kDown = eCouldntConnect;
  const std::string good = MakeOcspAnswer(leaf_),
                    revoked = MakeOcspAnswer(leaf_, {.status = OcspOptions::kRevoked}),
                    forged = MakeOcspAnswer(leaf_, {.signer = leaf_}),
                    old = MakeOcspAnswer(leaf_, {.this_update = -8 * 24h, .next_update = {}});
  const struct {
    CheckPolicy policy;
    std::string stapled;
    std::map<std::string, result_t> answers;
    const char* asked;
    result_t outcome;
    std::vector<result_t> reported;
  } kCases[] = {
      {7, "", {}, "issuer o1 ", kGood, {}},
      {0, good, {}, "", kGood, {}},
      {1, good, {}, "o1 ", kGood, {}},
      {2, good, {}, "", kGood, {}},
      {4, "", {}, "issuer c1 ", kGood, {}},
      {7, good, {}, "issuer ", kGood, {}},
      {7, forged, {}, "", eUntrustedOscpSignature, {eUntrustedOscpSignature}},
      {7, old, {}, "issuer o1 ", kGood, {eOcspResponseHasExpired}},
      {2, old, {}, "", eOcspResponseHasExpired, {eOcspResponseHasExpired}},
      {7, revoked, {}, "", kRevoked, {eServerCertificateIsRevoked}},
      {7, "", {{"issuer", kRevoked}}, "issuer ", kRevoked, {eServerCertificateIsRevoked}},
      {7, "", {{"issuer", kDown}}, "issuer ", kDown, {kDown}},
      {7, "", {{"o1", kRevoked}}, "issuer o1 ", kRevoked, {eCertificateUntrustedByOscp}},
      {7, "", {{"o1", kUnknown}}, "issuer o1 ", kUnknown, {}},
      {7, "", {{"o1", kDown}}, "issuer o1 o2 ", kGood, {kDown}},
      {7, "", {{"o1", eCancelled}}, "issuer o1 ", eCancelled, {eCancelled}},
      {7, "", {{"o1", ScriptedClient::kCantStart}}, "issuer o1 o2 ", kGood, {eOutOfMemory}},
      {1, "", {{"o1", kDown}, {"o2", eTimeout}}, "o1 o2 ", eTimeout, {kDown, eTimeout}},
      {7, "", {{"issuer", eNotInitialized}}, "issuer ", eUnexpected, {eUnexpected}},
      {7,
       "",
       {{"o1", kDown}, {"o2", kDown}, {"c1", kDown}, {"c2", eTimeout}},
       "issuer o1 o2 c1 c2 ",
       eTimeout,
       {kDown, kDown, kDown, eTimeout}},
  };
  for (const auto& row : kCases) {
    SCOPED_TRACE(&row - kCases);
    Restart();
    client_->reply = [&](const std::string& url) {
      const auto found = row.answers.find(url);
      return Say(url, found == row.answers.end() ? kGood : found->second);
    };
    ASSERT_EQ(Start(row.policy, row.stapled), sOk);
    ASSERT_EQ(request_->Wait(), sOk);
    EXPECT_EQ(outcome_->Wait(), row.outcome);
    EXPECT_EQ(std::exchange(client_->asked, {}), row.asked);
    std::vector<result_t> reported;
    for (const HttpsErrorReport& report : errors_->Take()) {
      reported.push_back(report.code);
      EXPECT_EQ(report.host, "server.test");
    }
    EXPECT_EQ(reported, row.reported);
  }
  EXPECT_FALSE(services_.tracer->Contains("secret"));
}

TEST_F(CallbackFacade, HasOneHarmlessClientForEachStrategy) {
  for (const std::uint32_t strategy : {0, 1, 0, 1}) {
    settings_.impersonationStrategy = strategy;
    ASSERT_EQ(Start(), sOk);
  }
  ASSERT_EQ(client_->configs.size(), 2u);
  EXPECT_EQ(client_->configs[1].impersonationStrategy, 1u);
  EXPECT_FALSE(client_->configs[1].tlsConfig.checkCertificateRevocation);
  EXPECT_EQ(client_->configs[1].redirectProtocols, kRedirectToHttp | kRedirectToHttps);

  settings_.impersonationStrategy = 2;
  EXPECT_EQ(Start(), eInvalidArgument);
  EXPECT_FALSE(outcome_->has_come());
}

TEST_F(CallbackFacade, RefusesChainsThatItCantRead) {
  const auto outcome = MakeObject<CheckOutcome>();
  const oxu::byte_range_t damaged[] = {chain_.der()[0], BytesOf("rubbish")};
  EXPECT_TRUE(Failed(facade_->CheckCertificatesRevocation({}, outcome.get(), nullptr)));
  EXPECT_TRUE(
      Failed(facade_->CheckCertificatesRevocation({damaged, damaged + 2}, outcome.get(), nullptr)));
  EXPECT_FALSE(outcome->has_come());
}

TEST_F(CallbackFacade, TellsTheCallerOfACancellationAtOnce) {
  const auto download = StartPending();
  EXPECT_EQ(request_->WaitFor(0), sFalse);
  request_->Cancel();
  EXPECT_EQ(request_->WaitFor(0), sOk);
  EXPECT_EQ(outcome_->Wait(), eCancelled);
}

TEST_F(CallbackFacade, EndsItsChecksWhenItIsReleased) {
  const auto download = StartPending();
  request_.reset();
  facade_.reset();
  ASSERT_TRUE(outcome_->has_come());
  EXPECT_EQ(outcome_->Wait(), eCancelled);
}

TEST_F(CallbackFacade, MayBeReleasedByTheCallback) {
  ASSERT_EQ(Start(kRevocationNone, "", [&] { facade_.reset(); }), sOk);
  ASSERT_TRUE(outcome_->has_come()) << "nothing was to be downloaded";
  EXPECT_EQ(outcome_->Wait(), kGood);
}

TEST_F(CallbackFacade, ReportsOnceWhenAnAnswerMeetsACancellation) {
  const std::string good = MakeOcspAnswer(leaf_);
  for (int round = 0; round < 200; ++round) {
    std::atomic<int> calls = 0;
    const auto download = StartPending([&] { ++calls; });
    std::thread answer([&] { download->End(sOk, good); });
    request_->Cancel();
    answer.join();
    ASSERT_EQ(request_->Wait(), sOk);
    const result_t outcome = outcome_->Wait();
    ASSERT_TRUE(outcome == eCancelled || outcome == kGood) << outcome;
    ASSERT_EQ(calls, 1);
    Restart();
  }
}

}  // namespace
}  // namespace network_services::certificate_revocation_checker
