#include "network_services/network_info/vista_net_detector.h"

#include <oxu/network_services/network_info/network_status.h>

namespace network_services {

using namespace oxu;
using namespace oxu::platform;

namespace {

constexpr std::uint32_t kInternet = kIpv4Internet | kIpv6Internet;
constexpr std::uint32_t kLocal = kIpv4NoTraffic | kIpv6NoTraffic | kIpv4Subnet | kIpv6Subnet |
                                 kIpv4LocalNetwork | kIpv6LocalNetwork;

constexpr std::pair<Connectivity, const char*> kFlagNames[] = {
    {kIpv4NoTraffic, "IPV4_NOTRAFFIC "},
    {kIpv6NoTraffic, "IPV6_NOTRAFFIC "},
    {kIpv4Subnet, "IPV4_SUBNET "},
    {kIpv4LocalNetwork, "IPV4_LOCALNETWORK "},
    {kIpv4Internet, "IPV4_INTERNET "},
    {kIpv6Subnet, "IPV6_SUBNET "},
    {kIpv6LocalNetwork, "IPV6_LOCALNETWORK "},
    {kIpv6Internet, "IPV6_INTERNET "}};

std::uint32_t ConnectivityOf(std::span<const Network> networks) {
  std::uint32_t connectivity = 0;
  for (const Network& network : networks) connectivity |= network.connectivity;
  return connectivity;
}

}  // namespace

VistaNetDetector::~VistaNetDetector() {
  Trace(tracer_, kTraceDebug) << "VistaNetDetector::Deinitialize";
}

std::optional<std::uint32_t> VistaNetDetector::Initialize(const void* provider, NetworkList& list,
                                                          std::vector<Network>* networks) {
  Trace(tracer_, kTraceInfo) << "VistaNetDetector::Initialize " << provider;
  if (const Error error = list.Advise()) {
    Trace(tracer_, kTraceError) << "VistaNetDetector, advise error: 0x" << Hex(error, 0);
    return std::nullopt;
  }
  if (const Error error = list.GetNetworks(networks)) {
    Trace(tracer_, kTraceError) << "VistaNetDetector, get connectivity error: 0x" << Hex(error, 0);
    return std::nullopt;
  }
  connectivity_ = ConnectivityOf(*networks);
  const std::uint32_t status = NlmConnectivity2ConnectionStatus(connectivity_);
  Trace(tracer_, kTraceNotable) << "VistaNetDetector::Initialize: initial connectivity = 0x"
                                << Hex(connectivity_, 0);
  return status;
}

std::optional<std::uint32_t> VistaNetDetector::Update(std::span<const Network> networks) {
  const std::uint32_t connectivity = ConnectivityOf(networks);
  if (std::exchange(connectivity_, connectivity) == connectivity) return std::nullopt;
  if (Trace line(tracer_, kTraceNotable); TraceStream* stream = line.stream()) {
    *stream << "VistaNetDetector::ConnectivityChanged: 0x" << Hex(connectivity, 0) << " (";
    for (const auto& [flag, name] : kFlagNames) {
      if (connectivity & flag) *stream << name;
    }
    *stream << ")";
  }
  return NlmConnectivity2ConnectionStatus(connectivity);
}

std::uint32_t VistaNetDetector::NlmConnectivity2ConnectionStatus(std::uint32_t connectivity) const {
  std::uint32_t status = 0;
  if (connectivity & (kInternet | kLocal)) status |= kConnectedLocal;
  if (connectivity & kInternet) status |= kConnectedInternet;
  Trace(tracer_, kTraceDebug) << "VistaNetDetector::NlmConnectivity2ConnectionStatus: 0x"
                              << Hex(status, 0) << " ("
                              << (status & kConnectedInternet ? "ConnectedInternet " : "")
                              << (status & kConnectedLocal ? "ConnectedLocal " : "") << ")";
  return status;
}

}  // namespace network_services
