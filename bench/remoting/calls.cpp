// Calls to another process, beside the same bytes over a bare socket.
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <vector>

#include <benchmark/benchmark.h>
#include <oxu/host/remoting/connection.h>

using namespace oxu;

namespace {

// Of GetSize, with their frames' headers.
constexpr std::size_t kRequestSize = 33;
constexpr std::size_t kReplySize = 35;

// Runs `serve` with one end of a socket, until the other is closed.
class OtherProcess {
 public:
  // Serve runs in the child on a copy of the parent's memory, so what it captured by reference is
  // its own there, and changes do not come back.
  template <class Serve>
  explicit OtherProcess(Serve serve) {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0) std::abort();
    pid_ = fork();
    // Each side keeps one end: the child the first, the parent the second. If the child kept the
    // parent's end open, it would never see it closed.
    close(ends[pid_ == 0 ? 1 : 0]);
    if (pid_ == 0) {
      serve(ends[0]);
      // Leaves without running the destructors and exit handlers that the child copied from the
      // parent.
      _exit(0);
    }
    socket_ = ends[1];
  }
  ~OtherProcess() {
    // Has to come before waitpid: the closed socket is what ends serve, and the other way round
    // both would wait forever.
    close(socket_);
    waitpid(pid_, nullptr, 0);
  }

  int socket() const { return socket_; }

 private:
  pid_t pid_;
  int socket_;
};

bool Send(int socket, const std::vector<std::uint8_t>& bytes) {
  // With MSG_NOSIGNAL a closed peer gives an error instead of a signal that ends the process, so
  // the sending loops end by themselves.
  return send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL) > 0;
}

bool Receive(int socket, std::vector<std::uint8_t>& bytes) {
  // Waits until the whole vector is filled. A closed peer gives 0 and so false.
  return recv(socket, bytes.data(), bytes.size(), MSG_WAITALL) > 0;
}

// Like the other end of the bare socket, it spends no time on getting its bytes.
struct Zeros : Implements<IRandomAccessIO> {
  // Reports success and leaves the range as it came.
  result_t ReadAt(std::uint64_t, ByteRange*) override { return sOk; }
  result_t WriteAt(std::uint64_t, ByteRange*) override { return eNotSupported; }
  result_t Flush() override { return sOk; }
  result_t GetSize(std::uint64_t* size) override {
    *size = 0;
    return sOk;
  }
  result_t SetSize(std::uint64_t) override { return eNotSupported; }
};

// Runs in the child and offers Zeros to the peer until the parent closes its end.
void ServeZeros(int socket) {
  const host::Host host;
  const auto services = MakeObject<host::ServiceLocator>();
  services->Set<IRandomAccessIO>(MakeObject<Zeros>());
  host::Connection(host, socket, {.services = services}).WaitUntilClosed();
}

// The order of the members matters: the child is forked before the parent sets up a host, and on
// destruction io and connection go before the process they talk to.
struct RemoteZeros {
  const OtherProcess process{ServeZeros};
  const host::Host host{};
  // The connection gets a descriptor of its own, because OtherProcess closes the original itself.
  const host::Connection connection{host, dup(process.socket()), {.is_client = true}};
  const ObjectPtr<IRandomAccessIO> io =
      GetInterfaceOrThrow<IRandomAccessIO>(connection.PeerServices().get());
};

void BareExchange(benchmark::State& state) {
  std::vector<std::uint8_t> request(kRequestSize), reply(kReplySize);
  const OtherProcess process([&](int socket) {
    while (Receive(socket, request) && Send(socket, reply)) continue;
  });
  for (auto _ : state) {
    // The next request goes out only after the reply is in, so a run is one full round trip.
    Send(process.socket(), request);
    Receive(process.socket(), reply);
  }
}
BENCHMARK(BareExchange)->UseRealTime();

void SmallCall(benchmark::State& state) {
  const RemoteZeros remote;
  std::uint64_t size = 0;
  for (auto _ : state) ThrowIfFailed(remote.io->GetSize(&size));
}
BENCHMARK(SmallCall)->UseRealTime();

// Both move 1 GiB.
constexpr std::size_t kPiece = 1 << 20;
// Used as the number of iterations: 1024 pieces of 1,048,576 bytes each.
constexpr int kPieces = 1024;

// The child sends without being asked, so no time goes into requests; its loop ends when the
// parent closes the socket and Send fails.
void BareStream(benchmark::State& state) {
  std::vector<std::uint8_t> piece(kPiece);
  const OtherProcess process([&](int socket) {
    while (Send(socket, piece)) continue;
  });
  for (auto _ : state) Receive(process.socket(), piece);
  state.SetBytesProcessed(state.iterations() * kPiece);
}
BENCHMARK(BareStream)->UseRealTime()->Iterations(kPieces);

void RemoteRead(benchmark::State& state) {
  const RemoteZeros remote;
  std::vector<std::uint8_t> piece(kPiece);
  for (auto _ : state) {
    // ReadAt gets a pointer to the range and may change it, so each run starts with the whole
    // piece again.
    ByteRange range{piece.data(), piece.data() + piece.size()};
    ThrowIfFailed(remote.io->ReadAt(0, &range));
  }
  state.SetBytesProcessed(state.iterations() * kPiece);
}
BENCHMARK(RemoteRead)->UseRealTime()->Iterations(kPieces);

}  // namespace
