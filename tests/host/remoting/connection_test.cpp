/*
 * Runs both ends of a Connection over a socket pair, mostly in one process, so that a test can
 * compare what a proxy does with the real object behind it. The fixture offers a Pattern and an
 * Events in a ServiceLocator; Serve and Connect build the two ends, and Remote then fetches
 * proxies from the client's side. Calls may lead back through proxies the other way, which is how
 * nesting and the limits on threads are tested. Other tests write raw frames, kill a child process
 * that holds one end, or give both ends a TLS session.
 */
#include <dlfcn.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <fstream>
#include <functional>
#include <future>
#include <latch>
#include <numeric>
#include <optional>
#include <thread>
#include <vector>

#include <gtest/gtest.h>
#include <openssl/x509.h>
#include <oxu/host/remoting/connection.h>
#include <oxu/host/remoting/frame_link.h>
#include <oxu/network_services/network_info/wlan.h>
#include <oxu/network_services/revocation/revocation_cache.h>
#include <oxu/network_services/secure_transport/secure_logic.h>
#include <oxu/remoting/by_value.h>
#include <oxu/runtime/file_io.h>
#include <oxu/services/scheduler.h>

#include "support/ca/test_ca.h"
#include "support/processes.h"
#include "support/temporary_folder.h"
#include "support/threads.h"
#include "support/wait_for.h"

namespace {

// How many more threads the system gives.
constexpr int kAllThreads = 1 << 30;
// Falls with each attempt, also a refused one, and so may go below zero. It counts for the whole
// process, so a test that lowers it has to set it back to kAllThreads.
std::atomic<int> threads_left = kAllThreads;

}  // namespace

extern "C" int pthread_create(pthread_t* thread, const pthread_attr_t* attributes,
                              void* (*run)(void*), void* argument) noexcept {
  // This definition takes the place of the library's in the whole test program; RTLD_NEXT finds
  // the real one, where the plain name would lead back here.
  static const auto create =
      reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
  // With one left, the first attempt sees 1 and succeeds, and the next sees 0 and gets EAGAIN, as
  // from a system that is out of threads.
  return threads_left-- > 0 ? create(thread, attributes, run, argument) : EAGAIN;
}

namespace oxu::host {
namespace {

using namespace std::chrono_literals;
using network_services::IWlanEvents;
using network_services::IWlanEventsSubscription;
using remoting::eSessionClosed;

// Release returns the count that remains, so taking and dropping a reference reads it. Other
// threads may change it meanwhile, so tests that expect a proxy's release poll this.
std::uint32_t References(IObject* object) {
  object->AddRef();
  return object->Release();
}

// The byte at each position is made of the position.
struct Pattern : Implements<IRandomAccessIO, IDeletableIO> {
  // 251 is a prime, so a piece that is shifted by a power of two doesn't match: position 0 gives
  // 0, position 256 gives 5.
  static std::uint8_t At(std::uint64_t position) { return position % 251; }

  result_t ReadAt(std::uint64_t position, ByteRange* range) override {
    for (std::uint8_t* at = range->begin; at != range->end; ++at) *at = At(position++);
    return sOk;
  }
  result_t WriteAt(std::uint64_t position, ByteRange* range) override {
    // Nothing is stored: a byte that was lost, changed or moved on its way shows as eNotMatched,
    // and an empty range matches.
    const auto fits = [&](std::uint8_t byte) { return byte == At(position++); };
    return std::all_of(range->begin, range->end, fits) ? sOk : eNotMatched;
  }
  result_t Flush() override { return on_flush(); }
  result_t GetSize(std::uint64_t* size) override { return *size = 42, sOk; }
  result_t SetSize(std::uint64_t size) override { return on_set_size(size); }
  result_t Delete() override { return sFalse; }

  // Has no default, and an empty std::function throws when called, so a test sets it before a
  // Flush can arrive.
  std::function<result_t()> on_flush;
  std::function<result_t(std::uint64_t)> on_set_size = [](std::uint64_t) { return eNotSupported; };
};

// Reads a piece of a Pattern and writes it back.
result_t Echo(IRandomAccessIO& io, std::uint64_t position, std::size_t size) {
  std::vector<std::uint8_t> bytes(size);
  ByteRange range{bytes.data(), bytes.data() + size};
  const result_t result = io.ReadAt(position, &range);
  if (Failed(result)) return result;
  return range.end == bytes.data() + size ? io.WriteAt(position, &range) : eInvalidSize;
}

struct Listener : Implements<IWlanEvents> {
  result_t OnWlanEvent(const network_services::WlanNetwork&) override { return on_event(); }
  std::function<result_t()> on_event = [] { return sOk; };
};

// Locked, because the calls come in on a connection's threads while the test may ask for the first
// listener.
struct Events : Implements<IWlanEventsSubscription> {
  result_t Subscribe(IWlanEvents* listener) override {
    const std::lock_guard lock(mutex);
    listeners.emplace_back(listener);
    return sOk;
  }
  result_t Unsubscribe(IWlanEvents* listener) override {
    const std::lock_guard lock(mutex);
    const auto erased = std::erase(listeners, ObjectPtr(listener));
    ++unsubscriptions;
    return erased != 0 ? sOk : eNotFound;
  }
  // Returns a reference of its own, so the caller can use the listener after the lock is gone,
  // even if it is unsubscribed meanwhile.
  ObjectPtr<IWlanEvents> First() {
    const std::lock_guard lock(mutex);
    return listeners.empty() ? nullptr : listeners[0];
  }

  std::mutex mutex;
  std::vector<ObjectPtr<IWlanEvents>> listeners;
  std::atomic<int> unsubscriptions = 0;
};

class Connections : public testing::Test {
 protected:
  Connections() {
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
    offered->Set<IRandomAccessIO>(pattern);
    offered->Set<IWlanEventsSubscription>(events);
  }
  // The connections go before the services and the host they use. After that the fixture's own
  // pointer must be the one reference to the pattern, so a test that leaves something holding
  // another fails here.
  ~Connections() override {
    const Module module;
    client.reset();
    server.reset();
    offered->Clear();
    events->listeners.clear();
    host.reset();
    EXPECT_TRUE(module.CanUnload());
    EXPECT_EQ(References(static_cast<IDeletableIO*>(pattern.get())), 1u);
  }

  // Neither starts a thread before it is called, so that a test can fork.
  void Serve(ConnectionOptions options = {}) {
    if (!host) host.emplace(HostOptions{.data_folder = data.path()});
    options.services = offered;
    server.emplace(*host, ends[0], options);
  }
  void Connect(ConnectionOptions options = {}) {
    if (!host) host.emplace(HostOptions{.data_folder = data.path()});
    options.is_client = true;
    client.emplace(*host, ends[1], options);
  }
  void ConnectBoth() {
    Serve();
    Connect();
  }
  template <class I>
  ObjectPtr<I> Remote() {
    return GetInterfaceOrThrow<I>(client->PeerServices().get());
  }

  int ends[2];
  const ObjectPtr<Pattern> pattern = MakeObject<Pattern>();
  const ObjectPtr<Events> events = MakeObject<Events>();
  const ObjectPtr<ServiceLocator> offered = MakeObject<ServiceLocator>();
  const TemporaryFolder data;  // a host that is killed can't remove one of its own
  std::optional<Host> host;
  std::optional<Connection> server;
  std::optional<Connection> client;
};

TEST_F(Connections, AnObjectLivesAsLongAsItsProxies) {
  ConnectBoth();
  IObject* const object = static_cast<IRandomAccessIO*>(pattern.get());
  const std::uint32_t before = References(object);
  {
    const auto io = Remote<IRandomAccessIO>();
    EXPECT_EQ(io, Remote<IRandomAccessIO>());
    EXPECT_EQ(io, QueryInterfaceOrThrow<IRandomAccessIO>(io.get()));
    EXPECT_EQ(QueryInterfaceOrThrow<IDeletableIO>(io.get())->Delete(), sFalse);
    EXPECT_EQ(io->SetSize(1), eNotSupported);
    ObjectPtr<IScheduler> missing;
    // The same missing interface has two answers: eSendFailed from a query on the proxy,
    // eNoInterface from the peer's services. The server gets eNoInterface because Connect was
    // given no services here.
    EXPECT_EQ(QueryInterface(io.get(), missing), remoting::eSendFailed);
    EXPECT_EQ(GetInterface(client->PeerServices().get(), missing), eNoInterface);
    EXPECT_EQ(GetInterface(server->PeerServices().get(), missing), eNoInterface);
  }
  // The release of the last proxy still has to cross the socket, so the count falls a little
  // later.
  WaitFor([&] { return References(object) == before; });
}

// Messages that are larger than the socket's buffers, both ways at once, and proxies that are
// handed out again just as they end.
TEST_F(Connections, ManyThreadsCallBothWays) {
  Serve({.most_threads = 3});
  Connect({.services = offered, .most_threads = 3});
  std::vector<std::jthread> threads;
  for (std::size_t index = 0; index < 8; ++index) {
    threads.emplace_back([this, index] {
      const auto services = (index % 2 ? client : server)->PeerServices();
      for (std::size_t round = 0; round < 150; ++round) {
        const auto io = GetInterfaceOrThrow<IRandomAccessIO>(services.get());
        // Rounds 1, 51 and 101 carry 3,000,000 bytes there and back; the others carry as many
        // bytes as their number, from none in round 0.
        ASSERT_EQ(Echo(*io, index + round, round % 50 == 1 ? 3'000'000 : round), sOk);
      }
    });
  }
}

TEST_F(Connections, CallbacksNest) {
  ConnectBoth();
  const auto io = Remote<IRandomAccessIO>();
  const auto subscription = Remote<IWlanEventsSubscription>();
  const auto listener = MakeObject<Listener>();
  std::atomic<int> depth = 0;
  // The server calls the listener through its proxy, and the listener calls Flush again. At depth
  // 20 it answers sFalse, which differs from the usual sOk and so must have come back through all
  // 20 Flush calls.
  pattern->on_flush = [&] { return events->First()->OnWlanEvent({}); };
  listener->on_event = [&] { return ++depth < 20 ? io->Flush() : sFalse; };
  ASSERT_EQ(subscription->Subscribe(listener.get()), sOk);
  EXPECT_EQ(io->Flush(), sFalse);
  // Events compares pointers, so the listener has to reach the server as the same proxy as when it
  // subscribed.
  EXPECT_EQ(subscription->Unsubscribe(listener.get()), sOk);
  WaitFor([&] { return References(listener.get()) == 1; });
}

// Lets a call bounce between the two ends, each step waiting for the next, until its depth is used
// up.
class NestedCalls : public Connections {
 protected:
  ~NestedCalls() override {
    threads_left = kAllThreads;
    // The function holds proxies of both ends, which have to go before the base destructor closes
    // the connections and counts references.
    pattern->on_set_size = {};
  }

  void ConnectWith(std::uint32_t most_threads) {
    Serve({.most_threads = most_threads});
    Connect({.services = offered, .most_threads = most_threads});
    ConnectCalls();
  }
  void ConnectCalls() {
    const std::array ends{GetInterfaceOrThrow<IRandomAccessIO>(client->PeerServices().get()),
                          GetInterfaceOrThrow<IRandomAccessIO>(server->PeerServices().get())};
    // Nest(3) goes through ends[1], ends[0] and ends[1] with 2, 1 and 0, and the last answers
    // sFalse. So a depth of n makes n remote calls, about half of them served at either end.
    pattern->on_set_size = [ends](std::uint64_t depth) {
      return depth == 0 ? sFalse : ends[depth % 2]->SetSize(depth - 1);
    };
  }
  // So many calls that wait for each other, now in one end and now in the other.
  result_t Nest(std::uint64_t depth) { return pattern->SetSize(depth); }
};

TEST_F(NestedCalls, FromManyThreadsNeverWaitForAWorker) {
  ConnectWith(3);
  std::vector<std::jthread> threads;
  for (int count = 0; count < 8; ++count) {
    // With depth 6 each end serves three calls of each thread, so 24 may wait there at once for
    // three workers.
    threads.emplace_back([this] {
      for (int round = 0; round < 20; ++round) ASSERT_EQ(Nest(6), sFalse);
    });
  }
}

TEST_F(NestedCalls, AreRefusedBeyondTheLimit) {
  ConnectWith(1);
  for (int round = 0; round < 10; ++round) {
    // Depth 24 has 12 calls waiting in either end and depth 40 has 20; the limit lies between. The
    // next round passes again, so a refusal leaves the connection usable.
    EXPECT_EQ(Nest(24), sFalse);
    EXPECT_EQ(Nest(40), eTooManyCalls);
  }
}

// The system may give the process no more of them long before the connection's own limit.
TEST_F(NestedCalls, AreRefusedWithoutAThreadForThem) {
  ConnectWith(64);
  {
    const NoThreads limit;
    EXPECT_EQ(Nest(1), sFalse);
    EXPECT_EQ(Nest(20), eTooManyCalls);
    EXPECT_EQ(Nest(1), sFalse);
  }
  EXPECT_EQ(Nest(20), sFalse);
}

TEST_F(NestedCalls, AreServedByTheOnlyThread) {
  std::latch connected(1);
  const auto call = [&] {
    connected.wait();
    for (int round = 0; round < 100; ++round) ASSERT_EQ(Nest(2), sFalse);
  };
  // This thread has to exist before threads_left is lowered, and waits until the connections and
  // the hook are there.
  std::jthread other(call);
  threads_left = 1;
  Serve();
  threads_left = 1;
  Connect({.services = offered});
  ConnectCalls();
  connected.count_down();
  call();
  other.join();
  // Three calls have to wait in each end, too many for one thread there. The same depth passes
  // once threads are given again.
  EXPECT_EQ(Nest(6), eTooManyCalls);
  threads_left = kAllThreads;
  EXPECT_EQ(Nest(6), sFalse);
}

TEST_F(Connections, TheOnlyWorkerMayWaitForACallerOfThePeer) {
  std::mutex used;
  std::latch called(1), begun(1);
  ObjectPtr<IRandomAccessIO> to_server;
  std::jthread caller([&] {  // begins while the system still gives threads
    called.wait();
    EXPECT_EQ(to_server->Flush(), sOk);
  });
  threads_left = 1;
  Serve();
  threads_left = 1;
  Connect({.services = offered});
  to_server = Remote<IRandomAccessIO>();
  const auto to_client = GetInterfaceOrThrow<IRandomAccessIO>(server->PeerServices().get());
  // Tells the test that the server's worker is taken before it blocks on the mutex. The lock_guard
  // is a temporary, which lasts to the end of the statement.
  pattern->on_flush = [&] { return begun.count_down(), std::lock_guard(used), sOk; };
  pattern->on_set_size = [&](std::uint64_t size) { return to_server->GetSize(&size); };
  {
    const std::lock_guard use(used);
    called.count_down();
    begun.wait();
    // The client's worker needs the server for GetSize, but the server's one worker waits for the
    // mutex held here until this call returns. Waiting would never end, so the call has to be
    // refused.
    EXPECT_EQ(to_client->SetSize(0), eTooManyCalls);
  }
  caller.join();
  EXPECT_EQ(to_client->SetSize(0), sOk);
  threads_left = kAllThreads;
  pattern->on_set_size = {};
}

// The only other worker may wait for its own callback.
TEST_F(Connections, WithoutFurtherThreadsCallsWaitForEachOther) {
  ConnectBoth();
  const auto io = Remote<IRandomAccessIO>();
  const auto subscription = Remote<IWlanEventsSubscription>();
  const auto listener = MakeObject<Listener>();
  pattern->on_flush = [&] { return events->First()->OnWlanEvent({}); };
  // The pause keeps the server's worker waiting for its callback long enough for GetSize calls to
  // arrive meanwhile.
  listener->on_event = [] { return std::this_thread::sleep_for(1ms), sFalse; };
  ASSERT_EQ(subscription->Subscribe(listener.get()), sOk);
  std::latch begun(2);
  std::atomic<bool> stops = false;
  {
    const std::jthread calls_back([&] {
      begun.arrive_and_wait();
      while (!stops) ASSERT_EQ(io->Flush(), sFalse);
    });
    const NoThreads limit;
    // The calling thread had to start before the limit; the latch then lets both sides begin under
    // it.
    begun.arrive_and_wait();
    std::uint64_t size;
    for (int count = 0; count < 300; ++count) EXPECT_EQ(io->GetSize(&size), sOk);
    stops = true;
  }
  EXPECT_EQ(subscription->Unsubscribe(listener.get()), sOk);
}

TEST_F(Connections, WorkersOfABurstLeave) {
  ConnectBoth();
  constexpr int kCalls = 40;
  const auto io = Remote<IRandomAccessIO>();
  const int before = CountThreads();  // perhaps with one that is just ending
  for (int burst = 0; burst < 2; ++burst) {
    std::latch served(kCalls);
    // No Flush returns before all 40 are being served, which forces 40 workers at the same time.
    pattern->on_flush = [&] { return served.arrive_and_wait(), sOk; };
    {
      std::vector<std::jthread> callers;
      for (int count = 0; count < kCalls; ++count) callers.emplace_back([&] { io->Flush(); });
    }
    // Right after a burst more than half of them are still there; they leave a little later, so
    // the second check polls.
    EXPECT_GT(CountThreads(), before + kCalls / 2);
    EXPECT_TRUE(WaitFor([&] { return CountThreads() <= before; }));
  }
}

// Else a release would hold up the next call until the peer's acknowledgement.
TEST(FrameLink, SendsSmallFramesAtOnceOverTcp) {
  // TCP_NODELAY is off on a new TCP socket, so a value other than zero comes from FrameLink.
  const FrameLink link(Descriptor(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)), nullptr, 0s);
  int is_on = 0;
  socklen_t size = sizeof(is_on);
  ASSERT_EQ(getsockopt(link.socket(), IPPROTO_TCP, TCP_NODELAY, &is_on, &size), 0);
  EXPECT_NE(is_on, 0);
}

// "Success, but no service" is nothing to go on with.
TEST_F(Connections, ANullServiceIsNone) {
  struct Empty : Implements<IServiceLocator> {
    result_t GetInterface(iid_t, std::uint32_t, void** out) override {
      return *out = nullptr, sFalse;
    }
  };
  ConnectBoth();
  offered->Set<IServiceLocator>(MakeObject<Empty>());
  const auto locator = Remote<IServiceLocator>();
  ObjectPtr<IRandomAccessIO> io;
  EXPECT_EQ(GetInterface(locator.get(), io), sFalse);
  // sFalse counts as success, so the throwing variant also has to look at the pointer.
  EXPECT_THROW(GetInterfaceOrThrow<IRandomAccessIO>(locator.get()), GetInterfaceException);
}

// Else a peer with many threads would fill the memory, and be cut off for it.
TEST_F(Connections, RequestsWaitInTheSocketWhileAllWorkersAreBusy) {
  struct Busy : Implements<IServiceLocator> {
    result_t GetInterface(iid_t, std::uint32_t, void**) override {
      return done.wait(), eNoInterface;
    }
    std::latch done{1};
  };
  const auto busy = MakeObject<Busy>();
  host.emplace();
  server.emplace(*host, ends[0], ConnectionOptions{.services = busy, .most_threads = 1});
  // Header and body lie in one piece, so one write sends a whole request. It takes the server's
  // single worker, which then waits in Busy until done is counted down.
  const struct {
    FrameHeader header;
    std::uint32_t service[2];
  } call = {{.kind = FrameKind::kRequest,
             .size = sizeof(call.service),
             .code = remoting::kGetInterfaceMethod,
             .handle = 1},
            {IScheduler::Id, 0}};
  ASSERT_EQ(write(ends[1], &call, sizeof(call)), ssize_t{sizeof(call)});

  std::vector<char> frame(1 << 20);
  const FrameHeader header{.kind = FrameKind::kRelease,
                           .size = static_cast<std::uint32_t>(frame.size() - sizeof(header)),
                           .handle = 99};
  std::memcpy(frame.data(), &header, sizeof(header));
  const auto has_room = [this](int milliseconds) {
    pollfd end{ends[1], POLLOUT, 0};
    return poll(&end, 1, milliseconds) == 1;
  };
  constexpr std::size_t kMost = 200 << 20;
  std::size_t sent = 0;
  // Ends when the socket has no room for a second, which has to happen before 200 MiB.
  while (sent < kMost && has_room(1000)) {
    // A send may take part of a frame, and the next goes on from there: after 1,100,000 bytes it
    // starts at 51,424. Otherwise the server would read headers from the middle of a frame.
    const std::size_t at = sent % frame.size();
    const ssize_t size = send(ends[1], &frame[at], frame.size() - at, MSG_DONTWAIT | MSG_NOSIGNAL);
    if (size > 0) sent += static_cast<std::size_t>(size);
  }
  EXPECT_LT(sent, kMost);
  busy->done.count_down();
  EXPECT_TRUE(WaitFor([&] { return has_room(0); }));
  close(ends[1]);
}

TEST_F(Connections, AfterTheEndEveryCallSaysSo) {
  ConnectBoth();
  const auto subscription = Remote<IWlanEventsSubscription>();
  const auto known = MakeObject<Listener>();
  ASSERT_EQ(subscription->Subscribe(known.get()), sOk);
  server->Close();
  // The close reaches the client through the socket, so the calls below wait until it has noticed.
  client->WaitUntilClosed();
  WaitFor([&] { return References(known.get()) == 1; });  // by now no object can be sent
  EXPECT_EQ(subscription->Subscribe(MakeObject<Listener>().get()), eSessionClosed);
  EXPECT_EQ(subscription->Unsubscribe(known.get()), eSessionClosed);
  EXPECT_EQ(subscription->Subscribe(nullptr), eSessionClosed);
}

TEST_F(Connections, AnObjectComesHomeAsItself) {
  ConnectBoth();
  const auto listener = MakeObject<Listener>();
  ASSERT_EQ(Remote<IWlanEventsSubscription>()->Subscribe(listener.get()), sOk);
  // The reply is sent after the last proxy of the listener has gone.
  struct GivesAway : Implements<IServiceLocator> {
    result_t GetInterface(iid_t, std::uint32_t, void** out) override {
      // relinquish passes on the giver's reference, and Events gives up its own below, so nothing
      // keeps the proxy once the reply is built.
      return *out = listener.relinquish(), sOk;
    }
    ObjectPtr<IWlanEvents> listener;
  };
  const auto giver = MakeObject<GivesAway>();
  giver->listener = events->First();
  events->Unsubscribe(giver->listener.get());
  offered->Set<IServiceLocator>(giver);
  // Must be the listener itself and not a proxy that leads to the server and back.
  EXPECT_EQ(GetInterfaceOrThrow<IWlanEvents>(Remote<IServiceLocator>().get()).get(),
            listener.get());
  WaitFor([&] { return References(listener.get()) == 1; });
}

TEST_F(Connections, AnObjectByValueIsBuiltAnew) {
  using namespace remoting;
  // Answers two of its calls from its state alone, and SetAccessMode through a file of the state,
  // which is a proxy in the copy. That tells what still works after the close.
  struct Note : Implements<IAccessModeIO, IMarshalByValue, IMarshalledState> {
    explicit Note(MarshalledState state) : state(std::move(state)) {}
    result_t GetAccessMode(std::uint32_t* out) override { return *out = state.state[0], sOk; }
    result_t SetAccessMode(std::uint32_t) override { return Echo(*state.files[0], 5, 10); }
    result_t Reserved(std::uint32_t* out) override { return *out = state.class_id, sOk; }
    result_t Marshal(MarshalDestination, IMarshalledState** out) override {
      return AddRef(), *out = this, sOk;
    }
    result_t GetState(MarshalledState* out) override { return *out = state, sOk; }
    const MarshalledState state;
  };
  struct Classes : Implements<IObjectFactory2, IMarshalledObjectFactory> {
    result_t CreateInstance(clsid_t, iid_t id, IServiceLocator*, Reserved, void** out) override {
      return QueryInterface(id, out);
    }
    result_t CreateObject(const MarshalledState& state, iid_t id, void** out) override {
      return MakeObject<Note>(state)->QueryInterface(id, out);
    }
  };
  ConnectBoth();
  host->Provide<IObjectFactory2>(MakeObject<Classes>());
  offered->Set<IAccessModeIO>(MakeObject<Note>(MarshalledState{77, {9}, {pattern}}));
  const auto copy = Remote<IAccessModeIO>();
  EXPECT_EQ(copy->SetAccessMode(0), sOk);
  client->Close();
  std::uint32_t number = 0;
  EXPECT_EQ(copy->GetAccessMode(&number), sOk);
  EXPECT_EQ(number, 9u);
  EXPECT_EQ(copy->Reserved(&number), sOk);
  EXPECT_EQ(number, 77u);
  EXPECT_EQ(copy->SetAccessMode(0), eSessionClosed);
}

// A file takes eight bytes of the message, and much more as a proxy.
TEST_F(Connections, AnObjectByValueMayNotHaveTooManyFiles) {
  Connect();
  // Plays the server by hand: reads one whole request and replies under its call number, by which
  // the client finds the waiting call.
  const auto answer = [this](const std::vector<std::uint32_t>& body) {
    FrameHeader header;
    ASSERT_EQ(read(ends[0], &header, sizeof(header)), ssize_t{sizeof(header)});
    std::vector<char> request(header.size);
    ASSERT_EQ(read(ends[0], request.data(), header.size), ssize_t{header.size});
    header = {.kind = FrameKind::kReply,
              .size = static_cast<std::uint32_t>(body.size() * sizeof(body[0])),
              .call = header.call};
    ASSERT_EQ(write(ends[0], &header, sizeof(header)), ssize_t{sizeof(header)});
    ASSERT_EQ(write(ends[0], body.data(), header.size), ssize_t{header.size});
  };
  std::jthread peer([&] {
    constexpr std::uint32_t kFiles = 900'000;
    answer({0, 5, remoting::kHandleOfWholeObject >> 32});
    // One word for the count and two for each file make 1,800,001 words, a message of some 7 MB
    // that would become 900,000 proxies.
    std::vector<std::uint32_t> state(1 + 2 * kFiles, 7);
    state[0] = kFiles;
    answer(state);
  });
  ObjectPtr<IAccessModeIO> object;
  EXPECT_EQ(GetInterface(client->PeerServices().get(), object), eOutOfMemory);
  peer.join();
  close(ends[0]);
}

TEST_F(Connections, TheModulesOwnServicesWorkFromAfar) {
  namespace revocation = network_services::certificate_revocation_checker;
  ConnectBoth();
  offered->Set(host->Get<IScheduler>());
  offered->Set(host->Get<revocation::ICertRevokeCache>());

  const auto scheduler = Remote<IScheduler>();
  SecondsSchedule hourly;
  hourly.periodInSeconds = 3600;
  ASSERT_EQ(scheduler->SetSchedule({1}, 2, hourly), sOk);
  anyptr_t schedule = DailySchedule();
  ASSERT_EQ(scheduler->GetSchedule({1}, 2, &schedule), sOk);
  EXPECT_EQ(schedule.get<SecondsSchedule>().periodInSeconds, 3600u);

  const auto cache = Remote<revocation::ICertRevokeCache>();
  const vector_t<std::uint8_t> key{1, 2}, response(1000);
  datetime_t time;
  time.ticks = 140'000'000'000'000'000;
  ASSERT_EQ(cache->StoreCertificateStatus(key, response, time, time, "tag", 60), sOk);
  vector_t<std::uint8_t> found;
  revocation::StatusInfo info;
  ASSERT_EQ(cache->FindCertificateStatus(key, &found, &info), sOk);
  EXPECT_EQ(found, response);
  EXPECT_EQ(info.etag, "tag");
  ASSERT_EQ(cache->UpdateCrlRequestInfo("url", time), sOk);
  // The request was just noted for that moment, so another one at the same time is not yet due.
  EXPECT_EQ(cache->IsItPossibleToMakeCRLRequestTo("url", time), sFalse);
}

TEST_F(Connections, AKilledServerFailsTheCallsThatWait) {
  ChildProcess child([&](auto started) {
    // Each process closes the end it doesn't use. Otherwise the parent would keep the child's end
    // open, and its death would not end the stream.
    close(ends[1]);
    pattern->on_flush = [&] {
      events->First()->OnWlanEvent({});
      // Waits until a signal comes, so these calls are unanswered when the child is killed.
      return pause();
    };
    Serve();
    started(0);
  });
  close(ends[0]);
  Connect();
  const auto io = Remote<IRandomAccessIO>();
  const auto listener = MakeObject<Listener>();
  std::atomic<int> waiting = 0;
  listener->on_event = [&] { return ++waiting, sOk; };
  ASSERT_EQ(Remote<IWlanEventsSubscription>()->Subscribe(listener.get()), sOk);
  std::vector<std::future<result_t>> calls;
  for (int count = 0; count < 3; ++count) calls.push_back(std::async([&] { return io->Flush(); }));
  calls.push_back(std::async([&] {
    result_t result = sOk;
    while (result == sOk) result = Echo(*io, 0, 1'000'000);
    return result;
  }));
  WaitFor([&] { return waiting == 3; });

  child.Kill();
  for (auto& call : calls) EXPECT_EQ(call.get(), eSessionClosed);
  EXPECT_EQ(io->Flush(), eSessionClosed);
  WaitFor([&] { return References(listener.get()) == 1; });
}

TEST_F(Connections, AKilledClientIsUnsubscribed) {
  ChildProcess child([&](auto started) {
    close(ends[0]);
    Connect();
    // On a thread of its own, because Flush has the parent kill this process and so does not
    // return.
    std::thread([this] {
      const auto io = Remote<IRandomAccessIO>();
      const auto subscription = Remote<IWlanEventsSubscription>();
      subscription->Subscribe(MakeObject<Listener>().get());
      subscription->Subscribe(MakeObject<Listener>().get());
      io->Flush();
    }).detach();
    started(0);
  });
  close(ends[1]);
  // Set before Serve, so it is there when the Flush arrives. By then both subscriptions have been
  // made, as the client calls in order.
  pattern->on_flush = [&] { return child.Kill(), sOk; };
  Serve();
  server->WaitUntilClosed();
  WaitFor([&] { return events->unsubscriptions == 2; });
  server.reset();
  // The server's end has already unsubscribed for the dead client, and must not do so twice.
  EXPECT_EQ(events->unsubscriptions, 2);
  EXPECT_FALSE(events->First());
}

TEST_F(Connections, ACallMayEndItsOwnConnection) {
  ConnectBoth();
  std::promise<void> ended;
  pattern->on_flush = [&] {
    // Runs on a thread of the connection it destroys, so the destructor must not wait for that
    // thread to end.
    server.reset();
    ended.set_value();
    return sOk;
  };
  EXPECT_EQ(Remote<IRandomAccessIO>()->Flush(), eSessionClosed);
  ended.get_future().wait();
  client.reset();
  const Module module;
  host.reset();
  WaitFor([&] { return module.CanUnload(); });
}

class BadFrames : public Connections, public testing::WithParamInterface<FrameHeader> {};

TEST_P(BadFrames, EndTheConnection) {
  Serve();
  // These are only in vain.
  const FrameHeader frames[] = {{.kind = FrameKind::kRelease, .code = ~0u, .handle = 1},
                                {.kind = FrameKind::kRetain, .handle = 99},
                                {.kind = FrameKind::kRequest, .call = 7, .handle = 99}};
  ASSERT_EQ(write(ends[1], frames, sizeof(frames)), ssize_t{sizeof(frames)});
  // The first reply belongs to the request, call 7, so the two frames before it got none and did
  // not end the connection.
  FrameHeader reply;
  ASSERT_EQ(read(ends[1], &reply, sizeof(reply)), ssize_t{sizeof(reply)});
  EXPECT_EQ(reply.call, 7u);
  EXPECT_EQ(static_cast<result_t>(reply.code), eInvalidHandle);

  ASSERT_EQ(write(ends[1], &GetParam(), sizeof(FrameHeader)), ssize_t{sizeof(FrameHeader)});
  server->WaitUntilClosed();
  close(ends[1]);
}

INSTANTIATE_TEST_SUITE_P(All, BadFrames,
                         testing::Values(FrameHeader{.kind = FrameKind{9}},
                                         FrameHeader{.kind = FrameKind::kRequest, .size = ~0u},
                                         FrameHeader{.kind = FrameKind::kReply, .call = 1}));

class SecureConnections : public Connections {
 protected:
  SecureConnections() { host.emplace(); }

  // These answer what became of the client's handshake.
  result_t ConnectBothTrusting(const TestCertificate& trusted) {
    const auto own = root.Issue();
    // With a null target i2d_PrivateKey returns just the length. The second call moves the pointer
    // it is given past the key, hence the separate end.
    std::vector<std::uint8_t> key(i2d_PrivateKey(own.key(), nullptr));
    std::uint8_t* end = key.data();
    i2d_PrivateKey(own.key(), &end);
    const auto own_der = own.Der(), trusted_der = trusted.Der();
    const std::array<byte_range_t, 1> chain{own_der}, roots{trusted_der};
    return ConnectBothWith(
        remoting::TlsServerSettings{.certificateChain = chain, .privateKey = key},
        remoting::TlsClientSettings{.rootCertificates = roots});
  }

  result_t ConnectBothWithKeys(std::string_view of_server, std::string_view of_client) {
    struct Keeper : Implements<remoting::IPresharedKeyCallback> {
      result_t RequestPresharedKey(remoting::RecordRef, remoting::iana_cipher_suite::cipher_suite,
                                   byte_range_t identity, bytes_t* out) override {
        *out = key;
        return std::string(identity.begin(), identity.end()) == "device" ? sOk : eNotFound;
      }
      bytes_t key;
    };
    const auto encrypted = [cryptor = host->Get<IMemoryCryptor>()](std::string_view plain) {
      const auto* const first = reinterpret_cast<const std::uint8_t*>(plain.data());
      return cryptor->EncryptBytes({first, first + plain.size()});
    };
    const auto keeper = MakeObject<Keeper>();
    keeper->key = encrypted(of_server);
    return ConnectBothWith(remoting::TlsPskServerSettings{.callback = keeper.get()},
                           remoting::TlsPskClientSettings{.identify = encrypted("device"),
                                                          .key = encrypted(of_client)});
  }

  result_t ConnectBothWith(const auto& server_settings, const auto& client_settings) {
    const auto factory =
        host->Make<remoting::ISecureLogicFactory>(remoting::CLSID_SecureLogicFactory);
    ObjectPtr<remoting::IServerSecureLogic> logic;
    ConnectionOptions serving, connecting;
    ThrowIfFailed(factory->CreateServerLogic(server_settings, logic.Ref()));
    ThrowIfFailed(logic->CreateSession(serving.session.Ref()));
    ThrowIfFailed(factory->CreateClientSession(client_settings, connecting.session.Ref()));
    // Either end waits for the other in its handshake, so Serve needs a thread of its own. The
    // future's destructor waits for it, also after a failure; what Serve throws stays in the
    // future, and only the client's result is returned.
    const auto served = std::async(std::launch::async, [&] { Serve(serving); });
    try {
      Connect(connecting);
      return sOk;
    } catch (const exception& error) {
      return error.GetResultCode();
    }
  }

  const TestCertificate root = TestCertificate::Root();
};

TEST_F(SecureConnections, CarryLargeAndSmallCalls) {
  ASSERT_EQ(ConnectBothTrusting(root), sOk);
  const auto io = Remote<IRandomAccessIO>();
  const auto large = std::async([&] { EXPECT_EQ(Echo(*io, 3, 10'000'000), sOk); });
  // Up to 99 * 99 * 7 = 68,607 bytes; from a size of 49 on, 16,807 bytes, they exceed one TLS
  // record of 16,384.
  for (std::size_t size = 0; size < 100; ++size) ASSERT_EQ(Echo(*io, 1, size * size * 7), sOk);
}

TEST_F(SecureConnections, AreMadeWithAPresharedKey) {
  ASSERT_EQ(ConnectBothWithKeys("the secret", "the secret"), sOk);
  const auto io = Remote<IRandomAccessIO>();
  EXPECT_EQ(Echo(*io, 3, 1'000'000), sOk);
  pattern->on_flush = [&] { return server->Close(), sOk; };
  EXPECT_EQ(io->Flush(), eSessionClosed);
}

TEST_F(SecureConnections, AreNotMadeWithAnotherKey) {
  EXPECT_EQ(ConnectBothWithKeys("the secret", "a guess"), remoting::eTlsFailure);
  EXPECT_FALSE(server);
}

TEST_F(SecureConnections, AreNotMadeWithStrangers) {
  // The server's certificate comes from root, which this client doesn't know.
  EXPECT_EQ(ConnectBothTrusting(TestCertificate::Root("Another")), remoting::ePeerNotVerified);
}

}  // namespace
}  // namespace oxu::host
