// Requests straight to a server, without TLS.
#include <atomic>

#include <oxu/network_services/http/http_statistics.h>

#include "client_fixture.h"
#include "support/wait_for.h"

namespace network_casablanca {
namespace {

using RequestTest = ClientFixture;

// That is 9,437,184 bytes. A test further down uses 11 << 20, a size at which the client does ask
// first, so this one has to stay below the size where that begins.
constexpr std::size_t kBody = 9 << 20;  // more than sockets hold, and sent without asking first

// Takes a request and leaves it unanswered, so the request can end only from the client's side: by
// a timeout, a cancellation or the end of the client.
void Stall(Peer& peer) {
  peer.ReadRequest();
  peer.WaitForClose();
}

// A body that can be read once.
struct Pipe : MemoryIO {
  using MemoryIO::MemoryIO;
  // A client that has to send this body a second time can't wind it back and must fail, where a
  // string body would go out again.
  result_t Seek(SeekOrigin, std::int64_t, std::uint64_t*) override { return eNotSupported; }
};

// A 404 is an answer, not a failure, so the result is sOk. The fragment stays with the client:
// effectiveUrl keeps "#c", while the server sees "/a?b". The header is sent as X-One and found as
// x-one, so the lookup ignores case.
TEST_F(RequestTest, GivesTheAnswerAndWhereItCameFrom) {
  ScriptedServer server(Always(HttpAnswer(404, "gone", "X-One: 1\r\n")));
  const Outcome outcome = Fetch(server.Url("/a?b#c"));

  ASSERT_EQ(outcome.result, sOk);
  EXPECT_EQ(outcome.status, 404);
  EXPECT_EQ(outcome.body, "gone");
  EXPECT_EQ(Std(FindHeaderValue(outcome.response->headers, "x-one")), "1");
  EXPECT_EQ(outcome.response->serverEndpoint->port(), server.port());
  EXPECT_EQ(Std(*outcome.response->effectiveUrl), server.Url("/a?b#c"));
  const Seen seen = server.Requests(1).at(0);
  EXPECT_EQ(seen.target, "/a?b");
  EXPECT_THAT(*seen.Header("User-Agent"), StartsWith("QvHttpClientPpl/"));
}

TEST_F(RequestTest, TracesItsSettings) {
  Trace(services_.tracer, kTraceInfo)
      << HttpClientSettings() << "|" << RequestSettings(RequestType::kPost, "http://h");
  // Pins the order, spelling and default values of both kinds of settings in one string, joined by
  // the "|". Another default in this stretch has to be entered here too.
  EXPECT_TRUE(services_.tracer->Contains(
      "; proxyAuthorizationFlags: -1; certificatesHandler: no; connectionObserver: no; "
      "sslContextCallback: no; flags: 2; dnsResolverSelector: 0; certificatePurposeOid: 0; "
      "internalSendBufferSize: 0; internalReceiveBufferSize: 0; "
      "supportedRedirectProtocols: -1; connectionPoolSettings: m_connectionStaleTimeout "
      "118000; certificateRevocationCheckPolicy 0|POST 'http://h' requestTimeout: 0 "
      "connectTimeout: 0 body: no headers: 0 httpProgressInfo: no m_endpoint: no "
      "useContentDecoders: -1 maxRedirectsCount: 65535 hideCertificateCheckErrors: 0 "
      "keepAlive: 1 customProxySettings: no httpAuthorization: no"));
}

TEST_F(RequestTest, GathersTheBodyInMemoryWithoutAnOutput) {
  ScriptedServer server([](Peer& peer) {
    const bool cut = peer.ReadRequest()->target == "/cut";
    peer.Send(std::string("HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\n") + (cut ? "he" : "hello"));
  });
  const auto read = [&](const char* path) {
    const HttpResponse response = GetResult(client().AddRequest(Get(server.Url(path)), {}));
    std::string body;
    std::uint8_t piece[4];
    // "hello" comes as 4 bytes and then 1, and a count of 0 ends the loop. For "/cut" 2 of the 5
    // announced bytes come, which must be an error and not a short body.
    while (const auto count = GetResult(response->body.streambuf().getn(piece, sizeof(piece)))) {
      body.append(piece, piece + count);
    }
    return body;
  };
  EXPECT_EQ(read("/whole"), "hello");
  EXPECT_EQ(Guarded([&] { read("/cut"); }), eUnexpectedNetworkError);
}

TEST_F(RequestTest, RefusesWhatCannotBeSentBeforeItConnects) {
  ScriptedServer server(Always(HttpAnswer(200)));
  const auto changed = [&](auto change) {
    RequestSettings request = Get(server.Url());
    change(request);
    return request;
  };
  const auto basic = Credentials(kProxyAuthBasic, "me", "pw");
  // This has to be set before the first Fetch, which makes the client. NTLM works under the
  // default version in a test further down; with HTTP/2 asked for, its case here expects
  // eNotSupported.
  settings_.httpVersion = http::kHttp2;
  // Three things are refused: an address that can't be used, a header that would split or
  // contradict the request, and a logon that can't be done. Basic joins name and password with a
  // colon, so the name "a:b" would be read as "a".
  const std::pair<RequestSettings, result_t> cases[] = {
      {Get("ftp://127.0.0.1/"), eInvalidArgument},
      {Get("127.0.0.1/a"), eInvalidArgument},
      {Get("http://127.0.0.1:[name]/"), eInvalidArgument},
      {Get("http://127.0.0.1:99999/"), eInvalidUrl},
      {Get(server.Url("/a HTTP/1.1\r\nX: y")), eInvalidUrl},
      {changed([](auto& it) {
         it.headers.push_back({"A", "b\r\nC: d"});
       }),
       eInvalidArgument},
      {changed([&](auto& it) {
         it = Put(server.Url(), "body");
         it.headers.push_back({"Content-Length", "many"});
       }),
       eInvalidArgument},
      {changed([&](auto& it) {
         it.httpAuthorization = basic;
         it.headers.push_back({"authorization", "x"});
       }),
       eInvalidArgument},
      {changed([&](auto& it) { it.httpAuthorization = Credentials(kProxyAuthBasic, "a:b", ""); }),
       eInvalidArgument},
      {changed([&](auto& it) { it.httpAuthorization = Credentials(kProxyAuthAny, "me", "pw"); }),
       eNotSupported},
      {changed([&](auto& it) { it.httpAuthorization = Credentials(kProxyAuthNtlm, "me", "pw"); }),
       eNotSupported},
  };
  for (const auto& test : cases) EXPECT_EQ(Fetch(test.first).result, test.second) << &test - cases;
  // No connection was opened, so the checks come before connecting and not after it.
  EXPECT_EQ(server.connections(), 0u);
}

TEST_F(RequestTest, EndsWhicheverAllocationFails) {
  services_.locator->Set<ITracer>(MakeObject<CollectingTracer>(0u));  // the other one allocates too
  ScriptedServer server(
      AnswerRequests([](const Seen& seen) { return HttpAnswer(200, seen.body); }));
  int succeeded = 0;
  // LetFail sets how many allocations go well before one fails, and returns what was left of the
  // former count. Below zero, that failure was used up, or none was set, as at the start. Zero or
  // more means that the last request needed fewer allocations than that, so no point of failure is
  // left to try.
  for (int count = 0; LetFail(count) < 0; ++count) {
    const Outcome outcome = Fetch(Put(server.Url(), "body"));
    if (Failed(outcome.result)) continue;
    ++succeeded;
    EXPECT_EQ(outcome.body, "body") << count;
  }
  // The last call in the loop has set one more failure, which must be taken back before the
  // expectation and the teardown allocate.
  LetFail(-1);
  EXPECT_GT(succeeded, 0);
}

TEST_F(RequestTest, KeepsAConnectionOnlyWhenBothSidesWantIt) {
  // Two requests in a row take 1 connection if both sides keep it, and 2 if either gives it up.
  // "connection: CLOSE" shows that neither the name nor the value is matched by case.
  const struct {
    bool keep_alive;
    const char* header;
    std::size_t connections;
  } cases[] = {{true, "", 1}, {false, "", 2}, {true, "connection: CLOSE\r\n", 2}};
  for (const auto& test : cases) {
    ScriptedServer server(Always(HttpAnswer(200, "x", test.header)));
    RequestSettings request = Get(server.Url());
    request.keepAlive = test.keep_alive;
    EXPECT_EQ(Fetch(request).body + Fetch(request).body, "xx");
    EXPECT_EQ(server.connections(), test.connections) << &test - cases;
  }
}

TEST_F(RequestTest, SendsAgainWhenAnIdleConnectionHasDied) {
  // Each connection answers once, and dies in the middle of its second request or answer.
  ScriptedServer server([](Peer& peer) {
    peer.Send(HttpAnswer(200, peer.ReadRequest().value_or(Seen()).body));
    if (peer.ReadRequest().value_or(Seen()).target == "/begun") peer.Send("HTTP/1.1 2");
  });
  ASSERT_EQ(Fetch(server.Url()).status, 200);
  // The PUT meets the end of the first connection without a byte of answer, so it goes out again
  // on a second one, with its body whole.
  EXPECT_EQ(Fetch(Put(server.Url(), "again")).body, "again");
  EXPECT_EQ(server.connections(), 2u);

  // Here "HTTP/1.1 2" has come back, so an answer has begun and the request is not repeated. The
  // next fetch opens the third connection. The PUT after it dies there as the earlier one did, but
  // its body can't be rewound, so the count stays at 3.
  EXPECT_EQ(Fetch(server.Url("/begun")).result, eUnexpectedNetworkError);
  ASSERT_EQ(Fetch(server.Url()).status, 200);
  EXPECT_EQ(Fetch(Put(server.Url(), MakeObject<Pipe>("once"))).result, eUnexpectedNetworkError);
  EXPECT_EQ(server.connections(), 3u);
}

// A POST may have effects, so it is repeated only if it can't have reached the server's program.
// With kForgotten the server's side has dropped the connection without telling the client. In the
// other two cases the script reads the POST before the connection ends.
TEST_F(RequestTest, SendsAPostAgainOnlyWhenAKeptConnectionEndsBeforeItHasArrived) {
  enum class End { kForgotten, kClosed, kReset };
  for (const End end : {End::kForgotten, End::kClosed, End::kReset}) {
    for (const std::size_t size : {0, 3, 300'000}) {
      std::promise<bool> may_forget;
      ScriptedServer server([&](Peer& peer) {
        if (peer.ReadRequest()) peer.Send(HttpAnswer(200));
        if (peer.number() > 0) return;
        if (end == End::kForgotten) return may_forget.set_value(peer.Forget());
        peer.ReadRequest();
        if (end == End::kReset) peer.Reset();
      });
      ASSERT_EQ(Fetch(server.Url()).status, 200);
      // Waits until the connection is forgotten, as the POST could still arrive before that. The
      // order of the operands matters: in the other two cases nothing sets the promise, and get()
      // would wait forever.
      if (end == End::kForgotten && !may_forget.get_future().get()) continue;  // takes a privilege
      RequestSettings post = Put(server.Url(), std::string(size, 'a'));
      post.method = RequestType::kPost;
      EXPECT_EQ(Fetch(post).result, end == End::kForgotten ? sOk : eUnexpectedNetworkError) << size;
    }
  }
}

TEST_F(RequestTest, SendsAgainWhatMayBeCarriedOutTwiceWhenANewConnectionEnds) {
  // Connections count from 0, and those numbered below lost give no answer. With lost at 1, a GET
  // succeeds on the second connection. With lost at 9 it gives up after 4, one attempt and three
  // repeats. A POST is not repeated, since the server has read it.
  const struct {
    RequestType method;
    std::size_t lost, connections;
    result_t result;
  } cases[] = {{RequestType::kGet, 1, 2, sOk},
               {RequestType::kGet, 9, 4, eUnexpectedNetworkError},
               {RequestType::kPost, 1, 1, eUnexpectedNetworkError}};
  for (const auto& test : cases) {
    ScriptedServer server([&](Peer& peer) {
      if (peer.ReadRequest() && peer.number() >= test.lost) peer.Send(HttpAnswer(200));
    });
    EXPECT_EQ(Fetch(RequestSettings(test.method, server.Url())).result, test.result);
    EXPECT_EQ(server.connections(), test.connections);
  }
}

TEST_F(RequestTest, TakesNothingThatCameUnaskedForAnAnswer) {
  for (const bool secure : {false, true}) {
    std::atomic<bool> sent = false;
    const auto script = [&](Peer& peer) {
      const bool first = peer.number() == 0;
      while (peer.ReadRequest()) {
        peer.Send("HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\n");
        // An answer to HEAD has no body in spite of its Content-Length, so what follows on the
        // first connection is surplus. A client that reused that connection would take "smuggled"
        // for its next answer. On another connection the 5 bytes of "right" complete the answer to
        // the GET.
        peer.Send(first ? HttpAnswer(200, "smuggled") : "right");
        sent = true;
      }
    };
    const auto server = secure ? std::make_unique<ScriptedServer>(Tls(), script)
                               : std::make_unique<ScriptedServer>(script);
    EXPECT_EQ(Fetch(RequestSettings(RequestType::kHead, server->Url())).status, 200);
    // The surplus must be on its way before the next request starts, or the result would depend on
    // timing.
    WaitFor([&] { return sent.load(); });
    EXPECT_EQ(Fetch(server->Url()).body, "right");
  }
}

// The echo returns bytes as it reads them. A client that sent all 9 MiB before reading would fill
// the buffers in both directions, and the two sides would wait for each other. The second server
// answers from the head alone and then resets, and the caller must still get the 413 and not the
// failed write.
TEST_F(RequestTest, ReadsTheAnswerWhileItSends) {
  ScriptedServer echo([](Peer& peer) {
    peer.Send("HTTP/1.1 200 OK\r\nContent-Length: " + *peer.ReadHead()->Header("Content-Length") +
              "\r\n\r\n");
    for (std::string bytes; !(bytes = peer.ReadSome()).empty();) peer.Send(bytes);
  });
  ScriptedServer refusal([](Peer& peer) {
    peer.ReadHead();
    peer.Send(HttpAnswer(413, "too much"));
    peer.Reset();
  });
  const std::string body(kBody, 'x');
  EXPECT_EQ(Fetch(Put(echo.Url(), body)).body, body);
  EXPECT_EQ(Fetch(Put(refusal.Url(), body)).body, "too much");
}

TEST_F(RequestTest, SendsOnAfterAnEarlyConsentForAsLongAsTheServerReads) {
  std::atomic<std::size_t> received = 0;
  std::atomic<bool> over = false;
  ScriptedServer server([&](Peer& peer) {
    const bool reads = peer.ReadHead()->target == "/reads";
    peer.Send(HttpAnswer(200, "fine", "Connection: close\r\n"));
    if (reads) {
      received = peer.Read(kBody).size();
    } else {
      // Keeps the connection open without reading the body. The flag is set after Fetch has
      // returned, so the client must give the answer without having sent everything.
      WaitFor([&] { return over.load(); });
    }
  });
  const std::string body(kBody, 'x');
  EXPECT_EQ(Fetch(Put(server.Url("/reads"), body)).body, "fine");
  WaitFor([&] { return received == kBody; });
  EXPECT_EQ(Fetch(Put(server.Url("/ignores"), body)).body, "fine");
  over = true;
}

TEST_F(RequestTest, FollowsSomeRedirectsUpToItsLimit) {
  // "/302/3" leads to "/302/2" and so on.
  ScriptedServer server(AnswerRequests([](const Seen& seen) {
    // The last digit counts the redirects to come. stoi stops at the slash, so "302/3" gives the
    // status 302, and the relative Location "2" turns "/302/3" into "/302/2".
    const int left = seen.target.back() - '0';
    if (left == 0) return HttpAnswer(200, seen.method + seen.body);
    return Redirect(std::to_string(left - 1), std::stoi(seen.target.substr(1)));
  }));
  // Two redirects fit a limit of 2 and three don't. 301, 302 and 307 are followed with method and
  // body kept, as "PUTbody" shows. 303 and 308 go to the caller as they are. So does a 302 under a
  // limit of 0, the one case that fills redirectUrl.
  const struct {
    const char* path;
    std::uint16_t limit;
    result_t result;
    int status;
  } cases[] = {{"/301/2", 2, sOk, 200}, {"/302/1", 9, sOk, 200},
               {"/307/1", 9, sOk, 200}, {"/302/3", 2, eTooManyRedirects, 0},
               {"/303/1", 9, sOk, 303}, {"/308/1", 9, sOk, 308},
               {"/302/1", 0, sOk, 302}};
  for (const auto& test : cases) {
    SCOPED_TRACE(&test - cases);
    RequestSettings request = Put(server.Url(test.path), "body");
    request.maxRedirectsCount = test.limit;
    const Outcome outcome = Fetch(request);
    ASSERT_EQ(outcome.result, test.result);
    EXPECT_EQ(outcome.status, test.status);
    if (Failed(test.result)) continue;
    EXPECT_EQ(outcome.body, test.status == 200 ? "PUTbody" : "moved");
    EXPECT_EQ(outcome.response->effectiveUrl->ends_with("/0"), test.status == 200);
    EXPECT_EQ(Std(outcome.response->redirectUrl.value_or("")), test.limit == 0 ? "0" : "");
  }
  // The first request has used up the body, and following a 307 means sending it again, which Pipe
  // refuses.
  EXPECT_EQ(Fetch(Put(server.Url("/307/1"), MakeObject<Pipe>("once"))).result, eMediaError);
}

TEST_F(RequestTest, StaysOnItsConnectionWhileItIsRedirected) {
  ScriptedServer server(AnswerRequests([](const Seen& seen) {
    return seen.target == "/2" ? HttpAnswer(200) : Redirect(seen.target == "/" ? "/1" : "/2");
  }));
  EXPECT_EQ(Fetch(server.Url()).status, 200);
  EXPECT_EQ(server.connections(), 1u);
}

TEST_F(RequestTest, RedirectsOnlyToAllowedProtocols) {
  settings_.supportedRedirectProtocols = http::kRedirectToHttps;
  // The relative target inherits plain http from the server's address, which the setting rules
  // out. The request then fails; the 302 is not handed over.
  ScriptedServer server(Always(Redirect("/again")));
  EXPECT_EQ(Fetch(server.Url()).result, eUnsupportedProtocol);
}

TEST_F(RequestTest, LeavesSecretsBehindOnARedirectToAnotherServer) {
  ScriptedServer second(Always(HttpAnswer(200)));
  // The way leads from "/" to "/here" on the same server, which keeps the credentials, and from
  // there to the second server, which must not get them.
  ScriptedServer first(AnswerRequests(
      [&](const Seen& seen) { return Redirect(seen.target == "/" ? "/here" : second.Url()); }));
  RequestSettings request = Get(first.Url("/", "me:url-secret@name.test"));
  request.m_endpoint = ParseIpEndpointOrThrow("127.0.0.1");
  // These win over the name and password in the URL. The expected header decodes to "test:123£",
  // with the pound sign as the two UTF-8 bytes C2 A3.
  request.httpAuthorization = Credentials(kProxyAuthBasic, "test", "123£");
  request.headers = {{"cookie", "c"}, {"X-Kept", "k"}};
  ASSERT_EQ(Fetch(request).status, 200);

  const Seen here = first.Requests(2).at(1);
  EXPECT_EQ(here.Header("Authorization"), "Basic dGVzdDoxMjPCow==");
  EXPECT_EQ(here.Header("Host"), "name.test:" + std::to_string(first.port()));
  const Seen there = second.Requests(1).at(0);
  EXPECT_EQ(there.Header("Authorization"), std::nullopt);
  EXPECT_EQ(there.Header("Cookie"), std::nullopt);
  EXPECT_EQ(there.Header("X-Kept"), "k");
  EXPECT_EQ(there.Header("Host"), "127.0.0.1:" + std::to_string(second.port()));
  EXPECT_FALSE(services_.tracer->Contains("dGVzdDoxMjPCow"));
  EXPECT_FALSE(services_.tracer->Contains("url-secret"));
}

TEST_F(RequestTest, LogsOnWithTheCredentialsOfItsAddress) {
  ScriptedServer server(Always(HttpAnswer(200)));
  // Escapes are decoded, so "open%20sesame" becomes "open sesame". A name alone gets an empty
  // password, as in "Aladdin:". A percent sign that starts no valid escape stays, so "100%:%4" is
  // sent as it stands. Without a user there is no header.
  const std::pair<const char*, std::optional<std::string>> cases[] = {
      {"Aladdin:open%20sesame", "Basic QWxhZGRpbjpvcGVuIHNlc2FtZQ=="},
      {"Aladdin", "Basic QWxhZGRpbjo="},
      {"100%:%4", "Basic MTAwJTolNA=="},
      {"", std::nullopt}};
  for (const auto& [user, header] : cases) {
    const std::string at = *user ? "@" : "";
    EXPECT_EQ(Fetch(server.Url("/", user + at + "127.0.0.1")).status, 200);
    EXPECT_EQ(server.Requests().back().Header("Authorization"), header);
  }
}

TEST_F(RequestTest, SendsALargeBodyUnaskedToAServerThatKnowsNoExpect) {
  ScriptedServer server([](Peer& peer) {
    // The first attempt carries Expect and gets a 417 with its body unread. The client must then
    // drop the header and send the body unasked, of which the server counts 11,534,336 bytes.
    if (peer.ReadHead()->Header("Expect")) return void(peer.Send(HttpAnswer(417)));
    peer.Send(HttpAnswer(200, std::to_string(peer.Read(11 << 20).size())));
  });
  EXPECT_EQ(Fetch(Put(server.Url(), std::string(11 << 20, 'x'))).body, std::to_string(11 << 20));
}

TEST_F(RequestTest, AnswersAnNtlmChallengeOnceAndKeepsThatConnectionToItself) {
  ScriptedServer server(AnswerRequests([](const Seen& seen) {
    const bool passes = NtlmMessage(seen.Header("Authorization")) == 3 && seen.target != "/never";
    if (passes || seen.target == "/open") return HttpAnswer(200, seen.body);
    return HttpAnswer(401, "who?", std::string("WWW-Authenticate: ") + kNtlmChallenge + "\r\n");
  }));
  const auto put = [&](const char* path) {
    RequestSettings request = Put(server.Url(path), "body");
    request.httpAuthorization = Credentials(kProxyAuthNtlm, "D\\me", "pw");
    return Fetch(request);
  };
  EXPECT_EQ(put("/").body, "body");
  // The first request just opens the exchange and leaves the body out; the body follows with the
  // logon, on the same connection.
  EXPECT_EQ(server.Requests(2).at(0).body, "");
  EXPECT_EQ(server.connections(), 1u);

  // Two more requests and then the 401 itself: a refused logon is not tried again. They take a new
  // connection, because NTLM logs on a connection and the first one is not shared.
  EXPECT_EQ(put("/never").status, 401);
  EXPECT_EQ(server.Requests(4).size(), 4u);
  EXPECT_EQ(server.connections(), 2u);

  // The server answers the opening request at once, but that one came without the body. The client
  // has to send the request again in full.
  EXPECT_EQ(put("/open").body, "body");
}

TEST_F(RequestTest, SendsItsBodyWithATicket) {
  const KerberosRealm realm;
  ScriptedServer server(Always(HttpAnswer(200)));
  RequestSettings request = Put(server.Url("/", "localhost"), "body");
  request.httpAuthorization = Credentials(kProxyAuthNegotiate, "alice", "pw");
  ASSERT_EQ(Fetch(request).status, 200);
  const Seen seen = server.Requests(1).at(0);
  // In Base64 this is a token that starts with the bytes 60 82, as a wrapped Kerberos ticket does;
  // an NTLM message would start with "TlRM". It comes in the first request, together with the
  // body.
  EXPECT_THAT(*seen.Header("Authorization"), StartsWith("Negotiate YII"));
  EXPECT_EQ(seen.body, "body");
}

TEST_F(RequestTest, SendsExactlyTheAnnouncedBody) {
  ScriptedServer server(
      AnswerRequests([](const Seen& seen) { return HttpAnswer(200, seen.body); }));
  const auto put = [&](const char* length) {
    RequestSettings request = Put(server.Url(), "12345");
    request.headers.push_back({"Content-Length", length});
    return Fetch(request);
  };
  // The announced length rules: for "3" just "123" goes out. A byte more would be read as the
  // start of the next request on the connection that both share. With "6" the body ends one byte
  // early, and the request fails.
  EXPECT_EQ(put("3").body, "123");
  EXPECT_EQ(put("5").body, "12345");
  EXPECT_EQ(server.connections(), 1u);
  EXPECT_EQ(put("6").result, eMediaError);
}

TEST_F(RequestTest, ReportsItsProgressWithoutRepeating) {
  settings_.internalSendBufferSize = 4;
  ScriptedServer server(Always(HttpAnswer(200, "ok")));
  Log<HttpProgressInfo> progress;
  RequestSettings request = Put(server.Url(), "123456");
  request.httpProgressInfo = [&](const HttpProgressInfo& info) { progress.Add(info); };
  ASSERT_EQ(Fetch(request).result, sOk);
  using Info = HttpProgressInfo;
  // The fields are total and done for sending, then the same for receiving. The buffer of 4 cuts
  // the 6 bytes into 4 and 2, which gives {6, 4} and {6, 6}. A report that repeats the one before
  // would break the match.
  EXPECT_THAT(progress.Take(), ElementsAre(Info{}, Info{6, 0}, Info{6, 4}, Info{6, 6},
                                           Info{6, 6, 2, 0}, Info{6, 6, 2, 2}));
  EXPECT_TRUE(services_.tracer->Contains("progress (cur/tot): 4/6 sent ( 66%), 0/0 rcvd (0%)"));
}

TEST_F(RequestTest, TellsATimeoutFromACancellation) {
  ScriptedServer silent(Stall);
  ScriptedServer endless_redirect([](Peer& peer) {
    peer.ReadRequest();
    // Announces 9 bytes and sends none, so the time limit also has to hold while the client reads
    // the body of a redirect.
    peer.Send("HTTP/1.1 302 Found\r\nLocation: /\r\nContent-Length: 9\r\n\r\n");
    peer.WaitForClose();
  });
  for (const ScriptedServer* server : {&silent, &endless_redirect}) {
    RequestSettings request = Get(server->Url());
    request.requestTimeout = 100;
    EXPECT_EQ(Fetch(request).result, eTimeout);
  }

  const CancellationSource source;
  const Fetching fetching = Start(Get(silent.Url()), source.GetToken());
  // One request came from the loop above, so waiting for 2 makes sure that the new one has arrived
  // before it is cancelled.
  silent.Requests(2);
  source.RequestStop();
  EXPECT_EQ(fetching.Wait().result, eCancelled);
  EXPECT_EQ(Start(Get(silent.Url()), source.GetToken()).Wait().result, eCancelled);
}

TEST_F(RequestTest, EndsWithItsClient) {
  ScriptedServer server(Stall);
  const Fetching first = Start(Get(server.Url()));
  const Fetching second = Start(Get(server.Url()));
  server.Requests(2);
  client_.reset();
  EXPECT_TRUE(services_.tracer->Contains("Remaining requests 2"));
  EXPECT_EQ(first.Wait().result, eTimeout);
  EXPECT_EQ(second.Wait().result, eTimeout);
}

TEST_F(RequestTest, MayReleaseItsClientInACallback) {
  ScriptedServer server(Stall);
  std::atomic<bool> started = false;
  RequestSettings request = Get(server.Url());
  request.httpProgressInfo = [&](const HttpProgressInfo&) {
    // Start still uses client_ on the test's thread until started is set, so the callback must not
    // reset it earlier.
    WaitFor([&] { return started.load(); });
    client_.reset();
  };
  const Fetching fetching = Start(request);
  started = true;
  EXPECT_EQ(fetching.Wait().result, eTimeout);
  WaitForTeardowns();
  EXPECT_TRUE(services_.tracer->Contains("~Http client } "));
}

struct Statistics : Implements<http::IHttpQualityStatSender> {
  result_t SendHttpErrorInfoStat(const http::HttpErrorInfo& info) override {
    sent.Add(info);
    return sOk;
  }
  Log<http::HttpErrorInfo> sent;
};

TEST_F(RequestTest, SendsStatisticsOfFailuresWhenAsked) {
  const auto statistics = MakeObject<Statistics>();
  services_.locator->Set<http::IHttpQualityStatSender>(statistics);
  ScriptedServer server(AnswerRequests(
      [](const Seen& seen) { return HttpAnswer(std::stoi(seen.target.substr(1))); }));
  const ReservedPort closed;
  const auto run = [&](std::uint64_t flags) {
    settings_.flags = flags;
    // A client takes its settings when it is made, so other flags need a new one.
    client_.reset();
    for (const char* path : {"/200", "/401", "/503"}) Fetch(server.Url(path));
    EXPECT_EQ(Fetch("http://127.0.0.1:" + std::to_string(closed.number())).result, eCouldntConnect);
    return statistics->sent.Take();
  };
  EXPECT_TRUE(run(0).empty());
  EXPECT_TRUE(run(http::kNeedToReportHttpsErrors | http::kStatisticsClient).empty());

  // Of four requests two are reported, the 503 and the refused connection; 200 and 401 don't count
  // as failures. The 503 has the error code 0, since the exchange itself went well. The refused
  // one has no duration, since no request was sent.
  const auto sent = run(http::kNeedToReportHttpsErrors);
  ASSERT_EQ(sent.size(), 2u);
  EXPECT_EQ(sent[0].resultHttpStatusCode, 503);
  EXPECT_EQ(sent[0].overallErrorCode, 0u);
  EXPECT_EQ(sent[0].requestInfo.serverEndpoint.port(), server.port());
  EXPECT_EQ(sent[0].requestInfoFlags, http::kRequestOverPlainHttp);
  EXPECT_TRUE(sent[0].httpRequestDuration);
  EXPECT_EQ(static_cast<result_t>(sent[1].overallErrorCode), eCouldntConnect);
  EXPECT_EQ(sent[1].underlyingLibraryErrorCode, 10061u);
  EXPECT_EQ(sent[1].underlyingLibraryErrorType, http::kLibrarySocket);
  EXPECT_FALSE(sent[1].httpRequestDuration);
}

struct Resolver : Implements<dns_client::IDnsResolver> {
  enum Answer { kAddresses, kNothing, kFailure, kSilence };
  explicit Resolver(Answer answer) : answer(answer) {}

  Task<dns_client::DnsResolveResult> ResolveAsync(string_view_t, std::uint32_t,
                                                  const CancellationToken&,
                                                  dns_client::TimeLimit timeout) override {
    timeouts.Add(timeout ? *timeout : 0);
    if (answer == kFailure) return FailedTask<dns_client::DnsResolveResult>(eNotFound);
    if (answer == kSilence) return never.GetTask();
    if (answer == kNothing) return ReadyTask(dns_client::DnsResolveResult());
    // Nobody listens at the first.
    return ReadyTask(dns_client::DnsResolveResult{
        {ParseIpAddressOrThrow("127.0.0.2"), ParseIpAddressOrThrow("127.0.0.1")}});
  }

  const Answer answer;
  const Completion<dns_client::DnsResolveResult> never;
  Log<std::uint64_t> timeouts;
};

TEST_F(RequestTest, FallsBackFromTheDnsClientToTheSystemAndRemembersThat) {
  using enum DnsResolverSelector;
  constexpr std::uint64_t kNoFallback = http::kDisableFallbackToSystemDnsResolver;
  // After an empty or failed answer the client turns to the system and remembers that, so two
  // requests ask once. Where the flag or kObtainedFromServiceLocator rules the fallback out, both
  // ask. An empty answer then ends in eCouldntConnect and a failed one in eCouldntResolveHost.
  const struct {
    Resolver::Answer answer;
    DnsResolverSelector selector;
    std::uint64_t flags;
    result_t result;
    std::size_t asked;  // by two requests
  } cases[] = {
      {Resolver::kAddresses, kDefault, 0, sOk, 2},
      {Resolver::kNothing, kDefault, 0, sOk, 1},
      {Resolver::kFailure, kDefault, 0, sOk, 1},
      {Resolver::kNothing, kDefault, kNoFallback, eCouldntConnect, 2},
      {Resolver::kFailure, kDefault, kNoFallback, eCouldntResolveHost, 2},
      {Resolver::kFailure, kObtainedFromServiceLocator, 0, eCouldntResolveHost, 2},
      {Resolver::kFailure, kUseOnlySystemDnsResolver, 0, sOk, 0},
  };
  ScriptedServer server(Always(HttpAnswer(200)));
  for (const auto& test : cases) {
    SCOPED_TRACE(&test - cases);
    const auto resolver = MakeObject<Resolver>(test.answer);
    services_.locator->Set<dns_client::IDnsResolver>(resolver);
    settings_.dnsResolverSelector = test.selector;
    settings_.flags = test.flags;
    // What a client has remembered goes with it, so each case starts afresh.
    client_.reset();
    for (int time = 0; time < 2; ++time) EXPECT_EQ(Fetch(server.Url()).result, test.result);
    EXPECT_EQ(resolver->timeouts.Take().size(), test.asked);
  }
}

TEST_F(RequestTest, AsksTheDnsClientAgainAfterTheFallbackFailed) {
  const auto resolver = MakeObject<Resolver>(Resolver::kNothing);
  services_.locator->Set<dns_client::IDnsResolver>(resolver);
  ScriptedServer server(Always(HttpAnswer(200)));
  ASSERT_EQ(Fetch(server.Url()).result, sOk);
  server.Stop();
  // The first of these uses the remembered fallback, and its failure clears that. The second asks
  // again, which makes 2 with the request before the stop.
  for (int time = 0; time < 2; ++time) EXPECT_EQ(Fetch(server.Url()).result, eCouldntConnect);
  EXPECT_EQ(resolver->timeouts.Take().size(), 2u);
}

TEST_F(RequestTest, GivesResolversAShareOfTheConnectTimeout) {
  const auto custom = MakeObject<Resolver>(Resolver::kNothing);
  const auto dns = MakeObject<Resolver>(Resolver::kAddresses);
  settings_.customDnsResolver = custom;
  services_.locator->Set<dns_client::IDnsResolver>(dns);
  ScriptedServer server(Always(HttpAnswer(200)));
  RequestSettings request = Get(server.Url("/", "name.test"));
  for (const auto timeout : {std::optional<std::uint64_t>(), {10'000}, {3000}}) {
    request.connectTimeout = timeout;
    EXPECT_EQ(Fetch(request).result, sOk);
  }
  // Without a connect timeout the custom resolver gets no limit, logged as 0, and the DNS client
  // 3000. Of 10,000 each gets half. Of 3000 each gets the whole, not 1500.
  EXPECT_THAT(custom->timeouts.Take(), ElementsAre(0, 5000, 3000));
  EXPECT_THAT(dns->timeouts.Take(), ElementsAre(3000, 5000, 3000));
}

TEST_F(RequestTest, DoesNotWaitForAResolverThatIgnoresItsToken) {
  // Nothing completes this resolver's task, so the connect timeout has to end the request without
  // it.
  settings_.customDnsResolver = MakeObject<Resolver>(Resolver::kSilence);
  RequestSettings request = Get("http://name.test/");
  request.connectTimeout = 50;
  EXPECT_EQ(Fetch(request).result, eTimeout);
}

}  // namespace
}  // namespace network_casablanca
