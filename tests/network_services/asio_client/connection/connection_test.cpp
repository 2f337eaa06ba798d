#include <fcntl.h>
#include <stdlib.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <string>
#include <vector>

#include <boost/asio/ip/tcp.hpp>
#include <gtest/gtest.h>

#include <oxu/network_services/http/http_errors.h>

#include "network_services/asio_client/connection/connection_context.h"
#include "network_services/socket/endpoints.h"
#include "oxu/runtime/sync/guards.h"
#include "oxu/runtime/trace/boundary.h"
#include "oxu/threading/io_context/io_context_thread_pool.h"
#include "oxu/threading/io_context/task.h"
#include "support/ca/test_ca.h"
#include "support/servers/scripted_server.h"
#include "support/test_services.h"
#include "support/wait_for.h"

namespace network_casablanca {
namespace {

using namespace oxu;
using namespace network_services;
using Socket = std::shared_ptr<TcpSocket>;
using boost::asio::ip::tcp;

const ip_t kLoopback = ParseIpAddressOrThrow("127.0.0.1");

void Echo(ScriptedServer::Connection& peer) {
  for (std::string bytes; !(bytes = peer.ReadSome()).empty() && bytes != "quit";) peer.Send(bytes);
}

class ConnectionTest : public testing::Test {
 protected:
  result_t Await(auto step) {
    return Guarded([&] { GetResult(RunOn(*io_, step)); });
  }
  Socket NewSocket() { return std::make_shared<TcpSocket>(services_.tracer, io_); }
  result_t Connect(const Socket& socket, std::uint16_t port) {
    return Await([&] { return socket->AsyncConnect({kLoopback, port}, never_); });
  }
  result_t Write(const Socket& socket, std::string_view text) {
    const std::vector<std::uint8_t> bytes(text.begin(), text.end());
    return Await([&] { return socket->AsyncWrite(bytes, never_); });
  }
  Socket Idle() {
    Socket socket = NewSocket();
    EXPECT_EQ(Connect(socket, echo_.port()), sOk);
    return socket;
  }
  std::shared_ptr<TcpConnectionPool> NewPool(std::uint64_t interval = 60'000) {
    return std::make_shared<TcpConnectionPool>(services_.tracer, io_, interval);
  }

  TestServices services_;
  const std::shared_ptr<IoContextThreadPool> io_ =
      CreateIoContextThreadPool(services_.locator.get(), u"test");
  const CancellationToken never_;
  ScriptedServer echo_{Echo};
  std::uint8_t buffer_[8] = {};
};

TEST_F(ConnectionTest, ReadsAtLeastTheMinimumUntilThePeerCloses) {
  const Socket socket = Idle();
  const auto reading = RunOn(*io_, [&] { return socket->AsyncRead(buffer_, 4, never_); });
  EXPECT_EQ(Write(socket, "ab"), sOk);
  EXPECT_EQ(Write(socket, "cd"), sOk);
  EXPECT_EQ(std::string(buffer_, buffer_ + GetResult(reading)), "abcd");

  EXPECT_EQ(Write(socket, "quit"), sOk);
  EXPECT_EQ(Await([&] { return socket->AsyncRead(buffer_, 1, never_); }), eUnexpectedNetworkError);
}

TEST_F(ConnectionTest, IsClosedByAStopOnlyWhileAStepRuns) {
  const Socket socket = Idle();
  const CancellationSource source;
  const CancellationToken stop = source.GetToken();
  const auto reading = RunOn(*io_, [&] { return socket->AsyncRead(buffer_, 1, stop); });
  Await([&]() -> Step<> {
    source.RequestStop();
    EXPECT_FALSE(socket->IsOpen());  // at once, or the pool would hand it out
    co_return;
  });
  EXPECT_EQ(Guarded([&] { GetResult(reading); }), eCancelled);
  EXPECT_FALSE(socket->IsOpen());
  EXPECT_EQ(Connect(socket, echo_.port()), eCancelled);

  const Socket other = Idle();
  EXPECT_EQ(Await([&] { return other->AsyncRead(buffer_, 1, stop); }), eCancelled);
  EXPECT_TRUE(other->IsOpen());
}

TEST_F(ConnectionTest, IsNotInheritedByChildProcesses) {
  const Socket socket = Idle();
  int found = 0;
  for (int descriptor = 0; descriptor < 256; ++descriptor) {
    tcp::endpoint local;
    socklen_t size = local.capacity();
    if (::getsockname(descriptor, local.data(), &size) != 0) continue;
    if (FromAsioEndpoint(local) != socket->LocalEndpoint()) continue;
    EXPECT_EQ(::fcntl(descriptor, F_GETFD), FD_CLOEXEC);
    ++found;
  }
  EXPECT_EQ(found, 1);
}

TEST_F(ConnectionTest, ChecksTheServerWhenNobodySetsTlsUp) {
  const TestCertificate root = TestCertificate::Root();
  const TestCertificate leaf = root.Issue();
  ScriptedServer server({leaf.ChainPem(), leaf.KeyPem()}, Echo);
  const auto shake = [&](const char* host) {
    const Socket socket = NewSocket();
    EXPECT_EQ(Connect(socket, server.port()), sOk);
    socket->UpgradeToSsl(host, {}, {});
    return Await([&] { return socket->AsyncHandshake(never_); });
  };
  EXPECT_EQ(shake("localhost"), eSslConnectError);

  const TemporaryFolder folder;
  ::setenv("SSL_CERT_FILE", root.WriteFiles(folder.path(), "root").chain.c_str(), 1);
  EXPECT_EQ(shake("localhost"), sOk);
  EXPECT_EQ(shake("other.test"), eSslConnectError);
  ::unsetenv("SSL_CERT_FILE");
}

TEST_F(ConnectionTest, PoolGivesTheLatestOfTheSameKey) {
  const auto pool = NewPool();
  const Socket older = Idle(), newer = Idle(), apart = Idle();
  const Socket unwanted = Idle(), closed = Idle();
  apart->SetPoolPartition("apart");
  closed->Close();
  for (const Socket& socket : {older, newer, apart, unwanted, closed}) {
    pool->ReleaseConnection(socket, /*keep_alive=*/socket != unwanted);
  }

  const ConnectionKey key{.endpoint = {kLoopback, echo_.port()}};
  EXPECT_EQ(pool->TryAcquire(key), newer);
  EXPECT_EQ(pool->TryAcquire(key), older);
  EXPECT_EQ(pool->TryAcquire(key), nullptr);
}

TEST_F(ConnectionTest, PoolKeepsASecureConnectionThatHasOnlyBroughtATicket) {
  const TestCertificate leaf = TestCertificate::Root().Issue();
  std::atomic<bool> sent = false;
  ScriptedServer server({leaf.ChainPem(), leaf.KeyPem()}, [&](ScriptedServer::Connection& peer) {
    peer.Send(peer.ReadSome());
    peer.SendSessionTicket();
    sent = true;
    peer.Send(peer.ReadSome());
    peer.WaitForClose();
  });
  const Socket socket = NewSocket();
  ASSERT_EQ(Connect(socket, server.port()), sOk);
  socket->UpgradeToSsl("host", [](ssl_ctx_st*) {}, {});
  ASSERT_EQ(Await([&] { return socket->AsyncHandshake(never_); }), sOk);
  ASSERT_EQ(Write(socket, "a"), sOk);
  ASSERT_EQ(Await([&] { return socket->AsyncRead(buffer_, 1, never_); }), sOk);
  WaitFor([&] { return sent.load(); });

  const auto pool = NewPool();
  pool->ReleaseConnection(socket, true);
  const ConnectionKey key{"host", {kLoopback, server.port()}, ConnectionKey::kSsl};
  EXPECT_EQ(pool->TryAcquire({"other", key.endpoint, key.type}), nullptr);
  EXPECT_EQ(pool->TryAcquire(key), socket);
  ASSERT_EQ(Write(socket, "b"), sOk);
  ASSERT_EQ(Await([&] { return socket->AsyncRead(buffer_, 1, never_); }), sOk);
  EXPECT_EQ(buffer_[0], 'b');
}

TEST_F(ConnectionTest, PoolDropsWhatIsNotQuietAnyMore) {
  const auto pool = NewPool();
  const Socket quiet = Idle();
  pool->ReleaseConnection(quiet, true);
  for (const char* text : {"unasked", "quit"}) {  // an echo, and the end of the stream
    const Socket socket = Idle();
    EXPECT_EQ(Write(socket, text), sOk);
    WaitFor([&] { return !socket->IsQuiet(); });
    pool->ReleaseConnection(socket, true);
  }
  const ConnectionKey key{.endpoint = {kLoopback, echo_.port()}};
  EXPECT_EQ(pool->TryAcquire(key), quiet);
}

TEST_F(ConnectionTest, PoolDropsWhatStayedIdleForAWholeInterval) {
  const auto pool = NewPool(20);
  std::vector<std::weak_ptr<TcpSocket>> idle;
  const Deadline interval(20);
  for (const char* partition : {"a", "b"}) {
    Socket socket = Idle();
    socket->SetPoolPartition(partition);
    idle.push_back(socket);
    Await([&, socket = std::exchange(socket, nullptr)]() mutable -> Step<> {
      pool->ReleaseConnection(std::move(socket), true);
      co_return;
    });
  }
  WaitFor([&] { return idle[0].expired(); });
  EXPECT_EQ(interval.RemainingMilliseconds(), 0u);
  WaitFor([&] { return idle[1].expired(); });
}

TEST_F(ConnectionTest, LeavesTimeForTheNextAddress) {
  // A listener whose queue is full leaves connects unanswered.
  const ip_t deaf = ParseIpAddressOrThrow("127.0.0.2");
  const auto address = ToAsioEndpoint<tcp>(ip_endpoint_t{deaf, echo_.port()});
  const int listener = ::socket(AF_INET, SOCK_STREAM, 0),
            filler = ::socket(AF_INET, SOCK_STREAM, 0);
  const ScopeGuard close([&] { ::close(filler), ::close(listener); });
  ASSERT_EQ(::bind(listener, address.data(), address.size()), 0);
  ASSERT_EQ(::listen(listener, 0), 0);
  ASSERT_EQ(::connect(filler, address.data(), address.size()), 0);

  const ip_t refusing = ParseIpAddressOrThrow("127.0.0.3");
  const struct {
    std::vector<ip_t> addresses;
    result_t result;
  } cases[] = {{{deaf, refusing, kLoopback}, sOk},
               {{refusing, deaf}, eTimeout},
               {{refusing}, eCouldntConnect},
               {{}, eCouldntConnect}};
  for (const auto& test : cases) {
    std::vector<ip_t> tried;
    ConnectionContext context(
        services_.tracer, io_,
        {.scheme = "http",
         .host = "host",
         .port = echo_.port(),
         .timeout = 1000,
         .on_connecting = [&](const ip_endpoint_t& at) { tried.push_back(at.address()); }});
    EXPECT_EQ(Await([&] { return context.AsyncConnect(test.addresses, never_); }), test.result);
    EXPECT_EQ(tried, test.addresses);
  }
}

}  // namespace
}  // namespace network_casablanca
