// Prints the wireless adapters, networks and access points, and then each connection that begins or
// ends for some seconds.
//
//   wireless [SECONDS]
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <thread>

#include <oxu/host/explain.h>
#include <oxu/host/host.h>
#include <oxu/network_services/network_info/wlan.h>

using namespace oxu;
using namespace network_services;

namespace {

void Print(const WlanNetwork& network) {
  // The name is bytes with a length and need not end in a null, so the length is passed as the
  // precision, which printf wants as an int. The two status flags are tested independently of each
  // other.
  std::printf("  %.*s: %s%s, authentication %d, signal %u%%\n",
              static_cast<int>(network.ssidLength), reinterpret_cast<const char*>(network.ssid),
              network.connectionStatus & kWlanConnected ? "connected" : "not connected",
              network.connectionStatus & kWlanRoamingFlag ? " to another access point" : "",
              static_cast<int>(network.authentication), network.signalQuality);
}

// A failure is only printed here, and main goes on with the next adapter. The other calls of this
// program end it when they fail.
void PrintAccessPoints(IWlanAdaptersInfo& source, const WlanAdapter& adapter) {
  vector_t<WlanAccessPoint> points;
  // Also starts a scan, for which an ordinary user lacks the right.
  if (Failed(source.GetAccessPointsAvailableForAdapter(adapter.id, &points))) {
    std::printf("  No right to scan\n");
  }
  for (const WlanAccessPoint& point : points) {
    // Two hex digits for each byte, so 10 is printed as 0a.
    for (const std::uint8_t byte : point.bssid) std::printf("%02x ", byte);
    // An access point without a known channel is shown with channel 0.
    std::printf("%s%s, channel %d, %d dBm, up to %.1f Mbit/s\n", point.ssid.c_str(),
                point.connected ? " (connected)" : "", point.currentChannel.value_or(0), point.rssi,
                point.linkMaxSpeed);
  }
}

class Printer : public Implements<IWlanEvents> {
 public:
  result_t OnWlanEvent(const WlanNetwork& network) override {
    Print(network);
    // Output to a pipe or a file is buffered in blocks, and without this an event would show up
    // only much later.
    std::fflush(stdout);
    return sOk;
  }
};

}  // namespace

int main(int argc, char** argv) try {
  const host::Host host;
  const auto printer = MakeObject<Printer>();
  // Done before the lists are read, so that a change during the listing is not missed.
  ThrowIfFailed(host.Get<IWlanEventsSubscription>()->Subscribe(printer.get()));
  const auto source = host.Make<IWlanAdaptersInfo>(CLSID_WlanInfoProvider);

  vector_t<WlanAdapter> adapters;
  ThrowIfFailed(source->GetWlanAdapters(&adapters));
  for (const WlanAdapter& adapter : adapters) {
    std::printf("%s: state %u, %zu bands\n", adapter.description.c_str(),
                static_cast<unsigned>(adapter.state), std::size_t{adapter.bands.size()});
    PrintAccessPoints(*source, adapter);
  }

  vector_t<WlanNetwork> networks;
  // The same object gives the networks under another interface. The two flags together ask for
  // those in use and those that are not.
  ThrowIfFailed(QueryInterfaceOrThrow<IWlanInfoProvider>(source.get())
                    ->GetAvailableNetworks(kWlanConnected | kWlanDisconnected, &networks));
  std::printf("Networks:\n");
  for (const WlanNetwork& network : networks) Print(network);

  // Keeps the process alive while printer gets the events. Without an argument that is 0 seconds,
  // and atoi also gives 0 for text that is not a number.
  std::this_thread::sleep_for(std::chrono::seconds(argc > 1 ? std::atoi(argv[1]) : 0));
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", host::Explain(error).c_str());
  return 1;
}
