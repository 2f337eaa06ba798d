#include "network_services/asio_client/http2/http2_transport.h"

#include <deque>
#include <map>

#include <nghttp2/nghttp2.h>

#include <oxu/network_services/http/http_errors.h>
#include <oxu/runtime/value/byte_order.h>

#include "exchange_fixture.h"
#include "network_services/asio_client/http2/http2_session_cache.h"

namespace network_casablanca {
namespace {

using Peer = ScriptedServer::Connection;
using Fields = std::vector<std::pair<std::string, std::string>>;
using Settings = std::map<std::uint16_t, std::uint32_t>;

constexpr std::uint8_t kEnd = NGHTTP2_FLAG_END_STREAM;

std::string Frame(std::uint8_t type, std::uint8_t flags, int id, const std::string& payload) {
  return oxu::ToBigEndian(payload.size()).substr(1) + char(type) + char(flags) +
         oxu::ToBigEndian(id) + payload;
}

// Short literals, which need no table.
std::string Block(const Fields& fields) {
  std::string block;
  for (const auto& [name, value] : fields) {
    block += std::string{0, char(name.size())} + name + char(value.size()) + value;
  }
  return block;
}

std::string Headers(int id, const Fields& fields, std::uint8_t flags = 0) {
  return Frame(NGHTTP2_HEADERS, NGHTTP2_FLAG_END_HEADERS | flags, id, Block(fields));
}
std::string Ok(int id) { return Headers(id, {{":status", "200"}}); }
std::string Data(int id, const std::string& bytes, std::uint8_t flags = 0) {
  return Frame(NGHTTP2_DATA, flags, id, bytes);
}
std::string Reset(int id, std::uint32_t code) {
  return Frame(NGHTTP2_RST_STREAM, 0, id, oxu::ToBigEndian(code));
}
std::string GoAway(int last, std::uint32_t code) {
  return Frame(NGHTTP2_GOAWAY, 0, 0, oxu::ToBigEndian(last) + oxu::ToBigEndian(code));
}
std::string GiveWindow(int id, std::size_t size) {
  return Frame(NGHTTP2_WINDOW_UPDATE, 0, 0, oxu::ToBigEndian(size)) +
         Frame(NGHTTP2_WINDOW_UPDATE, 0, id, oxu::ToBigEndian(size));
}

// The server's end of a session, frame by frame.
class Server {
 public:
  Server(Peer& peer, const Settings& settings) : peer_(peer) {
    peer.Read(NGHTTP2_CLIENT_MAGIC_LEN);
    std::string payload;
    for (const auto& [id, value] : settings) {
      payload += oxu::ToBigEndian(id).substr(2) + oxu::ToBigEndian(value);
    }
    peer.Send(Frame(NGHTTP2_SETTINGS, 0, 0, payload));
  }

  // The payload of the next frame of that type; none when the client has hung up.
  std::optional<std::string> Await(std::uint8_t type) {
    for (std::string head; (head = peer_.Read(9)).size() == 9;) {
      std::string payload = peer_.Read(oxu::FromBigEndian(head.substr(0, 3)));
      flags = head[4];
      if (head[3] == type) return payload;
    }
    return std::nullopt;
  }

  std::uint8_t flags = 0;  // of that frame

 private:
  Peer& peer_;
};

// Of a session's first block.
std::string Inflate(std::string_view block) {
  nghttp2_hd_inflater* inflater = nullptr;
  nghttp2_hd_inflate_new(&inflater);
  std::string text;
  for (int flags = 0; !(flags & NGHTTP2_HD_INFLATE_FINAL);) {
    nghttp2_nv field;
    block.remove_prefix(nghttp2_hd_inflate_hd2(inflater, &field, &flags,
                                               reinterpret_cast<const std::uint8_t*>(block.data()),
                                               block.size(), /*in_final=*/1));
    if (!(flags & NGHTTP2_HD_INFLATE_EMIT)) continue;
    text.append(field.name, field.name + field.namelen).append("=");
    text.append(field.value, field.value + field.valuelen).append(";");
  }
  nghttp2_hd_inflate_del(inflater);
  return text;
}

class Http2 : public ExchangeFixture {
 protected:
  // The exchanges are the streams 1, 3 and so on of one session.
  void Play(std::function<void(Server&, Peer&)> script, std::vector<Exchange*> exchanges,
            const Settings& settings = {}) {
    const ScriptedServer server([&](Peer& peer) {
      Server session(peer, settings);
      script(session, peer);
    });
    RunOn(*io_, [&]() -> Task<> {
      const auto router =
          std::make_shared<Http2Router>(services_.tracer, io_, "host", 443, chunk_size_);
      const auto socket = co_await Connect(server);
      router->SetConnection(socket);
      std::vector<Task<>> running;
      for (Exchange* exchange : exchanges) {
        running.push_back(Run(CreateHttp2Transport(SettingsOf(*exchange), router), *exchange));
      }
      for (const Task<>& task : running) co_await task;
      co_await ResumeOn(*io_);  // a turn for the write loop
      retired_ = !router->TakesRequests();
      co_await router->CloseHttp2Session();
    }).get();
  }

  // Sends the frames when every request has come, and then waits for the client to hang up.
  void Answer(const std::string& frames, std::vector<Exchange*> exchanges) {
    resets_ = 0;
    Play(
        [&](Server& session, Peer& peer) {
          for (std::size_t i = 0; i < exchanges.size(); ++i) session.Await(NGHTTP2_HEADERS);
          peer.Send(frames);
          while (session.Await(NGHTTP2_RST_STREAM)) ++resets_;
        },
        exchanges);
  }

  int resets_ = 0;
  bool retired_ = false;
};

TEST_F(Http2, OpensWithItsSettingsAndSendsOnlyHeadersThatTheProtocolAllows) {
  Exchange exchange(RequestType::kGet, "https://user:secret@10.0.0.1/a?b#c");
  exchange.request.headers = {
      {"Host", "name:443"}, {"Connection", "close"}, {"Authorization", "secret"}};
  Play(
      [](Server& session, Peer& peer) {
        EXPECT_EQ(session.Await(NGHTTP2_SETTINGS),
                  oxu::ToBigEndian(3).substr(2) + oxu::ToBigEndian(500) +
                      oxu::ToBigEndian(4).substr(2) + oxu::ToBigEndian(33554432));
        EXPECT_EQ(Inflate(*session.Await(NGHTTP2_HEADERS)),
                  ":method=GET;:scheme=https;:path=/a?b;:authority=name:443;authorization=secret;"
                  "accept=*/*;content-length=0;");
        EXPECT_TRUE(session.flags & kEnd);
        peer.Send(Headers(1, {{":status", "204"}}, kEnd));
        EXPECT_FALSE(session.Await(NGHTTP2_RST_STREAM));
      },
      {&exchange});
  EXPECT_EQ(exchange.status, 204);
  EXPECT_FALSE(services_.tracer->Contains("secret"));
}

TEST_F(Http2, WhatBefallsOneStreamLeavesTheOtherAlone) {
  const std::string packed = Compress("unpacked");
  const std::string gzip = Headers(1, {{":status", "200"}, {"content-encoding", "gzip"}});
  const auto sized = [](const char* size) {
    return Headers(1, {{":status", "200"}, {"content-length", size}});
  };
  const Fields pushed = {
      {":method", "GET"}, {":scheme", "https"}, {":path", "/"}, {":authority", "h"}};
  const struct {
    const char* name;
    std::string frames;
    result_t result;
    std::string body = {};
    std::string headers = {};
  } cases[] = {
      {"pieces", Ok(1) + Data(1, "he") + Data(1, "llo") + Data(1, "", kEnd), sOk, "hello"},
      {"interim and trailers",
       Headers(1, {{":status", "103"}, {"link", "x"}}) + Ok(1) + Data(1, "a") +
           Headers(1, {{"t", "1"}}, kEnd),
       sOk, "a", "t=1;"},
      {"gzip", gzip + Data(1, packed, kEnd), sOk, "unpacked", "content-encoding=gzip;"},
      {"blanks around a value",
       Headers(1, {{":status", "200"}, {"x", " a b\t"}, {"y", " "}}) + Data(1, "a", kEnd), sOk, "a",
       "x=a b;y=;"},
      {"push",
       Frame(NGHTTP2_PUSH_PROMISE, NGHTTP2_FLAG_END_HEADERS, 1,
             oxu::ToBigEndian(2) + Block(pushed)) +
           Ok(2) + Data(2, "pushed", kEnd) + Ok(1) + Data(1, "a", kEnd),
       sOk, "a"},
      {"cut gzip", gzip + Data(1, packed.substr(0, 12), kEnd), eUnexpected},
      {"damaged gzip", gzip + Data(1, "no gzip at all"), eUnexpected},
      {"reset", Ok(1) + Data(1, "half") + Reset(1, NGHTTP2_INTERNAL_ERROR), eUnexpected},
      {"reset without an error", Ok(1) + Data(1, "half") + Reset(1, 0), eUnexpected},
      {"less than announced", sized("5000000000") + Data(1, "half", kEnd), eUnexpected},
      {"more than announced", sized("1") + Data(1, "more", kEnd), eUnexpected},
      {"no status", Headers(1, {{":status", "abc"}}, kEnd), eUnexpected},
      {"invalid header", Headers(1, {{":status", "200"}, {"a b", "c"}}, kEnd), eInvalidArgument},
  };
  for (const auto& test : cases) {
    for (const std::uint32_t size : {1, 0}) {
      SCOPED_TRACE(std::string(test.name) + (size ? ", byte by byte" : ""));
      chunk_size_ = size;
      Exchange first, second;
      Answer(Ok(3) + Data(3, "the ") + test.frames + Data(3, "other", kEnd), {&first, &second});
      EXPECT_EQ(first.result, test.result);
      EXPECT_EQ(second.result, sOk);
      EXPECT_EQ(second.body->text(), "the other");
      if (Failed(test.result)) continue;
      EXPECT_EQ(first.status, 200);
      EXPECT_EQ(first.body->text(), test.body);
      EXPECT_EQ(first.headers, test.headers);
    }
  }
}

TEST_F(Http2, AnIgnoredBodyNeverReachesTheOutputAndNoEndedStreamIsReset) {
  Exchange exchange;
  exchange.ignore_body = true;
  Answer(Headers(1, {{":status", "301"}}) + Data(1, "moved", kEnd), {&exchange});
  EXPECT_EQ(exchange.result, sOk);
  EXPECT_EQ(exchange.body->text(), "");
  EXPECT_EQ(resets_, 0);
}

TEST_F(Http2, AfterAGoAwayAcceptedStreamsFinishAndTheRestMayBeRepeated) {
  for (const std::uint32_t code : {NGHTTP2_NO_ERROR, NGHTTP2_INTERNAL_ERROR}) {
    Exchange accepted, refused;
    Answer(GoAway(1, code) + Ok(1) + Data(1, "late", kEnd), {&accepted, &refused});
    EXPECT_EQ(accepted.result, sOk);
    EXPECT_EQ(accepted.body->text(), "late");
    EXPECT_FALSE(accepted.untouched);
    EXPECT_EQ(refused.result, eUnexpected);
    EXPECT_TRUE(refused.untouched);
    EXPECT_TRUE(retired_);
  }
}

TEST_F(Http2, ARequestThatWaitedForItsTurnOnARetiredSessionMayBeRepeated) {
  std::deque<Exchange> exchanges(101);  // nghttp2 opens 100 before it knows the server's limit
  std::vector<Exchange*> all;
  for (Exchange& exchange : exchanges) all.push_back(&exchange);
  Play(
      [](Server& session, Peer& peer) {
        for (int i = 0; i < 100; ++i) session.Await(NGHTTP2_HEADERS);
        peer.Send(GoAway(199, NGHTTP2_NO_ERROR));
      },
      all, {{NGHTTP2_SETTINGS_MAX_CONCURRENT_STREAMS, 100}});
  EXPECT_FALSE(exchanges[99].untouched);
  EXPECT_TRUE(exchanges[100].untouched);
}

TEST_F(Http2, TheEndOfTheSessionFailsOnlyWhatIsIncomplete) {
  const struct {
    std::string last;
    result_t result;
  } cases[] = {{Data(0, "a protocol error"), eUnexpected},
               {"", network_services::eUnexpectedNetworkError}};
  for (const auto& test : cases) {
    Exchange complete, cut;
    Play(
        [&](Server& session, Peer& peer) {
          session.Await(NGHTTP2_HEADERS);
          session.Await(NGHTTP2_HEADERS);
          peer.Send(Ok(1) + Data(1, "all", kEnd) + Ok(3) + Data(3, "half") + test.last);
          if (!test.last.empty()) peer.WaitForClose();
        },
        {&complete, &cut});
    EXPECT_EQ(complete.result, sOk);
    EXPECT_EQ(complete.body->text(), "all");
    EXPECT_EQ(cut.result, test.result);
    EXPECT_FALSE(cut.untouched);
  }
}

TEST_F(Http2, AnUploadFollowsTheWindowAndStopsForAnEarlyAnswer) {
  for (const bool early : {false, true}) {
    Exchange exchange(RequestType::kPut);
    exchange.SetBody(std::string(200'000, 'u'));
    Play(
        [&](Server& session, Peer& peer) {
          std::size_t received = 0;
          do {
            const std::size_t size = session.Await(NGHTTP2_DATA).value().size();
            received += size;
            if (early) break;
            peer.Send(GiveWindow(1, size));
          } while (!(session.flags & kEnd));
          peer.Send(Ok(1) + Data(1, early ? "enough" : std::to_string(received), kEnd));
          if (early) peer.Send(Reset(1, NGHTTP2_CANCEL));
          peer.WaitForClose();
        },
        {&exchange});
    EXPECT_EQ(exchange.result, sOk);
    EXPECT_EQ(exchange.body->text(), early ? "enough" : "200000");
    EXPECT_EQ(retired_, early);  // the window that the rest has taken may never come back
  }
}

// Tomcat ends a connection with small frames.
TEST_F(Http2, FillsItsFramesHoweverTheBodyAndTheWindowCome) {
  chunk_size_ = 26;  // reads one of the server's steps at a time
  for (const std::uint32_t window : {65535, 1000}) {
    Exchange exchange(RequestType::kPut);
    exchange.SetBody(std::string(100'000, 'u'));
    exchange.piece = 777;
    std::size_t received = 0, smallest = window;
    Play(
        [&](Server& session, Peer& peer) {
          for (;;) {
            const std::size_t size = session.Await(NGHTTP2_DATA).value().size();
            received += size;
            if (session.flags & kEnd) break;
            smallest = std::min(smallest, size);
            peer.Send(GiveWindow(1, 5) + GiveWindow(1, size - 5));
          }
          peer.Send(Ok(1) + Data(1, "", kEnd));
          peer.WaitForClose();
        },
        {&exchange}, {{NGHTTP2_SETTINGS_INITIAL_WINDOW_SIZE, window}});
    EXPECT_EQ(exchange.result, sOk);
    EXPECT_EQ(received, 100'000u);
    EXPECT_GE(smallest, std::min(window / 2, 1024u));
  }
}

TEST_F(Http2, AStalledStreamIsResetByTheWatchdogOrByItsCaller) {
  Exchange unlimited, patient, limited;
  patient.request.requestTimeout = 600'000;
  limited.request.requestTimeout = 20;
  Play(
      [&](Server& session, Peer& peer) {
        for (int i = 0; i < 3; ++i) session.Await(NGHTTP2_HEADERS);
        peer.Send(Ok(1) + Ok(3) + Ok(5));
        EXPECT_EQ(session.Await(NGHTTP2_RST_STREAM), oxu::ToBigEndian(NGHTTP2_STREAM_CLOSED));
        unlimited.cancel.RequestStop();
        EXPECT_TRUE(session.Await(NGHTTP2_RST_STREAM));
        peer.Send(Data(3, "at last", kEnd));
        peer.WaitForClose();
      },
      {&unlimited, &patient, &limited});
  EXPECT_EQ(limited.result, eTimeout);
  EXPECT_EQ(unlimited.result, eCancelled);
  EXPECT_EQ(patient.result, sOk);
  EXPECT_TRUE(retired_);
  EXPECT_TRUE(services_.tracer->Contains("Slow transfer is detected for stream [5]"));
}

// Takes no DATA before the gate opens.
struct SlowReader : IHttp2StreamCallbacks {
  explicit SlowReader(IIoContextProvider& io) : gate(io) {}
  void OnHeader(std::string_view, std::string_view) override {}
  void OnStreamClosed(std::uint32_t) override {}
  Step<> OnDataChunkReceive(byte_range_t) override {
    reading = true;
    co_await gate.GetTask();
  }

  Completion<> gate;
  bool reading = false;
};

TEST_F(Http2, TakesNoRequestAfterAFailedWriteThoughAnAnswerIsStillRead) {
  const ScriptedServer server([](Peer& peer) {
    Server session(peer, {});
    session.Await(NGHTTP2_HEADERS);
    peer.Send(Ok(1) + Data(1, "all", kEnd));
    session.Await(NGHTTP2_HEADERS);
    peer.Reset();
  });
  RunOn(*io_, [&]() -> Task<> {
    const auto pause = [&] { return SleepUntil(*io_, Deadline(5), CancellationToken()); };
    const auto router = std::make_shared<Http2Router>(services_.tracer, io_, "host", 443, 0);
    const auto socket = co_await Connect(server);
    router->SetConnection(socket);
    HttpHeaders get;
    for (const auto& [name, value] :
         Fields{{":method", "GET"}, {":scheme", "https"}, {":path", "/"}, {":authority", "host"}}) {
      get.push_back({string_t(name), string_t(value)});
    }
    SlowReader reader(*io_);
    const auto answered = router->NewStream(get, false, reader, {});
    const Task<> answer = RunOn(
        *io_, [&]() -> Step<> { co_await router->ReadResponseHttpBody(*answered, std::nullopt); });
    while (!reader.reading) co_await pause();

    std::vector<std::shared_ptr<Http2Stream>> late;
    for (int i = 0; i < 1000 && router->TakesRequests(); ++i) {
      late.push_back(router->NewStream(get, false, reader, {}));
      co_await pause();
    }
    EXPECT_FALSE(router->TakesRequests());
    reader.gate.Set();
    co_await answer;
    for (const auto& stream : late) {
      const std::exception_ptr failure =
          co_await CatchFailure(router->ReadReaponseHttpHeaders(*stream));
      EXPECT_TRUE(failure);
    }
    co_await router->CloseHttp2Session();
  }).get();
}

TEST_F(Http2, TheCacheSharesARouterWhileItIsOfUse) {
  const ScriptedServer server([](Peer& peer) {
    const Server session(peer, {{NGHTTP2_SETTINGS_MAX_CONCURRENT_STREAMS, 2}});
    peer.WaitForClose();
  });
  Http2SessionCache cache(services_.tracer, io_, 0, 600'000);
  Http2SessionCache forgetful(services_.tracer, io_, 0, 0);
  Http2SessionCache brief(services_.tracer, io_, 0, 20);
  const auto connect = [&](const Http2Lease& lease) -> Step<std::shared_ptr<TcpSocket>> {
    auto socket = co_await Connect(server);
    lease->SetConnection(socket);
    const bool supported = co_await lease->ConnectFinished();
    EXPECT_TRUE(supported);
    co_return socket;
  };
  RunOn(*io_, [&]() -> Task<> {
    Http2Lease first = cache.GetHttp2Session(443, "host");
    Http2Lease second = cache.GetHttp2Session(443, "host");
    const auto router = first.router();
    EXPECT_FALSE(first.busy());
    EXPECT_TRUE(second.busy());
    EXPECT_EQ(second.router(), router);
    EXPECT_NE(cache.GetHttp2Session(443, "HOST").router(), router);
    EXPECT_NE(cache.GetHttp2Session(444, "host").router(), router);
    EXPECT_NE(cache.GetHttp2Session(443, "host", "stricter").router(), router);
    {
      const Http2Lease alone = cache.GetHttp2Session(443, "one", {}, true);
      EXPECT_NE(cache.GetHttp2Session(443, "one").router(), alone.router());
      EXPECT_NE(cache.GetHttp2Session(443, "one", {}, true).router(), alone.router());
    }

    auto socket = co_await connect(first);
    EXPECT_NE(cache.GetHttp2Session(443, "host").router(), router);  // that takes two at once
    first = {};
    second = {};
    first = cache.GetHttp2Session(443, "host");
    EXPECT_EQ(first.router(), router);
    first->OnSessionError(eUnexpected);
    EXPECT_FALSE(socket->IsOpen());
    second = cache.GetHttp2Session(443, "host");
    EXPECT_NE(second.router(), router);
    second->Http2ConnectionIsNotSupported();
    EXPECT_EQ(cache.GetHttp2Session(443, "host")->status(), eNotSupported);

    first = forgetful.GetHttp2Session(443, "host");
    socket = co_await connect(first);
    first = {};
    EXPECT_FALSE(socket->IsOpen());

    first = brief.GetHttp2Session(443, "host");
    socket = co_await connect(first);
    first = {};
    for (int i = 0; i < 500 && socket->IsOpen(); ++i) {
      co_await SleepUntil(*io_, Deadline(10), CancellationToken());
    }
    EXPECT_FALSE(socket->IsOpen());

    first = cache.GetHttp2Session(1, "idle");
    socket = co_await connect(first);
    first = {};
    EXPECT_TRUE(socket->IsOpen());
    co_await cache.ClearCache();
    EXPECT_FALSE(socket->IsOpen());
    EXPECT_FALSE(cache.GetHttp2Session(443, "host"));
  }).get();
}

}  // namespace
}  // namespace network_casablanca
