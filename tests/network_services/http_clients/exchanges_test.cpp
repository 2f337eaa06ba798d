// Exchanges in which one side does what the other need not expect.
#include <latch>

#include "client_fixture.h"

namespace network_services::http_client {
namespace {

using enum RequestType;

// Neither location needs the body for its answer. With 5,000,000 bytes the answer can come while
// the client is still sending, and with 1000 it comes after all has gone out. The client is kept
// for all four requests of a version, so a connection left in disorder by one answer would spoil
// the next request.
TEST_P(EitherStack, TakesAnAnswerThatCameBeforeTheBodyWasRead) {
  const Nginx server(NginxWith(root_.Issue(),
                               "location /long { return 200 \"enough\"; }"
                               "location /empty { return 204; }"));
  HttpClientConfig config = Config();
  for (const HttpProtocolVersion version : {kHttp11, kHttp2}) {
    config.httpProtocolVersion = version;
    const Client client = MakeClient(config);
    for (const std::size_t size : {1000, 5'000'000}) {
      const Ask ask{.type = kPost, .body = std::string(size, 'a'), .timeout_ms = 10'000};
      EXPECT_EQ(Send(client, server.HttpsUrl("/long"), ask).body, "enough") << version;
      EXPECT_THAT(Send(client, server.HttpsUrl("/empty"), ask), HasStatus(204)) << version;
    }
  }
}

TEST_P(EitherStack, SendsTheBodyUnaskedToAServerThatKnowsNoExpect) {
  ScriptedServer server([](ScriptedServer::Connection& peer) {
    const auto head = peer.ReadHead();
    if (!head) return;
    // The server refuses whatever has an Expect header. The body of 11,000,000 bytes therefore
    // arrives only if the client adds none of its own, as libcurl otherwise does for large bodies.
    // One that the caller sets goes out as it is, and its 417 comes back as the answer.
    if (head->Header("Expect"))
      return void(peer.Send(HttpAnswer(417, "", "Connection: close\r\n")));
    const std::size_t size = std::stoul(head->Header("Content-Length").value());
    const std::string read = std::to_string(peer.Read(size).size());
    peer.Send(HttpAnswer(200, read, "Connection: close\r\n"));
  });
  const Client client = MakeClient();
  for (const RequestType type : {kPost, kPut}) {
    const Ask large{.type = type, .body = std::string(11'000'000, 'a')};
    EXPECT_EQ(Send(client, server.Url(), large).body, "11000000");
    const Ask expecting{.type = type, .body = "a", .headers = {{"Expect", "100-continue"}}};
    EXPECT_THAT(Send(client, server.Url(), expecting), HasStatus(417));
  }
}

TEST_P(EitherStack, TakesNoCompressedBodyForWholeThatIsCutShort) {
  using namespace std::string_literals;
  // begun stops after hello, and ended adds what closes the stream. The first must fail although
  // hello could be read from it. Two whole streams in a row are one body, so /two gives hellohello
  // and not just the first hello.
  const std::string begun = "\x1F\x8B\x08\0\0\0\0\0\0\x03\0\x05\0\xFA\xFFhello"s;
  const std::string ended = begun + "\x03\0\x86\xA6\x10\x36\x05\0\0\0"s;
  ScriptedServer server(AnswerRequests([&](const ScriptedServer::Request& request) {
    const bool whole = request.target != "/cut";
    const std::string body = whole ? ended + ended : begun;
    return HttpAnswer(200, body, "Content-Encoding: gzip\r\n");
  }));
  const Client client = MakeClient();
  for (const char* accepted : {"gzip", "br, gzip"}) {
    const Ask ask{.accept_encoding = accepted};
    EXPECT_THAT(Send(client, server.Url("/cut"), ask), EndsWith(eUnexpected)) << accepted;
    EXPECT_EQ(Send(client, server.Url("/two"), ask).body, "hellohello") << accepted;
  }
}

// As after a change of this machine's address. An answer that comes yet shows that its way is
// sound.
TEST_P(EitherStack, LosesOneRequestToConnectionsThatFellSilentTogether) {
  for (const bool cancelled : {false, true}) {
    constexpr std::size_t kCount = 4;
    // The first four requests are answered only when all four have arrived, so none can take over
    // a connection of another and four connections are open at once.
    std::latch all_asked(kCount), one_lost(1);
    ScriptedServer server([&](ScriptedServer::Connection& peer) {
      const bool early = peer.number() < kCount;
      for (bool first = early; const auto request = peer.ReadRequest(); first = false) {
        if (first) all_asked.arrive_and_wait();
        if (request->target == "/slow") one_lost.wait();
        peer.Send(HttpAnswer(200));
        // Three of the four connections fall silent after their first answer: they stay open, but
        // nobody reads them. The one with /slow goes on serving.
        if (early && request->target != "/slow") return peer.WaitForClose();
      }
    });
    const Client client = MakeClient();
    const Pending slow = Start(client, server.Url("/slow"));
    std::vector<Pending> requests;
    while (requests.size() < kCount - 1) requests.push_back(Start(client, server.Url()));
    for (const Pending& request : requests) EXPECT_THAT(request.Get(), HasStatus(200));

    const Pending lost = Start(client, server.Url(), {.timeout_ms = cancelled ? 20'000u : 1000u});
    // A request cancelled after two seconds without an answer has to count like one that timed
    // out.
    if (cancelled) {
      EXPECT_EQ(lost.operation->TimedWait(2000), eTimeout);
      lost.operation->Cancel();
    }
    EXPECT_THAT(lost.Get(), EndsWith(cancelled ? eCancelled : eTimeout));
    one_lost.count_down();
    EXPECT_THAT(slow.Get(), HasStatus(200));
    requests.clear();
    // one_lost is open by now, so /slow is answered at once. Any of these four that went to a
    // silent connection would run into its five seconds, so the one lost request must have been
    // enough to give up all three.
    while (requests.size() < kCount) {
      requests.push_back(Start(client, server.Url("/slow"), {.timeout_ms = 5000}));
    }
    for (const Pending& request : requests) EXPECT_THAT(request.Get(), HasStatus(200));
  }
}

TEST_P(EitherStack, SendsAgainWhatLostItsConnectionInTheHandshake) {
  const ScriptedServer::Tls tls = TlsWith(root_.Issue());
  ScriptedServer server([&](ScriptedServer::Connection& peer) {
    // Of each three connections the first is closed and the second reset after the client's first
    // bytes, and only the third gets through its handshake. No request has been sent by then, so
    // even the POST may go out again: two requests take 3 + 3 = 6 connections.
    if (peer.number() % 3 == 2) {
      if (!peer.StartTls(tls) || !peer.ReadRequest()) return;
      return void(peer.Send(HttpAnswer(200, "", "Connection: close\r\n")));
    }
    peer.ReadSome();
    if (peer.number() % 3 == 1) peer.Reset();
  });
  const std::string address = "https://127.0.0.1:" + std::to_string(server.port());
  for (const RequestType type : {kGet, kPost}) {
    EXPECT_THAT(Send(MakeClient(), address, {.type = type, .body = "pay"}), HasStatus(200));
  }
  EXPECT_EQ(server.connections(), 6u);

  // Who says why is asked again on libcurl only.
  ScriptedServer refusing([](ScriptedServer::Connection& peer) {
    peer.ReadSome();
    peer.Send(std::string("\x15\x03\x03\0\x02\x02\x28", 7));  // an alert: handshake_failure
  });
  EXPECT_THAT(Send(MakeClient(), "https://127.0.0.1:" + std::to_string(refusing.port())),
              EndsWith(eSslConnectError));
  EXPECT_EQ(refusing.connections(), OnLibcurl() ? 4u : 1u);
}

TEST_P(EitherStack, BeginsTwiceAtMostWhatIsTooSlowForItsServer) {
  // Opens three connections at once, which are kept afterwards. The server then closes a
  // connection one second after /slow without an answer. If the client tried each kept connection
  // in turn, it would bring such a request more often than the two times for each that the sum
  // below allows.
  std::latch all_asked(3);
  ScriptedServer server([&](ScriptedServer::Connection& peer) {
    while (const auto request = peer.ReadRequest()) {
      if (request->target == "/slow") return std::this_thread::sleep_for(std::chrono::seconds(1));
      all_asked.arrive_and_wait();
      peer.Send(HttpAnswer(200));
    }
  });
  const Client client = MakeClient();
  std::vector<Pending> requests;
  while (requests.size() < 3) requests.push_back(Start(client, server.Url()));
  for (const Pending& request : requests) EXPECT_THAT(request.Get(), HasStatus(200));
  // On a kept connection and on a new one.
  requests = {Start(client, server.Url("/slow")), Start(client, server.Url("/slow", "localhost"))};
  for (const Pending& slow : requests) EXPECT_THAT(slow.Get(), EndsWith(eUnexpectedNetworkError));
  EXPECT_EQ(server.Requests().size(), 3u + 2 + 2);
}

TEST_P(EitherStack, EscapesWhatNoRequestLineMayHave) {
  ScriptedServer server(
      AnswerRequests([](const auto& request) { return HttpAnswer(200, request.target); }));
  const Answer answer = Send(MakeClient(), server.Url("/grün?straße=%20"));
  // Each byte of a letter beyond ASCII is escaped: ü is C3 BC and becomes %c3%bc. The %20 that is
  // there already stays and doesn't become %2520. The effective URL is told in the caller's
  // spelling.
  EXPECT_EQ(answer.body, "/gr%c3%bcn?stra%c3%9fe=%20");
  EXPECT_EQ(answer.effective_url, server.Url("/grün?straße=%20"));
}

}  // namespace
}  // namespace network_services::http_client
