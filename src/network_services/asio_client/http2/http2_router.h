// One HTTP/2 connection to one host and port, shared by the requests that go there.
//
// It takes new requests until the server says goodbye, or either side resets a stream. Then the
// server may have fallen silent, or never give back the window that a body took which it didn't
// read. The requests that it has may finish.
//
// It is held by std::shared_ptr and used on the I/O thread alone. Its loops hold it until
// CloseHttp2Session or a failure ends them, so its destructor has nothing to wait for.
#pragma once

#include <cstdint>
#include <exception>
#include <map>
#include <memory>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include <oxu/network_services/http/http_request.h>
#include <oxu/runtime/value/range.h>

#include "network_services/asio_client/connection/tcp_socket.h"
#include "network_services/asio_client/http2/http2_stream.h"
#include "oxu/threading/io_context/task.h"

namespace network_casablanca {

using network_services::http_client::HttpHeaders;

class Http2Session;

class Http2Router : public std::enable_shared_from_this<Http2Router> {
 public:
  // A read chunk size of 0 stands for the default.
  Http2Router(oxu::TracerRef tracer, std::shared_ptr<oxu::IIoContextProvider> io,
              oxu::string_view_t host, std::uint16_t port, std::uint32_t read_chunk_size);
  ~Http2Router();

  // The request that connects tells how that went, with one of these three.

  // A connection on which ALPN has settled on "h2". Does nothing but close it after a close. That
  // request may open its stream at once, and others when the server has told how many it takes.
  void SetConnection(std::shared_ptr<TcpSocket> connection);
  void Http2ConnectionIsNotSupported();
  // Fails every stream whose answer isn't complete, and all later ones.
  void OnSessionError(oxu::result_t result, oxu::SourcePosition at = oxu::SourcePosition::Here());

  // Ends when others may use the connection or never will, with false only when HTTP/2 is not
  // supported.
  oxu::Task<bool> ConnectFinished() const { return connect_finished_.GetTask(); }

  // eNotInitialized until then, eNotSupported, sOk while it works, or why it has stopped.
  oxu::result_t status() const { return status_; }
  bool TakesRequests() const;
  // Whether the server wants a request over HTTP/1.1, like one that it ties to the connection.
  bool WantsHttp1() const { return wants_http1_; }
  // The requests that it has are the last.
  void Retire() { retired_ = true; }
  std::uint32_t GetMostStreams() const;
  const oxu::string_t& host() const { return host_; }
  std::uint16_t port() const { return port_; }
  // Null before SetConnection.
  const std::shared_ptr<TcpSocket>& connection() const { return connection_; }

  // The task ends when nothing of the router runs any more.
  oxu::Task<> CloseHttp2Session();

  // Sends the headers, which are the whole request unless it has a body. Stopping the token resets
  // the stream and fails it with eCancelled. The callbacks must live until StreamDone. Raises the
  // router's failure.
  std::shared_ptr<Http2Stream> NewStream(const HttpHeaders& headers, bool has_body,
                                         IHttp2StreamCallbacks& callbacks,
                                         const oxu::CancellationToken& token);

  // For each stream the body is written, one chunk at a time, while its answer is read, one
  // operation at a time. They raise the stream's failure.

  // Ends when the chunk is taken, or the server has answered and wants no more.
  oxu::Step<> WriteHttpRequestBody(Http2Stream& stream, oxu::byte_range_t chunk, bool is_last);
  oxu::Step<> ReadReaponseHttpHeaders(Http2Stream& stream);
  // A stream that gets nothing for longer than the timeout ends with eTimeout, within twice that
  // time.
  oxu::Step<> ReadResponseHttpBody(Http2Stream& stream, std::optional<std::uint64_t> timeout);
  oxu::Step<> ReadAndIgnoreResponseBody(Http2Stream& stream, std::optional<std::uint64_t> timeout);

  // Resets the stream if it is still open. False when the router has it no longer.
  bool StreamDone(Http2Stream& stream);

 private:
  friend class Http2Session;  // which tells what it reads and writes, through the next group

  Http2Stream* FindStream(std::int32_t id);
  void OnSettings();
  void ResumeUploads();  // into a window that has grown
  // False when the chunk has to be delivered before anything else is parsed.
  bool TakeDataChunk(Http2Stream& stream, oxu::byte_range_t chunk);
  void OnStreamClosed(Http2Stream& stream, std::uint32_t error_code);
  void FailSession(std::exception_ptr failure);
  void FailStream(Http2Stream& stream, std::exception_ptr failure);
  void Wake(Http2Stream& stream);

  void Stop(const std::exception_ptr& failure);
  void AbortStream(Http2Stream& stream, std::exception_ptr failure);
  void ResetStream(Http2Stream& stream);
  void CancelStream(std::int32_t id, oxu::result_t reason);
  oxu::Step<> AwaitEnd(Http2Stream& stream);
  oxu::Step<> Deliver(Http2Stream& stream, oxu::byte_range_t chunk);

  void StartWriteTask();
  oxu::Task<> WriteAllPendingData();
  oxu::Task<> ReadAllPendingData();
  oxu::Step<> ProcessReceivedData(oxu::byte_range_t received);

  void StartWatchdog(std::uint64_t period);
  void OnWatchDogFired();

  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const std::shared_ptr<oxu::IIoContextProvider> io_;
  const oxu::string_t host_;
  const std::uint16_t port_;
  const std::uint32_t read_chunk_size_;
  const std::unique_ptr<Http2Session> session_;
  const oxu::Completion<bool> connect_finished_;
  const oxu::CancellationSource stop_;

  oxu::result_t status_ = oxu::eNotInitialized;
  bool retired_ = false;
  bool wants_http1_ = false;
  std::shared_ptr<TcpSocket> connection_;
  std::map<std::int32_t, std::shared_ptr<Http2Stream>> streams_;

  struct PendingChunk {
    std::shared_ptr<Http2Stream> stream;
    oxu::byte_range_t bytes;  // in the read loop's buffer
  };
  std::optional<PendingChunk> pending_chunk_;

  bool writing_ = false;
  std::vector<std::uint8_t> write_buffer_;
  std::optional<oxu::Task<>> write_task_;
  std::optional<oxu::Task<>> read_task_;

  struct Watchdog {
    std::uint64_t period;
    oxu::CancellationSource stop;
    oxu::Task<oxu::result_t> task;
  };
  std::optional<Watchdog> watchdog_;
};

}  // namespace network_casablanca
