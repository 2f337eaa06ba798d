// What a transport of either protocol is made from.
#pragma once

#include <cstdint>
#include <memory>

#include "network_services/asio_client/request/progress_reporter.h"
#include "network_services/asio_client/request/request_settings.h"
#include "network_services/asio_client/stream/body_stream.h"

namespace network_casablanca {

struct TransportSettings {
  static constexpr std::uint32_t kDefaultChunkSize = 16384;

  oxu::ObjectPtr<oxu::ITracer> tracer;
  oxu::CancellationToken token;
  // These two are read while the transport is made, and not afterwards.
  oxu::string_view_t url;
  const RequestSettings& request;
  StreamBuffer output;         // for the answer's body
  ProgressReporter& progress;  // must live until the transport is stopped
  std::shared_ptr<oxu::IIoContextProvider> io;
  std::uint32_t chunkSize = 0;  // of reads and of decoded pieces; 0: the default
  bool traceProtected = false;  // whether the trace shows the bytes of bodies

  std::uint32_t GetChunkSize() const { return chunkSize ? chunkSize : kDefaultChunkSize; }
};

}  // namespace network_casablanca
