// Methods, bodies, redirects, bad peers and the ends of requests, on either stack.
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "client_fixture.h"
#include "is_in_memory.h"

namespace network_services::http_client {
namespace {

using enum RequestType;
using Peer = ScriptedServer::Connection;
using testing::Optional;
using testing::StartsWith;

// Puts one set of expectations to both stacks, the module's own and the one on libcurl, and asks
// OnLibcurl() where their results differ. nginx stands for a real file server, while
// ScriptedServer sends exact bytes and records what reached it. Send starts a request and waits
// for its Answer; Start returns a Pending, which a test can cancel, ask for progress or wait for.
// The later tests turn to lifetime: cancels, releases inside callbacks, forks and the older
// interface.
std::string RedirectTo(const std::string& location, int status = 302) {
  return HttpAnswer(status, "moved", "Location: " + location + "\r\n");
}

TEST_P(EitherStack, PutsGetsAndDeletesAFile) {
  const Nginx server(NginxWith(root_.Issue()));
  const std::string content = RandomBytes(5'000'000);
  const std::tuple<std::string, HttpProtocolVersion, const char*> kWays[] = {
      {server.HttpUrl("/file"), kHttp11, "HTTP/1.1"},
      {server.HttpsUrl("/file"), kHttp11, "HTTP/1.1"},
      {server.HttpsUrl("/file"), kHttp2, "HTTP/2.0"}};
  // Runs on through the loop, as the server's log does: each way adds a PUT, a GET, a HEAD, a
  // DELETE and a last GET, which makes 5, 10 and 15.
  std::size_t requests = 0;
  for (const auto& [url, version, protocol] : kWays) {
    SCOPED_TRACE(url + " " + protocol);
    HttpClientConfig config = Config();
    config.httpProtocolVersion = version;
    const Client client = MakeClient(config);

    // 201 means that the file is new. From the second way on, this rests on the DELETE of the way
    // before.
    EXPECT_THAT(Send(client, url, {.type = kPut, .body = content}), HasStatus(201));
    EXPECT_TRUE(server.Read("file") == content);
    const Pending download = Start(client, url);
    EXPECT_TRUE(download.Get().body == content);
    HttpProgressInfo progress;
    EXPECT_EQ(download.operation->GetRequestProgress(&progress), sOk);
    // A finished download reports nothing uploaded, and a current size equal to the full one.
    EXPECT_EQ(progress, (HttpProgressInfo{0, 0, content.size(), content.size()}));
    // HEAD tells the length that a GET would have but brings no body, and the client must not wait
    // for one.
    const Answer head = Send(client, url, {.type = kHead});
    EXPECT_THAT(head.Header("Content-Length"), Optional(std::string("5000000")));
    EXPECT_EQ(head.body, "");
    EXPECT_THAT(Send(client, url, {.type = kDelete}), HasStatus(204));
    EXPECT_THAT(Send(client, url), HasStatus(404));

    const auto log = server.Requests(requests += 5);
    EXPECT_EQ(log.back().protocol, protocol);
    // Over HTTP/2 the client on libcurl sends no bodies.
    const bool with_upload = !OnLibcurl() || version == kHttp11;
    // Compares the last request's connection with that of the way's first: in the first round,
    // log[4] with log[0]. Where the PUT went another way, the comparison starts at the GET,
    // log[1].
    EXPECT_EQ(log.back().connection, log[requests - (with_upload ? 5 : 4)].connection);
  }
}

TEST_P(EitherStack, SendsHeadersAndBodyAndTellsTheAnswer) {
  ScriptedServer server([](Peer& peer) {
    while (const auto request = peer.ReadRequest()) {
      // The interim 103 comes before the real answer. The client must pass over it and keep its
      // X-Early out of the final headers.
      peer.Send("HTTP/1.1 103 Early Hints\r\nX-Early: 1\r\n\r\n" +
                HttpAnswer(200, request->body, "Content-Type: text/plain\r\nX-Answer:  yes\r\n"));
    }
  });
  const auto input = MakeObject<TextIO>(RandomBytes(100'000));
  const auto outcome = MakeObject<Outcome>();
  // At 777 bytes a call, the 100,000 bytes take at least 129 calls in each direction, so neither
  // stack may count on a stream that handles everything at once.
  input->most_at_once = outcome->output->most_at_once = 777;

  const Answer answer =
      Send(MakeClient(), server.Url("/echo?a=1"),
           {.type = kPost, .headers = {{"X-Question", "why"}}, .input = input, .outcome = outcome});

  EXPECT_THAT(answer, HasStatus(200));
  EXPECT_TRUE(answer.body == input->text());
  EXPECT_EQ(answer.content_type, "text/plain");
  // The server puts two spaces before the value; they are not part of it.
  EXPECT_EQ(answer.Header("X-Answer"), "yes");
  EXPECT_EQ(answer.Header("X-Early"), std::nullopt);
  EXPECT_EQ(answer.redirect_url, "");
  EXPECT_EQ(answer.effective_url, server.Url("/echo?a=1"));
  const auto request = server.Requests(1).at(0);
  EXPECT_EQ(request.method + " " + request.target, "POST /echo?a=1");
  EXPECT_EQ(request.Header("X-Question"), "why");
  EXPECT_THAT(request.Header("User-Agent"), Optional(StartsWith("QvHttpClient")));
}

#ifndef __SANITIZE_THREAD__  // whose own memory would take minutes to search
TEST_P(EitherStack, LeavesNoCookieAndNoPasswordInMemory) {
  constexpr std::string_view kCookie = "session=a cookie that is nobody else's business";
  constexpr std::string_view kPassword = "open sesame, and let nobody else in";
  constexpr std::string_view kBasic = "YWxhZGRpbjpvcGVuIHNlc2FtZSwgYW5kIGxldCBub2JvZHkgZWxzZSBpbg";
  const Nginx server(NginxWith(root_.Issue()));  // in another process
  server.Serve("hello", "Hello");
  for (const std::string& url : {server.HttpUrl("/hello"), server.HttpsUrl("/hello")}) {
    SCOPED_TRACE(url);
    const Client client = MakeClient();
    const HttpHeaderView header{"Cookie", kCookie};
    HttpRequestParamsView params;
    // A range of one header: its address, and the address just past it.
    params.headers = {&header, &header + 1};
    params.authorization = {HttpAuthorizationKind::kBasic, "aladdin", kPassword};
    const auto outcome = MakeObject<Outcome>();
    ObjectPtr<IHttpAsyncOperation2> operation;
    // Calls the interface itself with views on the constants, so that the test makes no copies of
    // the secrets on the way.
    ASSERT_EQ(client->SendRequestAsync(url, params, kGet, nullptr, outcome->output.get(),
                                       outcome.get(), operation.Ref()),
              sOk);
    EXPECT_EQ(operation->Wait(), sOk);
    EXPECT_THAT(outcome->Get(), HasStatus(200));
    // The operation may hold on to request data, so it goes before the search. The client stays
    // alive, idle connections included.
    operation.reset();
    for (const std::string_view secret : {kCookie, kPassword, kBasic}) {
      SCOPED_TRACE(secret.substr(0, 4));             // all of it would be found
      WaitFor([&] { return !IsInMemory(secret); });  // the last thread lets go of it
    }
  }
}
#endif

TEST_P(EitherStack, SendsTheBodyThatEachMethodHas) {
  ScriptedServer server(AnswerRequests(
      [](const auto& request) { return HttpAnswer(200, request.method + ":" + request.body); }));
  const Client client = MakeClient();
  // The server echoes the method and the body it got. A DELETE carries a body only when one is
  // given, and a body given to a GET stays unsent.
  const std::pair<Ask, const char*> kCases[] = {{{.type = kPost}, "POST:"},
                                                {{.type = kPut}, "PUT:"},
                                                {{.type = kDelete}, "DELETE:"},
                                                {{.type = kDelete, .body = "why"}, "DELETE:why"},
                                                {{.type = kGet, .body = "unsent"}, "GET:"}};
  for (const auto& [ask, expected] : kCases)
    EXPECT_EQ(Send(client, server.Url(), ask).body, expected);
}

TEST_P(EitherStack, AnnouncesAnEmptyBody) {
  ScriptedServer server(AnswerRequests([](const auto& request) {
    // 411 means that a length is required. An empty body must be announced as zero bytes, not left
    // out.
    return HttpAnswer(request.Header("Content-Length") == "0" ? 200 : 411);
  }));
  const Client client = MakeClient();
  for (const RequestType type : {kPost, kPut}) {
    EXPECT_THAT(Send(client, server.Url(), {.type = type, .body = ""}), HasStatus(200));
  }
}

TEST_P(EitherStack, SendsAsMuchOfAStreamAsItsCallerAnnounces) {
  struct SizelessIO : TextIO {
    using TextIO::TextIO;
    // With no size from the stream, the caller's Content-Length is the only measure of the body.
    result_t GetSize(std::uint64_t*) override { return eNotImplemented; }
  };
  ScriptedServer server(
      AnswerRequests([](const auto& request) { return HttpAnswer(200, request.body); }));
  // Owns one client for the three calls, so the last one also shows that the failed one before it
  // left the client usable.
  const auto put = [&, client = MakeClient()](const char* length) {
    return Send(client, server.Url(),
                {.type = kPut,
                 .headers = {{"Content-Length", length}},
                 .input = MakeObject<SizelessIO>("body and more")});
  };
  // "body and more" has 13 bytes. Announcing 4 sends just the first word, 14 leaves the stream one
  // byte short and fails, and 13 fits.
  EXPECT_EQ(put("4").body, "body");
  EXPECT_THAT(put("14"), EndsWith(eMediaError));
  EXPECT_EQ(put("13").body, "body and more");
}

// As the ticket of a user in many groups makes it.
TEST_P(EitherStack, SendsAHeadThatIsLargerThanATlsRecord) {
  // A TLS record holds at most 16,384 bytes of content, so this head needs at least three.
  const std::string value(40'000, 'a');
  ScriptedServer server(TlsWith(root_.Issue()), AnswerRequests([&](const auto& request) {
                          return HttpAnswer(request.Header("X-Large") == value ? 200 : 400);
                        }));
  const Client client = MakeClient();
  for (const RequestType type : {kGet, kDelete, kPost}) {
    EXPECT_THAT(Send(client, server.Url(), {.type = type, .headers = {{"X-Large", value}}}),
                HasStatus(200));
  }
}

TEST_P(EitherStack, DecodesAnEncodingThatWasAskedFor) {
  const Nginx server({.directives = "gzip on; gzip_types *;"});
  const std::string text(50'000, 'a');
  server.Serve("a.txt", text);
  // The name of the encoding must be found in either case, with a weight behind it and among
  // others.
  for (const char* accepted : {"gzip", "deflate, GZIP;q=0.5", "gzip, br"}) {
    const Ask ask{.accept_encoding = accepted};
    const Answer answer = Send(MakeClient(), server.HttpUrl("/a.txt"), ask);
    // The header still tells how the body travelled, although the body arrives decoded.
    EXPECT_EQ(answer.Header("Content-Encoding"), "gzip");
    EXPECT_TRUE(answer.body == text) << accepted;
  }
}

TEST_P(EitherStack, RefusesWhatCantBeSent) {
  ScriptedServer server(AnswerWith(200));
  const Client client = MakeClient();
  // Line breaks in a name or a value would let a caller's text become further headers. In the last
  // case \000 is a single zero byte before the 2, so the length 3 has to be given for it to get
  // through.
  const std::pair<std::string, Ask> kCases[] = {
      {"ftp://127.0.0.1/", {}},
      {server.Url(), {.headers = {{"X", "1\r\nInjected: 2"}}}},
      {server.Url(), {.headers = {{"X\n", "1"}}}},
      {server.Url(), {.headers = {{"X", std::string("1\0002", 3)}}}}};
  for (const auto& [url, ask] : kCases)
    EXPECT_THAT(Send(client, url, ask), EndsWith(eInvalidArgument));
  EXPECT_THAT(Send(client, server.Url(), {.type = RequestType{5}}),
              EndsWith(OnLibcurl() ? eInvalidArgument : eNotSupported));
  // Has to come before the next request, which the own stack does send.
  EXPECT_TRUE(server.Requests().empty());
  // Swaps the scheme for capitals. The own stack takes it in either case, the one on libcurl
  // refuses it.
  EXPECT_THAT(Send(client, "HTTP" + server.Url().substr(4)),
              EndsWith(OnLibcurl() ? eInvalidArgument : sOk));
}

TEST_P(EitherStack, FailsWithTheCallersStreams) {
  ScriptedServer server(AnswerWith(200, "body"));
  const Client client = MakeClient();
  const auto input = MakeObject<TextIO>("body");
  const auto outcome = MakeObject<Outcome>();
  // A failing source may surface as any failure, but a failing sink must hand the caller its own
  // error.
  input->failure = outcome->output->failure = eMediaError;
  EXPECT_TRUE(Failed(Send(client, server.Url(), {.type = kPut, .input = input}).result));
  EXPECT_THAT(Send(client, server.Url(), {.outcome = outcome}), EndsWith(eMediaError));
}

TEST_P(EitherStack, FollowsRedirectsUpToTheLimit) {
  // From /3 there are three redirects to /end, each with another status. A limit of 3 is therefore
  // just enough, and 2 is one too few.
  const Nginx server(NginxWith(root_.Issue(), R"(
      location /3 { add_header X-First 1; return 302 /2; }
      location /2 { return 301 /1; }
      location /1 { return 307 /end; }
      location /loop { return 302 /loop; })"));
  server.Serve("end", "arrived");
  for (const auto version : {kHttp11, kHttp2}) {
    HttpClientConfig config = Config();
    config.httpProtocolVersion = version;
    const Client client = MakeClient(config);

    const Answer followed = Send(client, server.HttpsUrl("/3"), {.redirects = 3});
    EXPECT_EQ(followed.body, "arrived");
    EXPECT_EQ(followed.effective_url, server.HttpsUrl("/end"));
    // Headers of the redirects on the way must not mix with those of the final answer.
    EXPECT_EQ(followed.Header("X-First"), std::nullopt);
    EXPECT_EQ(followed.Header("Location"), std::nullopt);
    EXPECT_THAT(Send(client, server.HttpsUrl("/3"), {.redirects = 2}), EndsWith(eTooManyRedirects));
    EXPECT_THAT(Send(client, server.HttpsUrl("/loop"), {.redirects = 30}),
                EndsWith(eTooManyRedirects));

    // Without a limit in the request, the redirect is itself the answer, with its status, target
    // and body.
    const Answer unfollowed = Send(client, server.HttpsUrl("/3"));
    EXPECT_THAT(unfollowed, HasStatus(302));
    EXPECT_THAT(unfollowed.redirect_url, testing::EndsWith("/2"));
    EXPECT_NE(unfollowed.body, "");
  }
}

TEST_P(EitherStack, RedirectsOnlyToAllowedProtocols) {
  ScriptedServer plain(AnswerWith(200));
  ScriptedServer secure(
      TlsWith(root_.Issue()), AnswerRequests([&](const auto& request) {
        return RedirectTo(request.target == "/file" ? "file:///etc/passwd" : plain.Url());
      }));
  HttpClientConfig config = Config();
  config.redirectProtocols = kRedirectToHttps;
  EXPECT_THAT(Send(MakeClient(config), secure.Url(), {.redirects = 1}),
              EndsWith(eUnsupportedProtocol));
  // The refusal comes before the client connects to the forbidden target.
  EXPECT_EQ(plain.connections(), 0u);
  EXPECT_THAT(Send(MakeClient(), secure.Url(), {.redirects = 1}), HasStatus(200));
  // The default settings allow a step down to plain HTTP, but not one to a local file.
  EXPECT_TRUE(Failed(Send(MakeClient(), secure.Url("/file"), {.redirects = 1}).result));
}

TEST_P(EitherStack, SendsTheBodyAgainAfterARedirect) {
  ScriptedServer server(AnswerRequests([](const auto& request) {
    // 307 keeps the method and the body, so the client has to send "data" a second time from its
    // start.
    return request.target == "/" ? RedirectTo("/next", 307) : HttpAnswer(200, request.body);
  }));
  EXPECT_EQ(Send(MakeClient(), server.Url(), {.type = kPost, .body = "data", .redirects = 1}).body,
            "data");
}

TEST_P(EitherStack, KeepsCredentialsFromOtherServers) {
  ScriptedServer other(AnswerWith(200));
  ScriptedServer first(AnswerRequests([&](const auto& request) {
    // The first redirect stays on this server and the second leaves it, which is why both requests
    // allow 2.
    return RedirectTo(request.target == "/" ? "/same" : other.Url());
  }));
  const Client client = MakeClient();
  // Credentials come once as settings and once as ready headers in lower case. Either way they
  // must reach /same and go no further.
  const Ask kAsks[] = {{.headers = {{"Cookie", "c=1"}},
                        .redirects = 2,
                        .authorization = {HttpAuthorizationKind::kBasic, "user", "secret"}},
                       {.headers = {{"cookie", "c=1"}, {"authorization", "Basic dXNlcjpzZWNyZXQ="}},
                        .redirects = 2}};
  for (const Ask& ask : kAsks) {
    EXPECT_THAT(Send(client, first.Url(), ask), HasStatus(200));
    EXPECT_EQ(first.Requests().back().Header("Authorization"), "Basic dXNlcjpzZWNyZXQ=");
    EXPECT_EQ(first.Requests().back().Header("Cookie"), "c=1");
    EXPECT_EQ(other.Requests().back().Header("Authorization"), std::nullopt);
    EXPECT_EQ(other.Requests().back().Header("Cookie"), std::nullopt);
  }
}

TEST_P(EitherStack, ABadPeerEndsItsRequestAndDelaysNoOther) {
  // Returns after one request and one send, so the bytes given here are the whole of what the peer
  // says.
  const auto sending = [](std::string bytes) {
    return [bytes](Peer& peer) { peer.ReadRequest(), peer.Send(bytes); };
  };
  // Goes on until a send fails, which happens when the client hangs up. A client without limits of
  // its own would keep this loop running.
  const auto endless = [](std::string start, std::string again) {
    return [=](Peer& peer) {
      peer.ReadRequest(), peer.Send(start);
      while (peer.Send(again)) continue;
    };
  };
  // The two that close early are cut short in different ways: one sends 4 of 10 announced bytes,
  // the other a full chunk without the empty one that ends a body.
  const struct {
    const char* name;
    ScriptedServer::Script script;
    result_t result;  // sFalse: any failure
  } kPeers[] = {
      {"stalls", Stall, eTimeout},
      {"says nothing", sending(""), eUnexpectedNetworkError},
      {"closes in the body", sending("HTTP/1.1 200 OK\r\nContent-Length: 10\r\n\r\nhalf"),
       eUnexpectedNetworkError},
      {"closes between chunks",
       sending("HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n4\r\nhalf\r\n"),
       eUnexpectedNetworkError},
      {"speaks something else", sending("SSH-2.0-OpenSSH\r\n\r\n"), sFalse},
      {"sends endless headers",
       endless("HTTP/1.1 200 OK\r\n", "X-More: " + std::string(500, 'x') + "\r\n"), sFalse},
      {"sends an endless header", endless("HTTP/1.1 200 OK\r\nX: ", std::string(999, 'x')), sFalse},
      {"never comes to the point", endless("", "HTTP/1.1 102 Processing\r\n\r\n"), sFalse}};
  const Client client = MakeClient();
  ScriptedServer silent(Stall);
  // Shares its client with the bad peers below and stays unanswered throughout, so it would show
  // if one of them ended or disturbed another's request.
  const Pending waiting = Start(client, silent.Url());

  for (const auto& [name, script, result] : kPeers) {
    ScriptedServer server(script);
    // Sets 500 ms for the stalling peer alone. The others must fail by what they send or by
    // closing, not by this timeout.
    const Answer answer = Send(client, server.Url(), {.timeout_ms = result == eTimeout ? 500u : 0});
    EXPECT_TRUE(result == sFalse ? Failed(answer.result) : answer.result == result)
        << name << ": " << HttpsErrorText(answer.result);
  }
  // The port is reserved but nothing listens on it, so the connection is refused.
  const ReservedPort closed;
  EXPECT_THAT(Send(client, "http://127.0.0.1:" + closed.text()), EndsWith(eCouldntConnect));

  EXPECT_FALSE(waiting.outcome->HasCompleted());
  waiting.operation->Cancel();
  EXPECT_THAT(waiting.Get(), EndsWith(eCancelled));
}

TEST_P(EitherStack, IsCancelledInTheMiddleOfABody) {
  ScriptedServer server([](Peer& peer) {
    peer.ReadRequest();
    peer.Send("HTTP/1.1 200 OK\r\nContent-Length: 10\r\n\r\nhalf");
    peer.WaitForClose();
  });
  const Client client = MakeClient();
  const Pending request = Start(client, server.Url());
  HttpProgressInfo progress;
  // Polls until the 4 bytes of "half" are counted. While a request runs, the stack on libcurl
  // reports progress with sFalse and the own one with sOk.
  ASSERT_TRUE(WaitFor([&] {
    return request.operation->GetRequestProgress(&progress) == (OnLibcurl() ? sFalse : sOk) &&
           progress.DownloadCurrentSize == 4;
  }));
  EXPECT_EQ(progress.DownloadFullSize, 10u);
  // A wait of zero returns at once and tells that the request still runs.
  EXPECT_EQ(request.operation->TimedWait(0), eTimeout);

  EXPECT_EQ(request.operation->Cancel(), sOk);
  EXPECT_THAT(request.Get(), EndsWith(eCancelled));
  // Cancelling a request that has already ended is no error.
  EXPECT_EQ(request.operation->Cancel(), sOk);
}

TEST_P(EitherStack, CompletesOnceWhateverACancelRacesWith) {
  const Nginx server(NginxWith(root_.Issue(), "location /moved { return 302 /file; }"));
  server.Serve("file", "content");
  const Client client = MakeClient();
  // Declared after the server and the client, so the threads are joined before either of those is
  // destroyed.
  std::vector<std::jthread> callers;
  for (const std::string& url : {server.HttpUrl("/moved"), server.HttpsUrl("/moved")}) {
    callers.emplace_back([&client, url] {
      for (int round = 0; round < 100; ++round) {
        const Pending request = Start(client, url, {.redirects = 1});
        // Grows from 0 to 99 * 99 = 9,801 microseconds, so the cancels fall anywhere from before
        // the connection to after the answer, with more of them early on.
        std::this_thread::sleep_for(std::chrono::microseconds(round * round));
        request.operation->Cancel();
        const Answer answer = request.Get();
        // Either outcome is right, but a request that was not cancelled must have its whole body.
        EXPECT_TRUE(answer.result == eCancelled || answer.body == "content")
            << HttpsErrorText(answer.result);
      }
    });
  }
}

TEST_P(EitherStack, MayBeReleasedInsideItsOwnCallback) {
  std::promise<void> released_elsewhere;
  // Holds the answer back until the test has stored the operation and dropped the factory. The
  // callback then finds a valid operation and releases the last references of the test.
  ScriptedServer server(AnswerRequests([&](const auto&) {
    released_elsewhere.get_future().wait();
    return HttpAnswer(200);
  }));
  Client client = MakeClient();
  const auto outcome = MakeObject<Outcome>();
  ObjectPtr<IHttpAsyncOperation2> operation;
  // Cancel comes too late here, as the request has already completed: the answer below is still
  // 200.
  outcome->inside_callback = [&] {
    operation->Cancel();
    operation.reset();
    client.reset();
  };
  operation = Start(client, server.Url(), {.outcome = outcome}).operation;
  factory_.reset();
  released_elsewhere.set_value();
  EXPECT_THAT(outcome->Get(), HasStatus(200));
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // which lock their own memory
TEST_P(EitherStack, LeavesAProcessThatACallbackForksToItsOwnRequests) {
  const Nginx server;
  server.Serve("file", "content");
  const Client client = MakeClient();
  // How many callbacks the stack runs at the same time. Twice as many requests are started, so
  // some are left waiting for a thread when the process forks.
  const int most_at_once = OnLibcurl() ? 12 : 2;
  const pid_t parent = getpid();
  std::atomic<int> begun = 0;
  std::promise<int> child_end;
  const std::shared_future<int> status = child_end.get_future().share();
  const auto callback = [&] {
    // The child inherits the parent's unfinished requests. If it ever ran one of their callbacks,
    // it would end with 1.
    if (getpid() != parent) _exit(1);
    // The first callback does the forking. The others keep their threads occupied until the child
    // has ended, and later ones find the status already set.
    if (begun++ != 0) return status.wait();
    WaitFor([&] { return begun == most_at_once; });  // the others wait for a thread
    const pid_t child = fork();
    if (child == 0) {
      // Ends a child that hangs after 20 seconds, which waitpid then reports as a status other
      // than 0.
      alarm(20);
      // Not deleted, since the child leaves through _exit, which runs no destructors or exit
      // handlers inherited from the parent.
      const auto& host = *new host::Host;
      Client own;
      host.Make<IHttpClientFactory3>(stack_.factory)->CreateHttpClientEx(Config(), own.Ref());
      const Pending request = Start(own, server.HttpUrl("/file"));
      request.operation->Wait();
      _exit(request.Get().body == "content" ? 0 : 2);
    }
    // Stays -1 if waitpid fails, so that the check at the end fails too.
    int end = -1;
    waitpid(child, &end, 0);
    child_end.set_value(end);
  };
  std::vector<Pending> requests;
  for (int i = 0; i < 2 * most_at_once; ++i) {
    const auto outcome = MakeObject<Outcome>();
    outcome->inside_callback = callback;
    requests.push_back(Start(client, server.HttpUrl("/file"), {.outcome = outcome}));
  }
  for (const Pending& request : requests) EXPECT_THAT(request.Get(), HasStatus(200));
  // Zero as a wait status means that the child exited by itself with 0, having fetched the file
  // with a client of its own.
  EXPECT_EQ(status.get(), 0);
}
#endif

TEST_P(EitherStack, CompletesWhenEverythingIsReleasedWhileItRuns) {
  ScriptedServer server(Stall);
  Client client = MakeClient();
  // Keeps the outcome alone; the operation goes with the temporary Pending at the end of this
  // line.
  const auto outcome = Start(client, server.Url()).outcome;
  // Waits until the request has reached the server, so that it is really running when the client
  // and the factory go.
  server.Requests(1);
  client.reset();
  factory_.reset();
  // Ends the stalled connection. The callback must still come, though the test no longer holds
  // anything that belongs to the request.
  server.Stop();
  EXPECT_TRUE(Failed(outcome->Get().result));
}

// Stores what the callback is told, without a lock. The test reads it after the operation's Wait
// has returned.
class OlderOutcome : public Implements<IHttpClientRequestCallback> {
 public:
  result_t OnRequestCompleted(const HttpRequestInfo& request, const HttpResponseParams& response,
                              std::uint32_t) override {
    url = request.Url;
    status = response.StatusCode;
    return result = sOk;
  }
  result_t OnRequestFailed(const HttpRequestInfo&, result_t failure) override {
    return result = failure;
  }

  // A value that neither callback sets in these tests, so a missing callback can be told from
  // success.
  result_t result = eNotInitialized;
  wstring_t url;
  int status = 0;
};

TEST_P(EitherStack, ServesTheOlderInterface) {
  ScriptedServer server(AnswerRequests([](const ScriptedServer::Request& request) {
    if (request.target == "/moved") return RedirectTo("/");
    return HttpAnswer(200, request.Header("Authorization").value_or(""), "Content-Type: a/b\r\n");
  }));
  const ObjectPtr<IHttpClient> client = MakeOlderClient();
  HttpRequestParams params;
  params.AuthorizationSettings = HttpProxyBasicAuthorization{{}, "user", "secret"};

  const auto output = MakeObject<TextIO>();
  HttpResponseParams response;
  // The older interface takes a scheme in capitals on both stacks, unlike the newer one on
  // libcurl.
  const wstring_t url = text::ToWide("HTTP" + server.Url().substr(4));
  EXPECT_EQ(client->SendRequest(url, params, kGet, nullptr, output.get(), &response), sOk);
  EXPECT_EQ(response.StatusCode, 200);
  EXPECT_EQ(response.DataContentType, "a/b");
  EXPECT_EQ(response.ServerAddress,
            OnLibcurl() ? "127.0.0.1" : "127.0.0.1:" + std::to_string(server.port()));
  // The server echoes the Authorization header. The stack on libcurl sends the credentials
  // unasked; the own one sends none in this exchange.
  EXPECT_EQ(output->text(), OnLibcurl() ? "Basic dXNlcjpzZWNyZXQ=" : "");

  const auto outcome = MakeObject<OlderOutcome>();
  ObjectPtr<IAsyncOperationController> operation;
  ASSERT_EQ(client->SendRequestAsync(text::ToWide(server.Url("/moved")), {}, kGet, nullptr,
                                     output.get(), outcome.get(), operation.Ref()),
            sOk);
  EXPECT_EQ(operation->Wait(), sOk);
  // The empty parameters still let the redirect be followed: the status is that of the target, and
  // the effective URL below is the server's root.
  EXPECT_EQ(outcome->status, 200);
  string_t effective;
  EXPECT_EQ(QueryInterfaceOrThrow<IHttpRedirectInfo>(operation.get())->GetEffectiveUrl(&effective),
            sOk);
  EXPECT_EQ(effective, server.Url());

  EXPECT_EQ(client->SetErrorHandler(nullptr), eInvalidState);
}

TEST_F(ClientTest, LibcurlGivesUpASynchronousRequestAfterBothTimeouts) {
  ScriptedServer server([](Peer& peer) {
    peer.ReadRequest();
    // Promises 1,000,000 bytes and then sends 4 about every 10 ms, which would take over 40
    // minutes. As data keeps coming, a limit on silence would not end this request; one on its
    // whole duration does.
    peer.Send("HTTP/1.1 200 OK\r\nContent-Length: 1000000\r\n\r\n");
    while (peer.Send("drop")) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  });
  HttpRequestParams params;
  params.ConnectionTimeOut = params.RequestTimeOut = 200;
  HttpResponseParams response;
  // The output is a temporary, which lives until this synchronous call has returned.
  EXPECT_EQ(MakeOlderClient()->SendRequest(text::ToWide(server.Url()), params, kGet, nullptr,
                                           MakeObject<TextIO>().get(), &response),
            eTimeout);
}

}  // namespace
}  // namespace network_services::http_client
