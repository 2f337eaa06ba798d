/*
 * Feeds the bytes of one answer to Beast's push parser and gives back status, headers and pieces
 * of the body. PutHeader is called with growing input until IsHeaderDone, then PutBody until
 * IsDone; both go through Put, which bounds one step and drops the consumed bytes from the
 * caller's range. Beast's callbacks leave what they bring in the fields of Parser, which
 * ResponseParser reads afterwards. A piece of the body is a view into the caller's input, so that
 * memory has to stay until the piece is used.
 */
#include "network_services/asio_client/http1/response_parser.h"

#include <algorithm>
#include <limits>
#include <string>
#include <string_view>
#include <utility>

#include <boost/beast/http/basic_parser.hpp>

#include <oxu/runtime/exception.h>

#include "network_services/http/headers.h"
#include "network_services/http/secret_memory.h"

namespace network_casablanca {

using namespace oxu;
using boost::beast::error_code;
namespace http = boost::beast::http;

namespace {

// Of a chunk's size line, and of the trailers: Beast would gather them without end.
constexpr std::size_t kFramingLimit = 65536;
// An empty body in chunks is "0\r\n\r\n", five bytes, so a shorter first part can't be whole.
constexpr std::size_t kShortestChunkedBody = 5;
constexpr std::uint64_t kRemarkableBodySize = 8 << 20;

[[noreturn]] void Fail(TracerRef tracer, const error_code& error) {
  Trace(tracer, kTraceError) << "Parser failed: " << error.value() << " '" << error.message()
                             << "'";
  throw ResultCodeException(eUnexpected);
}

}  // namespace

struct ResponseParser::Parser final : http::basic_parser<false> {
  using Text = boost::beast::string_view;
  using Size = boost::optional<std::uint64_t>;

  void on_response_impl(int code, Text, int number, error_code&) override {
    status = code;
    version = number;
  }
  void on_field_impl(http::field, Text name, Text value, error_code&) override {
    // Beast reports trailers through the same callback once the header is done; they are dropped
    // here.
    if (is_header_done()) return;
    headers.push_back(network_services::http_client::MakeHeader({name.data(), name.size()},
                                                                {value.data(), value.size()}));
  }
  std::size_t on_body_impl(Text body, error_code&) override {
    const auto* const bytes = reinterpret_cast<const std::uint8_t*>(body.data());
    // Replaces the last piece instead of adding to it: a parser that isn't eager returns after one
    // part of a body.
    piece = {bytes, bytes + body.size()};
    return body.size();
  }
  std::size_t on_chunk_body_impl(std::uint64_t, Text body, error_code& error) override {
    return on_body_impl(body, error);
  }

  void on_request_impl(http::verb, Text, Text, int, error_code&) override {}
  void on_header_impl(error_code&) override {}
  void on_body_init_impl(const Size&, error_code&) override {}
  void on_chunk_header_impl(std::uint64_t, Text, error_code&) override {}
  void on_finish_impl(error_code&) override {}

  std::uint16_t status = 0;
  int version = 0;
  network_services::http_client::HttpHeaders headers{network_services::http_client::SecretMemory()};
  byte_range_t piece;
};

ResponseParser::ResponseParser(TracerRef tracer, Request request)
    : tracer_(tracer), request_(request), parser_(std::make_unique<Parser>()) {
  parser_->header_limit(kHeaderLimit);
  parser_->body_limit(std::numeric_limits<std::uint64_t>::max());  // "none" refuses every body
  // Otherwise an answer to HEAD that has a Content-Length would leave the parser waiting for a
  // body that never comes.
  parser_->skip(request == Request::kHead);
}

ResponseParser::~ResponseParser() = default;

// Gives Beast at most `limit` bytes. A need_more is no failure while the input is shorter than
// that: what wasn't consumed is offered again with more behind it. When `limit` bytes were there
// and didn't suffice, more would not help, so it fails.
void ResponseParser::Put(byte_range_t& input, std::size_t limit) {
  Trace(tracer_, kTraceDetail) << " put to parser " << input.size();
  error_code error;
  const std::size_t consumed =
      parser_->put(boost::asio::const_buffer(input.data(), std::min(input.size(), limit)), error);
  Trace(tracer_, kTraceInfo) << "parsed " << consumed;
  if (error == http::error::need_more) {
    if (input.size() >= limit) Fail(tracer_, http::error::header_limit);
  } else if (error) {
    Fail(tracer_, error);
  }
  input.remove_prefix(consumed);
  Trace(tracer_, kTraceDetail) << " consumed " << consumed << ", left " << input.size();
}

// Servers without a word for a status leave out the blank before it as well, which Beast insists
// on.
bool ResponseParser::PutStatusLine(byte_range_t& input) {
  constexpr std::string_view kBare = "HTTP/1.1 200\r\n";
  if (input.size() < kBare.size()) return false;
  // In a regular line index 12 holds the blank after the status. True then leaves the input as it
  // is, for PutHeader to parse.
  if (input[kBare.size() - 2] != '\r') return true;
  std::string line(input.begin(), input.begin() + kBare.size());
  line.insert(line.size() - 2, " ");
  const auto* const bytes = reinterpret_cast<const std::uint8_t*>(line.data());
  byte_range_t completed(bytes, bytes + line.size());
  Put(completed, kHeaderLimit);
  // Beast was given 15 bytes, but only 14 of them came from the connection.
  input.remove_prefix(kBare.size());
  header_size_ = kBare.size();
  return true;
}

void ResponseParser::PutHeader(byte_range_t& input) {
  if (input.empty() || IsHeaderDone()) return;
  if (header_size_ == 0 && !PutStatusLine(input)) return;
  // Beast's own limit is on what it is given at once.
  const std::size_t before = input.size();
  Put(input, kHeaderLimit - header_size_);
  header_size_ += before - input.size();
  if (!IsHeaderDone()) return;
  Trace(tracer_, kTraceInfo) << "headers done " << header_size_ << ": have " << input.size()
                             << " body bytes";
  if (IsDone()) Trace(tracer_, kTraceInfo) << "all done. break";
}

byte_range_t ResponseParser::PutBody(byte_range_t& input) {
  // The piece of the last call would end the loop before anything is parsed.
  parser_->piece = {};
  while (!input.empty() && !IsDone() && parser_->piece.empty()) {
    // Beast asserts when a body without chunks arrives in two parts.
    if (IsChunked() && !body_begun_ && input.size() < kShortestChunkedBody) break;
    const std::size_t before = input.size();
    Put(input, kFramingLimit);
    // Nothing was taken, so some framing is still incomplete; its bytes stay in the input.
    if (input.size() == before) break;
    body_begun_ = true;
  }

  const std::uint64_t before = std::exchange(body_size_, body_size_ + parser_->piece.size());
  // If 8388600 bytes grow by 100, this passes 8 MiB and is traced. Later pieces start beyond the
  // mark, so it happens once, and the body goes on.
  if (before <= kRemarkableBodySize && body_size_ > kRemarkableBodySize) {
    const error_code warning = http::error::body_limit;
    Trace(tracer_, kTraceError) << "Parser warning: " << warning.value() << " '"
                                << warning.message() << "'";
    Trace(tracer_, kTraceInfo) << "New parser body limit";
  }
  return parser_->piece;
}

bool ResponseParser::IsHeaderDone() const { return parser_->is_header_done(); }

bool ResponseParser::IsDone() const {
  // What follows a proxy's consent is the tunnel.
  return parser_->is_done() ||
         (request_ == Request::kConnect && IsHeaderDone() && status() / 100 == 2);
}

std::uint16_t ResponseParser::status() const { return parser_->status; }

const network_services::http_client::HttpHeaders& ResponseParser::headers() const {
  return parser_->headers;
}

std::optional<std::uint64_t> ResponseParser::GetContentLength() const {
  const auto length = parser_->content_length();
  return length ? std::optional(*length) : std::nullopt;
}

bool ResponseParser::IsChunked() const { return parser_->chunked(); }

bool ResponseParser::EndsWithConnection() const { return !IsDone() && parser_->need_eof(); }

bool ResponseParser::IsPersistent() const {
  // The version is 11 for HTTP/1.1, which suffices by itself; with 10 for HTTP/1.0 keep_alive()
  // decides.
  return parser_->version >= 11 || parser_->keep_alive();
}

}  // namespace network_casablanca
