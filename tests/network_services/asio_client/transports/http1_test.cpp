#include "network_services/asio_client/http1/http1_transport.h"

#include <oxu/network_services/http/http_errors.h>

#include "exchange_fixture.h"
#include "support/wait_for.h"

namespace network_casablanca {
namespace {

using network_services::eUnexpectedNetworkError;
using Peer = ScriptedServer::Connection;

const std::string kOk = "HTTP/1.1 200 OK\r\n";
const std::string kChunked = kOk + "Transfer-Encoding: chunked\r\n\r\n";

class Http1 : public ExchangeFixture {
 protected:
  Task<> Start(const ScriptedServer& server, Exchange& exchange,
               Http1Route route = Http1Route::kServer) {
    return RunOn(*io_, [&, route]() -> Task<> {
      const auto socket = co_await Connect(server);
      const auto transport = CreateHttp1Transport(SettingsOf(exchange), socket, route);
      co_await Run(transport, exchange);
    });
  }

  void Play(const std::string& answer, Exchange& exchange, Http1Route route = Http1Route::kServer) {
    const ScriptedServer server([&](Peer& peer) {
      peer.ReadHead();
      peer.Send(answer);
    });
    Start(server, exchange, route).get();
  }

  static std::string HeadOf(const Exchange& exchange, Http1Route route = Http1Route::kServer) {
    return std::string(
        MakeRequestHead(nullptr, exchange.request.url, exchange.request, route).text);
  }
};

TEST_F(Http1, WritesTheHeadForEachRoute) {
  Exchange post(RequestType::kPost, "http://user:secret@host:81/a?b#c");
  post.request.headers = {
      {"X", "1"}, {"user-agent", "mine"}, {"x", "2"}, {"transfer-encoding", "chunked"}};
  post.SetBody("four");
  const std::string rest =
      " HTTP/1.1\r\nHost: host:81\r\nAccept: */*\r\nuser-agent: mine\r\nx: 2\r\n"
      "Content-Length: 4\r\n\r\n";
  EXPECT_EQ(HeadOf(post), "POST /a?b" + rest);
  EXPECT_EQ(HeadOf(post, Http1Route::kProxy), "POST http://host:81/a?b" + rest);
  EXPECT_TRUE(HeadOf(Exchange(RequestType::kPut)).ends_with("\r\nContent-Length: 0\r\n\r\n"));
  EXPECT_EQ(
      HeadOf(Exchange(RequestType::kGet, "https://[::1]/a"), Http1Route::kTunnel),
      "CONNECT [::1]:443 HTTP/1.1\r\nHost: [::1]:443\r\nUser-Agent: pplx_http_client\r\n\r\n");
}

TEST_F(Http1, AsksLeaveForBodiesAboveTenMegabytes) {
  for (const std::size_t more : {0, 1}) {
    Exchange put(RequestType::kPut);
    put.SetBody(std::string((10 << 20) + more, 'x'));
    EXPECT_EQ(HeadOf(put).find("Expect: 100-continue\r\n") != std::string::npos, more == 1);
  }
}

TEST_F(Http1, RefusesTextThatWouldPassForMoreLines) {
  const char* const cases[][3] = {{"http://host/", "A", "b\r\nInjected: 1"},
                                  {"http://host/", "A: b\r\nC", "d"},
                                  {"http://host/", "", "d"},
                                  {"http://host/a\r\nB: c", "A", "b"}};
  for (const auto& [url, name, value] : cases) {
    Exchange exchange(RequestType::kGet, url);
    exchange.request.headers = {{name, value}};
    EXPECT_EQ(Guarded([&] { HeadOf(exchange); }), eInvalidArgument) << url << name << value;
  }
}

TEST_F(Http1, FindsTheEndOfEachKindOfAnswer) {
  const std::string packed = Compress(std::string(40'000, 'z'));
  const auto padded = [](std::size_t size) {
    const std::string frame = kOk + "Content-Length: 0\r\nX: \r\n\r\n";
    return std::string(frame).insert(frame.size() - 4, size - frame.size(), 'x');
  };
  std::string many_lines = kOk;
  while (many_lines.size() < 20'000) many_lines += "A: b\r\n";
  const struct {
    const char* name;
    std::string answer;
    result_t result;
    std::string body = {};
    bool reusable = false;
  } cases[] = {
      {"length", HttpAnswer(200, "hello"), sOk, "hello", true},
      {"chunks", kChunked + "2;x=y\r\nhe\r\n3\r\nllo\r\n0\r\nT: 1\r\n\r\n", sOk, "hello", true},
      {"no chunks", kChunked + "0\r\n\r\n", sOk, "", true},
      {"until the close", kOk + "\r\nhello", sOk, "hello"},
      {"interim", "HTTP/1.1 100 C\r\n\r\nHTTP/1.1 103 E\r\nL: x\r\n\r\n" + HttpAnswer(200, "a"),
       sOk, "a", true},
      {"no content", "HTTP/1.1 304 N\r\nContent-Length: 9\r\n\r\n", sOk, "", true},
      {"no reason", "HTTP/1.1 200\r\nContent-Length: 1\r\n\r\na", sOk, "a", true},
      {"old protocol", "HTTP/1.0 200 OK\r\nContent-Length: 1\r\n\r\na", sOk, "a"},
      {"gzip", HttpAnswer(200, packed, "content-encoding: gzip\r\n"), sOk, std::string(40'000, 'z'),
       true},
      {"longest header", padded(16536), sOk, "", true},
      {"header too long", padded(16537), eUnexpected},
      {"too many lines", many_lines, eUnexpected},
      {"endless chunk line", kChunked + "1;" + std::string(70'000, 'x'), eUnexpected},
      {"no HTTP", "SSH-2.0-server\r\n\r\n", eUnexpected},
      {"two lengths", kOk + "Content-Length: 1\r\nContent-Length: 2\r\n\r\nab", eUnexpected},
      {"cut header", kOk, eUnexpectedNetworkError},
      {"cut body", kOk + "Content-Length: 5000000000\r\n\r\nhalf", eUnexpectedNetworkError, "half"},
      {"cut chunks", kChunked + "4\r\nhalf\r\n", eUnexpectedNetworkError, "half"},
      {"cut gzip", kOk + "Content-Encoding: gzip\r\n\r\n" + packed.substr(0, 9), eUnexpected},
  };
  for (const auto& test : cases) {
    for (const std::uint32_t size : {1, 0}) {
      if (size == 1 && test.answer.size() > 1000) continue;
      SCOPED_TRACE(std::string(test.name) + (size ? ", byte by byte" : ""));
      chunk_size_ = size;
      Exchange exchange;
      Play(test.answer, exchange);
      EXPECT_EQ(exchange.result, test.result);
      EXPECT_EQ(exchange.body->text(), test.body);
      EXPECT_EQ(exchange.reusable, test.reusable);
    }
  }
}

TEST_F(Http1, KeepsHeadersInOrderAndCountsBytesAsReceived) {
  const std::string packed = Compress("hello");
  const std::string headers = "A: 1\r\nContent-Encoding: gzip\r\nA: 2\r\n";
  Exchange exchange;
  Play("HTTP/1.1 103 E\r\nLink: x\r\n\r\n" + HttpAnswer(201, packed, headers), exchange);
  EXPECT_EQ(exchange.status, 201);
  EXPECT_NE(exchange.headers.find("A=1;Content-Encoding=gzip;A=2;"), std::string::npos);
  EXPECT_EQ(exchange.headers.find("Link"), std::string::npos);
  EXPECT_EQ(exchange.progress.current(), (HttpProgressInfo{0, 0, packed.size(), packed.size()}));
}

TEST_F(Http1, ReadsNoBodyWhereThereIsNoneAndAllOfOneThatIsIgnored) {
  Exchange head(RequestType::kHead), tunnel, ignored, surplus;
  Play(kOk + "Content-Length: 1000\r\n\r\n", head);
  Play(kOk + "\r\n", tunnel, Http1Route::kTunnel);
  ignored.ignore_body = true;
  Play(HttpAnswer(401, std::string(100'000, 'x')), ignored);
  for (const Exchange* exchange : {&head, &tunnel, &ignored}) {
    EXPECT_EQ(exchange->result, sOk);
    EXPECT_EQ(exchange->body->text(), "");
    EXPECT_TRUE(exchange->reusable);
  }
  Play(HttpAnswer(200, "a") + HttpAnswer(200, "for the next"), surplus);
  EXPECT_FALSE(surplus.reusable);
}

TEST_F(Http1, SendsAnAnnouncedBodyUnlessTheServerAnswersFirst) {
  for (const std::string first : {"HTTP/1.1 100 Continue\r\n\r\n", "", "refusal"}) {
    SCOPED_TRACE(first);
    const bool refuse = first == "refusal";
    const ScriptedServer server([&](Peer& peer) {
      peer.ReadHead();
      peer.Send(refuse ? HttpAnswer(413, "no") : first);
      const std::string body = peer.Read(4);
      EXPECT_EQ(body, refuse ? "" : "data");
      peer.Send(HttpAnswer(200, body));
    });
    Exchange exchange(RequestType::kPut);
    exchange.request.headers = {{"Expect", "100-continue"}};
    exchange.SetBody("data");
    Start(server, exchange).get();
    EXPECT_EQ(exchange.body->text(), refuse ? "no" : "data");
    EXPECT_EQ(exchange.reusable, !refuse);
  }
}

TEST_F(Http1, AStalledBodyEndsByItsLimitOrByTheCaller) {
  const ScriptedServer server([](Peer& peer) {
    peer.ReadHead();
    peer.Send(kOk + "\r\nsome");
    peer.WaitForClose();
  });
  Exchange limited, cancelled;
  limited.request.requestTimeout = 30;
  Start(server, limited).get();
  EXPECT_EQ(limited.result, eTimeout);

  services_.tracer->Clear();
  cancelled.request.requestTimeout = 60'000;
  const Task<> running = Start(server, cancelled);
  WaitFor([&] { return services_.tracer->Contains("ppl timeout task"); });
  cancelled.cancel.RequestStop();
  running.get();
  EXPECT_EQ(cancelled.result, eCancelled);
}

TEST_F(Http1, AnOutputThatTakesNothingFailsTheRequest) {
  Exchange exchange;
  exchange.body->step = 0;
  Play(HttpAnswer(200, "hello"), exchange);
  EXPECT_EQ(exchange.result, eMediaError);
}

TEST_F(Http1, TracesNoCredentials) {
  Exchange exchange(RequestType::kGet, "http://user:secret@host/");
  exchange.request.headers = {{"authorization", "secret"}, {"Proxy-Authorization", "secret"}};
  Play(HttpAnswer(200, "", "Set-Cookie: secret\r\n"), exchange, Http1Route::kProxy);
  EXPECT_TRUE(services_.tracer->Contains("Proxy-Authorization: ???"));
  EXPECT_FALSE(services_.tracer->Contains("secret"));
}

}  // namespace
}  // namespace network_casablanca
