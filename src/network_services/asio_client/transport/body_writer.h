// The way of an answer's body from the transport to the caller's stream: decoded when it is
// encoded, and counted as it was received.
#pragma once

#include <cstdint>
#include <memory>

#include <oxu/runtime/value/range.h>

#include "network_services/asio_client/transport/transport_settings.h"
#include "network_services/http/content_decoder.h"

namespace network_casablanca {

using network_services::http_client::ContentDecoder;

class AsyncIioStreamBuffer;

class BodyWriter {
 public:
  explicit BodyWriter(const TransportSettings& settings);

  // Before the first bytes. `size` is the announced one, or 0.
  void Begin(const HttpHeaders& headers, std::uint64_t size);

  // Writes all of it. Raises what the stream raises, eMediaError when that takes nothing, and what
  // the decoder raises.
  oxu::Step<> Write(oxu::byte_range_t received);

  // Raises when the body's coding is cut short.
  void End() const;

  bool IsDecoding() const { return decoder_ != nullptr; }

  // In hexadecimal for a trace line, or as nothing when bodies are not to be shown.
  struct Dump {
    oxu::byte_range_t bytes;
    friend oxu::TraceStream& operator<<(oxu::TraceStream& stream, Dump dump);
  };
  Dump Shown(oxu::byte_range_t bytes) const {
    return {trace_protected_ ? bytes : oxu::byte_range_t()};
  }

 private:
  oxu::Step<> WriteAll(oxu::byte_range_t bytes);

  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const oxu::CancellationToken token_;
  StreamBuffer output_;
  AsyncIioStreamBuffer* const direct_;  // the output, when it can be written without a task
  ProgressReporter& progress_;
  const std::uint32_t allowed_decoders_;
  const std::uint32_t piece_size_;
  const bool trace_protected_;
  std::unique_ptr<ContentDecoder> decoder_;
};

}  // namespace network_casablanca
