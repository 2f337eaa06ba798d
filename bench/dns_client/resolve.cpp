// Different names from a dnsmasq on loopback, for both address families, beside c-ares. The
// argument is the number of resolves that are under way at a time.
#include <ares.h>
#include <poll.h>

#include <string>

#include <benchmark/benchmark.h>

#include "dns_client/service/pplx_dns_client.h"
#include "support/dns/dnsmasq.h"
#include "support/dns/scripted_dns_server.h"
#include "support/test_services.h"

namespace dns_client {
namespace {

using namespace oxu;

// Measures how long it takes to resolve host0 to host9999 with a fixed number of resolves under
// way. ResolveOurs runs that many coroutines, which share the names out by stepping over each
// other's; AresRun starts the next name from the callback of a finished one and drives the channel
// by polling. Both count the names that brought addresses of both families, and a shortfall is an
// error. ResolveCached asks for a single name over and over.
constexpr int kNames = 10'000;

const Dnsmasq& Server() {
  // dnsmasq applies --address to the domain and everything below it, so each made-up name gets one
  // IPv4 and one IPv6 address.
  static const Dnsmasq server({"--address=/bench.test/192.0.2.1", "--address=/bench.test/::1"});
  return server;
}

std::string Name(int number) { return "host" + std::to_string(number) + ".bench.test"; }

ObjectPtr<PplxDnsClient> MakeClient(const TestServices& services) {
  services.locator->Set<ITracer>(MakeObject<CollectingTracer>(kTraceAlways));
  services.locator->Set<IDnsServerList>(MakeObject<FakeDnsServerList>(Server().port()));
  return Object<PplxDnsClient>::New(services.locator.get());
}

// Like the callbacks of c-ares below, it starts the next resolve where the last one ends.
Task<int> ResolveEveryNth(IDnsResolver& client, int first, int step) {
  int resolved = 0;
  // With 32 loops, the one that begins at 3 takes 3, 35, 67 and so on. Together the loops cover
  // each number exactly once.
  for (int number = first; number < kNames; number += step) {
    const auto resolve = client.ResolveAsync(Name(number), kUseCache, {}, 5000);
    const DnsResolveResult result = co_await resolve;
    // One address of each family is expected, so a name with only one of them is not counted.
    resolved += result.addresses.size() == 2;
  }
  co_return resolved;
}

void ResolveOurs(benchmark::State& state) {
  const TestServices services;
  const auto client = MakeClient(services);
  const int at_once = static_cast<int>(state.range());
  for (auto _ : state) {
    std::vector<Task<int>> loops;
    for (int first = 0; first < at_once; ++first) {
      loops.push_back(ResolveEveryNth(*client, first, at_once));
    }
    int resolved = 0;
    // All loops are waited for while the vector and the client still exist, since the coroutines
    // hold only a reference to the client.
    for (const Task<int>& loop : loops) resolved += GetResult(loop);
    if (resolved != kNames) state.SkipWithError("names are missing");
  }
  state.SetItemsProcessed(state.iterations() * kNames);
}

class AresRun {
 public:
  explicit AresRun(ares_channel channel) : channel_(channel) {}

  // at_once must not exceed kNames: started_ stops there, and the first loop would not end.
  int Run(int at_once) {
    while (started_ < at_once) StartNext();
    while (ended_ < kNames) Poll();
    return resolved_;
  }

 private:
  void StartNext() {
    if (started_ == kNames) return;
    // AF_UNSPEC asks for both families, and ARES_AI_NOSORT spares the sorting of the addresses.
    const ares_addrinfo_hints hints{ARES_AI_NOSORT, AF_UNSPEC, 0, 0};
    // The number moves on before the call, so a callback that runs inside it already finds the
    // next name.
    ares_getaddrinfo(channel_, Name(started_++).c_str(), nullptr, &hints, Ended, this);
  }

  static void Ended(void* run, int status, int, ares_addrinfo* answer) {
    auto& self = *static_cast<AresRun*>(run);
    ++self.ended_;
    // The answer is looked at only after success. A second node means that at least two addresses
    // came.
    self.resolved_ += status == ARES_SUCCESS && answer->nodes->ai_next;
    // The callback owns the answer, which may be null after a failure.
    if (answer) ares_freeaddrinfo(answer);
    self.StartNext();
  }

  void Poll() {
    // poll skips a descriptor of -1, so without an open socket this merely waits for 100 ms.
    pollfd socket{-1, POLLIN, 0};
    ares_getsock(channel_, &socket.fd, 1);
    // Without a readable socket, ARES_SOCKET_BAD still lets c-ares deal with its timeouts.
    ares_process_fd(channel_, poll(&socket, 1, 100) > 0 ? socket.fd : ARES_SOCKET_BAD,
                    ARES_SOCKET_BAD);
  }

  const ares_channel channel_;
  int started_ = 0;
  int ended_ = 0;
  int resolved_ = 0;
};

void ResolveAres(benchmark::State& state) {
  ares_options options{};
  // "b" stands for DNS alone, so no time goes into the hosts file. It is an array because the
  // option wants a pointer to mutable characters.
  char only_dns[] = "b";
  options.lookups = only_dns;
  ares_channel channel;
  ares_init_options(&channel, &options, ARES_OPT_LOOKUPS);
  ares_set_servers_ports_csv(channel, ("127.0.0.1:" + std::to_string(Server().port())).c_str());
  for (auto _ : state) {
    const int resolved = AresRun(channel).Run(static_cast<int>(state.range()));
    if (resolved != kNames) state.SkipWithError("names are missing");
  }
  ares_destroy(channel);
  state.SetItemsProcessed(state.iterations() * kNames);
}

void ResolveCached(benchmark::State& state) {
  const TestServices services;
  const auto client = MakeClient(services);
  vector_t<string_t> addresses;
  for (auto _ : state) ThrowIfFailed(client->ResolveHost("cached.bench.test", &addresses));
}

BENCHMARK(ResolveOurs)->Arg(1)->Arg(32)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(ResolveAres)->Arg(1)->Arg(32)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(ResolveCached);

}  // namespace
}  // namespace dns_client
