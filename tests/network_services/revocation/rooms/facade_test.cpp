// The walk of the callback facade, over a client that answers as the test says.
#include <thread>

#include "fixture.h"
#include "network_services/revocation/facade/cert_revoke_facade.h"
#include "support/revocation/check_outcome.h"

namespace network_services::certificate_revocation_checker {
namespace {

using namespace http_client;

// Reports when the test or a cancellation says so, whichever is first.
class PendingDownload : public Implements<IAsyncRequest> {
 public:
  explicit PendingDownload(IRevocationRequestCallback* callback) : callback_(callback) {}

  void Report(result_t outcome) {
    if (reported_.exchange(true)) return;
    const ObjectPtr<IRevocationRequestCallback> callback = std::move(callback_);
    if (Failed(outcome)) return callback->OnRevokationRequestFailed(outcome);
    callback->OnRevokationRequestCompleted(static_cast<CertificateStatus>(outcome));
  }
  result_t Cancel() override { return Report(eCancelled), sOk; }
  result_t Wait() override { return eNotImplemented; }
  result_t WaitFor(duration_t) override { return eNotImplemented; }

 private:
  std::atomic<bool> reported_ = false;
  ObjectPtr<IRevocationRequestCallback> callback_;
};

// It is the factory of its factory, and that of its clients too.
class ScriptedClient : public Implements<IObjectFactory, IHttpClientFactory, IHttpRequestSender,
                                         ICertStatusRequester> {
 public:
  static constexpr result_t kPending = 100, kCantStart = 101;

  std::map<std::string, result_t> answers;  // by URL, or "staple"; others are good
  std::string asked;
  ObjectPtr<PendingDownload> pending;
  std::function<void()> while_starting = [] {};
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

  result_t TryToRequestCertStatusUsingOcspAsync(ICertRevokeCache*, const RevocationRequestSettings&,
                                                const HttpRequestParams&, string_view_t url, X509*,
                                                X509*, X509_STORE*, STACK_OF(X509) *, datetime_t,
                                                IRevocationRequestCallback* callback,
                                                IAsyncRequest** request) override {
    return Ask(url, callback, request);
  }
  result_t TryToRequestCertStatusUsingCrlAsync(ICertRevokeCache*, const RevocationRequestSettings&,
                                               const HttpRequestParams&, X509*, X509_STORE*,
                                               STACK_OF(X509) *, string_view_t url, datetime_t,
                                               IRevocationRequestCallback* callback,
                                               IAsyncRequest** request) override {
    return Ask(url, callback, request);
  }
  result_t CheckOcspStapplingStatus(ICertRevokeCache*, oxu::byte_range_t, const std::vector<X509*>&,
                                    datetime_t, X509_STORE*,
                                    IRevocationRequestCallback* callback) override {
    return Ask("staple", callback, nullptr);
  }

 private:
  result_t Ask(std::string_view url, IRevocationRequestCallback* callback,
               IAsyncRequest** request) {
    asked += std::string(url) + " ";
    const result_t answer = answers[std::string(url)];
    if (answer == kCantStart) return eOutOfMemory;
    pending = MakeObject<PendingDownload>(callback);
    while_starting();
    if (answer != kPending) return pending->Report(answer), sFalse;
    *request = ObjectPtr(pending).relinquish();
    return sOk;
  }
};

class CallbackFacade : public CacheFixture {
 protected:
  CallbackFacade() {
    services_.locator->Set(ObjectPtr<ICertRevokeCache>(cache_));
    services_.locator->Set(ObjectPtr<IHttpsErrorSink>(errors_));
    services_.locator->Set(ObjectPtr<IObjectFactory>(client_));
    facade_ = MakeObject<CertRevokeFacade>(
        locator(), [](IServiceLocator* locator, clsid_t, IObjectFactory** out) {
          return locator->GetInterface(IObjectFactory::Id, 0, reinterpret_cast<void**>(out));
        });
  }
  ~CallbackFacade() override {
    WaitForTeardowns();
    services_.locator->Set(ObjectPtr<ICertRevokeCache>());
  }

  result_t Start(
      CheckPolicy policy = kRevocationFull, std::string_view stapled = "",
      std::function<void()> in_callback = [] {}) {
    outcome_ = MakeObject<CheckOutcome>(std::move(in_callback));
    return facade_->CheckCertificatesRevocation(&settings_, "https://me:secret@server.test/a",
                                                chain_.der(), BytesOf(stapled), policy, TestTime(),
                                                outcome_.get(), request_.Ref());
  }

  const TestChain chain_{
      TestCertificate::Root("Root", {.ocsp_urls = {"root:ocsp"}, .crl_urls = {"root:crl"}})
          .IssueCa("Issuer", {.crl_urls = {"issuer"}})
          .Issue({.ocsp_urls = {"o1", "o2"}, .crl_urls = {"c1", "c2"}})};
  const ObjectPtr<ScriptedClient> client_ = MakeObject<ScriptedClient>();
  const ObjectPtr<RevocationErrors> errors_ = MakeObject<RevocationErrors>();
  ObjectPtr<CertRevokeFacade> facade_;
  RevocationRequestSettings settings_;
  ObjectPtr<CheckOutcome> outcome_;
  ObjectPtr<IAsyncRequest> request_;
};

TEST_F(CallbackFacade, WalksTheSourcesInOrder) {
  constexpr result_t kDown = eCouldntConnect;
  const struct {
    CheckPolicy policy;
    const char* stapled;
    std::map<std::string, result_t> answers;
    const char* asked;
    result_t outcome;
    std::vector<result_t> reported;
  } kCases[] = {
      {7, "", {}, "issuer o1 ", kGood, {}},
      {0, "s", {}, "", kGood, {}},
      {1, "s", {}, "o1 ", kGood, {}},
      {2, "s", {}, "staple ", kGood, {}},
      {4, "", {}, "issuer c1 ", kGood, {}},
      {7, "s", {}, "staple issuer o1 ", kGood, {}},
      {7, "s", {{"staple", kDown}}, "staple ", kDown, {kDown}},
      {7,
       "s",
       {{"staple", eOcspResponseHasExpired}},
       "staple issuer o1 ",
       kGood,
       {eOcspResponseHasExpired}},
      {2,
       "s",
       {{"staple", eOcspResponseHasExpired}},
       "staple ",
       eOcspResponseHasExpired,
       {eOcspResponseHasExpired}},
      {7, "s", {{"staple", kRevoked}}, "staple ", kRevoked, {eServerCertificateIsRevoked}},
      {7, "", {{"issuer", kRevoked}}, "issuer ", kRevoked, {eServerCertificateIsRevoked}},
      {7, "", {{"issuer", kDown}}, "issuer ", kDown, {kDown}},
      {7, "", {{"o1", kRevoked}}, "issuer o1 ", kRevoked, {eCertificateUntrustedByOscp}},
      {7, "", {{"o1", kUnknown}}, "issuer o1 ", kUnknown, {}},
      {7, "", {{"o1", kDown}}, "issuer o1 o2 ", kGood, {kDown}},
      {7, "", {{"o1", eCancelled}}, "issuer o1 ", eCancelled, {eCancelled}},
      {7, "", {{"o1", ScriptedClient::kCantStart}}, "issuer o1 ", eOutOfMemory, {}},
      {1, "", {{"o1", kDown}, {"o2", eTimeout}}, "o1 o2 ", eTimeout, {kDown, eTimeout}},
      {7, "", {{"issuer", eNotInitialized}}, "issuer ", eUnexpected, {eUnexpected}},
      {7,
       "",
       {{"o1", kDown}, {"o2", kDown}, {"c1", kDown}, {"c2", eCrlHasExpired}},
       "issuer o1 o2 c1 c2 ",
       eCrlHasExpired,
       {kDown, kDown, kDown, eCrlHasExpired}},
  };
  for (const auto& row : kCases) {
    SCOPED_TRACE(&row - kCases);
    client_->answers = row.answers;
    ASSERT_EQ(Start(row.policy, row.stapled), sOk);
    ASSERT_EQ(request_->WaitFor(0), sOk);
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

TEST_F(CallbackFacade, CancelsADownloadThatFollowedACachedAnswer) {
  client_->answers["o1"] = ScriptedClient::kPending;
  ASSERT_EQ(Start(), sOk);
  EXPECT_EQ(request_->WaitFor(0), sFalse);
  request_->Cancel();
  EXPECT_EQ(request_->WaitFor(0), sOk);
  EXPECT_EQ(outcome_->Wait(), eCancelled);
}

TEST_F(CallbackFacade, CancelsADownloadThatIsJustStarting) {
  client_->answers = {{"issuer", ScriptedClient::kPending}, {"o1", ScriptedClient::kPending}};
  ASSERT_EQ(Start(), sOk);
  client_->while_starting = [&] { std::thread([&] { request_->Cancel(); }).join(); };
  ObjectPtr(client_->pending)->Report(kGood);
  ASSERT_EQ(request_->WaitFor(0), sOk);
  EXPECT_EQ(outcome_->Wait(), eCancelled);
}

TEST_F(CallbackFacade, EndsItsChecksWhenItIsReleased) {
  client_->answers["o1"] = ScriptedClient::kPending;
  ASSERT_EQ(Start(), sOk);
  request_.reset();
  facade_.reset();
  ASSERT_TRUE(outcome_->has_come());
  EXPECT_EQ(outcome_->Wait(), eCancelled);
}

TEST_F(CallbackFacade, MayBeReleasedByTheCallback) {
  ASSERT_EQ(Start(kRevocationFull, "", [&] { facade_.reset(); }), sOk);
  EXPECT_EQ(outcome_->Wait(), kGood);
}

TEST_F(CallbackFacade, ReportsOnceWhenAnAnswerMeetsACancellation) {
  client_->answers = {{"issuer", ScriptedClient::kPending}, {"o1", ScriptedClient::kPending}};
  for (int round = 0; round < 200; ++round) {
    std::atomic<int> calls = 0;
    ASSERT_EQ(Start(kRevocationFull, "", [&] { ++calls; }), sOk);
    std::thread answer([download = client_->pending] { download->Report(kGood); });
    request_->Cancel();
    answer.join();
    ASSERT_EQ(request_->WaitFor(0), sOk);
    ASSERT_EQ(outcome_->Wait(), eCancelled);
    ASSERT_EQ(calls, 1);
  }
}

}  // namespace
}  // namespace network_services::certificate_revocation_checker
