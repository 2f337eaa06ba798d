// Sending a request's body, as often as the request is sent.
#pragma once

#include <cstdint>
#include <optional>

#include "network_services/asio_client/request/http_transport.h"
#include "network_services/asio_client/request/progress_reporter.h"
#include "network_services/asio_client/request/request_settings.h"
#include "oxu/threading/io_context/timeout.h"

namespace network_casablanca {

struct ClientServices;

class RequestUpload {
 public:
  // The body begins where its stream stands now. Raises eInvalidArgument for a Content-Length that
  // is no number.
  RequestUpload(const ClientServices& client, oxu::ITracer* tracer, const RequestSettings& request);

  // 0 without a body, and for one that doesn't tell its size.
  std::uint64_t length() const { return length_; }

  // Makes the body ready to be sent from its beginning. False when it can't go back there.
  bool Rewind();

  // eMediaError when the stream ends before its length. The limit, if there is one, begins anew
  // with each piece that is sent.
  oxu::Step<> Write(IHttpTransport& transport, ProgressReporter& progress,
                    std::optional<oxu::Timeout>& standstill);

  // Lets go of the caller's stream.
  void Release() { source_ = {}; }

 private:
  std::size_t GetBufferSize() const;

  const ClientServices& client_;
  oxu::ITracer* const tracer_;
  StreamBuffer source_;
  std::optional<StreamBuffer::pos_type> start_;  // absent when the stream can't seek
  std::uint64_t length_ = 0;
  std::uint64_t m_userInputBytesSent = 0;
};

}  // namespace network_casablanca
