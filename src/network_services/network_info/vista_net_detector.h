// From the reach of all networks to the machine's status.
#pragma once

#include <optional>
#include <span>

#include "oxu/runtime/trace/trace_stream.h"
#include "platform/network/network_list.h"

namespace network_services {

class VistaNetDetector {
 public:
  explicit VistaNetDetector(oxu::TracerRef tracer) : tracer_(tracer) {}
  VistaNetDetector(const VistaNetDetector&) = delete;
  ~VistaNetDetector();

  // Starts watching the list and then reads it, so that no change falls between the two. Answers
  // the status (NetworkStatusFlags), or none after a failure, which it traces.
  std::optional<std::uint32_t> Initialize(const void* provider, oxu::platform::NetworkList& list,
                                          std::vector<oxu::platform::Network>* networks);

  // The status, when the connectivity isn't what it was.
  std::optional<std::uint32_t> Update(std::span<const oxu::platform::Network> networks);

 private:
  std::uint32_t NlmConnectivity2ConnectionStatus(std::uint32_t connectivity) const;

  const oxu::TracerRef tracer_;
  std::uint32_t connectivity_ = 0;
};

}  // namespace network_services
