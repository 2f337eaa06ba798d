// The module's own stack, as real servers see it.
#include <random>
#include <thread>

#include <oxu/host/trust_service.h>

#include "client_fixture.h"

namespace network_services::http_client {
namespace {

class OwnStackHttp2 : public ClientTest {
 protected:
  OwnStackHttp2() : ClientTest(kOwnStack) {}

  Client MakeHttp2Client() {
    HttpClientConfig config = Config();
    config.httpProtocolVersion = kHttp2;
    return MakeClient(config);
  }

  // Starts all fifty before it waits for the first, so that they compete for the same sessions.
  // The client is local, so it is gone when this returns.
  void GetFiftyAtOnce(const std::string& url) {
    const Client client = MakeHttp2Client();
    std::vector<Pending> requests;
    for (int i = 0; i < 50; ++i) requests.push_back(Start(client, url));
    for (const Pending& request : requests) {
      const Answer answer = request.Get();
      EXPECT_THAT(answer, HasStatus(200));
      EXPECT_TRUE(answer.body == content_);
    }
  }

  // Fifty bodies of this size make 2,000,000 bytes, far beyond HTTP/2's default window of 65,535,
  // so the answers also depend on flow control.
  const std::string content_ = RandomBytes(40'000);
};

TEST_F(OwnStackHttp2, SharesOneConnectionAndResetsNoStream) {
  const TemporaryFolder folder;
  folder.Write("file", content_);
  const auto files = root_.Issue().WriteFiles(folder.path(), "server");
  const ReservedPort port;
  const ServerProcess server({"nghttpd", "-v", "-a", "127.0.0.1", "-d", folder.path(), port.text(),
                              files.key, files.chain},
                             port);
  GetFiftyAtOnce("https://127.0.0.1:" + port.text() + "/file");

  // The two searches below expect to find nothing, so the log must be complete first. The client
  // was destroyed in GetFiftyAtOnce, which lets the server log the end of its connection.
  ASSERT_TRUE(WaitFor([&] { return server.output().find("] closed") != std::string::npos; }));
  const std::string log = server.output();
  // 33554432 is 32 MiB, the window that the client announces for a stream.
  EXPECT_NE(log.find("SETTINGS_INITIAL_WINDOW_SIZE(0x04):33554432"), log.npos);
  // nghttpd numbers its connections from 1, so a second connection would show up as id 2.
  EXPECT_EQ(log.find("[id=2]"), log.npos);
  EXPECT_EQ(log.find("RST_STREAM"), log.npos);
}

TEST_F(OwnStackHttp2, LosesNoRequestToAServerThatEndsItsSessionsEarly) {
  // With 7 requests to a connection, fifty need at least eight connections, as seven carry 49. The
  // other setting keeps no connection open for later requests.
  for (const char* limit : {"keepalive_requests 7;", "keepalive_timeout 0;"}) {
    const Nginx server(NginxWith(root_.Issue(), limit));
    server.Serve("file", content_);
    GetFiftyAtOnce(server.HttpsUrl("/file"));
    // Equality catches both a lost request and one that was served twice.
    EXPECT_EQ(server.Requests(50).size(), 50u);
  }
}

TEST_F(OwnStackHttp2, LosesNoRequestToAnotherForWhichTheServerEndsTheirSession) {
  // Holds the good request for 100 ms, so that it is still unanswered when the bad one reaches
  // nginx over the same client.
  ScriptedServer slow([](ScriptedServer::Connection& peer) {
    peer.ReadRequest();
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    peer.Send(HttpAnswer(200));
  });
  const Nginx server(NginxWith(root_.Issue(), "location / { proxy_pass " + slow.Url() + "; }"));
  const Client client = MakeHttp2Client();
  const Pending good = Start(client, server.HttpsUrl());
  // A path of 20,001 bytes exceeds nginx's default header buffers of 8 KB. The bad request must
  // fail alone, without taking the good one along.
  const Pending bad = Start(client, server.HttpsUrl('/' + std::string(20'000, 'a')));
  EXPECT_THAT(good.Get(), HasStatus(200));
  EXPECT_THAT(bad.Get(), EndsWith(eUnexpectedNetworkError));
}

TEST_F(OwnStackHttp2, SendsAgainWhatServersRefuseHoweverLongTheyTake) {
  const ScriptedServer::Tls tls = TlsWith(root_.Issue());
  ScriptedServer server([&](ScriptedServer::Connection& peer) {
    ScriptedServer::Tls own = tls;
    // Connections numbered below 2 choose HTTP/2 and are refused below. A later one leaves ALPN
    // empty, gets a plain HTTP/1.1 answer and so ends the attempts.
    if (peer.number() < 2) own.alpn = "h2";
    if (!peer.StartTls(own)) return;
    if (own.alpn.empty()) return AnswerWith(200)(peer);
    // These bytes end the preface with which an HTTP/2 client opens a connection.
    peer.ReadUntil("SM\r\n\r\n");
    // An empty frame of type 4: three bytes of length, the type, then five zeros for flags and
    // stream. The explicit length 4 keeps the leading zeros in the string.
    peer.Send(std::string("\0\0\0\4", 4) + std::string(5, '\0'));  // its settings
    if (peer.number() == 1) std::this_thread::sleep_for(std::chrono::milliseconds(1100));
    // Octal 10 is a length of 8 and type 7 is GOAWAY. Its last stream is 0, which tells the client
    // that it may repeat whatever it sent.
    peer.Send(std::string("\0\0\10\7", 4) + std::string(13, '\0'));  // it has taken no request
    // Leaves the closing to the client, so that it acts on the GOAWAY and not on a lost
    // connection.
    peer.WaitForClose();
  });
  const std::string url = "https://127.0.0.1:" + std::to_string(server.port());
  EXPECT_THAT(Send(MakeHttp2Client(), url), HasStatus(200));
}

struct OlderOwnClient : ClientTest {
  OlderOwnClient() : ClientTest(kOwnStack) {}
};

TEST_F(OlderOwnClient, IsWholeForACertificateHandlerWhileItsLastReleaseWaits) {
  // Holds the certificate callback open until the trace shows the client's destructor, then takes
  // and drops a reference. The client must still be usable at that point.
  struct Handler : Implements<IHttpCertificateHandler, IHttpClientRequestCallback> {
    explicit Handler(ObjectPtr<CollectingTracer> tracer) : tracer(std::move(tracer)) {}
    result_t OnHttpsValidateCertificates(IHttpClient* client, const HttpRequestInfo&,
                                         range_t<const CertificateWithStatuses*>, bool*) override {
      asked = true;
      EXPECT_TRUE(
          WaitFor([&] { return tracer->Contains("~HttpClientWrapperPplOldDeprecated {"); }));
      const ObjectPtr<IHttpClient> for_a_moment(client);
      return sOk;
    }
    result_t OnRequestCompleted(const HttpRequestInfo&, const HttpResponseParams&,
                                std::uint32_t) override {
      return sOk;
    }
    result_t OnRequestFailed(const HttpRequestInfo&, result_t) override { return sOk; }

    const ObjectPtr<CollectingTracer> tracer;
    // Atomic because the test polls it while the callback sets it on another thread.
    std::atomic<bool> asked = false;
  };
  const Nginx server(NginxWith(root_.Issue()));
  const auto handler = MakeObject<Handler>(tracer_);
  ObjectPtr<IHttpClient> client = MakeOlderClient();
  QueryInterfaceOrThrow<IHttpClientCertificateHandler>(client.get())
      ->SetCertificateHandler(handler.get());
  ASSERT_EQ(client->SendRequestAsync(text::ToWide(server.HttpsUrl()), {}, RequestType::kGet,
                                     nullptr, nullptr, handler.get(), nullptr),
            sOk);
  // Without this wait the client could be released before the callback has begun, and the two
  // would not overlap.
  ASSERT_TRUE(WaitFor([&] { return handler->asked.load(); }));
  client.reset();
}

class OwnStack : public ClientTest, public testing::WithParamInterface<std::uint32_t> {
 protected:
  OwnStack() : ClientTest(kOwnStack) {}

  Client MakeClientOfVersion() {
    HttpClientConfig config = Config();
    config.httpProtocolVersion = GetParam();
    return MakeClient(config);
  }
};

INSTANTIATE_TEST_SUITE_P(, OwnStack, testing::Values(kHttp11, kHttp2), [](const auto& info) {
  return info.param == kHttp2 ? "Http2" : "Http11";
});

// Over HTTP/1.1 such a body waits for the server's leave.
TEST_P(OwnStack, PutsALargeBodyOnceAfterTheServerHasEndedAnIdleConnection) {
  const Nginx server(NginxWith(root_.Issue(), "keepalive_timeout 1ms;"));
  const Client client = MakeClientOfVersion();
  // Opens the connection that the server then ends. The 404 also shows that the file does not
  // exist yet.
  ASSERT_THAT(Send(client, server.HttpsUrl("/file")), HasStatus(404));
  std::this_thread::sleep_for(std::chrono::milliseconds(100));

  const std::string body = RandomBytes(11 << 20);
  // nginx answers 201 for a file it creates and 204 for one it replaces, so a body that was stored
  // twice would not end in 201.
  EXPECT_THAT(Send(client, server.HttpsUrl("/file"), {.type = RequestType::kPut, .body = body}),
              HasStatus(201));
  EXPECT_TRUE(server.Read("file") == body);
  EXPECT_EQ(server.Requests(2).size(), 2u);
}

TEST_P(OwnStack, TellsTheServerWhatTheTrustServiceThinksOfItWhenAsked) {
  const TemporaryFolder folder;
  host_->Provide(host::MakeTrustService(root_.WriteFiles(folder.path(), "ca").chain));
  HttpClientConfig config = Config();
  config.httpProtocolVersion = GetParam();
  config.serverAuthenticationStrategy = kUseZevTrust;
  // Reads config by reference, so the flag set between the two calls counts for the second. nginx
  // answers with the request's Qv-Zev header, or with nothing between the brackets if there is
  // none.
  const auto verdict_heard = [&] {
    const Nginx server(NginxWith(root_.Issue(), R"(location / { return 200 "<$http_qv_zev>"; })"));
    return Send(MakeClient(config), server.HttpsUrl()).body;
  };
  EXPECT_EQ(verdict_heard(), "<>");
  config.flags |= kReportZevVerdicts;
  EXPECT_THAT(verdict_heard(), testing::MatchesRegex("<[0-9a-f]+,[0-9a-f]+>"));
}

TEST_P(OwnStack, GivesEachRequestItsOwnAnswerAmidCancelsAndEndingSessions) {
  const Nginx server(NginxWith(root_.Issue(), R"(
      keepalive_requests 10;
      location ~ ^/moved(.*) { return 302 $1; })"));
  // Sizes from nothing to more than the default HTTP/2 window of 65,535 bytes.
  const std::string contents[] = {"", RandomBytes(100), RandomBytes(20'000), RandomBytes(70'000)};
  for (int i = 0; i < 4; ++i) server.Serve(std::to_string(i), contents[i]);

  std::minstd_rand random(std::random_device{}());
  for (int round = 0; round < 2; ++round) {
    Client client = MakeClientOfVersion();
    std::vector<Pending> requests;
    std::vector<bool> cancelled(32);
    for (std::size_t i = 0; i < cancelled.size(); ++i) {
      const std::string path = (random() % 2 ? "/moved/" : "/") + std::to_string(i % 4);
      requests.push_back(Start(client, server.HttpsUrl(path), {.redirects = 1}));
      // After every eighth start, waits for an earlier request: at i = 7 it picks one from 0 to 6.
      // Later requests thus meet connections that are already partly used up.
      if (i % 8 == 7) requests[random() % i].outcome->Get();
      if (random() % 3 != 0) continue;
      // The victim may have completed or been cancelled already, which must do no harm.
      const std::size_t victim = random() % requests.size();
      cancelled[victim] = true;
      requests[victim].operation->Cancel();
    }
    // Releasing the client in the first round may cancel whatever still runs. In the second, only
    // requests marked as victims may end so.
    const bool released = round == 0;
    if (released) client.reset();
    for (std::size_t i = 0; i < requests.size(); ++i) {
      const Answer answer = requests[i].Get();
      // A cancel can come too late, so a victim may also succeed, but then its answer must be
      // whole and its own.
      if (answer.result == eCancelled && (released || cancelled[i])) continue;
      EXPECT_THAT(answer, HasStatus(200));
      EXPECT_TRUE(answer.body == contents[i % 4]);
    }
  }
}

}  // namespace
}  // namespace network_services::http_client
