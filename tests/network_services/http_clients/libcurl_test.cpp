// What only the client on libcurl does: its pause for revocation, its way through proxies and
// resolvers, and its factories.
#include <sched.h>
#include <sys/mount.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <latch>

#include <oxu/dns_client/resolver.h>
#include <oxu/host/trust_service.h>
#include <oxu/network_services/http/http_statistics.h>
#include <oxu/network_services/revocation/revocation.h>
#include <oxu/runtime/telemetry_client.h>
#include <oxu/services/statistics_sender.h>

#include "client_fixture.h"
#include "oxu/threading/io_context/task.h"
#include "support/dns/scripted_dns_server.h"
#include "support/kerberos/acceptor.h"
#include "support/kerberos/kerberos_realm.h"
#include "support/servers/squid.h"

namespace network_services::http_client {
namespace {

using namespace certificate_revocation_checker;
using testing::ElementsAre;
using testing::StartsWith;
using Libcurl = ClientTest;

// What a fake has been asked, on whatever thread.
template <class T>
class Log {
 public:
  void Add(T entry) {
    const std::lock_guard lock(mutex_);
    entries_.push_back(std::move(entry));
  }
  // Swaps the whole list out under the lock, so each entry goes to one taker. An empty result
  // therefore also shows that nothing has been asked since the last call.
  std::vector<T> Take() {
    const std::lock_guard lock(mutex_);
    return std::exchange(entries_, {});
  }
  // Entries that came together with the first are dropped, so this fits where one is expected.
  // When none comes it throws, which ends the test instead of going on with an invented entry.
  T WaitForOne() {
    std::vector<T> taken;
    if (!WaitFor([&] { return !(taken = Take()).empty(); })) throw std::runtime_error("none");
    return taken.front();
  }

 private:
  std::mutex mutex_;
  std::vector<T> entries_;
};

// Stands for work that goes on until the test calls the callback back. It only remembers that it
// was cancelled, in an atomic, because the client may cancel on a thread of its own.
struct Operation : Implements<ITaskHandle> {
  result_t Wait() override { return sOk; }
  result_t WaitFor(duration_t) override { return sOk; }
  result_t Cancel() override { return cancelled = true, sOk; }
  std::atomic<bool> cancelled = false;
};

// Leaves each verdict to the test.
struct Checker : Implements<ICertificatesRevocationChecker2> {
  // Holds references of its own, so that a test can give its verdict late, even after the request
  // has ended.
  struct Check {
    ObjectPtr<IRevocationCheckCallback> callback;
    ObjectPtr<Operation> operation;
    std::size_t certificates;
    std::string stapled;
  };

  result_t CheckCertificatesRevocation(const RevocationRequestSettings*, string_view_t,
                                       DerChain chain, byte_range_t stapled, CheckPolicy,
                                       datetime_t, IRevocationCheckCallback* callback,
                                       IAsyncRequest** request) override {
    // The caller's pointer is filled before the check is logged: the test's thread may wake up
    // with the entry and call back at once. One reference goes to the caller and one stays in the
    // entry. The staple is copied, since its bytes are the caller's.
    const auto operation = MakeObject<Operation>();
    *request = ObjectPtr(operation).relinquish();
    checks.Add({ObjectPtr(callback), operation, chain.size(), {stapled.begin(), stapled.end()}});
    return sOk;
  }

  Log<Check> checks;
};

class LibcurlRevocation : public ClientTest, public testing::WithParamInterface<std::uint32_t> {
 protected:
  // Must come before the first client, as the factory is made together with that.
  LibcurlRevocation() { host_->Provide<ICertificatesRevocationChecker2>(checker_); }

  HttpClientConfig Checking() const {
    HttpClientConfig config = Config();
    config.tlsConfig.checkCertificateRevocation = true;
    config.httpProtocolVersion = GetParam();
    return config;
  }

  const ObjectPtr<Checker> checker_ = MakeObject<Checker>();
};
INSTANTIATE_TEST_SUITE_P(, LibcurlRevocation, testing::Values(kHttp11, kHttp2));

TEST_P(LibcurlRevocation, HoldsTheAnswerBackUntilTheVerdict) {
  const Nginx server(NginxWith(root_.IssueCa("Intermediate").Issue()));
  const std::string content = RandomBytes(3'000'000);
  server.Serve("file", content);
  server.Serve("small", "small");
  const Client client = MakeClient(Checking());

  for (const auto& [path, body] : {std::pair{"/small", std::string("small")}, {"/file", content}}) {
    // The two paths use different names for the same server, so the second can't take the first's
    // connection and needs a check of its own.
    const Pending request =
        Start(client, server.HttpsUrl(path, body == content ? "localhost" : "127.0.0.1"));
    const Checker::Check check = checker_->checks.WaitForOne();
    // The server's certificate, the intermediate one and the root.
    EXPECT_EQ(check.certificates, 3u);
    // The request stays open and its output empty, though the server may long have answered. Only
    // the good verdict lets the bytes through, also where the body of 3,000,000 bytes has to be
    // held up on its way.
    EXPECT_EQ(request.operation->TimedWait(200), eTimeout);
    EXPECT_EQ(request.outcome->output->text(), "");
    check.callback->CertificateChecked(CertificateStatus::kGood);
    EXPECT_TRUE(request.Get().body == body);
  }

  // Nobody gives a verdict here, so this ends only because the request goes over a connection that
  // was found good before. The third request's connection must be that of the first.
  EXPECT_THAT(Send(client, server.HttpsUrl("/small")), HasStatus(200));
  EXPECT_EQ(server.Requests(3).at(2).connection, server.Requests().at(0).connection);
}

TEST_P(LibcurlRevocation, HoldsAnUploadBackToo) {
  const Nginx server(NginxWith(root_.Issue()));
  const std::string content = RandomBytes(300'000);
  const Pending request = Start(MakeClient(Checking()), server.HttpsUrl("/file"),
                                {.type = RequestType::kPut, .body = content});
  const Checker::Check check = checker_->checks.WaitForOne();
  // The verdict is still open after 100 ms. Once it is good the upload has to arrive whole, with
  // no part lost or sent twice by the pause.
  EXPECT_EQ(request.operation->TimedWait(100), eTimeout);
  check.callback->CertificateChecked(CertificateStatus::kGood);
  EXPECT_THAT(request.Get(), HasStatus(201));
  EXPECT_TRUE(server.Read("file") == content);
}

// Each request gets a check of its own: none finds a connection or a session of another.
TEST_P(LibcurlRevocation, LetsNobodyUseAConnectionWithoutAGoodVerdict) {
  const Nginx server(NginxWith(root_.Issue()));
  server.Serve("file", "content");
  const Client client = MakeClient(Checking());
  // Remains without a verdict for the whole loop, so that each later request meets an open
  // connection that it must not use.
  const Pending undecided = Start(client, server.HttpsUrl("/file"));
  const Checker::Check first = checker_->checks.WaitForOne();

  using End = void (*)(const Pending&, IRevocationCheckCallback&);
  // Each way to end a check, with the result it leads to. A time-out of the check gets an error of
  // its own, which keeps it apart from a time-out of the request, while an expired list is passed
  // on as it is.
  const std::pair<End, result_t> kEnds[] = {
      {[](auto&, auto& check) { check.CertificateChecked(CertificateStatus::kRevoked); },
       eInvalidPeerCertificate},
      {[](auto& request, auto&) { request.operation->Cancel(); }, eCancelled},
      {[](auto&, auto& check) { check.CheckFailed(eTimeout); },
       eUnexpectedNetworkErrorOnCertificateRevocation},
      {[](auto&, auto& check) { check.CheckFailed(eCrlHasExpired); }, eCrlHasExpired}};
  for (const auto& [end, result] : kEnds) {
    const std::size_t answered = server.Requests().size();
    const Pending request = Start(client, server.HttpsUrl("/file"));
    const Checker::Check check = checker_->checks.WaitForOne();
    // Over HTTP/1.1 this waits until the server has seen the request, so an answer may already be
    // on its way when the verdict falls. Its body must not show up all the same.
    if (GetParam() == kHttp11) server.Requests(answered + 1);
    end(request, *check.callback);
    const Answer answer = request.Get();
    EXPECT_THAT(answer, EndsWith(result));
    EXPECT_EQ(answer.body, "");
  }

  undecided.operation->Cancel();
  EXPECT_THAT(undecided.Get(), EndsWith(eCancelled));
  // Cancelling the request has to cancel its check too, which may happen a little later on another
  // thread. The verdict that still comes after that meets a request which is over.
  WaitFor([&] { return first.operation->cancelled.load(); });
  first.callback->CertificateChecked(CertificateStatus::kGood);
}

TEST_P(LibcurlRevocation, WaitsForTheVerdictWhateverTheServerDoesMeanwhile) {
  const Nginx server(NginxWith(root_.Issue(),
                               "location /empty { return 204; }"
                               "location /last { keepalive_requests 1; return 200 last; }"
                               "location /moved { return 302 /file; }"));
  server.Serve("file", "content");
  const Squid squid;
  // Ways for an exchange to be over before the verdict: an answer without a body, a connection
  // that ends after one request, a redirect, and a refused upload. None of them may complete the
  // request early. Redirects aren't followed here, so the 302 itself is the answer.
  const struct {
    const char* path;
    RequestType type;
    int status;
  } kCases[] = {{"/file", RequestType::kHead, 200},
                {"/empty", RequestType::kGet, 204},
                {"/last", RequestType::kGet, 200},
                {"/moved", RequestType::kGet, 302},
                {"/file", RequestType::kPost, 405}};
  // Ten requests are held at the same time, five directly and five through a tunnel. Waiting 300
  // ms for the last is enough for all, as the others are older.
  std::vector<std::tuple<Pending, Checker::Check, int>> held;
  for (const bool tunnel : {false, true}) {
    HttpClientConfig config = Checking();
    if (tunnel) config.proxySettings = ProxyAt(squid.port());
    for (const auto& [path, type, status] : kCases) {
      const Pending request = Start(MakeClient(config), server.HttpsUrl(path), {.type = type});
      held.emplace_back(request, checker_->checks.WaitForOne(), status);
    }
  }
  EXPECT_EQ(std::get<Pending>(held.back()).operation->TimedWait(300), eTimeout);
  for (const auto& [request, check, status] : held) {
    EXPECT_FALSE(request.outcome->HasCompleted());
    check.callback->CertificateChecked(CertificateStatus::kGood);
    EXPECT_THAT(request.Get(), HasStatus(status));
  }
}

TEST_P(LibcurlRevocation, AnswersNoRequestWhileRefusalsRaceWithCancels) {
  const Nginx server(NginxWith(root_.Issue()));
  server.Serve("file", "content");
  HttpClientConfig config = Checking();
  config.maximumConnections = 4;
  const Client client = MakeClient(config);
  // Revokes whatever has come in, every two milliseconds. The thread is stopped and joined at the
  // end of the test, after the requests declared below it are gone and before the client is.
  const std::jthread judge([&](const std::stop_token& stop) {
    for (; !stop.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(2))) {
      for (const Checker::Check& check : checker_->checks.Take()) {
        check.callback->CertificateChecked(CertificateStatus::kRevoked);
      }
    }
  });
  std::vector<Pending> requests;
  for (int count = 0; count < 60; ++count)
    requests.push_back(Start(client, server.HttpsUrl("/file")));
  for (std::size_t index = 0; index < requests.size(); ++index) {
    // Cancels the third of each group of three while the verdicts fall. As 60 can be divided by 3,
    // the last index used is 57 + 2 = 59. Either side may win the race, so both results are right,
    // but a body never is.
    if (index % 3 == 0) requests[index + 2].operation->Cancel();
    const Answer answer = requests[index].Get();
    EXPECT_THAT(answer, testing::AnyOf(EndsWith(eInvalidPeerCertificate), EndsWith(eCancelled)));
    EXPECT_EQ(answer.body, "");
  }
}

TEST_P(LibcurlRevocation, TellsTheServerWhatTheTrustServiceThinksOfIt) {
  const TemporaryFolder folder;
  host_->Provide(host::MakeTrustService(root_.WriteFiles(folder.path(), "ca").chain));
  // nginx gives the request's Qv-Zev header back as the body, so the answer shows what the client
  // has told the server: two hexadecimal numbers with a comma between.
  const Nginx server(NginxWith(root_.Issue(), "location / { return 200 $http_qv_zev; }"));
  HttpClientConfig config = Checking();
  config.serverAuthenticationStrategy = kUseZevTrust;
  config.flags |= kReportZevVerdicts;
  const Pending request = Start(MakeClient(config), server.HttpsUrl());
  checker_->checks.WaitForOne().callback->CertificateChecked(CertificateStatus::kGood);
  EXPECT_THAT(request.Get().body, testing::MatchesRegex("[0-9a-f]+,[0-9a-f]+"));
}

TEST_P(LibcurlRevocation, DecidesAloneWhenAStapleIsOwed) {
  // In the first two cases a staple is owed, once because the certificate demands it and once
  // because the policy relies on stapling and the certificate names a responder. The server
  // staples nothing, so they fail. In the third nothing names a responder, and nothing is owed.
  const struct {
    CertificateOptions certificate;
    std::uint32_t policy;
    result_t result;
  } kCases[] = {
      {{.must_staple = true}, kRevocationFull, eInvalidPeerCertificate},
      {{.ocsp_urls = {"http://ocsp.test/"}}, kRevocationOcspStapling, eInvalidPeerCertificate},
      {{}, kRevocationOcspStapling, sOk}};
  for (const auto& [certificate, policy, result] : kCases) {
    const Nginx server(NginxWith(root_.Issue(certificate)));
    HttpClientConfig config = Checking();
    config.certificateRevocationCheckPolicy = policy;
    const Client client = MakeClient(config);
    EXPECT_THAT(Send(client, server.HttpsUrl()), EndsWith(result));
    // The second request shows that the first leaves no connection or session behind by which a
    // refused server would get through. The checker isn't asked in any of the cases.
    EXPECT_THAT(Send(client, server.HttpsUrl()), EndsWith(result));
  }
  EXPECT_TRUE(checker_->checks.Take().empty());
}

TEST_F(Libcurl, FailsWithoutARevocationChecker) {
  // Both forms of the checker have to go, or the client could still find one. A demand for
  // revocation checks that can't be met has to end the request before the server sees any of it.
  host_->Withhold(ICertificatesRevocationChecker::Id);
  host_->Withhold(ICertificatesRevocationChecker2::Id);
  ScriptedServer server(TlsWith(root_.Issue()), AnswerWith(200));
  HttpClientConfig config = Config();
  config.tlsConfig.checkCertificateRevocation = true;
  EXPECT_TRUE(Failed(Send(MakeClient(config), server.Url()).result));
  EXPECT_TRUE(server.Requests().empty());
}

TEST_F(Libcurl, DoesWithoutASessionCache) {
  // The cache only saves handshakes, so a host without it must still get its answers.
  host_->Withhold(ISslSessionCache::Id);
  ScriptedServer server(TlsWith(root_.Issue()), AnswerWith(200));
  EXPECT_THAT(Send(MakeClient(), server.Url()), HasStatus(200));
}

TEST_F(Libcurl, TrustsNobodyWithoutRoots) {
  const TemporaryFolder folder;
  const std::filesystem::path roots = root_.WriteFiles(folder.path(), "ca").chain;
  ScopedVariables variables;
  // OpenSSL takes its default roots from this variable. It names the very root that issued the
  // server's certificate, so the request would succeed if the client fell back on the defaults.
  variables.Set("SSL_CERT_FILE", roots);
  ScriptedServer server(TlsWith(root_.Issue()), AnswerWith(200));
  HttpClientConfig config = Config();
  config.caCertificates = {};
  config.serverAuthenticationStrategy = kDontUseCaCertificates;
  EXPECT_THAT(Send(MakeClient(config), server.Url()), EndsWith(eInvalidPeerCertificate));

  const ObjectPtr<IHttpClient> client = MakeOlderClient();
  // The older interface names its roots for each request. After a success with the right file, an
  // empty name must fail again, so trust doesn't pass from one request to the next by a kept
  // connection. A missing file gets its own error.
  const auto trusting = [&](const std::filesystem::path& file) {
    HttpRequestParams params;
    params.SslCerificatesFile = file.u16string();
    return client->SendRequest(text::ToWide(server.Url()), params, RequestType::kGet, nullptr,
                               nullptr, nullptr);
  };
  EXPECT_EQ(trusting(roots), sOk);
  EXPECT_EQ(trusting(""), eInvalidPeerCertificate);
  EXPECT_EQ(trusting(folder.path() / "missing"), eInvalidSslCertificatesPath);
}

TEST_F(Libcurl, TakesASilentCloseAsTheEndOfABodyWithoutLength) {
  // TLS ends here without its closing message. A body without a length has no other end than the
  // close and is taken as it is. With a length of 9 the four bytes of "body" are too few, and the
  // same close is an error.
  const std::pair<const char*, result_t> kCases[] = {
      {"", sOk}, {"Content-Length: 9\r\n", eUnexpectedNetworkError}};
  for (const auto& [header, result] : kCases) {
    ScriptedServer server(TlsWith(root_.Issue()), [&](ScriptedServer::Connection& peer) {
      peer.ReadRequest();
      peer.Send(std::string("HTTP/1.1 200 OK\r\n") + header + "\r\nbody");
      peer.SkipTlsShutdown();
    });
    EXPECT_THAT(Send(MakeClient(), server.Url()), EndsWith(result));
  }
}

struct UnixServer {
  UnixServer() {
    sockaddr_un address{AF_UNIX, {}};
    // The address was filled with zeros and one byte is left free, so the path ends with a zero
    // even if it is cut.
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    EXPECT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    // From here on a client can connect before anyone calls accept, which lets the tests start a
    // request and accept it on one thread.
    listen(listener, 1);
  }
  ~UnixServer() { close(listener); }

  static std::string AnswerTo(int peer) {
    // The string keeps its 1000 characters, with zeros after the head, so callers compare only its
    // beginning.
    std::string head(1000, 0);
    EXPECT_GT(read(peer, head.data(), head.size()), 0);
    const std::string answer = HttpAnswer(204);
    EXPECT_GT(write(peer, answer.data(), answer.size()), 0);
    return head;
  }

  const TemporaryFolder folder;
  const std::string path = folder.path() / "socket";
  const int listener = socket(AF_UNIX, SOCK_STREAM, 0);
};

TEST_F(Libcurl, SendsAPostAgainThatAUnixSocketHasDroppedUnread) {
  for (const bool reads : {false, true}) {
    const UnixServer server;
    const Client client = MakeClient();
    const std::string url = "http://app.test:[" + server.path + "]/";
    // The path of a Unix socket stands in brackets where a port would be. This first request
    // leaves the connection that the POST then meets.
    const Pending first = Start(client, url);
    const int peer = accept(server.listener, nullptr, nullptr);
    server.AnswerTo(peer);
    EXPECT_THAT(first.Get(), HasStatus(204));
    const Pending post = Start(client, url, {.type = RequestType::kPost, .body = "pay"});
    char byte;
    // Waits for the first byte and leaves it in the socket. The client has sent its POST by then,
    // while the server has read none of it.
    EXPECT_EQ(recv(peer, &byte, 1, MSG_PEEK), 1);
    std::string request;
    while (reads && !request.ends_with("pay") && read(peer, &byte, 1) == 1) request += byte;
    close(peer);
    // Closed with bytes unread, a Unix socket tells the client that its request wasn't taken, so
    // the POST comes again on a second connection. If the server has read it up to "pay", it may
    // have acted on it: the client reports an error, and there is nothing to accept.
    const int next = reads ? -1 : accept(server.listener, nullptr, nullptr);
    if (!reads) server.AnswerTo(next);
    EXPECT_EQ(post.Get().result, reads ? eUnexpectedNetworkError : sOk);
    close(next);
  }
}

TEST_F(Libcurl, FindsAUnixSocketInTheAuthorityOnly) {
  const UnixServer app;
  const Client client = MakeClient();
  const Pending request = Start(client, "http://app.test:[" + app.path + "]/a");
  ASSERT_EQ(request.started, sOk);
  const int peer = accept(app.listener, nullptr, nullptr);
  // The path of the socket must stay out of the Host header and of the request's target.
  EXPECT_THAT(app.AnswerTo(peer), StartsWith("GET /a HTTP/1.1\r\nHost: app.test\r\n"));
  EXPECT_THAT(request.Get(), HasStatus(204));
  close(peer);

  ScriptedServer server(AnswerWith(200));
  // Here ":[" stands in the query, where it must not be taken for a socket's path. The target
  // arrives unchanged.
  EXPECT_THAT(Send(client, server.Url(R"(/?f={"a":[1]})")), HasStatus(200));
  EXPECT_EQ(server.Requests(1).at(0).target, R"(/?f={"a":[1]})");
}

TEST_F(Libcurl, SendsAnInternationalNameInAscii) {
  ScriptedServer server(AnswerWith(200));
  // With the address given, the name needs no lookup. It still goes into the Host header, in the
  // ASCII form of international names, and the port follows it.
  EXPECT_THAT(Send(MakeClient(), server.Url("/", "bücher.test"), {.address = "127.0.0.1"}),
              HasStatus(200));
  EXPECT_THAT(*server.Requests(1).at(0).Header("Host"), StartsWith("xn--bcher-kva.test:"));
}

TEST_F(Libcurl, PutsNoPasswordIntoTheUrlsThatItTells) {
  ScriptedServer server(AnswerRequests([](const ScriptedServer::Request& request) {
    return request.target == "/" ? HttpAnswer(302, "", "Location: /next\r\n")
                                 : HttpAnswer(200, request.Header("Authorization").value_or(""));
  }));
  Ask ask{.authorization = {HttpAuthorizationKind::kBasic, "alice", "secret"}};
  // Without redirects the next URL is told but not fetched. With one redirect it is fetched, and
  // the body shows that the credentials went along to the same server. Neither URL may contain
  // them.
  EXPECT_EQ(Send(MakeClient(), server.Url(), ask).redirect_url, server.Url("/next"));
  ask.redirects = 1;
  const Answer answer = Send(MakeClient(), server.Url(), ask);
  EXPECT_EQ(answer.effective_url, server.Url("/next"));
  EXPECT_EQ(answer.body, "Basic YWxpY2U6c2VjcmV0");
}

TEST_F(Libcurl, RefusesToWaitInsideTheCallback) {
  ScriptedServer server(Stall);
  // The server never answers, so the callback can't run before request has been assigned. Cancel
  // brings it about, and a wait inside it would wait for its own end; it has to be refused
  // instead.
  const auto outcome = MakeObject<Outcome>();
  Pending request;
  outcome->inside_callback = [&] { EXPECT_EQ(request.operation->Wait(), eInvalidState); };
  request = Start(MakeClient(), server.Url(), {.outcome = outcome});
  request.operation->Cancel();
  EXPECT_THAT(request.Get(), EndsWith(eCancelled));
}

// What is sent is what was announced: the rest of a body would be taken for the next request.
TEST_F(Libcurl, HoldsABodyToItsAnnouncedSize) {
  struct ChangingIO : TextIO {
    ChangingIO(std::string text, std::uint64_t announced)
        : TextIO(std::move(text)), announced(announced) {}
    // The text has ten bytes whatever is said here, so a body can turn out longer or shorter than
    // it was announced.
    result_t GetSize(std::uint64_t* size) override { return *size = announced, sOk; }
    const std::uint64_t announced;
  };
  ScriptedServer server(
      AnswerRequests([](const auto& request) { return HttpAnswer(200, request.body); }));
  const Client client = MakeClient();
  // A body longer than announced is cut: 5 gives "01234". One that is shorter can't be completed,
  // so it ends in an error. A Content-Length of the caller goes before the announced size, in any
  // case of letters, and has to be a number.
  const struct {
    std::uint64_t announced;
    Headers headers;
    std::string_view sent;  // empty: none of it counts
    result_t result;
  } kCases[] = {{5, {}, "01234", sOk},
                {20, {}, "", eMediaError},
                {10, {{"content-length", "3"}}, "012", sOk},
                {10, {{"Content-Length", "20"}}, "", eMediaError},
                {10, {{"Content-Length", "ten"}}, "", eInvalidArgument}};
  // The server may take note of a request that was broken off after it has seen the next one.
  const auto received = [&](std::string_view target) {
    std::vector<ScriptedServer::Request> requests = server.Requests();
    std::erase_if(requests, [&](const auto& request) { return request.target != target; });
    return requests;
  };
  std::size_t sent_next = 0;
  for (const RequestType type : {RequestType::kPut, RequestType::kPost, RequestType::kDelete}) {
    for (const auto& [announced, headers, sent, result] : kCases) {
      const Answer answer = Send(client, server.Url(),
                                 {.type = type,
                                  .headers = headers,
                                  .input = MakeObject<ChangingIO>("0123456789", announced)});
      EXPECT_THAT(answer, EndsWith(result));
      EXPECT_EQ(answer.body, sent);
      // The same client asks on after each case. Bytes too many or too few on a kept connection
      // would garble this request or keep it from being answered.
      EXPECT_THAT(Send(client, server.Url("/next")), HasStatus(200));
      EXPECT_EQ(received("/next").size(), ++sent_next);
    }
  }
  // A request without a body must not announce one, or the server would wait for five bytes that
  // never come.
  EXPECT_THAT(Send(client, server.Url("/last"), {.headers = {{"Content-Length", "5"}}}),
              HasStatus(200));
  EXPECT_EQ(received("/last").at(0).Header("Content-Length"), std::nullopt);
}

TEST_F(Libcurl, TakesNothingForAnAnswerThatCameUnasked) {
  const std::string evil = HttpAnswer(200, "evil");
  const ScriptedServer::Tls tls = TlsWith(root_.Issue());
  for (const bool secure : {false, true}) {
    for (const bool at_once : {false, true}) {
      std::promise<void> sent;
      // Only the first connection sends more than it was asked for, either in one piece with the
      // end of the body or a little later, when the connection is already idle. If the client used
      // it again, it would read "evil" as the answer to its second request.
      const auto script = [&](ScriptedServer::Connection& peer) {
        if (!peer.ReadRequest()) return;
        if (peer.number() > 0) return void(peer.Send(HttpAnswer(200, "good")));
        // The head goes alone, so that the body is read up to its length only.
        const std::string first = HttpAnswer(200, "first");
        // The body "first" has five characters, so this is where it begins.
        const std::size_t head = first.size() - 5;
        peer.Send(first.substr(0, head));
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        peer.Send(first.substr(head) + (at_once ? evil : ""));
        if (!at_once) {
          std::this_thread::sleep_for(std::chrono::milliseconds(50));
          peer.Send(evil);
        }
        sent.set_value();
        peer.WaitForClose();
      };
      std::optional<ScriptedServer> server;
      secure ? server.emplace(tls, script) : server.emplace(script);
      const Client client = MakeClient();
      EXPECT_EQ(Send(client, server->Url()).body, "first");
      // Without this the second request could be on its way before the surplus answer has been
      // sent.
      sent.get_future().wait();
      EXPECT_EQ(Send(client, server->Url()).body, "good") << secure << at_once;
    }
  }
}

TEST_F(Libcurl, SendsAgainWhatMetAConnectionThatTheServerWasEnding) {
  const ScriptedServer::Tls tls = TlsWith(root_.Issue());
  for (const bool secure : {false, true}) {
    for (const bool reset : {false, true}) {
      // Each connection answers one request and ends when it has the head of the next, in the
      // middle of a large upload. Three uploads then go like this: the first is answered on
      // connection 1, the second fails there and goes to 2, the third fails there and goes to 3. A
      // PUT may be repeated, so the caller notices nothing.
      const auto script = [&](ScriptedServer::Connection& peer) {
        const auto first = peer.ReadRequest();
        if (!first) return;
        peer.Send(HttpAnswer(200, first->body));
        peer.ReadHead();
        reset ? peer.Reset() : peer.SkipTlsShutdown();
      };
      std::optional<ScriptedServer> server;
      secure ? server.emplace(tls, script) : server.emplace(script);
      const Client client = MakeClient();
      const std::string body = RandomBytes(300'000);
      for (int count = 0; count < 3; ++count) {
        const Answer answer =
            Send(client, server->Url(), {.type = RequestType::kPut, .body = body});
        EXPECT_THAT(answer, HasStatus(200));
        EXPECT_TRUE(answer.body == body);
      }
      EXPECT_EQ(server->connections(), 3u);
    }
  }
}

TEST_F(Libcurl, SendsAgainOnOneConnectionAlsoWhereItsHandshakeTakesLong) {
  const ScriptedServer::Tls tls = TlsWith(root_.Issue());
  ScriptedServer server([&](ScriptedServer::Connection& peer) {
    // The second request meets the end of the first connection and goes to a new one, whose
    // handshake takes 1.2 seconds. The client has to wait for it: a third connection would show
    // that it began once more out of impatience.
    if (peer.number() > 0) std::this_thread::sleep_for(std::chrono::milliseconds(1200));
    if (peer.StartTls(tls) && peer.ReadRequest()) peer.Send(HttpAnswer(200));
    peer.ReadRequest();
  });
  const Client client = MakeClient();
  const std::string url = "https://127.0.0.1:" + std::to_string(server.port());
  for (int count = 0; count < 2; ++count) EXPECT_THAT(Send(client, url), HasStatus(200));
  EXPECT_EQ(server.connections(), 2u);
}

TEST_F(Libcurl, SendsAgainAlsoWhatItHadReadOfABodyButNotSent) {
  ScriptedServer server(TlsWith(root_.Issue()), [](ScriptedServer::Connection& peer) {
    // The connection answers one request and is reset after the next one's head, so every request
    // but the first has to be sent a second time.
    const auto first = peer.ReadRequest();
    if (first) peer.Send(HttpAnswer(200, first->body));
    peer.ReadHead();
    peer.Reset();
  });
  server.Throttle();
  const Client client = MakeClient();
  for (int count = 0; count < 6; ++count) {
    EXPECT_EQ(Send(client, server.Url(), {.type = RequestType::kPut, .body = "a"}).body, "a");
    // Part of the body may have been read from its source without reaching the server. The
    // repeated request must begin at its first byte, and the echoed body shows a gap or a shift.
    const std::string body = RandomBytes(65'000);
    const Ask large{.type = RequestType::kPut, .body = body};
    EXPECT_TRUE(Send(client, server.Url(), large).body == body);
  }
}

std::string Http2Frame(char type, char flags, const std::string& stream,
                       const std::string& payload) {
  // The length of a frame has three bytes, of which only the last is used, so a payload may have
  // 255 bytes at most.
  const std::string size{'\0', '\0', char(payload.size())};
  return size + type + flags + stream + payload;
}

// Only its head, which tells its type in the fourth byte, then its flags and its stream. Empty when
// the connection has ended.
std::string ReadHttp2Frame(ScriptedServer::Connection& peer) {
  // A head is three bytes of length, one of type, one of flags and four of stream. The payload is
  // read and dropped, since the next head begins right behind it. The bytes are taken as unsigned,
  // as a negative char would spoil the sum: 0, 1, 2 must give 258.
  const std::string head = peer.Read(9);
  if (head.size() < 9) return "";
  const auto byte = [&](int at) { return static_cast<unsigned char>(head[at]); };
  peer.Read(byte(0) << 16 | byte(1) << 8 | byte(2));
  return head;
}

// A server's part in NTLM, which any answer fits.
constexpr char kNtlmChallenge[] = "TlRMTVNTUAACAAAAAAAAAAAAAAAAAAAAAAAAAAAAAABub3chbm93IQ==";

// With the body unread, the server's end resets the connection.
TEST_F(Libcurl, TakesTheAnswerOfATlsServerThatRefusesABody) {
  ScriptedServer server(TlsWith(root_.Issue()), [](ScriptedServer::Connection& peer) {
    if (peer.ReadHead()) peer.Send(HttpAnswer(413, "", "Connection: close\r\n"));
  });
  const Client client = MakeClient();
  // The server has read only the head when it answers and closes. Whether the client is then still
  // sending, or learns of the reset before it reads the 413, differs from run to run, so it is
  // tried ten times.
  const Ask ask{.type = RequestType::kPost, .body = std::string(300'000, 'a')};
  for (int count = 0; count < 10; ++count) {
    EXPECT_THAT(Send(client, server.Url(), ask), HasStatus(413));
  }
}

// Neither a length nor the end of TLS tells that it is whole.
TEST_F(Libcurl, TakesNoAnswerForWholeWhoseServerResetsTheConnection) {
  ScriptedServer server(TlsWith(root_.Issue()), [](ScriptedServer::Connection& peer) {
    if (!peer.ReadHead()) return;
    // Without a length the end of the connection would be the end of the body, but a reset is no
    // proper end. The upload is still running at that moment, and the thirty rounds let the failed
    // sending and the arriving "half" meet in different orders.
    peer.Send("HTTP/1.1 200 OK\r\n\r\nhalf");
    peer.Reset();
  });
  const Client client = MakeClient();
  const Ask ask{.type = RequestType::kPost, .body = std::string(900'000, 'a')};
  for (int count = 0; count < 30; ++count) {
    EXPECT_THAT(Send(client, server.Url(), ask), EndsWith(eUnexpectedNetworkError));
  }
}

TEST_F(Libcurl, TakesNoFirstStepOfALogOnForTheAnswer) {
  ScriptedServer server([](ScriptedServer::Connection& peer) {
    // This 401 only opens the log-on and says nothing about the POST itself. The server then ends
    // the connection without another answer, so the result has to be the broken connection and not
    // the 401.
    if (peer.ReadRequest()) peer.Send(HttpAnswer(401, "", "WWW-Authenticate: NTLM\r\n"));
    peer.ReadRequest();
  });
  const Ask ask{.type = RequestType::kPost,
                .body = "pay",
                .authorization = {HttpAuthorizationKind::kNtlm, "me", "pw"}};
  EXPECT_THAT(Send(MakeClient(), server.Url(), ask), EndsWith(eUnexpectedNetworkError));
}

TEST_F(Libcurl, BeginsALogOnAnewWhoseConnectionEndsBetweenItsSteps) {
  const std::string challenge =
      HttpAnswer(401, "", "WWW-Authenticate: NTLM " + std::string(kNtlmChallenge) + "\r\n");
  for (const RequestType type : {RequestType::kGet, RequestType::kPost}) {
    ScriptedServer server([&](ScriptedServer::Connection& peer) {
      if (peer.ReadRequest()) peer.Send(challenge);
      // A log-on by NTLM belongs to one connection. The proof for the first challenge is worthless
      // once that connection is reset, so the client has to take both steps again on the second
      // one. The echoed body shows that the POST's bytes came with the last step.
      if (peer.number() == 0) return peer.Reset();
      if (const auto second = peer.ReadRequest()) peer.Send(HttpAnswer(200, second->body));
    });
    const std::string body = type == RequestType::kPost ? "pay" : "";
    const Ask ask{
        .type = type, .body = body, .authorization = {HttpAuthorizationKind::kNtlm, "me", "pw"}};
    const Answer answer = Send(MakeClient(), server.Url(), ask);
    EXPECT_THAT(answer, HasStatus(200));
    EXPECT_EQ(answer.body, body);
    EXPECT_EQ(server.connections(), 2u);
  }
}

TEST_F(Libcurl, SendsBodiesOverHttp11AlsoWhereHttp2WasAskedFor) {
  const Nginx server(
      NginxWith(root_.Issue(), "location /version { return 200 $server_protocol; }"));
  HttpClientConfig config = Config();
  config.httpProtocolVersion = kHttp2;
  const Client client = MakeClient(config);
  for (int times = 0; times < 2; ++times) {
    // The server answers with the protocol it was asked by. The requests alternate between GET and
    // POST, so the first and third share an HTTP/2 connection and the second and fourth one of
    // HTTP/1.1: both kinds are kept side by side and neither pushes the other out.
    for (const auto& [type, version] :
         {std::pair{RequestType::kGet, "HTTP/2.0"}, {RequestType::kPost, "HTTP/1.1"}}) {
      EXPECT_EQ(Send(client, server.HttpsUrl("/version"), {.type = type, .body = "a"}).body,
                version);
    }
  }
  const std::vector<Nginx::Request> requests = server.Requests(4);
  EXPECT_EQ(requests.at(0).connection, requests.at(2).connection);
  EXPECT_EQ(requests.at(1).connection, requests.at(3).connection);
}

// It may have been carried out, even where the server hasn't read all of its body.
TEST_F(Libcurl, SendsNoPostAgainThatANewConnectionHasTaken) {
  // times counts how often the server sees the request. A POST comes once, whether it had been
  // sent whole or was broken off within its 20,000,000 bytes. A PUT may be repeated without harm,
  // so it comes four times before the client gives up.
  const struct {
    RequestType type;
    std::size_t size, times;
  } kCases[] = {
      {RequestType::kPost, 3, 1}, {RequestType::kPost, 20'000'000, 1}, {RequestType::kPut, 3, 4}};
  ScriptedServer server([](ScriptedServer::Connection& peer) { peer.ReadHead(); });
  for (const auto& [type, size, times] : kCases) {
    const std::size_t before = server.Requests().size();
    EXPECT_THAT(Send(MakeClient(), server.Url(), {.type = type, .body = std::string(size, 'a')}),
                EndsWith(eUnexpectedNetworkError));
    EXPECT_EQ(server.Requests().size() - before, times);
  }
}

TEST_F(Libcurl, SendsAPostAgainOnlyWhenAKeptConnectionEndsBeforeItHasArrived) {
  enum class End { kForgotten, kClosed, kReset };
  const ScriptedServer::Tls tls = TlsWith(root_.Issue());
  for (const bool secure : {false, true}) {
    for (const End end : {End::kForgotten, End::kClosed, End::kReset}) {
      for (const std::size_t size : {0, 3, 300'000}) {
        std::promise<bool> may_forget;
        const auto script = [&](ScriptedServer::Connection& peer) {
          // The first request is answered on every connection, so the second one meets a kept
          // connection. What happens to that one depends on end.
          if (peer.ReadRequest()) peer.Send(HttpAnswer(200));
          if (peer.number() > 0) return;
          // The server gives the connection up before the second POST and never reads it, so the
          // client may send it again. In the other two cases the server has read the whole POST
          // before it ends the connection.
          if (end == End::kForgotten) return may_forget.set_value(peer.Forget());
          peer.ReadRequest();
          if (end == End::kReset) peer.Reset();
        };
        std::optional<ScriptedServer> server;
        secure ? server.emplace(tls, script) : server.emplace(script);
        const Client client = MakeClient();
        const Ask ask{.type = RequestType::kPost, .body = std::string(size, 'a')};
        EXPECT_THAT(Send(client, server->Url(), ask), HasStatus(200));
        // Also waits until the connection has been given up, so the second POST can't slip in
        // before. The promise is fulfilled for this kind of end only, hence the order of the two
        // conditions.
        if (end == End::kForgotten && !may_forget.get_future().get())
          continue;  // takes a privilege
        EXPECT_EQ(Send(client, server->Url(), ask).result,
                  end == End::kForgotten ? sOk : eUnexpectedNetworkError)
            << secure << " " << size;
      }
    }
  }
}

// The server may have worked on it until then.
TEST_F(Libcurl, SendsNoPostAgainWhoseKeptConnectionEndsLate) {
  ScriptedServer server([](ScriptedServer::Connection& peer) {
    peer.ReadRequest();
    peer.Send(HttpAnswer(200));
    // The second request on a connection isn't answered: its head is read, and its body only two
    // seconds later, before the connection ends.
    const auto second = peer.ReadHead();
    if (!second) return;
    std::this_thread::sleep_for(std::chrono::seconds(2));
    peer.Read(std::stoul(*second->Header("Content-Length")));
  });
  // times includes the first request, which only sets the connection up. A POST then makes 2, as
  // it isn't repeated. A PUT makes 3: the first, the one that was lost, and its repetition, which
  // is the first on a new connection and so gets its answer.
  const struct {
    RequestType type;
    std::size_t size, times;
  } kCases[] = {
      {RequestType::kPost, 3, 2}, {RequestType::kPost, 20'000'000, 2}, {RequestType::kPut, 3, 3}};
  for (const auto& [type, size, times] : kCases) {
    const std::size_t before = server.Requests().size();
    const Client client = MakeClient();
    EXPECT_THAT(Send(client, server.Url(), {.type = type, .body = "pay"}), HasStatus(200));
    EXPECT_EQ(Send(client, server.Url(), {.type = type, .body = std::string(size, 'a')}).result,
              times == 2 ? eUnexpectedNetworkError : sOk);
    EXPECT_EQ(server.Requests().size() - before, times);
  }
}

struct Stream : TextIO {
  using TextIO::TextIO;
  // A source that can't go back, as a pipe can't. GetPosition goes through Seek and fails as well.
  result_t Seek(SeekOrigin, std::int64_t, std::uint64_t*) override { return eNotImplemented; }
};

TEST_F(Libcurl, TellsWhatBrokeARequestWhoseBodyCantBeReadAgain) {
  ScriptedServer server([](ScriptedServer::Connection& peer) {
    if (peer.ReadRequest()) peer.Send(HttpAnswer(200));
    peer.ReadRequest();
  });
  for (const RequestType type : {RequestType::kPost, RequestType::kPut}) {
    const Client client = MakeClient();
    // Leaves a connection that the server ends without an answer to its next request. The body has
    // been read by then and can't be read again, so the client can't repeat even the PUT. It has
    // to report the lost connection and not the failed Seek.
    EXPECT_THAT(Send(client, server.Url()), HasStatus(200));
    EXPECT_THAT(Send(client, server.Url(), {.type = type, .input = MakeObject<Stream>("body")}),
                EndsWith(eUnexpectedNetworkError));
  }
}

// Answers over HTTP/2, but for the second request of each connection, which only `second` gets. It
// answers whether the connection goes on.
ScriptedServer::Script AnswerOverHttp2But(
    std::function<bool(ScriptedServer::Connection&, const std::string& stream)> second) {
  return [=](ScriptedServer::Connection& peer) {
    // These are the last bytes of the opening that each HTTP/2 client sends before its first
    // frame. The server has to send a settings frame, type 4, which may be empty.
    peer.ReadUntil("SM\r\n\r\n");
    peer.Send(Http2Frame(4, 0, std::string(4, '\0'), ""));
    int requests = 0;
    for (std::string head; !(head = ReadHttp2Frame(peer)).empty();) {
      // Only a frame of type 1, which carries headers, begins a request. Settings and other frames
      // in between are passed over. The last four of the nine bytes name the stream that the
      // answer must go to.
      if (head[3] != 1) continue;
      const std::string stream = head.substr(5);
      if (++requests != 2) {
        peer.Send(Http2Frame(1, 5, stream, "\x88"));  // ":status: 200", and that is all
      } else if (!second(peer, stream)) {
        return;
      }
    }
  };
}

// A stream that is reset is a server's word on one request, and not the end of its connection. One
// that is silent may be out of reach.
TEST_F(Libcurl, KnowsAnEndingConnectionOverHttp2FromARefusalAndFromALostOne) {
  ScriptedServer::Tls tls = TlsWith(root_.Issue());
  tls.alpn = "h2";
  HttpClientConfig config = Config();
  config.httpProtocolVersion = kHttp2;
  // The second request of the first connection meets its end, a reset of its own stream, or
  // silence. Only the end of the connection lets it go to another one and succeed. The reset is
  // the server's answer to this request, so it fails without a second try.
  const struct {
    std::function<bool(ScriptedServer::Connection&, const std::string& stream)> second;
    result_t result;
  } kCases[] = {{[](auto&, auto&) { return false; }, sOk},
                {[](auto& peer, auto& stream) {
                   return peer.Send(Http2Frame(3, 0, stream, std::string("\0\0\0\2", 4)));
                 },
                 eUnexpectedNetworkError},
                {[](auto& peer, auto&) { return peer.WaitForClose(), false; }, eTimeout}};
  for (const auto& [second, result] : kCases) {
    ScriptedServer server(tls, AnswerOverHttp2But(second));
    const Client client = MakeClient(config);
    EXPECT_THAT(Send(client, server.Url()), HasStatus(200));
    EXPECT_THAT(Send(client, server.Url(), {.timeout_ms = 1000}), EndsWith(result));
    // Two connections where the request was repeated and one where it failed, so the failing cases
    // didn't try behind the caller's back.
    EXPECT_EQ(server.connections(), result == sOk ? 2u : 1u);
    // The connection survives the reset of one stream. The silent one must not be used again, or
    // this request would wait there without end.
    EXPECT_THAT(Send(client, server.Url()), HasStatus(200));
  }
}

TEST_F(Libcurl, PestersNoServerThatRefusesOverHttp2) {
  ScriptedServer::Tls tls = TlsWith(root_.Issue());
  tls.alpn = "h2";
  ScriptedServer server(tls, [](ScriptedServer::Connection& peer) {
    peer.ReadUntil("SM\r\n\r\n");
    peer.Send(Http2Frame(4, 0, std::string(4, '\0'), ""));
    for (std::string head; !(head = ReadHttp2Frame(peer)).empty();) {
      // Error 7 of HTTP/2 means that the stream was refused before any work on it, so a client may
      // ask again. As this server refuses each time, the tries have to come to an end; the test
      // allows six connections.
      if (head[3] == 1) peer.Send(Http2Frame(3, 0, head.substr(5), std::string("\0\0\0\7", 4)));
    }
  });
  HttpClientConfig config = Config();
  config.httpProtocolVersion = kHttp2;
  EXPECT_THAT(Send(MakeClient(config), server.Url()), EndsWith(eUnexpectedNetworkError));
  EXPECT_LE(server.connections(), 6u);
}

TEST_F(Libcurl, GoesOverToHttp1WhereTheServerWantsThat) {
  ScriptedServer::Tls tls = TlsWith(root_.Issue());
  tls.alpn = "h2";
  HttpClientConfig config = Config();
  config.httpProtocolVersion = kHttp2;
  ScriptedServer server(tls, [](ScriptedServer::Connection& peer) {
    // Only the first connection speaks HTTP/2. After it has asked for the older protocol, the next
    // one must come with plain HTTP/1.1, or ReadRequest couldn't make sense of it.
    if (peer.number() > 0) return void(peer.ReadRequest() && peer.Send(HttpAnswer(200)));
    AnswerOverHttp2But([](auto& peer, auto& stream) {
      // The last byte is 13, by which a server demands HTTP/1.1. It comes with the second request,
      // so the first is still answered over HTTP/2 and the pair needs two connections.
      return peer.Send(Http2Frame(3, 0, stream, std::string("\0\0\0\r", 4)));
    })(peer);
  });
  const Client client = MakeClient(config);
  for (int count = 0; count < 2; ++count) EXPECT_THAT(Send(client, server.Url()), HasStatus(200));
  EXPECT_EQ(server.connections(), 2u);
}

TEST_F(Libcurl, AsksOnlyOnceWhereAnswersNeverBegin) {
  ScriptedServer server([](ScriptedServer::Connection& peer) {
    // Sends interim answers of more than 9000 bytes each for as long as the client takes them, and
    // never a final one. The client has to stop at some size, and must not take the failure for a
    // connection that is worth another try.
    if (!peer.ReadRequest()) return;
    while (peer.Send(HttpAnswer(103, "", "Link: " + std::string(9000, 'a') + "\r\n"))) continue;
  });
  EXPECT_THAT(Send(MakeClient(), server.Url()), EndsWith(eUnexpectedNetworkError));
  EXPECT_EQ(server.connections(), 1u);
}

// On another it would have to begin anew.
TEST_F(Libcurl, EndsALogOnOnItsConnectionThoughAnotherRequestToThePeerTimesOut) {
  std::latch timed_out(1);
  ScriptedServer server([&](ScriptedServer::Connection& peer) {
    const auto first = peer.ReadRequest();
    if (!first || first->target == "/silent") return peer.WaitForClose();
    // The first step of the log-on is held up until the other request has timed out. That time-out
    // casts doubt on connections to this peer, but the one with a log-on under way has to stay in
    // use. The two connections are thus one for the log-on and one for /silent.
    timed_out.wait();
    peer.Send(
        HttpAnswer(401, "", "WWW-Authenticate: NTLM " + std::string(kNtlmChallenge) + "\r\n"));
    if (peer.ReadRequest()) peer.Send(HttpAnswer(200));
  });
  const Client client = MakeClient();
  const Pending log_on =
      Start(client, server.Url(), {.authorization = {HttpAuthorizationKind::kNtlm, "me", "pw"}});
  EXPECT_EQ(server.Requests(1).size(), 1u);
  EXPECT_THAT(Send(client, server.Url("/silent"), {.timeout_ms = 1000}), EndsWith(eTimeout));
  timed_out.count_down();
  EXPECT_THAT(log_on.Get(), HasStatus(200));
  EXPECT_EQ(server.connections(), 2u);
}

// After a time-out the kept connections may be lost, and libcurl would try them one by one for the
// second step of the log-on.
TEST_F(Libcurl, LogsOnThoughTheKeptConnectionsMayBeLost) {
  constexpr int kKept = 6;
  std::latch logged_on(kKept);
  ScriptedServer server([&](ScriptedServer::Connection& peer) {
    const auto first = peer.ReadRequest();
    if (!first || first->target == "/silent") return peer.WaitForClose();
    peer.Send(
        HttpAnswer(401, "", "WWW-Authenticate: NTLM " + std::string(kNtlmChallenge) + "\r\n"));
    peer.ReadRequest();
    // Holds the last step of the six log-ons until all have come that far, so that six connections
    // exist at once and are kept. Later connections stay away from the latch, whose count is used
    // up by then.
    if (peer.number() < kKept) logged_on.arrive_and_wait();
    do peer.Send(HttpAnswer(200));
    while (peer.ReadRequest());
  });
  const Client client = MakeClient();
  const Ask ask{.authorization = {HttpAuthorizationKind::kNtlm, "me", "pw"}};
  std::vector<Pending> requests;
  for (int i = 0; i < kKept; ++i) requests.push_back(Start(client, server.Url(), ask));
  for (Pending& request : requests) EXPECT_THAT(request.Get(), HasStatus(200));
  // The time-out makes the kept connections doubtful. The log-on after it has to stay on one
  // connection from its first step to its last and succeed, however many others are there to be
  // tried.
  EXPECT_THAT(Send(client, server.Url("/silent"), {.timeout_ms = 300}), EndsWith(eTimeout));
  EXPECT_THAT(Send(client, server.Url(), ask), HasStatus(200));
}

TEST_F(Libcurl, OffersOnlyTheCodingsThatItUndoes) {
  ScriptedServer server(AnswerRequests([](const ScriptedServer::Request& request) {
    return HttpAnswer(200, request.Header("Accept-Encoding").value_or("nothing"));
  }));
  const Client client = MakeClient();
  // A coding that the client couldn't undo is taken out of the list, and the others keep their
  // spelling and their weight. When none is left the header isn't sent at all, so the server
  // answers "nothing".
  const std::pair<const char*, const char*> kCases[] = {
      {"", "nothing"},
      {"br, identity", "nothing"},
      {"gzip, br, Deflate;q=0.5", "gzip, Deflate;q=0.5"}};
  for (const auto& [accepted, offered] : kCases) {
    EXPECT_EQ(Send(client, server.Url(), {.accept_encoding = accepted}).body, offered);
  }
}

TEST_F(Libcurl, UndoesCodingsOnTopOfEachOther) {
  using namespace std::string_literals;
  const std::string zipped =
      "\x1F\x8B\x08\0\0\0\0\0\0\x03\x01\x05\0\xFA\xFFhello\x86\xA6\x10\x36\x05\0\0\0"s;
  const char size = static_cast<char>(zipped.size());
  // Wraps the gzip stream in a deflate block that is stored and not compressed. Such a block has
  // its length and the length's complement in front, two bytes each, low byte first. The stream is
  // shorter than 256 bytes, so the high bytes are 0 and FF.
  const std::string twice = "\x01"s + size + '\0' + static_cast<char>(~size) + '\xFF' + zipped;
  // Codings are listed in the order in which they were applied, so the last one is undone first:
  // deflate, then gzip. A second header continues the list of the first, identity changes nothing,
  // and X-Gzip is another name for gzip.
  const std::pair<std::string, std::string> kCases[] = {
      {"X-Gzip\r\n", zipped},
      {"gzip, deflate\r\n", twice},
      {"gzip\r\nContent-Encoding: identity, deflate\r\n", twice}};
  for (const auto& [codings, body] : kCases) {
    ScriptedServer server(AnswerWith(200, body, "Content-Encoding: " + codings));
    EXPECT_EQ(Send(MakeClient(), server.Url(), {.accept_encoding = "gzip"}).body, "hello")
        << codings;
  }
}

TEST_F(Libcurl, TakesNoHeadForWholeThatWasCutOff) {
  ScriptedServer server([](ScriptedServer::Connection& peer) {
    peer.ReadRequest();
    // The empty line that ends a head is missing when the connection closes. The status is known
    // by then, but headers may be lost, so it is no answer.
    peer.Send("HTTP/1.1 200 OK\r\nX-More: 1\r\n");
  });
  EXPECT_THAT(Send(MakeClient(), server.Url()), EndsWith(eUnexpectedNetworkError));
}

TEST_F(Libcurl, FollowsALocationWithBlanksAndKeepsAnAnswerWithoutOne) {
  ScriptedServer server(AnswerRequests([&](const ScriptedServer::Request& request) {
    if (request.target == "/nowhere") return HttpAnswer(302, "choose");
    return request.target == "/"
               ? HttpAnswer(302, "", "Location: " + server.Url("/my file.txt?a b") + " \r\n")
               : HttpAnswer(200, request.target);
  }));
  // A blank becomes %20 in the path and + in the query, and those after the URL are cut off. A 302
  // without a Location leads nowhere, so it comes back with its own body even where redirects are
  // allowed.
  EXPECT_EQ(Send(MakeClient(), server.Url(), {.redirects = 1}).body, "/my%20file.txt?a+b");
  EXPECT_EQ(Send(MakeClient(), server.Url("/nowhere"), {.redirects = 1}).body, "choose");
}

// libcurl's own limit is for an average, and would take seven seconds.
TEST_F(Libcurl, EndsABodyThatStandsStillWhenItsTimeIsUp) {
  ScriptedServer server([](ScriptedServer::Connection& peer) {
    peer.ReadRequest();
    // Sends enough to raise the average speed and then nothing more. The time limit of one second
    // has to end the request by itself, with room up to six seconds for a slow machine.
    peer.Send("HTTP/1.1 200 OK\r\nContent-Length: 99999999\r\n\r\n" + std::string(5'000, 'a'));
    peer.WaitForClose();
  });
  const auto start = std::chrono::steady_clock::now();
  EXPECT_THAT(Send(MakeClient(), server.Url(), {.timeout_ms = 1000}), EndsWith(eTimeout));
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(6));
}

TEST_F(Libcurl, KeepsConnectionsBesideThoseInUseButNotTooMany) {
  constexpr std::size_t kWaiting = 150;
  std::latch done(1);
  std::atomic<int> open = 0;
  ScriptedServer server([&](ScriptedServer::Connection& peer) {
    ++open;
    while (const auto request = peer.ReadRequest()) {
      if (request->target == "/wait") done.wait();
      peer.Send(HttpAnswer(200));
    }
    --open;
  });
  const Client client = MakeClient();
  std::vector<Pending> waiting;
  while (waiting.size() < kWaiting) waiting.push_back(Start(client, server.Url("/wait")));
  // All 150 have arrived and are held before the next requests go out, so the latter find no free
  // connection.
  EXPECT_EQ(server.Requests(kWaiting).size(), kWaiting);
  for (int count = 0; count < 3; ++count) EXPECT_THAT(Send(client, server.Url()), HasStatus(200));
  // The three requests came one after the other and needed one connection together. It was kept
  // although 150 others were in use.
  EXPECT_EQ(server.connections(), kWaiting + 1);
  done.count_down();
  for (const Pending& request : waiting) EXPECT_THAT(request.Get(), HasStatus(200));

  ScriptedServer another(Stall);
  // Gives the connections to another server while those to the first are idle. The client may keep
  // only a part of the idle ones, and open counts how many of them the first server still sees.
  for (Pending& request : waiting) request = Start(client, another.Url());
  WaitFor([&] { return another.connections() == kWaiting && open <= 128; });
  for (const Pending& request : waiting) request.operation->Cancel();
}

TEST_F(Libcurl, KeepsToTheLimitOfConnections) {
  ScriptedServer server(AnswerWith(200));
  HttpClientConfig config = Config();
  config.maximumConnections = 2;
  std::vector<Pending> requests;
  // Each of the twenty requests has a client of its own, and yet they share two connections: the
  // limit and the kept connections hold across clients with the same configuration.
  for (int count = 0; count < 20; ++count)
    requests.push_back(Start(MakeClient(config), server.Url()));
  for (const Pending& request : requests) EXPECT_THAT(request.Get(), HasStatus(200));
  const std::size_t shared = server.connections();
  EXPECT_LE(shared, 2u);

  // With this flag a client keeps its connections to itself, so it can't use those of the others
  // and opens one more.
  config.flags |= kHttpClientBoundConnectionCache;
  Send(MakeClient(config), server.Url());
  EXPECT_EQ(server.connections(), shared + 1);
}

// Proxies.

// Hands out a fixed list, and leaves each prompt to the test.
struct Provider : Implements<IProxySettingsProvider> {
  struct Prompt {
    ProxySettings proxy;
    ObjectPtr<IAsyncPromptCallbacks> callbacks;
    ObjectPtr<Operation> operation;
  };

  result_t ResolveProxy(const wstring_t&, std::uint32_t, std::uint32_t, ProxyList* out) override {
    *out = proxies;
    // The list is handed out together with the result, so a test can also let the resolution fail.
    return resolved;
  }
  result_t ResolveProxyAsync(const wstring_t&, std::uint32_t, IResolveProxyCallback*,
                             ITaskHandle**) override {
    return eNotImplemented;
  }
  result_t GetProxyAuthenticationAsync(const ProxySettings& proxy, IAsyncPromptCallbacks* callbacks,
                                       ITaskHandle** out) override {
    // Without a prompt the client has to do without further credentials. With one, the operation
    // is handed over before the prompt is logged, as the test may answer it as soon as it shows
    // up.
    if (!has_prompt) return eNotFound;
    const auto operation = MakeObject<Operation>();
    *out = ObjectPtr(operation).relinquish();
    prompts.Add({proxy, ObjectPtr(callbacks), operation});
    return sOk;
  }
  result_t UpdateProxy(const wstring_t&, const ProxySettings& proxy, result_t outcome) override {
    // Keeps only the port and the result, which is enough to tell the proxies of a test apart.
    outcomes.Add({proxy.proxyPort, outcome});
    return sOk;
  }
  result_t ConfirmProxy(const wstring_t&, const ProxySettings&) override { return eUnexpected; }

  ProxyList proxies;
  result_t resolved = sOk;
  bool has_prompt = false;
  Log<Prompt> prompts;
  Log<std::pair<int, result_t>> outcomes;
};

// A proxy that answers by itself, once it has been given "alice:secret".
ScriptedServer::Script WantsBasic(std::string also_offered = {}) {
  return AnswerRequests([=](const ScriptedServer::Request& request) {
    // Needs no server behind it: "let in" stands for the answer of the host that was asked for.
    // What is also offered comes first, and needs a line end of its own. The header and its scheme
    // are in small letters, since a client must know them in any case.
    if (request.Header("Proxy-Authorization") == "Basic YWxpY2U6c2VjcmV0") {
      return HttpAnswer(200, "let in");
    }
    return HttpAnswer(407, "who are you?", also_offered + "proxy-authenticate: basic realm=r\r\n");
  });
}

class LibcurlProxies : public ClientTest {
 protected:
  LibcurlProxies() { host_->Provide<IProxySettingsProvider>(provider_); }

  static constexpr char kUrl[] = "http://app.test/";
  const ObjectPtr<Provider> provider_ = MakeObject<Provider>();
};

TEST_F(LibcurlProxies, TriesOneAfterTheOtherAndReportsEach) {
  const NtlmUsers no_realm("");
  const ReservedPort closed;
  ScriptedServer refusing(WantsBasic());
  ScriptedServer working(WantsBasic("Proxy-Authenticate: Negotiate\r\n"));
  // The proxies are tried in the order of the list: one where nobody listens, one that refuses the
  // password, and one that offers a scheme without a ticket before it offers Basic. Each gets its
  // own report, and the last one's answer is the result.
  provider_->proxies = {ProxyAt(closed.number()),
                        ProxyAt(refusing.port(), kProxyAuthBasic, u"alice", u"wrong"),
                        ProxyAt(working.port(), kProxyAuthAny, u"alice", u"secret")};
  EXPECT_EQ(Send(MakeClient(), kUrl).body, "let in");
  EXPECT_THAT(provider_->outcomes.Take(),
              ElementsAre(std::pair<int, result_t>(closed.number(), eProxyUnreachable),
                          std::pair<int, result_t>(refusing.port(), eProxyAccessDenied),
                          std::pair<int, result_t>(working.port(), sOk)));

  // An empty list means a direct connection. Its failure is reported too, with port 0 as there is
  // no proxy, though the caller is told of the host and not of a proxy.
  provider_->proxies = {};
  EXPECT_THAT(Send(MakeClient(), "http://127.0.0.1:" + closed.text()), EndsWith(eCouldntConnect));
  EXPECT_THAT(provider_->outcomes.Take(), ElementsAre(std::pair(0, eProxyUnreachable)));
}

// A server that is merely slow may carry it out yet.
TEST_F(LibcurlProxies, GivesNoPostToTheNextProxyThatTheFirstHasTaken) {
  ScriptedServer silent([](ScriptedServer::Connection& peer) {
    peer.ReadRequest();
    peer.WaitForClose();
  });
  ScriptedServer working(AnswerWith(200));
  provider_->proxies = {ProxyAt(silent.port()), ProxyAt(working.port())};
  const auto send = [&](RequestType type, std::uint32_t timeout_ms) {
    return Send(MakeClient(), kUrl, {.type = type, .body = "pay", .timeout_ms = timeout_ms});
  };
  // The first proxy has the POST and says nothing, so the request ends with its time limit. A PUT
  // may be given to the next proxy, which has to happen well within the three seconds.
  EXPECT_THAT(send(RequestType::kPost, 500), EndsWith(eTimeout));
  EXPECT_THAT(send(RequestType::kPut, 3000), HasStatus(200));
}

TEST_F(LibcurlProxies, GoesDirectlyUnlessTheUserNamedAProxyThatIsOfNoUse) {
  ScriptedServer server(AnswerWith(200));
  // A resolution that fails for some passing reason leaves the direct way open. eNotSupported
  // stands for a proxy that was named but can't be used: to go around it would go against the
  // user's settings, so the request fails.
  provider_->resolved = eTimeout;
  EXPECT_THAT(Send(MakeClient(), server.Url()), HasStatus(200));
  provider_->resolved = eNotSupported;
  EXPECT_THAT(Send(MakeClient(), server.Url()), EndsWith(eNotSupported));
}

TEST_F(LibcurlProxies, SendsCredentialsUnaskedAfterThreeSuccesses) {
  ScriptedServer proxy(WantsBasic());
  provider_->proxies = {ProxyAt(proxy.port(), kProxyAuthBasic, u"alice", u"secret")};
  const Client client = MakeClient();
  // These are the requests that the proxy has seen in all. The first three take two each, one
  // refused and one with credentials, which makes 2, 4 and 6. After that the credentials go along
  // at once and each takes one: 7 and 8.
  for (const std::size_t requests : {2, 4, 6, 7, 8}) {
    EXPECT_EQ(Send(client, kUrl).body, "let in");
    EXPECT_EQ(proxy.Requests().size(), requests);
  }
}

TEST_F(LibcurlProxies, UsesNoSchemeThatTheFlagsForbid) {
  ScriptedServer proxy(WantsBasic());
  provider_->proxies = {ProxyAt(proxy.port(), kProxyAuthAny, u"alice", u"secret")};
  HttpClientConfig config = Config();
  // Basic is the one scheme that this proxy offers. Without it there is nothing to answer with, so
  // the 407 is the result and the password isn't sent.
  config.proxyAuthorizationFlags = kNotSet & ~kAllowBasic;
  EXPECT_THAT(Send(MakeClient(config), kUrl), HasStatus(407));
  EXPECT_EQ(proxy.Requests().size(), 1u);
}

TEST_F(LibcurlProxies, PromptsForCredentials) {
  ScriptedServer proxy(WantsBasic());
  ScriptedServer open(AnswerWith(200, "next one"));
  provider_->proxies = {ProxyAt(proxy.port(), kProxyAuthBasic), ProxyAt(open.port())};
  provider_->has_prompt = true;
  const Client client = MakeClient();

  Pending request = Start(client, kUrl);
  // The refused password leads to a second prompt for the same request, and the right one then
  // lets it through.
  for (const char16_t* password : {u"wrong", u"secret"}) {
    const Provider::Prompt prompt = provider_->prompts.WaitForOne();
    EXPECT_EQ(prompt.proxy.proxyAuth.authType, kProxyAuthBasic);
    prompt.callbacks->CompleteSuccess(ProxyAt(proxy.port(), kProxyAuthBasic, u"alice", password));
  }
  EXPECT_EQ(request.Get().body, "let in");

  // When there are no credentials to be found, the client goes on to the next proxy. When the
  // person has cancelled, it stops there and returns the refusal with its body.
  for (const auto& [error, body] :
       {std::pair{eNotFound, "next one"}, {eCancelled, "who are you?"}}) {
    request = Start(client, kUrl);
    provider_->prompts.WaitForOne().callbacks->CompleteError(error);
    EXPECT_EQ(request.Get().body, body);
  }

  request = Start(client, kUrl);
  const Provider::Prompt unanswered = provider_->prompts.WaitForOne();
  request.operation->Cancel();
  EXPECT_THAT(request.Get(), EndsWith(eCancelled));
  // With the request its prompt has to end as well. An answer that is already under way may still
  // come, and has to be taken without harm.
  EXPECT_TRUE(unanswered.operation->cancelled);
  EXPECT_EQ(unanswered.callbacks->CompleteSuccess(ProxyAt(open.port())), sOk);
}

TEST_F(LibcurlProxies, AsksAgainAProxyThatClosesAfterItsRefusal) {
  ScriptedServer proxy([](ScriptedServer::Connection& peer) {
    // Reads only the head, so the refusal comes while the body is unread, and the reset follows
    // shortly after. The client has to take the 407 from this connection and send the body "hello"
    // again on another, where its five bytes are read.
    const auto request = peer.ReadHead();
    if (request && request->Header("Proxy-Authorization")) {
      peer.Read(5);
      peer.Send(HttpAnswer(200, "let in"));
    } else {
      peer.Send(
          "HTTP/1.1 407 Asks\r\nProxy-Authenticate: Basic realm=r\r\nConnection: close\r\n\r\nno");
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
      peer.Reset();
    }
  });
  provider_->proxies = {ProxyAt(proxy.port(), kProxyAuthBasic, u"alice", u"secret")};
  EXPECT_EQ(Send(MakeClient(), kUrl, {.type = RequestType::kPost, .body = "hello"}).body, "let in");
}

// Such a proxy takes what it hasn't read of the body for the next request.
TEST_F(LibcurlProxies, KeepsNoConnectionOnWhichABodyWasRefused) {
  ScriptedServer proxy([](ScriptedServer::Connection& peer) {
    while (const auto request = peer.ReadRequest()) {
      // Answers with the number of the connection. The POST is refused on connection 0 and has to
      // come again on 1. The GET that follows also gets "1", so the one that was refused with a
      // body isn't used again, while the good one is.
      peer.Send(request->Header("Proxy-Authorization")
                    ? HttpAnswer(200, std::to_string(peer.number()))
                    : HttpAnswer(407, "", "Proxy-Authenticate: Basic realm=r\r\n"));
    }
  });
  provider_->proxies = {ProxyAt(proxy.port(), kProxyAuthBasic, u"alice", u"secret")};
  const Client client = MakeClient();
  EXPECT_EQ(Send(client, kUrl, {.type = RequestType::kPost, .body = "hello"}).body, "1");
  EXPECT_EQ(Send(client, kUrl).body, "1");
}

// The first step of a log-on has no body.
TEST_F(LibcurlProxies, SendsEachBodyWhereOthersLogOn) {
  const NtlmUsers no_realm("");
  ScriptedServer proxy([](ScriptedServer::Connection& peer) {
    bool logged_on = false;
    while (const auto request = peer.ReadRequest()) {
      const std::string given = request->Header("Proxy-Authorization").value_or("");
      // A log-on belongs to its connection, so it is remembered in a variable of the script and
      // not for the whole proxy. Given first steps are answered with the challenge, and a request
      // without any with the bare name of the scheme.
      logged_on |= given.starts_with("NTLM TlRMTVNTUAAD");
      if (request->target == "http://asks.test/" && !logged_on) {
        const std::string challenge = given.empty() ? "" : std::string(" ") + kNtlmChallenge;
        peer.Send(HttpAnswer(407, "", "Proxy-Authenticate: NTLM" + challenge + "\r\n"));
      } else {
        peer.Send(HttpAnswer(request->target.ends_with("busy") ? 503 : 200, request->body));
      }
    }
  });
  const Client client = MakeClient();
  Ask ask{.type = RequestType::kPost, .body = "order"};
  provider_->proxies = {ProxyAt(proxy.port(), kProxyAuthNtlm, u"CORP\\anna", u"secret")};
  // One host asks for a log-on and the other doesn't, on the same proxy. What was learned from the
  // first must not make the client send the second an empty first step and then lose the body.
  for (const char* const host : {"asks", "asks", "asks", "open"}) {
    EXPECT_EQ(Send(client, "http://" + std::string(host) + ".test/", ask).body, "order") << host;
  }
  EXPECT_THAT(Send(client, "http://asks.test/"), HasStatus(200));
  EXPECT_EQ(proxy.Requests().size(), 12u);  // a GET still logs on unasked
  for (const char* const url : {"http://asks.test/", "http://open.test/"}) {
    // This body can be read once only. It arrives whole only if the client sends it when no
    // refusal can follow.
    const Ask once{.type = RequestType::kPost, .input = MakeObject<Stream>("order")};
    EXPECT_EQ(Send(client, url, once).body, "order") << url;
  }

  // But no password is tried again for a ticket, or it would lock the account.
  provider_->proxies = {ProxyAt(proxy.port(), kProxyAuthNegotiate, u"anna", u"former")};
  // Without a ticket the log-on can't succeed, and the client traces that once. It has to remember
  // the failure for these credentials, so the second round leaves no such trace. The host doesn't
  // ask for a log-on, so both requests succeed anyway.
  for (const bool first : {true, false}) {
    tracer_->Clear();
    EXPECT_THAT(Send(client, "http://open.test/"), HasStatus(200));
    EXPECT_EQ(tracer_->Contains("no Kerberos ticket"), first);
  }

  provider_->proxies = {ProxyAt(proxy.port())};
  ask.authorization = {HttpAuthorizationKind::kNtlm, "me", "pw"};
  // An answer such as 503 says nothing about the log-on but still belongs to the request with the
  // whole body. The next POST, without credentials for the server, must find nothing left of this
  // one.
  EXPECT_THAT(Send(client, "http://open.test/busy", ask), HasStatus(503));
  ask.authorization = {};
  EXPECT_EQ(Send(client, "http://open.test/", ask).body, "order");
}

// Servers don't ask everywhere, and proxies may remember who has logged on from an address.
TEST_F(LibcurlProxies, SendsABodyWithoutALogOnThatNobodyAsksFor) {
  // Each row is the whole talk, one status for each answer in turn. The last answer must echo the
  // whole body, so a row fails if the client stops at an answer to a first step that had none.
  const struct {
    bool to_proxy, to_server;
    std::vector<int> statuses;  // of one answer after the other; 0 ends the connection without one
  } kCases[] = {{true, false, {407, 200, 200}},
                {true, false, {407, 401, 200}},  // which offers no NTLM
                {true, false, {407, 200, 407, 200, 407}},
                {false, true, {307, 307, 404, 404}},
                {false, true, {404, 401, 401, 200}},
                {false, true, {200, 401, 401, 200}},
                {false, true, {200, 0}},
                {true, true, {407, 100, 401, 200, 401, 200}},
                {true, true, {407, 407, 200, 407, 200}},  // only the proxy asks
                {true, true, {407, 200, 200, 200}},
                {true, true, {407, 404, 404, 200}}};
  for (const auto& [to_proxy, to_server, statuses] : kCases) {
    // Every answer carries the challenge, whatever its status, so only the status and the client's
    // own state tell whether a log-on is wanted. The Location is there for the rows with a
    // redirect.
    const std::string asks = "-Authenticate: NTLM " + std::string(kNtlmChallenge) + "\r\n";
    const std::string headers =
        "Location: /\r\nProxy" + asks + (to_server ? "WWW" + asks : std::string());
    std::atomic<std::size_t> count = 0;
    ScriptedServer peer([&](ScriptedServer::Connection& connection) {
      while (const auto request = connection.ReadRequest()) {
        // A 100 is an interim answer and takes a place in the row without a request of its own. In
        // 407, 100, 401, 200, 401, 200 the second request gets 100 and then 401, so five requests
        // use up the six places.
        std::size_t number = count++;
        if (number < statuses.size() && statuses[number] == 100) {
          connection.Send("HTTP/1.1 100 Continue\r\n\r\n");
          number = count++;
        }
        const int status = number < statuses.size() ? statuses[number] : 500;
        if (status == 0) return;
        connection.Send(HttpAnswer(status, request->body + "!", headers));
      }
    });
    Ask ask{.type = RequestType::kPost, .body = "order", .redirects = 1};
    if (to_server) ask.authorization = {HttpAuthorizationKind::kNtlm, "me", "pw"};
    provider_->proxies = {};
    if (to_proxy) {
      provider_->proxies = {ProxyAt(peer.port(), kProxyAuthNtlm, u"CORP\\anna", u"secret")};
    }
    const Answer answer = Send(MakeClient(), to_proxy ? kUrl : peer.Url(), ask);
    if (statuses.back() == 0) {
      // In the row 200, 0 the first step was let through without a log-on, and the real request
      // then loses its connection. It may have been carried out, so it isn't sent again.
      EXPECT_THAT(answer, EndsWith(eUnexpectedNetworkError));
    } else {
      EXPECT_THAT(answer, HasStatus(statuses.back()));
      EXPECT_EQ(answer.body, "order!");
    }
    // A request too many would get a 500 and raise the count, and one too few would leave it
    // short.
    EXPECT_EQ(count, statuses.size()) << testing::PrintToString(statuses);
  }
}

// Kept connections have logged on at the proxy, which says no more of it there.
TEST_F(LibcurlProxies, SendsABodyWhereOnlyTheProxyAsksAndHasDoneSoBefore) {
  const ScriptedServer::Tls tls = TlsWith(root_.Issue());
  for (const auto& [url, connections] :
       {std::pair{"http://localhost/", 5u}, {"https://localhost/", 2u}}) {
    // Holds both GETs until the other one has come, so that two connections have logged on at the
    // proxy before the POST is sent.
    std::latch kept(2);
    ScriptedServer proxy([&](ScriptedServer::Connection& peer) {
      bool logged_on = false;
      while (const auto request = peer.ReadRequest()) {
        const std::string given = request->Header("Proxy-Authorization").value_or("");
        logged_on |= given.starts_with("NTLM TlRMTVNTUAAD");
        if (!logged_on) {
          const std::string challenge = given.empty() ? "" : std::string(" ") + kNtlmChallenge;
          peer.Send(HttpAnswer(407, "", "Proxy-Authenticate: NTLM" + challenge + "\r\n"));
        } else if (request->method == "CONNECT") {
          // This answer has no body: whatever follows its head belongs to the tunnel, where the
          // TLS handshake begins.
          peer.Send("HTTP/1.1 200 OK\r\n\r\n");
          if (!peer.StartTls(tls)) return;
        } else {
          if (request->method == "GET") kept.arrive_and_wait();
          peer.Send(HttpAnswer(200, request->body));
        }
      }
    });
    provider_->proxies = {ProxyAt(proxy.port(), kProxyAuthNtlm, u"CORP\\anna", u"secret")};
    const Client client = MakeClient();
    const Pending first = Start(client, url), second = Start(client, url);
    EXPECT_THAT(first.Get(), HasStatus(200));
    EXPECT_THAT(second.Get(), HasStatus(200));
    Ask ask{.type = RequestType::kPost, .body = "order"};
    ask.authorization = {HttpAuthorizationKind::kNtlm, "me", "pw"};
    EXPECT_EQ(Send(client, url, ask).body, "order") << url;
    // A tunnel that stands needs no more log-on at the proxy, so the POST goes through one of the
    // two and opens no third. Over plain HTTP the proxy takes part in each request, and more
    // connections are needed.
    EXPECT_EQ(proxy.connections(), connections) << url;
  }
}

// The provider remembers the scheme; the ticket has expired meanwhile.
TEST_F(LibcurlProxies, TriesTheNextSchemeWithoutATicket) {
  const NtlmUsers no_realm("");
  const ReservedPort closed;
  ScriptedServer proxy(WantsBasic("Proxy-Authenticate: Negotiate\r\n"));
  provider_->has_prompt = true;
  for (const bool first : {true, false}) {
    provider_->proxies = {};
    // The second round puts a proxy in front where nobody listens, so the missing ticket also has
    // to be noticed at a proxy that is reached later in the list. In both rounds the prompt is for
    // Basic, which is the scheme left on offer.
    if (!first) provider_->proxies.push_back(ProxyAt(closed.number()));
    provider_->proxies.push_back(ProxyAt(proxy.port(), kProxyAuthNegotiate));
    const Pending request = Start(MakeClient(), kUrl);
    const Provider::Prompt prompt = provider_->prompts.WaitForOne();
    EXPECT_EQ(prompt.proxy.proxyAuth.authType, kProxyAuthBasic);
    prompt.callbacks->CompleteSuccess(ProxyAt(proxy.port(), kProxyAuthBasic, u"alice", u"secret"));
    EXPECT_EQ(request.Get().body, "let in");
  }
}

TEST_F(LibcurlProxies, ShowsNoPasswordToAProxyThatDidntAskForBasic) {
  // The word Basic stands only inside the quoted realm. A client that merely searched the header
  // for it would send the password nearly in clear to a proxy that wants Digest.
  ScriptedServer proxy(
      AnswerWith(407, "", "Proxy-Authenticate: Digest realm=\"Basic, NTLM or so\", nonce=1\r\n"));
  provider_->proxies = {ProxyAt(proxy.port(), kProxyAuthBasic, u"alice", u"secret")};
  EXPECT_THAT(Send(MakeClient(), kUrl), HasStatus(407));
  EXPECT_EQ(proxy.Requests().size(), 1u);
}

// A host that answers from its store would lock the account.
TEST_F(LibcurlProxies, TriesARefusedPasswordOnceAndTellsOfAGoodOne) {
  // With the right password the answer is a 404, which comes from the host behind the proxy. So an
  // error can also mean that the log-on was good.
  ScriptedServer proxy(AnswerRequests([](const ScriptedServer::Request& request) {
    return request.Header("Proxy-Authorization") == "Basic YWxpY2U6c2VjcmV0"
               ? HttpAnswer(404)
               : HttpAnswer(407, "", "Proxy-Authenticate: Negotiate, Basic realm=r\r\n");
  }));
  const NtlmUsers no_realm("");
  provider_->proxies = {ProxyAt(proxy.port())};
  provider_->has_prompt = true;
  for (const auto& [password, status] : {std::pair{u"wrong", 407}, {u"secret", 404}}) {
    const Pending request = Start(MakeClient(), kUrl);
    const auto answer = [&] {
      const Provider::Prompt prompt = provider_->prompts.WaitForOne();
      prompt.callbacks->CompleteSuccess(ProxyAt(
          proxy.port(), ProxyAuthType(prompt.proxy.proxyAuth.authType), u"alice", password));
    };
    // The prompt is answered as a program would do it, with the stored password each time. After
    // the refusal of "wrong" there is a second prompt and the same answer. That must not reach the
    // proxy again, and the request ends with the 407.
    answer();
    if (status == 407) answer();
    EXPECT_THAT(request.Get(), HasStatus(status));
  }
  EXPECT_THAT(provider_->prompts.Take(), ElementsAre());
  // The 404 counts as a success of the proxy, so that the provider learns that the password is
  // good.
  EXPECT_EQ(provider_->outcomes.Take().back(), std::pair(int{proxy.port()}, sOk));
}

TEST_F(LibcurlProxies, AsksNoPromptForEverThatNamesNobody) {
  ScriptedServer proxy(WantsBasic());
  provider_->proxies = {ProxyAt(proxy.port())};
  provider_->has_prompt = true;
  const Pending request = Start(MakeClient(), kUrl);
  // An answer without a user gives the client nothing to try. It may ask once more but has to stop
  // then, or the request would go round between prompt and proxy for ever.
  for (int times = 0; times < 2; ++times) {
    provider_->prompts.WaitForOne().callbacks->CompleteSuccess(ProxyAt(proxy.port()));
  }
  EXPECT_THAT(request.Get(), HasStatus(407));
}

TEST_F(LibcurlProxies, TriesAPasswordAtEachProxyThatThePromptNamesItFor) {
  ScriptedServer strict(AnswerWith(407, "", "Proxy-Authenticate: Basic realm=r\r\n"));
  ScriptedServer working(WantsBasic());
  provider_->proxies = {ProxyAt(strict.port()), ProxyAt(working.port())};
  provider_->has_prompt = true;
  const Pending request = Start(MakeClient(), kUrl);
  // The strict proxy refuses the password, and the second prompt brings the same one, which isn't
  // tried there again. The client then goes on to the working proxy. What was refused is
  // remembered for each proxy, so the same name and password may be tried there.
  for (const int port : {strict.port(), strict.port(), working.port()}) {
    const Provider::Prompt prompt = provider_->prompts.WaitForOne();
    EXPECT_EQ(prompt.proxy.proxyPort, port);
    prompt.callbacks->CompleteSuccess(ProxyAt(port, kProxyAuthBasic, u"alice", u"secret"));
  }
  EXPECT_EQ(request.Get().body, "let in");
}

TEST_F(Libcurl, AsksTheErrorHandlerOfTheOldestFactory) {
  struct Handler : Implements<IHttpErrorHandler> {
    result_t OnHttpError(IHttpClient*, std::uint32_t status, const HttpRequestInfo& request,
                         HttpProxySettings* proxy) override {
      // The handler is asked with the refusal in hand and puts the credentials into the settings
      // it is given. The request then goes out again with them.
      EXPECT_EQ(status, 407u);
      EXPECT_EQ(request.Url, u"http://app.test/");
      proxy->AuthorizationSettings = HttpProxyBasicAuthorization{{}, "alice", "secret"};
      return sOk;
    }
  };
  ScriptedServer proxy(WantsBasic());
  const auto factory = host_->Make<IDeprecatedHttpClientFactory>(CLSID_HttpClientFactoryImpl);
  ObjectPtr<IHttpClient> client;
  ASSERT_EQ(factory->CreateHttpClient(client.Ref()), sOk);
  const auto get = [&] {
    const auto output = MakeObject<TextIO>();
    client->SendRequest(u"http://app.test/", {}, RequestType::kGet, nullptr, output.get(), nullptr);
    return output->text();
  };

  HttpProxySettings settings{"127.0.0.1", proxy.port(), {}};
  EXPECT_EQ(factory->SetProxySettings(&settings), sOk);
  // The settings of the factory work for the client, but sFalse tells that it has none of its own.
  // After its own call below the answer is sOk.
  EXPECT_EQ(client->GetProxySettings(&settings), sFalse);
  EXPECT_EQ(get(), "who are you?");
  // Set on the factory after the client was made, and the client still uses it. A null handler on
  // the client itself switches it off again for this client.
  factory->SetErrorHandler(MakeObject<Handler>().get());
  EXPECT_EQ(get(), "let in");
  client->SetErrorHandler(nullptr);
  EXPECT_EQ(get(), "who are you?");
  EXPECT_EQ(client->SetProxySettings(&settings), sOk);
  EXPECT_EQ(client->GetProxySettings(&settings), sOk);

  // One that asks for no log-on.
  ScriptedServer open(
      AnswerRequests([](const auto& request) { return HttpAnswer(200, request.body + "!"); }));
  settings = {"127.0.0.1", open.port(), HttpProxyNtlmAuthorization{{}, u"anna", u"CORP", u"pw"}};
  EXPECT_EQ(client->SetProxySettings(&settings), sOk);
  // The output can't go back, so what has been written stays. An answer to a first step without
  // the body would leave a "!" in front of "order!".
  const auto output = MakeObject<Stream>();
  EXPECT_EQ(client->SendRequest(u"http://app.test/", {}, RequestType::kPost,
                                MakeObject<TextIO>("order").get(), output.get(), nullptr),
            sOk);
  EXPECT_EQ(output->text(), "order!");
}

// GSSAPI's NTLM insists on the eight bytes of a version, which libcurl rightly leaves out.
std::string WithNtlmVersion(std::string token) {
  std::vector<std::uint8_t> message;
  text::Base64Decode(token, message);
  if (token.starts_with("TlRMTVNTUAAB")) {
    // The first message ends with the version, so eight bytes at its end are enough. In the
    // message with the proof the version comes before the data, so eight bytes go in at 64 and
    // everything behind moves.
    message.resize(message.size() + 8);
  } else if (token.starts_with("TlRMTVNTUAAD")) {
    message.insert(message.begin() + 64, 8, 0);
    for (std::size_t at = 16; at < 64; at += 8) {  // where each field begins
      // The low two bytes of an offset are read before either is changed. An offset of 250 becomes
      // 258, which is 2 and 1 with the low byte first. An offset of 0 is left alone.
      const unsigned offset = message[at] | message[at + 1] << 8;
      if (offset != 0) message[at] = (offset + 8) & 0xFF, message[at + 1] = (offset + 8) >> 8;
    }
  }
  token.clear();
  text::Base64Encode(message.data(), message.size(), token);
  return token;
}

// Echoes the bodies that come over a connection once GSSAPI has accepted its user. As a proxy it
// answers by itself.
ScriptedServer::Script WantsLogOn(platform::SecurityPackage package, bool proxy = false) {
  return [=](ScriptedServer::Connection& peer) {
    const std::string scheme = package == platform::SecurityPackage::kNtlm ? "NTLM" : "Negotiate";
    // One acceptor for each connection. Once it has accepted a user, every later request on the
    // connection is let in, with credentials or without. A client that lent such a connection to
    // another request would therefore get a 200 where the tests expect a refusal.
    Acceptor acceptor(package);
    while (const auto request = peer.ReadRequest()) {
      std::string challenge = (proxy ? "Proxy-Authenticate: " : "WWW-Authenticate: ") + scheme;
      const auto given = request->Header(proxy ? "Proxy-Authorization" : "Authorization");
      if (given && acceptor.status() == platform::kContinueNeeded) {
        // Cuts off the scheme and the blank after it. Tokens of Negotiate don't begin like either
        // message of NTLM, so they pass the conversion unchanged. A token goes back only while the
        // exchange isn't finished.
        const std::string token = acceptor.Take(WithNtlmVersion(given->substr(scheme.size() + 1)));
        if (acceptor.status() == platform::kContinueNeeded) challenge += " " + token;
      }
      peer.Send(acceptor.status() == platform::kSecurityOk
                    ? HttpAnswer(200, request->body)
                    : HttpAnswer(proxy ? 407 : 401, "who?", challenge + "\r\n"));
    }
  };
}

TEST_F(LibcurlProxies, LogsOnByNtlmAndLendsTheConnectionToNobody) {
  const NtlmUsers users("TEST:alice:grün\n");
  ScriptedServer server(WantsLogOn(platform::SecurityPackage::kNtlm));
  const Client client = MakeClient();
  Ask ask{.type = RequestType::kPut, .body = "body"};
  ask.authorization = {HttpAuthorizationKind::kNtlm, "TEST\\alice", "grün"};
  EXPECT_EQ(Send(client, server.Url(), ask).body, "body");
  // Without credentials the request must not go over the connection that has just logged on. The
  // same holds for the wrong password after it.
  EXPECT_THAT(Send(client, server.Url()), HasStatus(401));
  ask.authorization.password = "wrong";
  EXPECT_THAT(Send(client, server.Url(), ask), HasStatus(401));
  // Not every letter can be passed on: ü in a password works, but these two end the request with
  // an error before a log-on that could only fail.
  for (const auto& [name, password] : {std::pair{"TEST\\alice", "зелёный"}, {"jörg", "secret"}}) {
    ask.authorization = {HttpAuthorizationKind::kNtlm, name, password};
    EXPECT_THAT(Send(client, server.Url(), ask), EndsWith(eNotSupported));
  }

  ScriptedServer proxy(WantsLogOn(platform::SecurityPackage::kNtlm, true));
  ask.authorization = {};
  provider_->proxies = {ProxyAt(proxy.port(), kProxyAuthAny, u"TEST\\alice", u"grün")};
  EXPECT_EQ(Send(client, kUrl, ask).body, "body");
  // The wrong password needs a client of its own, as the first has a connection on which the proxy
  // would let it in.
  provider_->proxies = {ProxyAt(proxy.port(), kProxyAuthAny, u"TEST\\alice", u"wrong")};
  EXPECT_THAT(Send(MakeClient(), kUrl, ask), HasStatus(407));
  EXPECT_FALSE(tracer_->Contains("TlRMTVNTUAAD"));  // how the message with the proof begins
}

// With winbind's program in its place, for this thread and those that it starts.
TEST_F(LibcurlProxies, HasWinbindLogTheCurrentUserOn) {
  TextRange version;
  host_->Make<ISubComponentVersion>(stack_.factory)->GetVersionString(kComponentCurl, &version);
  const std::string text(version.begin(), version.end());
  int major = 0, minor = 0;
  ASSERT_EQ(std::sscanf(text.c_str(), "%d.%d", &major, &minor), 2);
  if (std::pair(major, minor) >= std::pair(8, 8)) GTEST_SKIP() << "libcurl asks winbind no longer";
  const std::string challenge = kNtlmChallenge;
  const TemporaryFolder folder;
  // Speaks the protocol between winbind's program and its caller: YR asks for the first message,
  // TT brings the challenge and gets the proof with KK. Any other line gets BH, a failure. The two
  // messages are made up and only have to be recognised by the server below.
  folder.Write("ntlm_auth",
               "#!/bin/sh\nwhile read -r line; do case $line in YR*) echo YR b25l;; "
               "'TT " +
                   challenge + "') echo KK dHdv;; *) echo BH;; esac; done\n");
  std::filesystem::permissions(folder.path() / "ntlm_auth", std::filesystem::perms::all);
  // unshare changes the mounts of the calling thread only, and threads started from it inherit
  // them. So the rest of the process keeps its real /usr/bin, and the client has to be made in
  // here.
  std::thread([&] {
    const std::string layers = "lowerdir=" + folder.path().string() + ":/usr/bin";
    // The mounts are made private first, or the new one could spread beyond this thread. The
    // folder stands first in lowerdir and thus lies on top: its ntlm_auth hides one of /usr/bin,
    // and everything else there stays visible.
    const bool mounted = unshare(CLONE_NEWNS) == 0 &&
                         mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                         mount("overlay", "/usr/bin", "overlay", 0, layers.c_str()) == 0;
    if (!mounted) GTEST_SKIP() << "Needs the right to mount";
    for (const auto& [by_proxy, by_server] :
         {std::pair{false, true}, {true, false}, {true, true}}) {
      ScriptedServer server([&](ScriptedServer::Connection& peer) {
        // Two log-ons on one connection, that of the proxy before that of the server. Each is done
        // when the second message has come for it, and 200 needs both. As the variables belong to
        // the connection, a new one has to begin again.
        bool proxy_asks = by_proxy, server_asks = by_server;
        while (const auto request = peer.ReadRequest()) {
          const std::string to_proxy = request->Header("Proxy-Authorization").value_or("");
          const std::string to_server = request->Header("Authorization").value_or("");
          proxy_asks &= to_proxy != "NTLM dHdv";
          server_asks &= to_server != "NTLM dHdv";
          // Only the side that still asks is looked at. It gets the challenge once its first
          // message is there, and otherwise the bare name of the scheme.
          const std::string& given = proxy_asks ? to_proxy : to_server;
          const std::string asks = proxy_asks ? "Proxy-Authenticate: " : "WWW-Authenticate: ";
          peer.Send(!proxy_asks && !server_asks
                        ? HttpAnswer(200, request->body)
                        : HttpAnswer(proxy_asks ? 407 : 401, "",
                                     asks + (given == "NTLM b25l" ? "NTLM " + challenge : "NTLM") +
                                         "\r\n"));
        }
      });
      Ask ask{.type = RequestType::kPut, .body = "body"};
      if (by_server) ask.authorization.kind = HttpAuthorizationKind::kNtlm;
      if (by_proxy) provider_->proxies = {ProxyAt(server.port(), kProxyAuthNtlm)};
      const Client client = MakeClient();
      EXPECT_EQ(Send(client, by_proxy ? kUrl : server.Url(), ask).body, "body");
      EXPECT_EQ(Send(client, by_proxy ? kUrl : server.Url(), ask).body, "body");
      EXPECT_EQ(server.connections(), by_proxy ? 4u : 2u);  // the proxy refuses each body first
    }
    // Where winbind can't do it, as it is with the next challenge, a person is asked.
    const std::string next = std::string(challenge).replace(challenge.size() - 8, 4, "AAAA");
    ScriptedServer proxy(AnswerWith(407, "", "Proxy-Authenticate: NTLM " + next + "\r\n"));
    provider_->proxies = {ProxyAt(proxy.port(), kProxyAuthNtlm)};
    provider_->has_prompt = true;
    const Pending request = Start(MakeClient(), kUrl);
    std::vector<Provider::Prompt> prompts;
    EXPECT_TRUE(WaitFor([&] { return !(prompts = provider_->prompts.Take()).empty(); }));
    for (const Provider::Prompt& prompt : prompts) prompt.callbacks->CompleteError(eCancelled);
    EXPECT_THAT(request.Get(), EndsWith(eProxyConnectNoAuth));
  }).join();
}

TEST_F(Libcurl, NegotiatesWithTheCurrentUsersTicket) {
  const KerberosRealm realm;
  ScriptedServer server(WantsLogOn(platform::SecurityPackage::kNegotiate));
  const Client client = MakeClient();
  const std::string url = server.Url("/", "localhost");
  const Ask ask{.type = RequestType::kPut,
                .body = "body",
                .authorization = {HttpAuthorizationKind::kNegotiate, "", ""}};
  // There is no ticket yet, so the empty name, which stands for the current user, leads to
  // nothing. After the log-on to the realm the same request succeeds with the same client, so the
  // failure wasn't remembered for good.
  EXPECT_THAT(Send(client, url, ask), HasStatus(401));
  realm.LogOn();
  EXPECT_EQ(Send(client, url, ask).body, "body");
  EXPECT_THAT(Send(client, url), HasStatus(401));
  // The current user's ticket doesn't stand in for one that another user fails to get.
  EXPECT_THAT(
      Send(client, url, {.authorization = {HttpAuthorizationKind::kNegotiate, "bob", "pw"}}),
      HasStatus(401));

  ScriptedServer proxy(WantsLogOn(platform::SecurityPackage::kNegotiate, true));
  HttpClientConfig config = Config();
  config.proxySettings = ProxyAt(proxy.port());
  // Tickets are made out to a host's name, so the numeric address that ProxyAt sets would find
  // none.
  config.proxySettings->proxyHost = u"localhost";
  EXPECT_THAT(Send(MakeClient(config), "http://app.test/"), HasStatus(200));
  EXPECT_FALSE(tracer_->Contains("Negotiate YII"));
}

TEST_F(Libcurl, NegotiatesWithAPasswordAndLendsTheConnectionToNobody) {
  const KerberosRealm realm;
  ScriptedServer server(WantsLogOn(platform::SecurityPackage::kNegotiate));
  const Client client = MakeClient();
  const std::string url = server.Url("/", "localhost");
  Ask ask{.type = RequestType::kPut,
          .body = "body",
          .authorization = {HttpAuthorizationKind::kNegotiate, "alice", "pw"}};
  // With a name and a password the client gets a ticket of its own, without a log-on of the
  // current user. The next two requests show that neither the connection nor the ticket serves one
  // who gives no credentials or a wrong password.
  EXPECT_EQ(Send(client, url, ask).body, "body");
  EXPECT_THAT(Send(client, url), HasStatus(401));
  ask.authorization.password = "wrong";
  EXPECT_THAT(Send(client, url, ask), HasStatus(401));

  ScriptedServer proxy(WantsLogOn(platform::SecurityPackage::kNegotiate, true));
  const auto through_proxy = [&](std::u16string_view user, std::u16string_view password) {
    HttpClientConfig config = Config();
    config.proxySettings = ProxyAt(proxy.port(), kProxyAuthNegotiate, user, password);
    config.proxySettings->proxyHost = u"localhost";
    return Send(MakeClient(config), "http://app.test/");
  };
  // The order matters: only after a success could the two that follow get through by a connection
  // or a ticket left over from it.
  EXPECT_THAT(through_proxy(u"alice", u"pw"), HasStatus(200));
  EXPECT_THAT(through_proxy(u"", u""), HasStatus(407));
  EXPECT_THAT(through_proxy(u"alice", u"wrong"), HasStatus(407));
  EXPECT_FALSE(tracer_->Contains("Negotiate YII"));
}

TEST_F(Libcurl, ShowsAProxysTicketToTheProxyAlone) {
  const KerberosRealm realm;
  const ScriptedServer::Tls tls = TlsWith(root_.Issue());
  ScriptedServer proxy([&](ScriptedServer::Connection& peer) {
    while (const auto connect = peer.ReadRequest()) {
      // Asks on the same connection until the credentials come, then opens the tunnel. The server
      // at its end answers with the head that it received.
      if (!connect->Header("Proxy-Authorization")) {
        peer.Send(HttpAnswer(407, "", "Proxy-Authenticate: Negotiate\r\n"));
        continue;
      }
      peer.Send("HTTP/1.1 200 OK\r\n\r\n");
      if (!peer.StartTls(tls)) return;
      if (const auto request = peer.ReadRequest()) peer.Send(HttpAnswer(200, request->head));
    }
  });
  HttpClientConfig config = Config();
  config.proxySettings = ProxyAt(proxy.port(), kProxyAuthAny, u"alice", u"pw");
  config.proxySettings->proxyHost = u"localhost";
  const Answer answer = Send(MakeClient(config), "https://localhost/");
  EXPECT_THAT(answer, HasStatus(200));
  // The head is what the server has seen. The ticket was meant for the proxy and goes with CONNECT
  // only, so no trace of it may be inside the tunnel.
  EXPECT_EQ(answer.body.find("Negotiate"), std::string::npos) << answer.body;
}

// Resolvers.

struct DnsClient : Implements<dns_client::IHostResolver2> {
  result_t ResolveHost(string_view_t, vector_t<string_t>*) override { return eUnexpected; }
  result_t ResolveHostWithTimeout(string_view_t host, vector_t<string_t>* addresses,
                                  std::uint32_t) override {
    asked.Add(std::string(host));
    // Knows a single host. For any other name the client has to decide whether the system may be
    // asked.
    if (host != "app.test") return eNotFound;
    addresses->push_back("127.0.0.1");
    return sOk;
  }

  Log<std::string> asked;
};

TEST_F(Libcurl, RemembersTheHostsThatOnlyTheSystemKnows) {
  const auto dns = MakeObject<DnsClient>();
  host_->Provide<dns_client::IHostResolver2>(dns);
  ScriptedServer server(AnswerWith(200));
  const ReservedPort closed;
  HttpClientConfig config = Config();
  config.dnsUsage = kDnsClientAlsoForProxy;
  const Client client = MakeClient(config);

  // The name reaches the client of DNS in small letters. localhost is unknown to it, and the
  // system helps out.
  EXPECT_THAT(Send(client, server.Url("/", "App.Test")), HasStatus(200));
  EXPECT_THAT(Send(client, server.Url("/", "localhost")), HasStatus(200));
  EXPECT_THAT(dns->asked.Take(), ElementsAre("app.test", "localhost"));
  // It isn't asked for localhost again, as the client remembers that only the system knows it.
  // After the connection has failed this memory is dropped, and the next request asks anew.
  EXPECT_THAT(Send(client, "http://localhost:" + closed.text()), EndsWith(eCouldntConnect));
  EXPECT_THAT(dns->asked.Take(), ElementsAre());
  EXPECT_THAT(Send(client, server.Url("/", "localhost")), HasStatus(200));
  EXPECT_THAT(dns->asked.Take(), ElementsAre("localhost"));

  // With the flag the unknown name stays unknown, so localhost can't be resolved although the
  // system knows it.
  host_->flags().Set("HttpClient.DisableFallbackToSystemResolver", "true");
  EXPECT_THAT(Send(MakeClient(config), server.Url("/", "localhost")),
              EndsWith(eCouldntResolveHost));
}

TEST_F(Libcurl, GivesTheDnsClientAProxysHostOnlyWhenToldTo) {
  const auto dns = MakeObject<DnsClient>();
  host_->Provide<dns_client::IHostResolver2>(dns);
  // Puts a factory into the fixture that has been constructed explicitly; the clients below are
  // made by it.
  factory_ = host_->Make<IHttpClientFactory3>(stack_.factory);
  QueryInterfaceOrThrow<IHttpClientFactoryConstruct>(factory_.get())->Construct({});
  ScriptedServer proxy(AnswerWith(200));
  HttpClientConfig config = Config();
  config.flags |= kDisableFallbackToSystemDnsResolver;
  config.proxySettings = ProxyAt(proxy.port());
  config.proxySettings->proxyHost = u"localhost";

  // By default the proxy's name goes to the system without a question to the client of DNS. When
  // that is to be asked for proxies too, it doesn't know localhost, and with the fallback switched
  // off the request fails with the error for proxies.
  config.dnsUsage = kDnsDefault;
  EXPECT_THAT(Send(MakeClient(config), "http://app.test/"), HasStatus(200));
  EXPECT_THAT(dns->asked.Take(), ElementsAre());
  config.dnsUsage = kDnsClientAlsoForProxy;
  EXPECT_THAT(Send(MakeClient(config), "http://app.test/"), EndsWith(eCouldntResolveProxy));
  EXPECT_THAT(dns->asked.Take(), ElementsAre("localhost"));
}

TEST_F(Libcurl, WaitsForTheDnsClientWithoutAThread) {
  using namespace dns_client;
  struct Resolver : Implements<IHostResolver2, IDnsResolver, ISystemDnsResolver> {
    using Lookup = std::pair<std::string, Completion<DnsResolveResult>>;

    result_t ResolveHost(string_view_t, vector_t<string_t>*) override { return eUnexpected; }
    result_t ResolveHostWithTimeout(string_view_t, vector_t<string_t>*, std::uint32_t) override {
      return eUnexpected;
    }
    Task<DnsResolveResult> ResolveAsync(string_view_t host, std::uint32_t, const CancellationToken&,
                                        TimeLimit) override {
      return Begin("client " + std::string(host));
    }
    Task<DnsResolveResult> ResolveAsync(string_view_t host, const CancellationToken&,
                                        TimeLimit) override {
      return Begin("system " + std::string(host));
    }
    // Leaves the lookup open: the entry shares its completion with the returned task, so the test
    // decides when and how it ends. The prefix tells by which of the two interfaces the question
    // came.
    Task<DnsResolveResult> Begin(std::string what) {
      const Completion<DnsResolveResult> completion;
      lookups.Add({what, completion});
      return completion.GetTask();
    }

    Log<Lookup> lookups;
  };
  const auto dns = MakeObject<Resolver>();
  host_->Provide<IHostResolver2>(dns);
  host_->flags().Set("HttpClient.UseAsyncDnsClientForCurlHttpClient", "true");
  factory_ = host_->Make<IHttpClientFactory3>(stack_.factory);
  QueryInterfaceOrThrow<IHttpClientFactoryConstruct>(factory_.get())->Construct({});
  ScriptedServer server(AnswerWith(200));
  HttpClientConfig config = Config();
  config.dnsUsage = kDnsDefault;
  const Client client = MakeClient(config);

  // Stays open while the next two requests are resolved and answered. If a lookup held up the
  // thread that drives the requests, they would never complete.
  const Pending abandoned = Start(client, server.Url("/", "slow.test"));
  const Resolver::Lookup slow = dns->lookups.WaitForOne();
  EXPECT_EQ(slow.first, "client slow.test");

  Pending request = Start(client, server.Url("/", "app.test"));
  dns->lookups.WaitForOne().second.Set(DnsResolveResult{{ParseIpAddressOrThrow("127.0.0.1")}});
  EXPECT_THAT(request.Get(), HasStatus(200));

  request = Start(client, server.Url("/", "localhost"));
  // A failure of the client of DNS lets the system answer for localhost, just as in the form that
  // blocks.
  dns->lookups.WaitForOne().second.Fail(eNotFound);
  EXPECT_THAT(request.Get(), HasStatus(200));

  abandoned.operation->Cancel();
  EXPECT_THAT(abandoned.Get(), EndsWith(eCancelled));
  // The lookup ends after its request was cancelled. The late result must find nothing to
  // continue.
  slow.second.Fail(eNotFound);

  config.proxySettings = ProxyAt(server.port());
  config.proxySettings->proxyHost = u"proxy.test";
  // With the default usage the name of a proxy goes to the system's resolver, here by its
  // asynchronous interface, and its failure is told as that of the proxy.
  request = Start(MakeClient(config), "http://app.test/");
  const Resolver::Lookup of_proxy = dns->lookups.WaitForOne();
  EXPECT_EQ(of_proxy.first, "system proxy.test");
  of_proxy.second.Fail(eNotFound);
  EXPECT_THAT(request.Get(), EndsWith(eCouldntResolveProxy));
}

TEST_F(Libcurl, EndsALookupWithItsHost) {
  const dns_client::ScriptedDnsServer silent;
  host_->Provide<dns_client::IDnsServerList>(
      MakeObject<dns_client::FakeDnsServerList>(silent.port()));
  HttpClientConfig config = Config();
  config.dnsUsage = kDnsClientAlsoForProxy;
  const Pending request = Start(MakeClient(config), "http://slow.test/", {.timeout_ms = 60'000});
  // The question is on its way to a server that never answers when the factory and the host are
  // given up.
  WaitFor([&] { return silent.queries() > 0; });
  factory_.reset();
  host_.reset();
  // The limit of the request is 60 seconds. Its end within 20 shows that the end of the host
  // stopped the lookup, and not the time-out.
  EXPECT_EQ(request.operation->TimedWait(20'000), sOk);
  EXPECT_THAT(request.Get(), EndsWith(eCouldntResolveHost));
}

// Factories.

TEST_F(Libcurl, MakesNoClientOfABadConfiguration) {
  static constexpr std::uint8_t kText[] = {'1', '.', '3', '.', '6', '.', '1'};
  // A text that is no certificate, and an empty blob of a kind that doesn't exist. Both are
  // static, so the lambdas below can use them without a capture and still turn into plain function
  // pointers.
  static const CertificateBlob kBlobs[] = {{{kText, std::end(kText)}, kCertificatePem}, {{}, 7}};
  host_->Withhold(dns_client::IHostResolver2::Id);
  host_->Withhold(0x498B121B);  // the trust service
  using Change = void (*)(HttpClientConfig&);
  const std::pair<Change, result_t> kCases[] = {
      {[](auto& c) {
         c.certOid = {kText, std::end(kText)};
       },
       eInvalidArgument},
      {[](auto& c) {
         c.caCertificates = {kBlobs, kBlobs + 1};
       },
       eInvalidArgument},
      {[](auto& c) {
         c.caCertificates = {kBlobs + 1, kBlobs + 2};
       },
       eInvalidArgument},
      {[](auto& c) { c.serverAuthenticationStrategy = kUseZevTrust; }, sOk},
      {[](auto& c) { c.serverAuthenticationStrategy = kUseZevTrust, c.caCertificates = {}; },
       eInvalidArgument},
      {[](auto& c) {
         c.tlsConfig.serverCertificateSignatureAlgorithms.push_back({SignatureEncryption::kEcdsa});
       },
       eNotSupported}};
  Client client;
  for (const auto& [change, result] : kCases) {
    HttpClientConfig config = Config();
    change(config);
    EXPECT_EQ(TryMakeClient(config, client), result);
  }
  HttpClientConfig config = Config();
  config.dnsUsage = kDnsClientAlsoForProxy;
  // The resolver that this usage needs was withheld above, and the client isn't made at all rather
  // than failing at its first request.
  EXPECT_TRUE(Failed(TryMakeClient(config, client)));
}

TEST_F(Libcurl, DropsTheDemandsOfTheConfigurationByFeatureFlag) {
  ScriptedServer server(TlsWith(root_.Issue()), AnswerWith(200));
  HttpClientConfig config = Config();
  // The server's certificate doesn't meet this demand, so the request succeeds only if the flag
  // drops it. The flag's value has to be exactly "true": "True" changes nothing.
  config.tlsConfig.certificateECDSAPublicKeySize = 48;
  for (const auto& [value, result] : {std::pair{"True", eInvalidPeerCertificate}, {"true", sOk}}) {
    host_->flags().Set("HttpClient.DisableStrictCetificate", value);
    EXPECT_THAT(Send(MakeClient(config), server.Url()), EndsWith(result));
  }
}

TEST_F(Libcurl, MakesAClientForTheInfrastructuresServers) {
  const auto root = TestCertificate::Root("RSA root", {.rsa_bits = 2048});
  struct TestRoots : Implements<ITestRootCertificateProvider> {
    result_t GetCertificates(vector_t<vector_t<std::uint8_t>>* certificates) override {
      certificates->push_back({der.begin(), der.end()});
      return sOk;
    }
    std::vector<std::uint8_t> der;
  };
  const auto roots = MakeObject<TestRoots>();
  roots->der = root.Der();
  host_->Provide<ITestRootCertificateProvider>(roots);
  ObjectPtr<IHttpClient> client;
  ASSERT_EQ(host_->Make<IDeprecatedTlsHttpClientFactory>(stack_.deprecated_factory)
                ->CreateQvInfrastructureCompatibleHttpClient(client.Ref()),
            sOk);
  // The call succeeds, but a server that only this root vouches for is still refused below. The
  // roots of this client come from the host's provider and a caller can't add to them.
  const oxu::byte_range_t own_root = root_der_;
  ASSERT_EQ(QueryInterfaceOrThrow<IHttpClientCaCertificates>(client.get())
                ->SetCaCertificateInfo({&own_root, &own_root + 1}),
            sOk);
  for (const auto& [certificate, result] :
       {std::pair{root.Issue(), sOk}, {root_.Issue(), eInvalidPeerCertificate}}) {
    ScriptedServer server(TlsWith(certificate), AnswerWith(200));
    EXPECT_EQ(client->SendRequest(text::ToWide(server.Url()), {}, RequestType::kGet, nullptr,
                                  nullptr, nullptr),
              result);
  }
}

TEST_F(Libcurl, TellsItsVersions) {
  const auto versions = host_->Make<ISubComponentVersion>(stack_.factory);
  TextRange text;
  for (const auto& [component, pattern] : {std::pair{kComponentHttpClient, "[0-9.]+"},
                                           {kComponentCurl, "[78]\\..*"},
                                           {kComponentOpenSsl, "OpenSSL/3.*"},
                                           {kComponentZlib, "1\\..*"}}) {
    EXPECT_EQ(versions->GetVersionString(component, &text), sOk);
    EXPECT_THAT(std::string(text.begin(), text.end()), testing::MatchesRegex(pattern));
  }
  // The number after the known components gets an error and no empty text.
  EXPECT_EQ(versions->GetVersionString(4, &text), eUnexpected);
}

TEST_F(Libcurl, PassesStatisticsToWhoeverTheHostHas) {
  struct Statistics : Implements<IStatisticsSendChecker, IStatisticsSender, ITelemetryClient> {
    result_t NeedToSend(range_t<const char16_t*> name, IStatisticsSender** sender) override {
      EXPECT_EQ(std::u16string(name.begin(), name.end()), u"0xa38e5722");
      // Says no to the first question and yes to each later one, so of 400 and 404 only the second
      // is sent.
      if (!std::exchange(wanted, true)) return sFalse;
      *sender = ObjectPtr<IStatisticsSender>(this).relinquish();
      return sOk;
    }
    result_t Send(const anyptr_view_t* record) override { return Note("checker ", *record); }
    result_t Send(anyptr_view_t record) override { return Note("telemetry ", record); }
    result_t Note(const char* way, const anyptr_view_t& record) {
      sent.Add(way + std::to_string(record.get<HttpErrorInfo>().resultHttpStatusCode));
      // The failure of whoever takes the record stays hidden from the sender's caller, who gets
      // sOk each time.
      return eUnexpected;
    }
    void OnTaskException() override {}
    result_t Reserved() override { return eNotImplemented; }
    result_t Reserved1() override { return eNotImplemented; }
    result_t Reserved3() override { return eNotImplemented; }
    result_t Reserved4() override { return eNotImplemented; }
    result_t Reserved5() override { return eNotImplemented; }
    result_t Reserved6() override { return eNotImplemented; }
    result_t Reserved7() override { return eNotImplemented; }
    result_t Reserved8() override { return eNotImplemented; }

    bool wanted = false;
    Log<std::string> sent;
  };
  const auto statistics = MakeObject<Statistics>();
  const auto send = [&](std::initializer_list<std::uint16_t> statuses) {
    // A new sender for each call finds what the host has at that moment. The second call comes
    // after the telemetry client was provided, and its record goes there and no longer to the
    // checker's sender.
    const auto sender = host_->Make<IHttpQualityStatSender>(CLSID_HttpQualityStatSender);
    HttpErrorInfo info;
    for (const std::uint16_t status : statuses) {
      info.resultHttpStatusCode = status;
      EXPECT_EQ(sender->SendHttpErrorInfoStat(info), sOk);
    }
  };
  host_->Provide<IStatisticsSendChecker>(statistics);
  send({400, 404});
  host_->Provide<ITelemetryClient>(statistics);
  send({500});
  EXPECT_THAT(statistics->sent.Take(), ElementsAre("checker 404", "telemetry 500"));
}

}  // namespace
}  // namespace network_services::http_client
