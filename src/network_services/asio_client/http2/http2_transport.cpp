/*
 * Carries one request over one stream of a router that it shares. The constructor checks the
 * request and builds its header list but sends nothing; WriteRequestHttpHeaders opens the stream,
 * and the later reads and writes pass that stream to the router. The router answers through the
 * private callbacks, which fill status_ and response_headers_ and feed the body to writer_. The
 * stream has to be given back to the router once, by StopTransport or else by the destructor.
 */
#include "network_services/asio_client/http2/http2_transport.h"

#include <algorithm>
#include <string>

#include <oxu/runtime/text/parse_decimal.h>

#include "network_services/asio_client/transport/body_writer.h"
#include "network_services/asio_client/transport/request_checks.h"
#include "network_services/http/headers.h"
#include "network_services/http/masked_trace.h"
#include "network_services/http/secret_memory.h"
#include "network_services/url/request_target.h"
#include "oxu/runtime/object/object.h"
#include "oxu/runtime/trace/prefix_tracer.h"

namespace network_casablanca {

using namespace oxu;
using namespace network_services::http_client;

namespace {

// They are about one HTTP/1.1 connection, and servers refuse a stream that has them.
constexpr std::string_view kConnectionHeaders[] = {
    "Host", "Connection", "Keep-Alive", "Proxy-Connection", "Transfer-Encoding", "Upgrade"};

// Text that ParseDecimal refuses raises, so a malformed length or status ends the work instead of
// counting as 0.
template <class Number>
Number ParseOrRaise(string_view_t digits) {
  const auto number = text::ParseDecimal<Number>(digits);
  if (!number) ThrowCheckFailed();
  return number.value;
}

// Keeps the name beside the value because MaskedValue takes both. It holds views only, so it must
// not outlive the strings it was made from.
struct HeaderText {
  std::string_view name, value;

  friend TraceStream& operator<<(TraceStream& stream, HeaderText header) {
    return stream << header.name << ": " << MaskedValue{header.name, header.value};
  }
};

class Http2Session2 : public Implements<IHttpTransport>, private IHttp2StreamCallbacks {
 public:
  Http2Session2(const TransportSettings& settings, std::shared_ptr<Http2Router> router)
      : tracer_(MakePrefixTracer("http2", settings.tracer)),
        token_(settings.token),
        timeout_(settings.request.requestTimeout),
        router_(std::move(router)),
        writer_(settings) {
    Trace(tracer_, kTraceInfo) << "Http2Session2 " << this << " for " << MaskedUrl{settings.url};
    // A request that is refused raises here. No stream has been opened by then, so it doesn't
    // matter that the destructor won't run.
    ListHeaders(network::RequestTarget(settings.url), settings.request);
  }

  ~Http2Session2() {
    Trace(tracer_, kTraceInfo) << "~Http2Session2 " << this << "{";
    // Covers a transport that is released without StopTransport; after StopTransport it does
    // nothing.
    GiveStreamBack();
    Trace(tracer_, kTraceInfo) << "~Http2Session2 " << this << "}";
  }

  Step<> WriteRequestHttpHeaders() override {
    SumbitRequest();
    Trace(tracer_, kTraceInfo) << "WriteRequestHttpHeaders for stream [" << stream_->id << "]";
    if (!HasRequestContent()) Trace(tracer_, kTraceDebug) << "No wata is going to be sent";
    co_return;
  }

  Step<bool> WaitForContinue() override { co_return true; }

  Step<bool> WriteHttpRequestBody(byte_range_t piece, bool is_last) override {
    Trace(tracer_, kTraceInfo) << "WriteHttpRequestBody " << piece.size() << " isLast " << is_last;
    co_await router_->WriteHttpRequestBody(stream(), piece, is_last);
    // Looked at after the write, since the stream may close while the piece is on its way. False
    // then tells the caller to send no more.
    co_return !stream_->closed;
  }

  Step<> ReadReaponseHttpHeaders() override { return router_->ReadReaponseHttpHeaders(stream()); }

  Step<> ReadResponseHttpBody() override {
    co_await router_->ReadResponseHttpBody(stream(), timeout_);
    // Reached only when the router has read the whole body; if the read raises, the writer isn't
    // ended.
    writer_.End();
  }

  Step<> ReadAndIgnoreResponseBody() override {
    return router_->ReadAndIgnoreResponseBody(stream(), timeout_);
  }

  // No chunk is on its way to the output: ReadResponseHttpBody doesn't end before that has.
  void StopTransport() override {
    Trace(tracer_, kTraceInfo) << "StopTransport ";
    GiveStreamBack();
  }

  std::uint16_t GetStatusCode() const override { return status_; }
  const HttpHeaders& GetResponseHeaders() const override { return response_headers_; }
  bool HasRequestContent() const override { return request_content_length_ != 0; }
  bool IsHttp2() const override { return true; }
  ip_endpoint_t GetRemoteEndpoint() const override {
    // stream_ stays set after the stream is given back, so this and the two queries on the
    // answer's state still work after StopTransport. Before the request is submitted the endpoint
    // is a default one.
    return stream_ ? router_->connection()->GetRemoteEndpoint() : ip_endpoint_t{};
  }
  bool IsExpect100Continue() const override { return false; }

  bool CanReuseConnection() const override { return false; }  // it is the router's
  bool HasResponseBegun() const override { return stream_ && stream_->response_begun; }
  bool IsUntouched() const override { return !stream_ || stream_->untouched; }

 private:
  void ListHeaders(const network::RequestTarget& url, const RequestSettings& request) {
    Trace(tracer_, kTraceInfo) << "SumbitRequest " << request.headers.size();
    // A Host header of the caller takes the place of the URL's authority. It travels as
    // ":authority", while the header itself is dropped by the filter below.
    authority_ = FindHeaderValue(request.headers, "Host");
    if (authority_.empty()) authority_ = url.GetAuthority();
    CheckRequestText(request, url.GetPathAndQuery(), authority_);

    const auto add = [&](std::string_view name, std::string_view value) {
      request_headers_.push_back(MakeHeader(name, value));
    };
    // Six more than the caller's headers: four pseudo-headers, "accept" and "content-length". With
    // 3 headers there is room for 9, so the list doesn't grow while it is filled.
    request_headers_.reserve(request.headers.size() + 6);
    // HTTP/2 demands that the names with a colon come before all ordinary headers, so these four
    // must stay ahead of the loop.
    add(":method", GetMethodName(request));
    add(":scheme", "https");
    add(":path", url.GetPathAndQuery());
    add(":authority", authority_);
    for (const HttpHeaderItem& header : request.headers) {
      const auto is_it = [&](std::string_view name) {
        return oxu::text::EqualsIgnoreCaseAscii(header.Name, name);
      };
      if (std::ranges::none_of(kConnectionHeaders, is_it)) {
        add(header.Name, header.Value);
      }
    }
    if (!HasHeader(request.headers, "accept")) add("accept", "*/*");
    // The loop has already copied the caller's own length, so only its number is taken here. That
    // number, not the body's size, then decides HasRequestContent: a caller's "0" means that no
    // body is announced.
    if (HasHeader(request.headers, "content-length")) {
      request_content_length_ =
          ParseOrRaise<std::uint64_t>(FindHeaderValue(request.headers, "content-length"));
    } else {
      // Without a body the length stays 0 and is still sent, as "content-length: 0".
      if (HasRequestBody(request)) request_content_length_ = GetBodySize(tracer_, request);
      add("content-length", std::to_string(request_content_length_));
    }
  }

  void SumbitRequest() {
    for (const auto& [name, value] : request_headers_) {
      Trace(tracer_, kTraceDebug) << ">> Header2: " << HeaderText{name, value};
    }
    Trace(tracer_, kTraceInfo) << "headers flags " << !HasRequestContent();
    stream_ = router_->NewStream(request_headers_, HasRequestContent(), *this, token_);
    // Set only once NewStream has returned: if that raises, there is no stream to give back.
    stream_in_router_ = true;
    Trace(tracer_, kTraceInfo) << "New transport http2 stream [" << stream_->id << "] for "
                               << authority_;
  }

  // Raises before the request is submitted and again after the stream is given back, so no read or
  // write reaches the router with a stream it is done with.
  Http2Stream& stream() const {
    if (!stream_in_router_) ThrowCheckFailed();
    return *stream_;
  }

  void GiveStreamBack() {
    // The flag is cleared before the call, so StreamDone is called once for the stream however
    // often this runs. stream_ itself is kept for the getters.
    if (std::exchange(stream_in_router_, false)) router_->StreamDone(*stream_);
  }

  void OnHeader(std::string_view name, std::string_view value) override {
    Trace(tracer_, kTraceInfo) << "<< Header2: " << HeaderText{name, value};
    // Each status starts a new header and drops what the one before had listed: after a 103 with
    // its headers and then a 200, only those of the 200 remain.
    if (name == ":status") {
      status_ = ParseOrRaise<std::uint16_t>(value);
      response_headers_.clear();
    }
    // Pseudo-headers, the status among them, are not shown to the caller as response headers.
    if (name.starts_with(':')) return;
    if (name == "content-length") content_length_ = ParseOrRaise<std::uint64_t>(value);
    response_headers_.push_back(MakeHeader(name, value));
  }

  // Only traces. WriteHttpRequestBody finds out about a closed stream from stream_->closed.
  void OnStreamClosed(std::uint32_t error_code) override {
    Trace(tracer_, kTraceInfo) << "<< OnStreamClosed "
                               << " error_code " << error_code;
  }

  Step<> OnDataChunkReceive(byte_range_t chunk) override {
    Trace(tracer_, kTraceDebug) << "<< OnDataChunkReceive for [" << stream_->id << "] < "
                                << chunk.size() << " " << writer_.Shown(chunk);
    // The writer begins with the first chunk, because it needs the response headers and the
    // length, which are known by then. The flag is set in the same step, so later chunks go
    // straight to Write.
    if (!std::exchange(body_begun_, true)) writer_.Begin(response_headers_, content_length_);
    // Waiting here keeps the step open until the writer has taken the chunk.
    co_await writer_.Write(chunk);
    if (writer_.IsDecoding()) {
      Trace(tracer_, kTraceInfo) << "Decompressed";
    } else {
      Trace(tracer_, kTraceDebug) << "consumer consumed: " << chunk.size();
    }
  }

  const ObjectPtr<ITracer> tracer_;
  const CancellationToken token_;
  const std::optional<std::uint64_t> timeout_;
  const std::shared_ptr<Http2Router> router_;
  BodyWriter writer_;

  string_t authority_;
  HttpHeaders request_headers_{SecretMemory()};
  std::uint64_t request_content_length_ = 0;
  std::shared_ptr<Http2Stream> stream_;
  // True from NewStream until StreamDone; stream_ alone can't tell, as it stays set afterwards.
  bool stream_in_router_ = false;

  std::uint16_t status_ = 0;
  HttpHeaders response_headers_{SecretMemory()};
  // Stays 0 when the answer has no "content-length".
  std::uint64_t content_length_ = 0;
  bool body_begun_ = false;
};

}  // namespace

ObjectPtr<IHttpTransport> CreateHttp2Transport(const TransportSettings& settings,
                                               std::shared_ptr<Http2Router> router) {
  return Object<Http2Session2>::New(settings, std::move(router));
}

}  // namespace network_casablanca
