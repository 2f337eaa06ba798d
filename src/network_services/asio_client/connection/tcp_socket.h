// One TCP connection, which may be upgraded to TLS.
//
// It is used on the I/O thread, with at most one read and one write at a time. It has no time
// limits: stopping the token of a step that is under way closes the connection, and the step fails
// with eCancelled. Other failures are raised as BoostErrorCodeException, with the result code that
// each step names.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string_view>

#include <oxu/runtime/value/ip_address.h>
#include <oxu/runtime/value/range.h>

#include "network_services/asio_client/connection/connection_key.h"
#include "oxu/runtime/sync/cancellation.h"
#include "oxu/runtime/trace/trace_stream.h"
#include "oxu/threading/io_context/io_context_provider.h"
#include "oxu/threading/io_context/step.h"

struct ssl_ctx_st;
struct ssl_st;

namespace network_casablanca {

// Held by std::shared_ptr. Its end closes the connection.
class TcpSocket : public std::enable_shared_from_this<TcpSocket> {
 public:
  TcpSocket(oxu::TracerRef tracer, std::shared_ptr<oxu::IIoContextProvider> io);
  ~TcpSocket();

  // eCouldntConnect.
  oxu::Step<> AsyncConnect(oxu::ip_endpoint_t endpoint, const oxu::CancellationToken& token);

  // Prepares TLS, through which all goes from here on. Both callbacks may be empty. Without the
  // first the server must have a certificate for `host` that the system trusts; with it, checking
  // the server is up to the callbacks. Raises what they raise.
  void UpgradeToSsl(oxu::string_view_t host, const std::function<void(ssl_ctx_st*)>& setup_context,
                    const std::function<void(ssl_st*)>& setup_ssl);
  // eSslConnectError.
  oxu::Step<> AsyncHandshake(const oxu::CancellationToken& token);
  // What ALPN has settled on; empty when nothing.
  std::string_view GetSelectedProtocol() const;

  // Writes all of it. eUnexpectedNetworkError.
  oxu::Step<std::size_t> AsyncWrite(oxu::byte_range_t bytes, const oxu::CancellationToken& token);
  // Reads until `minimum` bytes have come or the buffer is full. eUnexpectedNetworkError, also at
  // the end of the stream, where the exception's error code is asio's `eof`.
  oxu::Step<std::size_t> AsyncRead(std::span<std::uint8_t> buffer, std::size_t minimum,
                                   const oxu::CancellationToken& token);

  // Whether nothing is there to be read, not even the end of the stream. If not, the connection is
  // good for nothing. While no read is under way.
  bool IsQuiet();

  // When a read last brought something, or when the connection was made.
  std::chrono::steady_clock::time_point last_heard() const;
  // Whether the peer has ended the connection before it had read all that was written.
  bool HasLostBytes();

  // For good. The steps that are under way fail.
  void Close();
  bool IsOpen() const;

  bool IsSsl() const;
  oxu::ip_endpoint_t GetRemoteEndpoint() const;
  // Raises when the socket isn't open.
  oxu::ip_endpoint_t LocalEndpoint() const;

  void SetPoolPartition(oxu::string_view_t partition);
  const ConnectionKey& GetPoolKey() const;

 private:
  struct State;

  // While it lives, the token closes the connection.
  oxu::CancellationRegistration CloseOnCancel(const oxu::CancellationToken& token);

  const std::unique_ptr<State> state_;
};

}  // namespace network_casablanca
