// Both checkers as a host makes them, with their real clients and the kit's cache.
#include <fstream>

#include <openssl/bn.h>
#include <openssl/x509.h>

#include <oxu/key_value_storage/key_value_service.h>
#include <oxu/network_services/revocation/revocation_cache.h>
#include <oxu/network_services/tls/tls_services.h>

#include "pki.h"
#include "support/wait_for.h"

namespace network_services::certificate_revocation_checker {
namespace {

constexpr OcspOptions::Status kSaysRevoked = OcspOptions::kRevoked;

// The parameter: whether it is the facade of the module's own stack.
class RevocationChecker : public PkiFixture, public testing::WithParamInterface<bool> {
 protected:
  template <class T>
  static T Either(T on_curl, T on_asio) {
    return GetParam() ? on_asio : on_curl;
  }

  ObjectPtr<ICertificatesRevocationChecker2> MakeChecker() const {
    return host_->Make<ICertificatesRevocationChecker2>(
        Either(CLSID_CertRevokeFacade, CLSID_AsyncCertRevokeFacade));
  }

  struct Options {
    std::chrono::seconds time = 0s;
    std::string stapled = {};
    CheckPolicy policy = kRevocationFull;
  };
  ObjectPtr<IAsyncRequest> Start(ICertificatesRevocationChecker2& checker,
                                 const TestCertificate& leaf, CheckOutcome* outcome,
                                 const Options& options) {
    ObjectPtr<IAsyncRequest> request;
    ThrowIfFailed(checker.CheckCertificatesRevocation(
        &settings_, "https://me:secret@server.test/", TestChain(leaf).der(),
        BytesOf(options.stapled), options.policy, TestTime(options.time), outcome, request.Ref()));
    return request;
  }
  result_t Check(const TestCertificate& leaf, const Options& options) {
    const auto checker = MakeChecker();
    const auto outcome = MakeObject<CheckOutcome>();
    EXPECT_EQ(Start(*checker, leaf, outcome.get(), options)->Wait(), sOk);
    return outcome->Wait();
  }
  result_t Check(const TestCertificate& leaf) { return Check(leaf, {}); }

  RevocationRequestSettings settings_;
};

INSTANTIATE_TEST_SUITE_P(, RevocationChecker, testing::Bool(),
                         [](const auto& info) { return info.param ? "Asio" : "Curl"; });

TEST_P(RevocationChecker, AsksTheResponderOfOpensslOnceForAllRuns) {
  const ReservedPort port;
  const std::string url = "http://127.0.0.1:" + port.text();
  const TestCertificate good = Issue({url}), revoked = Issue({url});
  const auto serial = [](const TestCertificate& certificate) {
    BIGNUM* const number = ASN1_INTEGER_to_BN(X509_get0_serialNumber(certificate.x509()), nullptr);
    char* const digits = BN_bn2hex(number);
    const std::string text = digits;
    OPENSSL_free(digits);
    BN_free(number);
    return text;
  };
  const TemporaryFolder folder;
  folder.Write("index", "V\t491231000000Z\t\t" + serial(good) + "\tunknown\t/CN=good\n" +
                            "R\t491231000000Z\t200101000000Z\t" + serial(revoked) +
                            "\tunknown\t/CN=revoked\n");
  const auto [pem, key] = issuer_.WriteFiles(folder.path(), "issuer");
  ServerProcess responder(
      {"openssl", "ocsp", "-port", port.text(), "-index", folder.path() / "index", "-CA", pem,
       "-rsigner", pem, "-rkey", key, "-nmin", "60"},
      port);

  EXPECT_EQ(Check(good), kGood);
  EXPECT_TRUE(errors_->Take().empty());
  EXPECT_EQ(Check(revoked), kRevoked);
  const auto reports = errors_->Take();
  ASSERT_EQ(reports.size(), 1u);
  EXPECT_EQ(reports[0].code, Either(eCertificateUntrustedByOscp, eServerCertificateIsRevoked));
  EXPECT_EQ(reports[0].host, "server.test");
  EXPECT_EQ(std::string_view(reports[0].pkiHost), Either<std::string>("127.0.0.1", url));
  EXPECT_EQ(reports[0].chain.certificates.size(), 3u);
  EXPECT_EQ(reports[0].depth, 2);
  EXPECT_FALSE(tracer_->Contains("secret"));

  responder.Stop();
  Restart();
  EXPECT_EQ(Check(good), kGood);
}

TEST_P(RevocationChecker, RefreshesAnOcspAnswerAndFallsBackOnIt) {
  const TestCertificate leaf = Issue({"/o"});
  Reply("/o", OcspReply(MakeOcspAnswer(leaf), "ETag: \"1\"\r\nCache-Control: max-age=600\r\n"));
  EXPECT_EQ(Check(leaf), kGood);
  EXPECT_EQ(Check(leaf, {.time = 600s}), kGood);
  ASSERT_EQ(Asked(), "/o");
  EXPECT_EQ(server_.Requests()[0].method, "POST");
  EXPECT_EQ(server_.Requests()[0].Header("Content-Type"), "application/ocsp-request");
  EXPECT_EQ(server_.Requests()[0].Header("If-None-Match"), std::nullopt);

  Reply("/o", HttpAnswer(304));
  EXPECT_EQ(Check(leaf, {.time = 601s}), kGood);
  EXPECT_EQ(Check(leaf, {.time = 12h}), kGood) << "its maximum age has gone";
  ASSERT_EQ(Asked(), "/o");
  EXPECT_EQ(server_.Requests()[1].Header("If-None-Match"), "\"1\"");

  Reply("/o", HttpAnswer(500));
  EXPECT_EQ(Check(leaf, {.time = 13h}), kGood);
  server_.Stop();
  EXPECT_EQ(Check(leaf, {.time = 23h}), kGood);
  EXPECT_EQ(Check(leaf, {.time = 25h}), eCouldntConnect);
  EXPECT_EQ(Check(leaf, {.time = 25h + 299s}), eCertificateRevocationRequestLimitExceeded);
}

TEST_P(RevocationChecker, RefusesBadAnswers) {
  const auto check = [&](const std::function<std::string(const std::string&)>& reply) {
    const TestCertificate leaf = Issue({"/o"});
    Reply("/o", reply(MakeOcspAnswer(leaf)));
    return Check(leaf);
  };
  const auto typed = [&](const std::string& type) {
    return check(
        [&](auto answer) { return HttpAnswer(200, answer, "Content-Type: " + type + "\r\n"); });
  };
  EXPECT_EQ(typed("application/ocsp-response;charset=x"), kGood);
  EXPECT_EQ(typed("Application/OCSP-Response"), Either(eInvalidResult, kGood));
  EXPECT_EQ(typed("text/html"), eInvalidResult);
  EXPECT_EQ(check([](auto) { return HttpAnswer(304); }), Either(eInvalidState, eInvalidResult));
  EXPECT_LT(check([](auto) { return OcspReply(""); }), 0);
  EXPECT_LT(check([](auto answer) { return OcspReply(answer + std::string(1 << 20, '\0')); }), 0);
  EXPECT_LT(check([](auto) { return HttpAnswer(302, "", "Location: file:///dev/zero\r\n"); }), 0);
}

TEST_P(RevocationChecker, FindsTheTimeItselfWhenGivenOnlyAChain) {
  struct NextWeek : Implements<ITrustedTimeProvider> {
    result_t GetTrustedTime(datetime_t* time) override { return *time = TestTime(7 * 24h), sOk; }
  };
  host_->Provide<ITrustedTimeProvider>(MakeObject<NextWeek>());
  const TestCertificate leaf = Issue({"/o"});
  Reply("/o", OcspReply(MakeOcspAnswer(leaf)));

  const auto checker = QueryInterfaceOrThrow<ICertificatesRevocationChecker>(MakeChecker().get());
  const auto outcome = MakeObject<CheckOutcome>();
  ObjectPtr<IAsyncRequest> request;
  ASSERT_EQ(
      checker->CheckCertificatesRevocation(TestChain(leaf).der(), outcome.get(), request.Ref()),
      sOk);
  // Only the facade of libcurl asks for the trusted time.
  EXPECT_EQ(outcome->Wait(), Either<result_t>(eOcspResponseHasExpired, kGood));
}

TEST_P(RevocationChecker, GoesFromSourceToSource) {
  Reply("/crl", CrlReply(MakeCrl(issuer_, {.next_update = {}})));
  const auto check = [&](std::vector<std::string> ocsp, std::vector<std::string> crls) {
    Restart();
    const TestCertificate leaf = Issue(ocsp, crls);
    Reply("/good", OcspReply(MakeOcspAnswer(leaf)));
    Reply("/unknown", OcspReply(MakeOcspAnswer(leaf, {.status = OcspOptions::kUnknown})));
    const result_t outcome = Check(leaf);
    return std::pair(outcome, Asked());
  };
  using Walk = std::pair<result_t, std::string>;
  EXPECT_EQ(check({}, {}), Walk(kGood, ""));
  EXPECT_EQ(check({"/lost", "/good"}, {"/crl"}), Walk(kGood, "/lost/good"));
  EXPECT_EQ(check({}, {"ldap://ca.test/", "/lost", "/crl"}), Walk(kGood, "/lost/crl"));
  EXPECT_EQ(check({"/unknown"}, {}), Walk(kUnknown, "/unknown"));
  EXPECT_EQ(check({"/unknown"}, {"/crl"}),
            Either(Walk(kUnknown, "/unknown"), Walk(kGood, "/unknown/crl")));
  EXPECT_EQ(check({"/lost"}, {"/crl"}),
            Either(Walk(kGood, "/lost/crl"), Walk(eInvalidResult, "/lost")));
}

TEST_P(RevocationChecker, HoldsToARevocationUntilTheResponderTakesItBack) {
  const TestCertificate leaf = Issue({"/o"}, {"/crl"});
  Reply("/o", OcspReply(MakeOcspAnswer(leaf, {.status = kSaysRevoked})));
  Reply("/crl", CrlReply(MakeCrl(issuer_)));
  EXPECT_EQ(Check(leaf), kRevoked);
  EXPECT_EQ(Check(leaf, {.time = 1s}), kRevoked);
  Reply("/o", HttpAnswer(500));
  EXPECT_EQ(Check(leaf, {.time = 300s}), kRevoked);
  Reply("/o", OcspReply(MakeOcspAnswer(leaf)));
  EXPECT_EQ(Check(leaf, {.time = 600s}), kGood);
  EXPECT_EQ(Asked(), "/o/o/o");
}

TEST_P(RevocationChecker, LetsNoEarlierAnswerUndoARevocation) {
  const TestCertificate leaf = Issue({"/o"});
  Reply("/o", OcspReply(MakeOcspAnswer(leaf, {.status = kSaysRevoked})));
  ASSERT_EQ(Check(leaf), kRevoked);
  const std::string earlier = MakeOcspAnswer(leaf, {.this_update = -2h});
  EXPECT_EQ(Check(leaf, {.stapled = earlier}), kRevoked);
  Reply("/o", OcspReply(earlier));
  EXPECT_EQ(Check(leaf, {.time = 1h}), kRevoked);
  EXPECT_EQ(Check(leaf, {.time = 1h + 1s}), kRevoked);
}

TEST_P(RevocationChecker, LetsNoEarlierCrlReplaceALaterOne) {
  const TestCertificate good = Issue({}, {"/crl"}), revoked = Issue({}, {"/crl"});
  Reply("/crl", CrlReply(MakeCrl(issuer_, {.revoked = {revoked}})));
  ASSERT_EQ(Check(good), kGood);
  Reply("/crl", CrlReply(MakeCrl(issuer_, {.this_update = -2h})));
  EXPECT_EQ(Check(good, {.time = 13h}), kGood);
  EXPECT_EQ(Check(revoked, {.time = 13h}), kRevoked);
  EXPECT_EQ(Check(revoked, {.time = 14h}), kRevoked);
  EXPECT_EQ(Asked(), "/crl/crl/crl");
}

// A list without an end is kept in memory, for as long as there is a checker.
TEST_P(RevocationChecker, LetsNoStoredCrlUndoALaterOneThatIsNotStored) {
  const auto checker = MakeChecker();
  const TestCertificate leaf = Issue({}, {"/crl"});
  Reply("/crl", CrlReply(MakeCrl(issuer_)));
  ASSERT_EQ(Check(leaf), kGood);
  Reply("/crl", CrlReply(MakeCrl(issuer_, {.revoked = {leaf}, .next_update = {}})));
  EXPECT_EQ(Check(leaf, {.time = 13h}), kRevoked);
  EXPECT_EQ(Check(leaf, {.time = 13h + 1s}), kRevoked);
  EXPECT_EQ(Asked(), "/crl/crl");
}

TEST_P(RevocationChecker, TakesAStapleThatTheTopOfTheChainHasSigned) {
  const TestCertificate leaf = root_.Issue({.ocsp_urls = {server_.Url("/o")}});
  EXPECT_EQ(Check(leaf, {.stapled = MakeOcspAnswer(leaf)}), kGood);
  EXPECT_EQ(Check(leaf, {.stapled = MakeOcspAnswer(leaf, {.status = kSaysRevoked})}), kRevoked);
}

TEST_P(RevocationChecker, StopsAtARevokedIntermediate) {
  const TestCertificate revoked = root_.IssueCa("Revoked", {.crl_urls = {server_.Url("/crl")}});
  const TestCertificate leaf = revoked.Issue({.ocsp_urls = {server_.Url("/o")}});
  Reply("/crl", CrlReply(MakeCrl(root_, {.revoked = {revoked}})));
  EXPECT_EQ(Check(leaf, {.stapled = MakeOcspAnswer(leaf)}), kRevoked);
  EXPECT_EQ(errors_->Take().at(0).depth, 1);
}

TEST_P(RevocationChecker, KeepsTheCrlOfNginxFresh) {
  const Nginx nginx;
  const std::string url = nginx.HttpUrl("/issuer.crl");
  const TestCertificate good = Issue({}, {url}), revoked = Issue({}, {url});
  nginx.Serve("issuer.crl", MakeCrl(issuer_, {.revoked = {revoked}, .further_entries = 5000}));

  EXPECT_EQ(Check(good), kGood);
  Restart();
  EXPECT_EQ(Check(revoked), kRevoked);
  EXPECT_EQ(Check(good, {.time = 13h}), kGood);
  EXPECT_EQ(Check(good, {.time = 14h}), kGood);
  nginx.Serve("issuer.crl", MakeCrl(issuer_, {.revoked = {good}, .next_update = 48h}));
  EXPECT_EQ(Check(good, {.time = 20h}), kRevoked);
  EXPECT_EQ(Check(revoked, {.time = 20h}), kGood);

  std::vector<int> statuses;
  for (const Nginx::Request& request : nginx.Requests(3)) statuses.push_back(request.status);
  EXPECT_EQ(statuses, (std::vector{200, 304, 200}));
}

TEST_P(RevocationChecker, IsNotFooledByAnotherCrl) {
  const TestCertificate leaf = Issue({}, {"/crl"});
  for (const TestCertificate& signer : {root_, leaf}) {
    Restart();
    Reply("/crl", CrlReply(MakeCrl(signer)));
    EXPECT_LT(Check(leaf), 0);
    EXPECT_EQ(Asked(), "/crl");
  }
  host_.reset();
  WaitFor([] { return host::Module().CanUnload(); });  // libcurl may hold a download for a moment
  for (const auto& entry : std::filesystem::recursive_directory_iterator(data_.path() / "crls")) {
    EXPECT_TRUE(entry.is_directory()) << entry;
  }
}

// Its old list is still valid, and was fetched just now.
TEST_P(RevocationChecker, AsksAnewForTheCrlOfACaThatWasMadeAnew) {
  const TestCertificate old_ca = root_.IssueCa("Company"), new_ca = root_.IssueCa("Company");
  const CertificateOptions options{.crl_urls = {server_.Url("/crl")}};
  const TestCertificate old_leaf = old_ca.Issue(options), new_leaf = new_ca.Issue(options);
  Reply("/crl", CrlReply(MakeCrl(old_ca)));
  EXPECT_EQ(Check(old_leaf), kGood);
  EXPECT_LT(Check(new_leaf), 0);
  EXPECT_EQ(Check(new_leaf), eCertificateRevocationRequestLimitExceeded);
  EXPECT_EQ(Check(new_ca.Issue(options)), eCertificateRevocationRequestLimitExceeded);
  EXPECT_EQ(Asked(), "/crl/crl");

  Restart();
  Reply("/crl", CrlReply(MakeCrl(new_ca)));
  EXPECT_EQ(Check(new_leaf), kGood);
  EXPECT_EQ(Check(new_leaf), kGood);
  EXPECT_EQ(Asked(), "/crl");
}

TEST_P(RevocationChecker, DownloadsAListOnceForAllThatNeedIt) {
  constexpr int kCount = 20;
  std::promise<void> all_wait;
  std::string list;
  ScriptedServer slow(
      [&, waiting = all_wait.get_future().share()](ScriptedServer::Connection& peer) {
        while (peer.ReadRequest()) {
          waiting.wait();
          peer.Send(list);
        }
      });
  const TestCertificate revoked = Issue({}, {slow.Url("/crl")});
  list = CrlReply(MakeCrl(issuer_, {.revoked = {revoked}, .next_update = {}}));

  auto checker = MakeChecker();
  std::vector<ObjectPtr<CheckOutcome>> outcomes;
  std::vector<ObjectPtr<IAsyncRequest>> requests;
  for (int index = 0; index < kCount; ++index) {
    outcomes.push_back(MakeObject<CheckOutcome>());
    requests.push_back(Start(*checker, index % 2 ? revoked : Issue({}, {slow.Url("/crl")}),
                             outcomes.back().get(), {}));
  }
  // One that waits and the one that downloads go; the others don't mind.
  requests[5]->Cancel();
  EXPECT_EQ(outcomes[5]->Wait(), eCancelled);
  slow.Requests(1);
  requests[0]->Cancel();
  EXPECT_EQ(outcomes[0]->Wait(), eCancelled);
  all_wait.set_value();
  for (int index = 1; index < kCount; ++index) {
    if (index == 5) continue;
    EXPECT_EQ(outcomes[index]->Wait(), index % 2 ? kRevoked : kGood) << index;
  }
  EXPECT_EQ(slow.Requests().size(), 1u);

  checker.reset();
  requests.clear();
  host_.reset();
  WaitFor([] { return host::Module().CanUnload(); });
}

TEST_P(RevocationChecker, RefusesARevokedServerToAllWhoComeWhileTheNewsIsFetched) {
  for (const bool list : {true, false}) {
    std::promise<void> all_wait;
    std::promise<std::vector<std::string>> replies;
    std::atomic<int> requests = 0;
    ScriptedServer source([&, waiting = all_wait.get_future().share(),
                           replies = replies.get_future().share()](auto& peer) {
      while (peer.ReadRequest()) {
        const bool is_first = requests++ == 0;
        if (!is_first) waiting.wait();
        peer.Send(replies.get()[is_first ? 0 : 1]);
      }
    });
    const TestCertificate leaf = list ? Issue({}, {source.Url("/crl")}) : Issue({source.Url("/o")});
    if (list) {
      replies.set_value(
          {CrlReply(MakeCrl(issuer_)), CrlReply(MakeCrl(issuer_, {.revoked = {leaf}}))});
    } else {
      replies.set_value({OcspReply(MakeOcspAnswer(leaf)),
                         OcspReply(MakeOcspAnswer(leaf, {.status = kSaysRevoked}))});
    }
    ASSERT_EQ(Check(leaf), kGood);
    const auto checker = MakeChecker();
    std::vector<ObjectPtr<CheckOutcome>> outcomes;
    for (int index = 0; index < 6; ++index) {
      outcomes.push_back(MakeObject<CheckOutcome>());
      Start(*checker, leaf, outcomes.back().get(), {.time = 13h});
    }
    source.Requests(2);
    all_wait.set_value();
    for (const auto& outcome : outcomes) EXPECT_EQ(outcome->Wait(), kRevoked);
    EXPECT_EQ(source.Requests().size(), 2u);
  }
}

TEST_P(RevocationChecker, AsksForTheNextAnswerFromTheEndOfTheFormerOn) {
  const TestCertificate by_list = Issue({}, {"/crl"}), by_ocsp = Issue({"/o"});
  const auto publish = [&](std::chrono::seconds from) {
    Reply("/crl", CrlReply(MakeCrl(issuer_, {.this_update = from, .next_update = from + 1min})));
    Reply("/o",
          OcspReply(MakeOcspAnswer(by_ocsp, {.this_update = from, .next_update = from + 1min})));
  };
  for (const std::chrono::seconds minute : {0min, 1min, 2min, 7min}) {
    // Nobody is refused while it is late.
    for (std::chrono::seconds late = 3min + 1s; late < minute; late += 2min) {
      for (const std::chrono::seconds second : {0s, 1s, 59s}) {
        EXPECT_EQ(Check(by_list, {.time = late + second}), kGood);
        EXPECT_EQ(Check(by_ocsp, {.time = late + second}), kGood);
      }
      EXPECT_EQ(Asked(), "/crl/o");
    }
    publish(minute);
    for (const std::chrono::seconds second : {1s, 40s, 59s}) {
      EXPECT_EQ(Check(by_list, {.time = minute + second}), kGood);
      EXPECT_EQ(Check(by_ocsp, {.time = minute + second}), kGood);
    }
    EXPECT_EQ(Asked(), "/crl/o");
  }
}

TEST_P(RevocationChecker, TellsAllThatWaitForAListWhyItDidNotCome) {
  struct NoNetwork : Implements<INetworkStatus> {
    result_t GetNetworkStatus(NetworkStatus* status) override { return *status = {}, sOk; }
  };
  for (const bool has_network : {true, false}) {
    if (!has_network) host_->Provide<INetworkStatus>(MakeObject<NoNetwork>());
    std::promise<void> all_wait;
    ScriptedServer broken(
        [waiting = all_wait.get_future().share()](ScriptedServer::Connection& peer) {
          peer.ReadRequest();
          waiting.wait();
          peer.Send("HTTP/1.1 200 OK\r\nContent-Length: 10\r\n\r\nhalf");
        });
    const auto checker = MakeChecker();
    const auto impatient = MakeObject<CheckOutcome>();
    const auto first = Start(*checker, Issue({}, {broken.Url("/crl")}), impatient.get(), {});
    std::vector<ObjectPtr<CheckOutcome>> outcomes;
    for (int index = 0; index < 3; ++index) {
      outcomes.push_back(MakeObject<CheckOutcome>());
      Start(*checker, Issue({}, {broken.Url("/crl")}), outcomes.back().get(), {});
    }
    broken.Requests(1);
    first->Cancel();
    all_wait.set_value();
    const result_t reason = outcomes.front()->Wait();
    EXPECT_LT(reason, 0);
    EXPECT_NE(reason, eCertificateRevocationRequestLimitExceeded);
    for (const auto& outcome : outcomes) EXPECT_EQ(outcome->Wait(), reason);
    EXPECT_EQ(broken.Requests().size(), 1u);
  }
}

TEST_P(RevocationChecker, GivesASilentOrDrippingSourceAFixedTime) {
  const auto silent = [](ScriptedServer::Connection& peer) {
    peer.ReadRequest();
    peer.WaitForClose();
  };
  ScriptedServer responder(silent), lists(silent), dripping([](ScriptedServer::Connection&peer) {
    peer.ReadRequest();
    peer.Send(
        "HTTP/1.1 200 OK\r\nContent-Type: application/ocsp-response\r\n"
        "Content-Length: 1000\r\n\r\n");
    while (peer.Send("a")) std::this_thread::sleep_for(100ms);
  });
  Reply("/crl", CrlReply(MakeCrl(issuer_)));
  const TestCertificate after_silence = Issue({responder.Url(), "/silence"});
  const TestCertificate after_dripping = Issue({dripping.Url(), "/dripping"});
  const TestCertificate after_lists = Issue({}, {lists.Url(), "/crl"});
  Reply("/silence", OcspReply(MakeOcspAnswer(after_silence)));
  Reply("/dripping", OcspReply(MakeOcspAnswer(after_dripping)));

  const auto checker = MakeChecker();
  const auto begin = std::chrono::steady_clock::now();
  std::vector<ObjectPtr<CheckOutcome>> outcomes;
  for (const TestCertificate& leaf : {after_silence, after_dripping, after_lists}) {
    outcomes.push_back(MakeObject<CheckOutcome>());
    Start(*checker, leaf, outcomes.back().get(), {});
  }
  for (const auto& outcome : outcomes) EXPECT_EQ(outcome->Wait(), kGood);
  EXPECT_LT(std::chrono::steady_clock::now() - begin, 30s);
}

TEST_P(RevocationChecker, NeedsNoNewsOfAValidListFromASourceThatDrips) {
  std::atomic<bool> drips = false;
  ScriptedServer source([&](ScriptedServer::Connection& peer) {
    peer.ReadRequest();
    const std::string list = CrlReply(MakeCrl(issuer_));
    if (!drips) return void(peer.Send(list));
    for (const char byte : list) {
      if (!peer.Send({&byte, 1})) return;
      std::this_thread::sleep_for(100ms);
    }
  });
  const TestCertificate leaf = Issue({}, {source.Url("/crl")});
  ASSERT_EQ(Check(leaf), kGood);
  drips = true;
  const auto checker = MakeChecker();
  const auto outcome = MakeObject<CheckOutcome>();
  const auto begin = std::chrono::steady_clock::now();
  Start(*checker, leaf, outcome.get(), {.time = 13h});
  EXPECT_EQ(outcome->Wait(), kGood);
  EXPECT_LT(std::chrono::steady_clock::now() - begin, 30s);
  EXPECT_EQ(source.Requests().size(), 2u);
}

TEST_P(RevocationChecker, TakesAnswersFromAnyHttpsServer) {
  const TestCertificate stranger = TestCertificate::SelfSigned({.names = {"other.test"}});
  std::map<std::string, std::string> replies;
  ScriptedServer secure({stranger.ChainPem(), stranger.KeyPem()},
                        AnswerRequests([&](const ScriptedServer::Request& request) {
                          return replies[request.target];
                        }));
  const TestCertificate by_ocsp = Issue({secure.Url("/o")});
  const TestCertificate by_crl = Issue({}, {"/moved"});
  replies["/o"] = OcspReply(MakeOcspAnswer(by_ocsp));
  replies["/crl"] = CrlReply(MakeCrl(issuer_, {.revoked = {by_crl}}));
  Reply("/moved", HttpAnswer(301, "", "Location: " + secure.Url("/crl") + "\r\n"));
  EXPECT_EQ(Check(by_ocsp), kGood);
  EXPECT_EQ(Check(by_crl), kRevoked);
}

TEST_P(RevocationChecker, TakesAStapleInPlaceOfTheResponder) {
  const TestCertificate leaf = Issue({"/o"});
  const auto stapled = [&](const OcspOptions& options) {
    return Check(leaf, {.stapled = MakeOcspAnswer(leaf, options)});
  };
  EXPECT_EQ(stapled({}), kGood);
  EXPECT_EQ(stapled({.status = kSaysRevoked}), kRevoked);
  EXPECT_EQ(stapled({.this_update = 1h}), eOcspStapplingResponseIsNotYetValid);
  EXPECT_EQ(stapled({.next_update = -30min}), eOcspStapplingResponseHasExpired);
  EXPECT_EQ(stapled({.signer = leaf}), eUntrustedOscpSignature);
  EXPECT_EQ(Check(root_, {.stapled = "any"}), eCertificateUntrustedByOscpStappling);
  EXPECT_EQ(Check(leaf, {.policy = kRevocationOcspStapling}),
            Either(kGood, eCertificateUntrustedByOscpStappling));
  EXPECT_EQ(Check(Issue({}), {.policy = kRevocationOcspStapling}), kGood);
  EXPECT_EQ(Asked(), "");
}

TEST_P(RevocationChecker, BelievesAStapleWithoutAnEndForAWeek) {
  const TestCertificate revoked = Issue({"/revoked"}), good = Issue({"/good"});
  Reply("/revoked", OcspReply(MakeOcspAnswer(revoked, {.status = kSaysRevoked})));
  Reply("/good", OcspReply(MakeOcspAnswer(good)));
  const auto stapled = [&](const TestCertificate& leaf, std::chrono::seconds age,
                           CheckPolicy policy = kRevocationFull) {
    const std::string answer = MakeOcspAnswer(leaf, {.this_update = -age, .next_update = {}});
    return Check(leaf, {.stapled = answer, .policy = policy});
  };
  EXPECT_EQ(stapled(revoked, 8 * 24h, kRevocationOcspStapling), eOcspResponseHasExpired);
  EXPECT_EQ(stapled(revoked, 8 * 24h), kRevoked);
  EXPECT_EQ(stapled(good, 8 * 24h), kGood);
  EXPECT_EQ(Asked(), "/revoked/good");
  EXPECT_EQ(stapled(Issue({"/o"}), 6 * 24h), kGood);
  EXPECT_EQ(Asked(), "");
}

TEST_P(RevocationChecker, ReportsARevocationThatItCantCache) {
  struct FullStorage : Implements<IKeyValueStorage> {
    result_t GetValue(oxu::byte_range_t, vector_t<std::uint8_t>*) override { return eNotFound; }
    result_t SetValue(oxu::byte_range_t, oxu::byte_range_t) override { return eOutOfSpace; }
    result_t DeleteValue(oxu::byte_range_t) override { return sOk; }
  };
  host_->Provide(ObjectPtr<IKeyValueStorage>(MakeObject<FullStorage>()));
  const TestCertificate leaf = Issue({"/revoked", "/good"});
  Reply("/revoked", OcspReply(MakeOcspAnswer(leaf, {.status = kSaysRevoked})));
  Reply("/good", OcspReply(MakeOcspAnswer(leaf)));
  EXPECT_EQ(Check(leaf), kRevoked);
}

TEST_P(RevocationChecker, DownloadsAListOnceWhereItsFolderCantBeMade) {
  std::ofstream(data_.path() / "crls") << "a file";
  const TestCertificate leaf = Issue({}, {"/crl"});
  Reply("/crl", CrlReply(MakeCrl(issuer_)));
  const auto checker = MakeChecker();
  for (int round = 0; round < 3; ++round) EXPECT_EQ(Check(leaf), kGood);
  EXPECT_EQ(Asked(), "/crl");
}

TEST_P(RevocationChecker, DownloadsThroughTheGivenProxy) {
  settings_.proxySettings.emplace();
  settings_.proxySettings->proxyHost = u"127.0.0.1";
  settings_.proxySettings->proxyPort = server_.port();
  const std::string url = "http://127.0.0.1:9/o";
  const TestCertificate leaf = Issue({url});
  Reply(url, OcspReply(MakeOcspAnswer(leaf)));
  EXPECT_EQ(Check(leaf), kGood);
}

TEST_P(RevocationChecker, LetsNoProxyOfAnotherStandInTheWay) {
  const ReservedPort nobody;
  const TestCertificate leaf = Issue({}, {"/crl"});
  std::promise<void> later_one_has_come;
  ScriptedServer slow([&, come = later_one_has_come.get_future().share()](auto& peer) {
    peer.ReadRequest();
    come.wait();
    peer.Send(CrlReply(MakeCrl(issuer_, {.this_update = -2h})));
  });
  Reply("/crl", CrlReply(MakeCrl(issuer_, {.revoked = {leaf}})));
  const auto checker = MakeChecker();
  const auto waits = MakeObject<CheckOutcome>();
  settings_.proxySettings.emplace();
  settings_.proxySettings->proxyHost = u"127.0.0.1";
  settings_.proxySettings->proxyPort = nobody.number();
  EXPECT_LT(Check(leaf), 0);
  settings_.proxySettings->proxyPort = slow.port();
  Start(*checker, leaf, waits.get(), {});
  slow.Requests(1);
  settings_.proxySettings.reset();
  EXPECT_EQ(Check(leaf), kRevoked);
  EXPECT_FALSE(waits->has_come());
  later_one_has_come.set_value();
  EXPECT_EQ(waits->Wait(), kRevoked);
  EXPECT_EQ(Check(leaf), kRevoked);
}

TEST_P(RevocationChecker, EndsAtASilentServerWhenCancelledOrReleased) {
  const TestCertificate leaf = Issue({"/silent"});
  Reply("/silent", "");
  auto checker = MakeChecker();

  const auto cancelled = MakeObject<CheckOutcome>();
  const auto request = Start(*checker, leaf, cancelled.get(), {});
  server_.Requests(1);
  EXPECT_EQ(request->WaitFor(0), sFalse);
  request->Cancel();
  EXPECT_EQ(cancelled->Wait(), eCancelled);

  const auto abandoned = MakeObject<CheckOutcome>();
  Start(*checker, leaf, abandoned.get(), {});
  EXPECT_FALSE(abandoned->has_come()) << "it waits for the answer that was asked for";
  EXPECT_EQ(server_.Requests().size(), 1u);
  checker.reset();
  ASSERT_TRUE(abandoned->has_come());
  EXPECT_EQ(abandoned->Wait(), eCancelled);
}

TEST_P(RevocationChecker, IsGoneOnlyWhenTheCallbackOfACancelledCheckHasReturned) {
  const TestCertificate leaf = Issue({"/silent"});
  Reply("/silent", "");
  auto checker = MakeChecker();
  std::promise<void> called;
  const auto outcome = MakeObject<CheckOutcome>([&] {
    called.set_value();
    std::this_thread::sleep_for(100ms);
  });
  const auto request = Start(*checker, leaf, outcome.get(), {});
  server_.Requests(1);
  const std::jthread other([&] { request->Cancel(); });
  called.get_future().wait();
  checker.reset();
  EXPECT_TRUE(outcome->has_come());
}

TEST_P(RevocationChecker, HoldsUpNobodyWhileACancelledCheckIsCallingBack) {
  const TestCertificate leaf = Issue({}, {"/crl"});
  std::promise<void> called;
  ScriptedServer slow([&, call = called.get_future().share()](auto& peer) {
    peer.ReadRequest();
    call.wait();
    peer.Send(CrlReply(MakeCrl(issuer_)));
  });
  settings_.proxySettings.emplace();
  settings_.proxySettings->proxyHost = u"127.0.0.1";
  settings_.proxySettings->proxyPort = slow.port();
  const auto checker = MakeChecker();
  const auto other = MakeObject<CheckOutcome>();
  const auto cancelled = MakeObject<CheckOutcome>([&] {
    called.set_value();
    EXPECT_EQ(other->Wait(), kGood);
  });
  const auto request = Start(*checker, leaf, cancelled.get(), {});
  slow.Requests(1);
  Start(*checker, leaf, other.get(), {});
  request->Cancel();
  EXPECT_EQ(cancelled->Wait(), eCancelled);
}

TEST_P(RevocationChecker, AsksNoSilentResponderAgainWhileItsCachedAnswerWillDo) {
  const TestCertificate leaf = Issue({"/o"});
  Reply("/o", OcspReply(MakeOcspAnswer(leaf), "Cache-Control: max-age=1\r\n"));
  ASSERT_EQ(Check(leaf), kGood);
  Reply("/o", "");
  const auto checker = MakeChecker();
  const auto impatient = MakeObject<CheckOutcome>();
  const auto request = Start(*checker, leaf, impatient.get(), {.time = 1h});
  server_.Requests(2);
  request->Cancel();
  impatient->Wait();
  EXPECT_EQ(Check(leaf, {.time = 1h + 2s}), kGood);
  EXPECT_EQ(Asked(), "/o/o");
}

TEST_P(RevocationChecker, MayBeReleasedByItsCallback) {
  const TestCertificate leaf = Issue({"/o"});
  Reply("/o", OcspReply(MakeOcspAnswer(leaf)));
  for (const char* source : {"the responder", "the cache"}) {
    auto checker = MakeChecker();
    const auto outcome = MakeObject<CheckOutcome>([&] { checker.reset(); });
    EXPECT_EQ(Start(*checker, leaf, outcome.get(), {})->Wait(), sOk);
    EXPECT_EQ(outcome->Wait(), kGood) << source;
  }
}

TEST_P(RevocationChecker, RunsChecksSideBySide) {
  const auto checker = MakeChecker();
  std::vector<TestCertificate> leaves, revoked;
  for (int index = 0; index < 8; ++index) {
    leaves.push_back(Issue({}, {"/crl"}));
    if (index % 2) revoked.push_back(leaves.back());
  }
  Reply("/crl", CrlReply(MakeCrl(issuer_, {.revoked = revoked, .further_entries = 1000})));
  ASSERT_EQ(Check(leaves[0]), kGood);

  std::vector<std::jthread> threads;
  for (std::size_t index = 0; index < leaves.size(); ++index) {
    threads.emplace_back([&, index] {
      const Options options{.stapled = MakeOcspAnswer(leaves[index])};
      for (int round = 0; round < 10; ++round) {
        const auto outcome = MakeObject<CheckOutcome>();
        Start(*checker, leaves[index], outcome.get(), options);
        EXPECT_EQ(outcome->Wait(), index % 2 ? kRevoked : kGood);
      }
    });
  }
}

TEST_P(RevocationChecker, NeedsTheCache) {
  host_->Withhold(ICertRevokeCache::Id);
  EXPECT_THROW(MakeChecker(), oxu::exception);
  EXPECT_TRUE(tracer_->Contains("Cant get ICertRevokeCache from SL"));
}

}  // namespace
}  // namespace network_services::certificate_revocation_checker
