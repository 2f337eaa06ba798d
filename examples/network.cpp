// Prints the adapters and the connectivity, and then each change for some seconds.
//
//   network [SECONDS]
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <thread>

#include <oxu/host/explain.h>
#include <oxu/host/host.h>
#include <oxu/network_services/network_info/network_adapters.h>
#include <oxu/network_services/network_info/network_status.h>

using namespace oxu;
using namespace network_services;

namespace {

template <class Configuration>
void PrintConfiguration(const optional_t<Configuration>& configuration) {
  if (!configuration) return;
  for (const auto& entry : configuration->networks) {
    std::printf("  address %s/%u\n", ToString(ip_t(entry.address)).c_str(), entry.prefix_length);
  }
  for (const auto& gateway : configuration->defaultGateways) {
    std::printf("  gateway %s\n", ToString(ip_t(gateway.address)).c_str());
  }
}

// Once subscribed, it is called on the module's threads.
class Printer : public Implements<INetworkConfigurationEvents, INetworkStatusEvents> {
 public:
  explicit Printer(INetworkAdapters& source) : source_(source) {}

  result_t OnNetworkConfigurationChanged() override {
    vector_t<NetworkAdapter> adapters;
    const result_t result = source_.GetAdapters(&adapters);
    for (const NetworkAdapter& adapter : adapters) {
      std::printf("%u: %s is %s\n", adapter.index, adapter.description.c_str(),
                  adapter.enabled ? "up" : "down");
      PrintConfiguration(adapter.ipv4);
      PrintConfiguration(adapter.ipv6);
    }
    return result;
  }

  result_t OnNetworkStatusChanged(const NetworkStatus& status) override {
    std::printf("Connected to %s\n", status.status & kConnectedInternet ? "the Internet"
                                     : status.status & kConnectedLocal  ? "a local network"
                                                                        : "nothing");
    return sOk;
  }

 private:
  INetworkAdapters& source_;
};

}  // namespace

int main(int argc, char** argv) try {
  const host::Host host;
  const auto adapters = host.Make<INetworkAdapters>(CLSID_NetworkConfigurationChangedEvents);
  const auto printer = MakeObject<Printer>(*adapters);

  // The first look finds a change, from no adapters to those that there are.
  const auto changes =
      QueryInterfaceOrThrow<INetworkConfigurationEventsSubscription>(adapters.get());
  ThrowIfFailed(changes->Subscribe(printer.get()));
  QueryInterfaceOrThrow<INetworkConfigurationEvents>(adapters.get())
      ->OnNetworkConfigurationChanged();

  const auto connectivity = host.Get<INetworkInfoProvider>();
  ThrowIfFailed(connectivity->Subscribe(printer.get()));
  NetworkStatus status;
  ThrowIfFailed(host.Get<INetworkStatus>()->GetNetworkStatus(&status));
  printer->OnNetworkStatusChanged(status);

  std::this_thread::sleep_for(std::chrono::seconds(argc > 1 ? std::atoi(argv[1]) : 0));
  connectivity->Unsubscribe(printer.get());
  changes->UnsubscribeAndWait(printer.get());
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", host::Explain(error).c_str());
  return 1;
}
