// The status of single certificates, as a host asks a client on libcurl for it.
#include <openssl/x509.h>

#include <oxu/network_services/http/http_client_factory.h>
#include <oxu/network_services/revocation/status_requester.h>

#include "pki.h"

namespace network_services::certificate_revocation_checker {
namespace {

using namespace http_client;

// Passes both ways a request can end on to one CheckOutcome, so that a test can wait for a single
// number: a status or a failure.
class RequestOutcome : public Implements<IRevocationRequestCallback, IExtendedRequestInfoCallback> {
 public:
  void OnRevokationRequestCompleted(CertificateStatus status) override {
    outcome_->CertificateChecked(status);
  }
  void OnRevokationRequestFailed(result_t result) override { outcome_->CheckFailed(result); }
  result_t OnExtendedRequestInfo(const ConnectionInfo* connection) override {
    // News of the connection has to come before the outcome, since Ask reads the host as soon as
    // the outcome is there.
    EXPECT_FALSE(has_come());
    asked_host = string_view_t(connection->host);
    return sOk;
  }

  bool has_come() const { return outcome_->has_come(); }
  result_t Wait() const { return outcome_->Wait(); }

  std::string asked_host;

 private:
  const ObjectPtr<CheckOutcome> outcome_ = MakeObject<CheckOutcome>();
};

class StatusRequests : public PkiFixture {
 protected:
  enum Source { kOcsp, kCrl };

  // What a caller lends to a request. Whoever uses it afterwards is caught by the address
  // sanitizer.
  struct Lent {
    // Works on copies, so that freeing them leaves the test's own certificates intact. The leaf
    // needs two certificates above it.
    explicit Lent(const TestCertificate& leaf) : certificate(X509_dup(leaf.x509())) {
      // The order matters: the root gets index 0 and the issuer index 1, where Start looks for it.
      for (X509* const above : {leaf.issuer().issuer().x509(), leaf.issuer().x509()}) {
        X509* const copy = X509_dup(above);
        X509_STORE_add_cert(store, copy);
        // The stack takes over the reference of the copy, while the store has added its own. The
        // destructor therefore releases both containers without freeing anything twice.
        sk_X509_push(checked, copy);
      }
      X509_STORE_add_cert(store, certificate);
    }
    // A copy would free the same raw pointers a second time.
    Lent(const Lent&) = delete;
    ~Lent() {
      sk_X509_pop_free(checked, X509_free);
      X509_STORE_free(store);
      X509_free(certificate);
    }

    X509* const certificate;
    X509_STORE* const store = X509_STORE_new();
    STACK_OF(X509) * const checked = sk_X509_new_null();
  };

  // The requester is another interface of the HTTP client itself, and the returned pointer is what
  // keeps it once the local one is gone.
  ObjectPtr<ICertStatusRequester> MakeClient() const {
    HttpClientConfig config;
    config.serverAuthenticationStrategy = kDontUseCaCertificates;
    ObjectPtr<IHttpRequestSender> client;
    ThrowIfFailed(host_->Make<IHttpClientFactory>(CLSID_AdvancedHttpClientFactoryForUpdaterOld)
                      ->CreateHttpClient(config, client.Ref()));
    ObjectPtr<ICertStatusRequester> requester;
    ThrowIfFailed(oxu::QueryInterface(client.get(), requester));
    return requester;
  }
  ObjectPtr<ICertRevokeCache> cache() const { return host_->Get<ICertRevokeCache>(); }

  // With a client that is released at once.
  result_t Start(Source source, const std::string& url, const Lent& lent, RequestOutcome* outcome,
                 IAsyncRequest** request) const {
    // The temporary client is released at the end of this statement, before anybody waits, so a
    // request has to go on without its caller holding the client. Only OCSP is handed the issuer
    // separately.
    return source == kOcsp
               ? MakeClient()->TryToRequestCertStatusUsingOcspAsync(
                     cache().get(), {}, {}, url, lent.certificate, sk_X509_value(lent.checked, 1),
                     lent.store, lent.checked, TestTime(), outcome, request)
               : MakeClient()->TryToRequestCertStatusUsingCrlAsync(
                     cache().get(), {}, {}, lent.certificate, lent.store, lent.checked, url,
                     TestTime(), outcome, request);
  }
  // Returns the status or the failure. What is lent lives until the outcome has been read.
  result_t Ask(Source source, const std::string& path, const TestCertificate& leaf) {
    const Lent lent(leaf);
    const auto outcome = MakeObject<RequestOutcome>();
    ObjectPtr<IAsyncRequest> request;
    const result_t started = Start(source, server_.Url(path), lent, outcome.get(), request.Ref());
    // There is a request to wait for only if something was started; sFalse without one means that
    // the outcome has already come, as for a status in the cache.
    EXPECT_EQ(started, request ? sOk : sFalse);
    if (request) {
      EXPECT_EQ(request->Wait(), sOk);
    }
    // Once the request has ended, the callback must not be still on its way.
    EXPECT_TRUE(outcome->has_come());
    asked_host_ = outcome->asked_host;
    return outcome->Wait();
  }
  // Asks the host's checker instead of a client, which shows whether both use the same knowledge.
  result_t Check(const TestCertificate& leaf) {
    const auto checker = host_->Make<ICertificatesRevocationChecker>(CLSID_CertRevokeFacade);
    const auto outcome = MakeObject<CheckOutcome>();
    ThrowIfFailed(checker->CheckCertificatesRevocation(TestChain(leaf).der(), {}, kRevocationFull,
                                                       TestTime(), outcome.get(), nullptr));
    return outcome->Wait();
  }

  std::string asked_host_;  // by the last request
};

TEST_F(StatusRequests, ShareWithTheCheckersWhatAnybodyLearns) {
  for (const Source source : {kOcsp, kCrl}) {
    const auto issue = [&](const std::string& path) {
      return source == kOcsp ? Issue({path}) : Issue({}, {path});
    };
    // Each path gets its own answer or list, and a list names just its own leaf, so what is
    // learned from one path can't settle another.
    const auto say = [&](const std::string& path, const TestCertificate& leaf, bool revoked) {
      OcspOptions answer;
      CrlOptions list;
      if (revoked) {
        answer.status = OcspOptions::kRevoked;
        list.revoked = {leaf};
      }
      Reply(path, source == kOcsp ? OcspReply(MakeOcspAnswer(leaf, answer))
                                  : CrlReply(MakeCrl(issuer_, list)));
    };
    const TestCertificate good = issue("/good"), first = issue("/first"), second = issue("/second");
    say("/good", good, false);
    say("/first", first, true);
    say("/second", second, true);
    EXPECT_EQ(Ask(source, "/good", good), kGood);
    EXPECT_EQ(Ask(source, "/first", first), kRevoked);
    // The checker learns this one, the client the two before; below, the roles are swapped and
    // nothing is asked for again.
    EXPECT_EQ(Check(second), kRevoked);
    EXPECT_EQ(Asked(), "/good/first/second");
    EXPECT_EQ(asked_host_, "127.0.0.1");

    EXPECT_EQ(Check(good), kGood);
    EXPECT_EQ(Check(first), kRevoked);
    EXPECT_EQ(Ask(source, "/second", second), kRevoked);
    EXPECT_EQ(Asked(), "");
    // A status from the cache needs no connection, so the host set by the previous Ask is replaced
    // by an empty one.
    EXPECT_EQ(asked_host_, "");
    // The server answers 404 here, which is reported as a failure and not as a status.
    EXPECT_EQ(Ask(source, "/lost", issue("/lost")), eInvalidResult);
    EXPECT_EQ(Asked(), "/lost");
    Restart();
  }
}

TEST_F(StatusRequests, JudgeAStapleForTheLastCertificate) {
  const TestCertificate leaf = Issue({"/o"});
  const Lent lent(leaf);
  const auto judge = [&](const OcspOptions& options) {
    const auto outcome = MakeObject<RequestOutcome>();
    EXPECT_EQ(MakeClient()->CheckOcspStapplingStatus(
                  cache().get(), BytesOf(MakeOcspAnswer(leaf, options)),
                  {root_.x509(), issuer_.x509(), lent.certificate}, TestTime(), lent.store,
                  outcome.get()),
              sOk);
    // The staple is judged within the call, with no request to wait for.
    EXPECT_TRUE(outcome->has_come());
    return outcome->Wait();
  };
  EXPECT_EQ(judge({}), kGood);
  EXPECT_EQ(judge({.next_update = -30min}), eOcspStapplingResponseHasExpired);
  EXPECT_EQ(judge({.status = OcspOptions::kRevoked}), kRevoked);
  // The server has no reply for this path and would send 404, so the status can only come from the
  // revoked staple judged before.
  EXPECT_EQ(Ask(kOcsp, "/o", leaf), kRevoked);
}

// The caller takes back what he has lent, and the news is still taken.
TEST_F(StatusRequests, EndAtOnceWhenCancelledWhileTheDownloadGoesOn) {
  std::promise<std::string> reply;
  // The server reads the request and then blocks until the promise is set. The future is shared
  // because the handler may have to be copied, and to read it more than once.
  ScriptedServer slow([answer = reply.get_future().share()](auto& peer) {
    peer.ReadRequest();
    peer.Send(answer.get());
  });
  const TestCertificate leaf = Issue({slow.Url("/o")});
  const auto cancelled = MakeObject<RequestOutcome>(), patient = MakeObject<RequestOutcome>();
  ObjectPtr<IAsyncRequest> request, other;
  auto lent = std::make_optional<Lent>(leaf);
  ASSERT_EQ(Start(kOcsp, slow.Url("/o"), *lent, cancelled.get(), request.Ref()), sOk);
  slow.Requests(1);
  // The request is still running, so the cancellation below meets a download that has no answer
  // yet.
  EXPECT_EQ(request->WaitFor(0), sFalse);
  request->Cancel();
  // Returns although the server is still holding back its reply.
  EXPECT_EQ(request->Wait(), sOk);
  EXPECT_EQ(cancelled->Wait(), eCancelled);
  // Destroys the first loan before making the second, while the download is still going on.
  lent.emplace(leaf);
  ASSERT_EQ(Start(kOcsp, slow.Url("/o"), *lent, patient.get(), other.Ref()), sOk);
  reply.set_value(OcspReply(MakeOcspAnswer(leaf, {.status = OcspOptions::kRevoked})));
  EXPECT_EQ(patient->Wait(), kRevoked);
  EXPECT_EQ(Check(leaf), kRevoked);
  // The cancelled request, the patient one and the checker together cost one download: the second
  // request joined the first, and the checker used what was kept.
  EXPECT_EQ(slow.Requests().size(), 1u);
}

TEST_F(StatusRequests, StartNothingThatNobodyCouldHearOf) {
  const Lent lent(Issue({}));
  ObjectPtr<IAsyncRequest> request;
  // Without a callback the call is refused before anything is sent.
  EXPECT_EQ(Start(kOcsp, server_.Url("/o"), lent, nullptr, request.Ref()), eInvalidArgument);
  EXPECT_EQ(Asked(), "");
}

TEST_F(StatusRequests, NeedAnIssuerWhomTheCallerTrusts) {
  const TestCertificate stranger = TestCertificate::Root().IssueCa("Stranger");
  const TestCertificate leaf = stranger.Issue({});
  Reply("/o", OcspReply(MakeOcspAnswer(leaf)));
  // This loan belongs to another leaf, so neither the store nor the stack holds the stranger,
  // whose root is a different one too.
  const Lent lent(Issue({}));
  // With no issuer the request is not supported. With the stranger named as issuer the answer is
  // refused, because naming him doesn't make him trusted.
  for (const auto& [issuer, result] :
       {std::pair<X509*, result_t>{nullptr, eNotSupported},
        std::pair<X509*, result_t>{stranger.x509(), eUntrustedOscpSignature}}) {
    const auto outcome = MakeObject<RequestOutcome>();
    ObjectPtr<IAsyncRequest> request;
    MakeClient()->TryToRequestCertStatusUsingOcspAsync(
        cache().get(), {}, {}, server_.Url("/o"), leaf.x509(), issuer, lent.store, lent.checked,
        TestTime(), outcome.get(), request.Ref());
    EXPECT_EQ(outcome->Wait(), result);
  }
}

}  // namespace
}  // namespace network_services::certificate_revocation_checker
