// Requests over TLS: whom they trust, and how they share HTTP/2 sessions.

#include <atomic>
#include <latch>
#include <set>

#include <openssl/ssl.h>

#include <oxu/network_services/tls/https_errors.h>
#include <oxu/runtime/value/byte_order.h>

#include "client_fixture.h"
#include "network_services/revocation/contract/async_checker.h"
#include "network_services/tls/session/session_cache.h"
#include "support/servers/nginx.h"
#include "support/servers/squid.h"
#include "support/wait_for.h"

namespace network_casablanca {
namespace {

using namespace std::chrono_literals;
namespace revocation = certificate_revocation_checker;
using revocation::CertificateStatus;
using revocation::Known;

// Adds to the client fixture an nginx that shows the fixture's own certificate, and a way to send
// a crowd of requests at once.
class TlsTest : public ClientFixture {
 protected:
  Nginx::Options NginxWithTls(std::string directives = {}, bool http2 = true) const {
    const ScriptedServer::Tls tls = Tls();
    return {.certificates = tls.certificates,
            .key = tls.key,
            .http2 = http2,
            .directives = std::move(directives)};
  }

  // So many at once, which must all give "hello".
  void FetchMany(const std::string& url, std::size_t count) {
    std::vector<Fetching> all;
    // All are started before the first is waited for. Starting and waiting in one loop would send
    // them one after another and test no sharing.
    for (std::size_t index = 0; index < count; ++index) all.push_back(Start(Get(url)));
    for (const Fetching& fetching : all) {
      const Outcome outcome = fetching.Wait();
      EXPECT_EQ(outcome.result, sOk);
      EXPECT_EQ(outcome.body, "hello");
    }
  }
};

struct ErrorSink : Implements<IHttpsErrorSink> {
  result_t HttpsErrorOccurs(const VerificationErrors& errors) override {
    // Takes the first error as the one that counts, so the list must not be empty.
    codes.Add(errors.verification.front().code);
    return sOk;
  }
  Log<result_t> codes;
};

TEST_F(TlsTest, RefusesServersThatItCannotTrust) {
  const auto sink = MakeObject<ErrorSink>();
  services_.locator->Set<IHttpsErrorSink>(sink);
  settings_.flags = http::kNeedToReportHttpsErrors;
  const TestCertificate stranger = TestCertificate::SelfSigned();
  // In turn: a certificate that signed itself, one for another name, and one that ran out an hour
  // ago.
  const std::pair<ScriptedServer::Tls, result_t> cases[] = {
      {{stranger.ChainPem(), stranger.KeyPem()}, eInvalidPeerCertificate},
      {Tls({.names = {"other.test"}}), eInvalidPeerCertificate},
      {Tls({.not_after = -1h}), eServerCertificateHasExpired},
  };
  for (const auto& [tls, result] : cases) {
    ScriptedServer server(tls, Always(HttpAnswer(200)));
    RequestSettings request = Get(server.Url());
    EXPECT_EQ(Fetch(request).result, result);
    EXPECT_THAT(sink->codes.Take(), ElementsAre(result));
    // Hiding changes what the caller learns, not what the sink learns. An expired certificate then
    // looks to the caller like any bad one, while the sink still gets
    // eServerCertificateHasExpired.
    request.hideCertificateCheckErrors = true;
    EXPECT_EQ(Fetch(request).result, eInvalidPeerCertificate);
    EXPECT_THAT(sink->codes.Take(), ElementsAre(result));
    // The handshake was refused each time, so no request may have reached the server.
    EXPECT_TRUE(server.Requests().empty());
  }

  ScriptedServer plain([](Peer& peer) { peer.Send(HttpAnswer(400, peer.ReadSome())); });
  // Cutting "http" off the address and putting "https" in front makes the client speak TLS to a
  // plain server. Its answer is no TLS, which is a failed handshake and not a bad certificate.
  EXPECT_EQ(Fetch("https" + plain.Url().substr(4)).result, eSslConnectError);
  EXPECT_THAT(sink->codes.Take(), ElementsAre(eSslConnectError));
}

TEST_F(TlsTest, NeedsTheServicesThatItsSettingsAskFor) {
  settings_.tlsConfig.checkCertificateRevocation = true;
  EXPECT_THROW(client(), ResultCodeException);
  // Clears the revocation setting, so that the next failure comes from the trust strategy alone.
  settings_ = {};
  settings_.serverAuthenticationStrategy = kUseZevTrust;
  EXPECT_EQ(Guarded([&] { client(); }), eInvalidArgument);
}

TEST_F(TlsTest, TellsItsObserverAndItsHandler) {
  Log<std::pair<http::ConnectionEvent, bool>> events;
  Log<std::string> asked;
  settings_.connectionObserver = [&](http::ConnectionEvent event,
                                     const http::ConnectionInfo& info) {
    events.Add({event, info.localEndpoint.has_value()});
  };
  settings_.certificatesHandler = [&](const http::CertificateRequestView& request, auto chain) {
    asked.Add(Std(request.url));
    // The certificate has expired, so its status is not 0, and the handler returns true. That
    // accepts the certificate, and the request gets its 200 in spite of the expiry.
    return chain[0].status != 0;
  };
  ScriptedServer server(Tls({.not_after = -1h}), Always(HttpAnswer(200)));
  EXPECT_EQ(Fetch(server.Url("/a")).status, 200);

  using enum http::ConnectionEvent;
  // There is no local endpoint while the connection is being made; it is known from kConnected on.
  EXPECT_THAT(events.Take(), ElementsAre(std::pair(kConnecting, false), std::pair(kConnected, true),
                                         std::pair(kTlsHandshakeDone, true)));
  EXPECT_THAT(asked.Take(), ElementsAre(server.Url("/a")));
}

TEST_F(TlsTest, LeavesTheContextToACallbackInPlaceOfItsOwnChecks) {
  const TestCertificate stranger = TestCertificate::SelfSigned();
  ScriptedServer server({stranger.ChainPem(), stranger.KeyPem()}, Always(HttpAnswer(200)));
  // With SSL_VERIFY_NONE a certificate that signed itself gets through, so the client's own check
  // no longer runs. With SSL_VERIFY_PEER OpenSSL refuses it, and the result is eSslConnectError
  // where the client's check would give eInvalidPeerCertificate.
  for (const auto& [mode, result] :
       {std::pair(SSL_VERIFY_NONE, sOk), std::pair(SSL_VERIFY_PEER, eSslConnectError)}) {
    client_.reset();
    settings_.sslContextCallback = [mode = mode](SSL_CTX* context) {
      SSL_CTX_set_verify(context, mode, nullptr);
    };
    EXPECT_EQ(Fetch(server.Url()).result, result);
  }
}

TEST_F(TlsTest, SendsAgainWhatMeetsADyingConnection) {
  // Each connection ends a moment after its answer, in one way or the other.
  ScriptedServer server(Tls(), [](Peer& peer) {
    while (peer.ReadRequest()) {
      peer.Send(HttpAnswer(200, "x"));
      std::this_thread::sleep_for(std::chrono::microseconds(peer.number() % 40 * 50));
      if (peer.number() % 4 == 0) return;
      if (peer.number() % 4 == 1) return peer.Reset();
    }
  });
  for (int i = 0; i < 300; ++i) {
    EXPECT_EQ(Fetch(server.Url()).result, sOk) << i;
    // i % 7 * 300 gives pauses from 0 to 1800 microseconds, so the requests start at shifting
    // moments after the answer before.
    std::this_thread::sleep_for(std::chrono::microseconds(i % 7 * 300));
  }
}

// Calls `answer(peer, stream)` for each request, until that gives false.
template <class Answer>
ScriptedServer::Script SpeakHttp2(Answer answer) {
  // Speaks just enough HTTP/2 for these tests: it reads the client's 24-byte preface, sends empty
  // settings and then takes frame after frame. The requests are not decoded, so the callback
  // learns no more than the stream. A read of fewer than 9 bytes means that the connection has
  // ended.
  return [answer](Peer& peer) {
    peer.Read(std::string_view("PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n").size());
    peer.Send(std::string("\0\0\0\4\0\0\0\0\0", 9));
    for (std::string head; (head = peer.Read(9)).size() == 9;) {
      // A frame head has 3 bytes of length, then type, flags and 4 bytes of stream. The payload is
      // dropped, but it must be read in full, or the next 9 bytes would not be a frame head.
      peer.Read(FromBigEndian(head.substr(0, 3)));
      const bool is_request = head[3] == 1;  // HEADERS
      if (is_request && !answer(peer, head.substr(5))) return;
    }
  };
}

bool SendOk(Peer& peer, const std::string& stream) {
  // One frame makes the whole answer: a HEADERS frame whose flags end both the headers and the
  // stream, with a single byte of payload that stands for status 200. The explicit length of 5
  // keeps the zero bytes, at which a plain literal would stop.
  return peer.Send(std::string("\0\0\1\1\5", 5) + stream + "\x88");
}

TEST_F(TlsTest, SendsAgainWhatMeetsADyingHttp2Session) {
  settings_.httpVersion = http::kHttp2;
  ScriptedServer::Tls tls = Tls();
  tls.alpn = "h2";
  enum class End { kOrderly, kReset, kNonsense };
  for (const End end : {End::kOrderly, End::kReset, End::kNonsense}) {
    // The first connection ends with its second request unanswered.
    std::atomic<int> requests = 0;
    ScriptedServer server(tls, SpeakHttp2([&](Peer& peer, const std::string& stream) {
                            // The count runs across connections. Request 1 is answered and 2 is
                            // lost with the first connection. It comes again as 3 on the second
                            // connection, which also answers 4, so three fetches take 2
                            // connections.
                            if (++requests != 2) return SendOk(peer, stream);
                            if (end == End::kReset) peer.Reset();
                            if (end == End::kNonsense) peer.SendWithoutTls("HTTP/1.1 400");
                            return false;
                          }));
    for (int i = 0; i < 3; ++i) EXPECT_EQ(Fetch(server.Url()).status, 200);
    EXPECT_EQ(server.connections(), 2u);
  }
}

TEST_F(TlsTest, SendsNoPostAgainThatHasArrivedOnAnHttp2Session) {
  settings_.httpVersion = http::kHttp2;
  ScriptedServer::Tls tls = Tls();
  tls.alpn = "h2";
  const struct {
    bool ping, reset;
    std::string_view nonsense = {};  // to which the client answers with an alert
  } cases[] = {{false, true}, {false, false}, {true, true}, {false, false, "HTTP/1.1 400"}};
  for (const auto& test : cases) {
    std::atomic<int> requests = 0;
    ScriptedServer server(tls, SpeakHttp2([&](Peer& peer, const std::string& stream) {
                            if (++requests != 2) return SendOk(peer, stream);
                            if (test.ping) {
                              // A ping of 9 + 8 = 17 bytes. Reading as many bytes back waits for
                              // the client to react before the connection ends.
                              peer.Send(std::string("\0\0\10\6\0\0\0\0\0and you?", 17));
                              peer.Read(17);
                            }
                            peer.SendWithoutTls(test.nonsense);
                            if (test.reset) peer.Reset();
                            return false;
                          }));
    EXPECT_EQ(Fetch(server.Url()).status, 200);
    EXPECT_EQ(Fetch(RequestSettings(RequestType::kPost, server.Url())).result,
              eUnexpectedNetworkError);
    // One GET and one POST. A POST that was sent again would make it 3, and might have been
    // carried out twice.
    EXPECT_EQ(requests, 2);
  }
}

// A crowd takes few connections, and finds none of the others that the server has forgotten too.
TEST_F(TlsTest, SendsAgainWhatMeetsForgottenHttp2Sessions) {
  settings_.httpVersion = http::kHttp2;
  ScriptedServer::Tls tls = Tls();
  tls.alpn = "h2";
  constexpr int kForgotten = 6;
  for (const RequestType type : {RequestType::kGet, RequestType::kPost}) {
    // The first latch lets nobody answer until six connections have a request each. The six POSTs
    // therefore have to take a connection each; two on one connection would leave the latch
    // waiting.
    std::latch all_asked(kForgotten), all_forgotten(kForgotten);
    std::atomic<bool> may_forget = true;
    ScriptedServer server(tls, SpeakHttp2([&](Peer& peer, const std::string& stream) {
                            if (peer.number() >= kForgotten) return SendOk(peer, stream);
                            all_asked.arrive_and_wait();
                            SendOk(peer, stream);
                            if (!peer.Forget()) may_forget = false;
                            all_forgotten.count_down();
                            return false;
                          }));
    std::vector<Fetching> all;
    const RequestSettings post(RequestType::kPost, server.Url());
    while (all.size() < kForgotten) all.push_back(Start(post));
    for (const Fetching& fetching : all) EXPECT_EQ(fetching.Wait().status, 200);
    // The scripts count down after they have noted whether forgetting worked, so may_forget is
    // final once this wait ends.
    all_forgotten.wait();
    if (!may_forget) GTEST_SKIP() << "Takes the right to administer networks";

    all.clear();
    while (all.size() < (type == RequestType::kGet ? 90 : 1)) {
      all.push_back(Start(RequestSettings(type, server.Url())));
    }
    for (const Fetching& fetching : all) EXPECT_EQ(fetching.Wait().status, 200);
    // Six dead sessions and one new one. Whether 90 GETs or a single POST follow, the client must
    // not try the dead ones in turn or open a connection for each request.
    EXPECT_EQ(server.connections(), kForgotten + 1u);
  }
}

TEST_F(TlsTest, ACrowdThatLosesItsHttp2SessionTwiceTakesOneMore) {
  settings_.httpVersion = http::kHttp2;
  ScriptedServer::Tls tls = Tls();
  tls.alpn = "h2";
  constexpr int kCrowd = 90;
  std::atomic<int> requests = 0;
  ScriptedServer server(tls, SpeakHttp2([&](Peer& peer, const std::string& stream) {
                          if (++requests > 2 * kCrowd) return SendOk(peer, stream);
                          // Nothing is answered up to request 180. The first connection ends at
                          // the 90th request and the second at the 180th, each time with the whole
                          // crowd waiting. The third then answers 181 to 270.
                          return requests % kCrowd != 0;
                        }));
  std::vector<Fetching> all;
  while (all.size() < kCrowd) all.push_back(Start(Get(server.Url())));
  for (const Fetching& fetching : all) EXPECT_EQ(fetching.Wait().status, 200);
  EXPECT_EQ(server.connections(), 3u);
}

TEST_F(TlsTest, GoesOverToHttp1WhereTheServerWantsThat) {
  settings_.httpVersion = http::kHttp2;
  ScriptedServer::Tls tls = Tls();
  tls.alpn = "h2";
  ScriptedServer server(tls, [](Peer& peer) {
    // The second connection is answered in HTTP/1.1. On the first, the stream is reset with code
    // 13, by which HTTP/2 asks for HTTP/1.1, so even a POST may be sent again.
    if (peer.number() == 1) return Always(HttpAnswer(200))(peer);
    SpeakHttp2([](Peer& peer, const std::string& stream) {
      return peer.Send(std::string("\0\0\4\3\0", 5) + stream + std::string("\0\0\0\r", 4));
    })(peer);
  });
  EXPECT_EQ(Fetch(RequestSettings(RequestType::kPost, server.Url())).status, 200);
  EXPECT_EQ(server.connections(), 2u);
}

TEST_F(TlsTest, GoesOnWithAnHttp2SessionWhicheverAllocationFails) {
  // The tracer of the fixture allocates too, and hears of the end of a scheduler.
  services_.locator->Set<ITracer>(MakeObject<CollectingTracer>(0u));
  const auto scheduler = io_->GetScheduler();
  settings_.httpVersion = http::kHttp2;
  ScriptedServer::Tls tls = Tls();
  tls.alpn = "h2";
  ScriptedServer server(tls, SpeakHttp2(SendOk));
  EXPECT_EQ(Fetch(server.Url()).status, 200);
  // Runs on until a fetch has needed fewer allocations than count, which leaves zero or more of
  // them over. The fetch that meets the failure may fail, but the one after it must succeed, so no
  // failed allocation may spoil the client for later requests.
  for (int count = 0, left = -1; left < 0; ++count) {
    LetFail(count);
    const Outcome outcome = Fetch(server.Url());
    // Takes the failure back before the expectations and the second fetch allocate.
    left = LetFail(-1);
    EXPECT_TRUE(Failed(outcome.result) || outcome.status == 200) << count;
    EXPECT_EQ(Fetch(server.Url()).status, 200) << count;
  }
}

TEST_F(TlsTest, SendsWhatNoHttp2SessionTakesOnlyOnce) {
  settings_.httpVersion = http::kHttp2;
  ScriptedServer::Tls tls = Tls();
  tls.alpn = "h2";
  ScriptedServer server(tls, SpeakHttp2(SendOk));
  RequestSettings request = Get(server.Url());
  request.headers.push_back({"X-Large", string_t(100'000, 'x')});
  EXPECT_EQ(Fetch(request).result, eUnspecified);
  // The header is too large for this session and would be for the next, so trying new connections
  // would not help.
  EXPECT_EQ(server.connections(), 1u);
}

// As after a change of this machine's address.
TEST_F(TlsTest, LosesOneRequestToHttp2SessionsThatFellSilentTogether) {
  settings_.httpVersion = http::kHttp2;
  ScriptedServer::Tls tls = Tls();
  tls.alpn = "h2";
  std::latch both_asked(2);
  std::atomic<bool> silent = false;
  ScriptedServer server(tls, SpeakHttp2([&](Peer& peer, const std::string& stream) {
                          // Takes the request and says nothing, but keeps the connection open, so
                          // the client gets no sign that the session is dead.
                          if (peer.number() < 2 && silent) return true;
                          if (peer.number() < 2) both_asked.arrive_and_wait();
                          return SendOk(peer, stream);
                        }));
  RequestSettings request(RequestType::kPost, server.Url());
  const Fetching first = Start(request), second = Start(request);
  // The latch holds both answers until two connections have been asked, so from here on there are
  // two sessions that can fall silent together.
  EXPECT_EQ(first.Wait().status + second.Wait().status, 400);
  silent = true;
  request.requestTimeout = 1000;
  EXPECT_EQ(Fetch(request).result, eTimeout);
  request.requestTimeout.reset();
  // After one timeout the client must distrust the other old session too. Both requests go over a
  // third connection; if it tried the second session first, another request would be lost.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(Fetch(request).status, 200);
  EXPECT_EQ(server.connections(), 3u);
}

TEST_F(TlsTest, SendsNothingMoreOnAnHttp2SessionThatHasFallenSilent) {
  settings_.httpVersion = http::kHttp2;
  ScriptedServer::Tls tls = Tls();
  tls.alpn = "h2";
  std::atomic<int> requests = 0;
  ScriptedServer server(tls, SpeakHttp2([&](Peer& peer, const std::string& stream) {
                          // The second request is left unanswered with the connection still open.
                          // The one after it must go to a new connection and not wait on this one.
                          return ++requests == 2 || SendOk(peer, stream);
                        }));
  RequestSettings request = Get(server.Url());
  EXPECT_EQ(Fetch(request).status, 200);
  request.requestTimeout = 100;
  EXPECT_EQ(Fetch(request).result, eTimeout);
  request.requestTimeout.reset();
  EXPECT_EQ(Fetch(request).status, 200);
  EXPECT_EQ(server.connections(), 2u);
}

TEST_F(TlsTest, AsksAServerThatRefusesItsRequestsOnlyAFewTimes) {
  settings_.httpVersion = http::kHttp2;
  ScriptedServer::Tls tls = Tls();
  tls.alpn = "h2";
  for (const bool goodbye : {false, true}) {
    std::atomic<int> requests = 0;
    ScriptedServer server(
        tls, SpeakHttp2([&](Peer& peer, const std::string& stream) {
          ++requests;
          // Both replies say that the request was not carried out: one tells the client to leave
          // and names no stream as handled, the other refuses the stream. Even a POST may then be
          // repeated, but after 4 attempts the client gives up.
          return peer.Send(goodbye ? std::string("\0\0\10\7\0\0\0\0\0\0\0\0\0\0\0\0\0", 17)
                                   : std::string("\0\0\4\3\0", 5) + stream +
                                         std::string("\0\0\0\7", 4));  // REFUSED_STREAM
        }));
    EXPECT_EQ(Fetch(RequestSettings(RequestType::kPost, server.Url())).result, eUnexpected);
    EXPECT_EQ(requests, 4);
  }
}

TEST_F(TlsTest, SendsAPostAgainAfterAResetOnlyWhenThatSaysItWasNotLookedAt) {
  settings_.httpVersion = http::kHttp2;
  ScriptedServer::Tls tls = Tls();
  tls.alpn = "h2";
  constexpr char kRefused = 7, kCalmDown = 11;
  // The first GET opens the session, and the request after it is reset. kRefused says that it was
  // not looked at, so the POST is repeated. kCalmDown doesn't say so, and then a GET is repeated
  // and a POST is not.
  const struct {
    RequestType method;
    char code;
    int requests;
  } cases[] = {{RequestType::kPost, kRefused, 2},
               {RequestType::kPost, kCalmDown, 1},
               {RequestType::kGet, kCalmDown, 2}};
  for (const auto& test : cases) {
    std::atomic<int> requests = 0;
    ScriptedServer server(tls, SpeakHttp2([&](Peer& peer, const std::string& stream) {
                            if (++requests != 2) return SendOk(peer, stream);
                            return peer.Send(std::string("\0\0\4\3\0", 5) + stream +
                                             std::string("\0\0\0", 3) + test.code);
                          }));
    EXPECT_EQ(Fetch(server.Url()).status, 200);
    EXPECT_EQ(Fetch(RequestSettings(test.method, server.Url())).result,
              test.requests == 2 ? sOk : eUnexpected);
    EXPECT_EQ(requests, 1 + test.requests);
  }
}

TEST_F(TlsTest, LimitsTheTimeForTheHandshake) {
  // Accepts the connection but never answers the handshake, so the connect timeout has to cover
  // more than the TCP connection.
  ScriptedServer silent([](Peer& peer) { peer.WaitForClose(); });
  RequestSettings request = Get("https" + silent.Url().substr(4));
  request.connectTimeout = 100;
  EXPECT_EQ(Fetch(request).result, eTimeout);
}

struct Checker : Implements<revocation::IAsyncCertificatesRevocationChecker> {
  Task<Known> CheckCertificatesRevocation(string_view_t, revocation::DerChain chain,
                                          oxu::byte_range_t, revocation::CheckPolicy policy,
                                          datetime_t, const optional_t<ProxySettings>&,
                                          std::uint64_t, const CancellationToken&,
                                          ITracer*) override {
    // The chain must be complete when it gets here, the server's certificate with its issuer.
    EXPECT_EQ(chain.size(), 2u);
    EXPECT_EQ(policy, kRevocationCrl);
    return answer;
  }
  Task<Known> answer;
};

TEST_F(TlsTest, SendsNothingBeforeRevocationIsChecked) {
  const auto checker = MakeObject<Checker>();
  services_.locator->Set<revocation::IAsyncCertificatesRevocationChecker>(checker);
  settings_.tlsConfig.checkCertificateRevocation = true;
  settings_.certificateRevocationCheckPolicy = kRevocationCrl;
  const Completion<Known> never;
  // An unknown status counts as a revoked one. A checker that can't connect gets an error of its
  // own, while an expired list passes through unchanged. kGood comes last, as a connection that it
  // lets through could be kept and spare a later case the check.
  const std::pair<Task<Known>, result_t> cases[] = {
      {ReadyTask(Known{CertificateStatus::kRevoked}), eInvalidPeerCertificate},
      {ReadyTask(Known{CertificateStatus::kUnknown}), eInvalidPeerCertificate},
      {FailedTask<Known>(eCouldntConnect), eUnexpectedNetworkErrorOnCertificateRevocation},
      {FailedTask<Known>(eCrlHasExpired), eCrlHasExpired},
      {never.GetTask(), eTimeout},
      {ReadyTask(Known{CertificateStatus::kGood}), sOk},
  };
  ScriptedServer server(Tls(), Always(HttpAnswer(200)));
  for (const auto& [answer, result] : cases) {
    checker->answer = answer;
    RequestSettings request = Get(server.Url());
    if (result == eTimeout) request.connectTimeout = 300;
    EXPECT_EQ(Fetch(request).result, result);
  }
  // Six handshakes but one request: the five that were not cleared sent nothing.
  EXPECT_EQ(server.Requests(1).size(), 1u);
}

TEST_F(TlsTest, ResumesSessionsOfOtherClients) {
  services_.locator->Set(MakePrivateSessionCache(services_.tracer));
  Nginx server(NginxWithTls());
  // A new client each round has no kept connection, so the second can resume only through the
  // cache in the locator. The flag in the third round keeps that client away from the shared
  // sessions, and it makes a full handshake.
  for (const std::uint64_t flags : {0u, 0u, unsigned{http::kHttpClientBoundConnectionCache}}) {
    settings_.flags = flags;
    client_.reset();
    ASSERT_EQ(Fetch(server.HttpsUrl()).result, sOk);
  }
  const auto requests = server.Requests(3);
  EXPECT_FALSE(requests.at(0).session_reused);
  EXPECT_TRUE(requests.at(1).session_reused);
  EXPECT_FALSE(requests.at(2).session_reused);
}

TEST_F(TlsTest, SharesNoConnectionThatWouldSkipACheck) {
  services_.locator->Set(MakePrivateSessionCache(services_.tracer));
  Nginx server(NginxWithTls());
  for (const std::uint32_t version : {http::kHttp11, http::kHttp2}) {
    // The clients below are temporaries, gone before their tasks are waited for. What they share
    // is this object and the session cache.
    ClientConnections connections(services_.tracer, io_, {});
    const auto fetch = [&](HttpClientSettings settings, const char* host) {
      settings.httpVersion = version;
      RequestSettings request = Get(server.HttpsUrl("/", host));
      request.m_endpoint = ParseIpEndpointOrThrow("127.0.0.1");
      // Address and server name are the same in all three fetches, so just the host and the
      // settings tell the connections apart. The lenient client gets through to other.test, and
      // the strict one must not inherit that connection or session, because its own check would
      // refuse the name.
      request.customSni = "localhost";
      const auto task =
          HttpClientBase(services_.locator.get(), services_.tracer, io_, settings, connections)
              .AddRequest(request, {});
      return Guarded([&] { GetResult(GetResult(task)->bodyDone); });
    };
    HttpClientSettings lenient;
    lenient.serverAuthenticationStrategy = kDontUseCaCertificates;
    EXPECT_EQ(fetch(settings_, "localhost"), sOk);
    EXPECT_EQ(fetch(lenient, "other.test"), sOk);
    EXPECT_EQ(fetch(settings_, "other.test"), eInvalidPeerCertificate);
  }
}

TEST_F(TlsTest, NamesEachServerOfARedirectUnlessTheCallerGaveAName) {
  const ScriptedServer::Tls tls = Tls({.names = {"app.test", "localhost"}});
  const Nginx server({.certificates = tls.certificates, .key = tls.key, .directives = R"(
      location /moved { return 302 https://localhost:$server_port/; }
      location / { return 200 '$ssl_server_name $host'; })"});
  RequestSettings request = Get(server.HttpsUrl("/moved", "app.test"));
  request.m_endpoint = ParseIpEndpointOrThrow("127.0.0.1");
  // The first name is what the TLS handshake asked for, the second the Host header. After the
  // redirect both follow the new address. A name given by the caller stays across the redirect,
  // and the certificate is still accepted though it doesn't list given.test.
  EXPECT_EQ(Fetch(request).body, "localhost localhost");
  request.customSni = "given.test";
  EXPECT_EQ(Fetch(request).body, "given.test localhost");
}

TEST_F(TlsTest, ReachesAServerOverIpv6) {
  const ScriptedServer server(Tls(), AnswerRequests([](const Seen& seen) {
                                return HttpAnswer(200, seen.Header("Host").value_or(""));
                              }));
  Log<std::uint32_t> scopes;
  settings_.connectionObserver = [&](http::ConnectionEvent event,
                                     const http::ConnectionInfo& info) {
    if (event == http::ConnectionEvent::kConnecting) scopes.Add(info.endpoint.v6().scope_id);
  };
  // The server listens on IPv4, which an IPv6 socket reaches under this address.
  const ip_t mapped = ParseIpAddressOrThrow("::ffff:127.0.0.1");
  RequestSettings request = Get(server.Url("/", "[::1]"));
  for (const std::uint32_t scope : {0, 0, 1}) {
    request.m_endpoint = ipv6_endpoint_t{mapped.v6(), scope, 0};
    EXPECT_EQ(Fetch(request).body, "[::1]:" + std::to_string(server.port()));
  }
  // The second request reuses the connection of the first, so it reports no connecting. Scope 1
  // makes a different endpoint of the same address and needs a connection of its own.
  EXPECT_THAT(scopes.Take(), ElementsAre(0, 1));
}

TEST_F(TlsTest, ReadsNoMoreOfABodyThatTheServerHasTurnedDown) {
  const Nginx server(NginxWithTls("location / { client_max_body_size 1k; }"));
  for (const std::uint32_t version : {http::kHttp11, http::kHttp2}) {
    settings_.httpVersion = version;
    client_.reset();
    const auto body = MakeObject<MemoryIO>(std::string(11 << 20, 'b'));
    const Outcome outcome = Fetch(Put(server.HttpsUrl("/file"), body));
    EXPECT_EQ(outcome.result, sOk);
    EXPECT_EQ(outcome.status, 413);
    std::uint64_t position = 0;
    body->GetPosition(&position);
    // nginx turns down 11 MiB from the announced length. The position shows how far the client has
    // read the body: less than 1 MiB, so it stopped soon after the answer.
    EXPECT_LT(position, 1u << 20) << version;
  }
}

TEST_F(TlsTest, SharesOneHttp2Session) {
  settings_.httpVersion = http::kHttp2;
  Nginx server(NginxWithTls("location /moved { return 301 /file; }"));
  server.Serve("file", "hello");
  FetchMany(server.HttpsUrl("/moved"), 20);
  // HTTP/2 allows 65,535 bytes at first, so a body of 100,000 also needs the server to extend that
  // while it is sent.
  EXPECT_EQ(Fetch(Put(server.HttpsUrl("/new"), std::string(100'000, 'x'))).status, 201);
  EXPECT_EQ(server.Read("new"), std::string(100'000, 'x'));

  // Each of the 20 fetches makes two requests, "/moved" and "/file", and the PUT is the 41st.
  const auto requests = server.Requests(41);
  for (const Nginx::Request& request : requests) {
    EXPECT_EQ(request.protocol, "HTTP/2.0");
    EXPECT_EQ(request.connection, requests[0].connection);
  }
}

TEST_F(TlsTest, SharesAnHttp2SessionOnlyWithThoseWhoGoTheSameWayAsTheSameUser) {
  settings_.httpVersion = http::kHttp2;
  Squid squid;
  Nginx server(NginxWithTls());
  server.Serve("file", "hello");
  for (const char16_t* user : {u"anna", u"bob", u"anna", u""}) {
    RequestSettings request = Get(server.HttpsUrl("/file"));
    if (*user) {
      ProxySettings& proxy = request.customProxySettings.emplace();
      proxy.proxyHost = u"127.0.0.1";
      proxy.proxyPort = squid.port();
      proxy.proxyAuth.authType = kProxyAuthBasic;
      proxy.proxyAuth.userName = user;
      proxy.proxyAuth.password = u"pw";
    }
    EXPECT_EQ(Fetch(request).body, "hello");
  }
  std::vector<std::uint64_t> connections;
  for (const Nginx::Request& request : server.Requests(4)) {
    EXPECT_EQ(request.protocol, "HTTP/2.0");
    connections.push_back(request.connection);
  }
  EXPECT_EQ(connections[0], connections[2]);
  // Anna's two requests share a session. Bob's and the one without a proxy have their own, which
  // makes 3.
  EXPECT_EQ(std::set<std::uint64_t>(connections.begin(), connections.end()).size(), 3u);
}

TEST_F(TlsTest, SendsAgainWhatARetiringSessionRefused) {
  settings_.httpVersion = http::kHttp2;
  // The server closes a connection to new requests after 2, so most of the 30 have to move on to
  // another. The log must still show 30, none missing and none served twice.
  Nginx server(NginxWithTls("keepalive_requests 2;"));
  server.Serve("file", "hello");
  FetchMany(server.HttpsUrl("/file"), 30);
  EXPECT_EQ(server.Requests(30).size(), 30u);
}

TEST_F(TlsTest, SpeaksHttp1WhereThereIsNoHttp2) {
  settings_.httpVersion = http::kHttp2;
  Nginx server(NginxWithTls({}, /*http2=*/false));
  server.Serve("file", "hello");
  // The second round finds a client that already knows that this server has no HTTP/2. Two rounds
  // of 3 and 3 without TLS make the 9 requests below.
  for (int round = 0; round < 2; ++round) FetchMany(server.HttpsUrl("/file"), 3);
  FetchMany(server.HttpUrl("/file"), 3);
  for (const auto& request : server.Requests(9)) EXPECT_EQ(request.protocol, "HTTP/1.1");
}

TEST_F(TlsTest, WaitsForAnotherRequestsHandshakeOnItsOwnTerms) {
  settings_.httpVersion = http::kHttp2;
  ScriptedServer server([tls = Tls()](Peer& peer) {
    // The first connection never answers the handshake. The first request is stuck in it, and the
    // others for the same server wait for its outcome.
    if (peer.number() == 0) return peer.WaitForClose();
    if (peer.StartTls(tls) && peer.ReadRequest()) peer.Send(HttpAnswer(200));
  });
  RequestSettings request = Get("https" + server.Url().substr(4));
  const CancellationSource source;
  const Fetching connecting = Start(request, source.GetToken());
  const Fetching patient = Start(request);
  WaitFor([&] { return server.connections() == 1; });

  request.connectTimeout = 50;
  EXPECT_EQ(Fetch(request).result, eTimeout);
  // Cancelling the request that makes the connection must not cancel those that wait for it. The
  // patient one goes on over a second connection, where the script does answer the handshake.
  source.RequestStop();
  EXPECT_EQ(connecting.Wait().result, eCancelled);
  EXPECT_EQ(patient.Wait().status, 200);
}

}  // namespace
}  // namespace network_casablanca
