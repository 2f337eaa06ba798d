// Reads one HTTP/1.1 answer out of the bytes of a connection. It copies none of the body.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>

#include <oxu/network_services/http/http_request.h>
#include <oxu/runtime/value/range.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace network_casablanca {

class ResponseParser {
 public:
  static constexpr std::size_t kHeaderLimit = 16536;

  // The request decides with the answer whether that has a body.
  enum class Request { kOrdinary, kHead, kConnect };

  // The tracer must outlive it.
  ResponseParser(oxu::TracerRef tracer, Request request);
  ~ResponseParser();

  // Both take bytes off the front of `input`; those that they leave are to be offered again, with
  // more behind them. They raise eUnexpected for what isn't HTTP.
  void PutHeader(oxu::byte_range_t& input);
  // The next piece of the body, which lies in `input`. Empty when there is none yet, or no more.
  oxu::byte_range_t PutBody(oxu::byte_range_t& input);

  bool IsHeaderDone() const;
  bool IsDone() const;  // never, for a body that ends with the connection

  std::uint16_t status() const;
  // In their order, without trailers
  const network_services::http_client::HttpHeaders& headers() const;

  // These need the header.
  std::optional<std::uint64_t> GetContentLength() const;
  bool IsChunked() const;
  bool EndsWithConnection() const;
  // False for an answer in HTTP/1.0 that doesn't offer to keep the connection.
  bool IsPersistent() const;

 private:
  struct Parser;

  bool PutStatusLine(oxu::byte_range_t& input);  // false: it takes more bytes to tell
  void Put(oxu::byte_range_t& input, std::size_t limit);

  const oxu::TracerRef tracer_;
  const Request request_;
  const std::unique_ptr<Parser> parser_;
  std::size_t header_size_ = 0;
  bool body_begun_ = false;
  std::uint64_t body_size_ = 0;
};

}  // namespace network_casablanca
