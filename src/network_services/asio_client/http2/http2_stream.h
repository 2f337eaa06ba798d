// One request's stream, as the router and the request's transport both see it. It outlives its
// place in the router: an answer that has come whole can be read whatever became of the connection.
#pragma once

#include <coroutine>
#include <cstddef>
#include <cstdint>
#include <exception>
#include <optional>
#include <string_view>
#include <vector>

#include <oxu/runtime/value/range.h>

#include "oxu/runtime/sync/cancellation.h"
#include "oxu/threading/io_context/step.h"
#include "oxu/threading/io_context/timers.h"

namespace network_casablanca {

// How a stream's answer reaches the one who asked. What they raise fails that stream.
struct IHttp2StreamCallbacks {
  // Of every block, the trailers too. ":status" begins an answer, which may be an interim one.
  virtual void OnHeader(std::string_view name, std::string_view value) = 0;
  virtual void OnStreamClosed(std::uint32_t error_code) = 0;
  // Only during ReadResponseHttpBody. The bytes stay until the step has ended.
  virtual oxu::Step<> OnDataChunkReceive(oxu::byte_range_t chunk) = 0;

 protected:
  ~IHttp2StreamCallbacks() = default;
};

struct Http2Stream {
  static constexpr std::size_t kFrameSize = 16384;  // the most that nghttp2 puts into one

  // What becomes of DATA.
  enum class Data {
    kHeld,  // nobody has said yet: it may be a redirect's
    kDelivered,
    kIgnored,
  };

  std::int32_t id = -1;
  IHttp2StreamCallbacks* callbacks = nullptr;
  std::optional<oxu::CancellationRegistration> cancellation;
  // The operations that wait for any of the rest to change.
  std::coroutine_handle<> reader, writer;

  std::exception_ptr failure;
  bool closed = false;    // or about to be, by a reset
  bool untouched = true;  // its header hasn't left the queue, or the server did nothing with it

  // What nghttp2 has yet to take of the request's body.
  std::vector<std::uint8_t> outgoing;
  bool outgoing_is_last = false;

  // Whether that fills a frame or ends the body. What doesn't waits for more: servers end a
  // connection with many small frames.
  bool HasFrame() const {
    return outgoing_is_last ? !outgoing.empty() : outgoing.size() >= kFrameSize;
  }

  bool response_begun = false;
  bool interim = false;
  bool header_done = false;  // that of the final answer
  bool end_received = false;
  std::size_t header_size = 0;

  Data data = Data::kHeld;
  std::vector<std::uint8_t> held;
  bool delivering = false;

  std::optional<std::uint64_t> timeout;  // milliseconds without DATA in either direction
  oxu::Deadline::Clock::time_point last_data;
};

}  // namespace network_casablanca
