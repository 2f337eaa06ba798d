/*
 * Carries one request and its answer over a connection. The caller sends the head, may wait for
 * leave to send the body, sends the body in pieces, reads the final header and then takes or
 * discards the answer's body. What the connection brings is gathered in one buffer, and a view
 * marks the part that no parser has taken yet, so bytes that came along with the header become the
 * start of the body. In the end the parser's state, the bytes left over and the count of body
 * bytes sent decide whether the connection can serve another request.
 */
#include "network_services/asio_client/http1/http1_transport.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include <boost/asio/error.hpp>

#include "network_services/asio_client/http1/response_parser.h"
#include "network_services/asio_client/transport/body_writer.h"
#include "network_services/http/masked_trace.h"
#include "network_services/socket/boost_error.h"
#include "oxu/runtime/object/object.h"
#include "oxu/threading/io_context/timeout.h"
#include "oxu/threading/io_context/timers.h"
#include "platform/memory/random.h"

namespace network_casablanca {

using namespace oxu;
using namespace network_services::http_client;

namespace {

// Milliseconds. A server that has said nothing by then is taken not to know Expect.
constexpr std::uint64_t kContinueWait = 1000;
constexpr std::uint16_t kStatusContinue = 100;
// Bounds how long a server can put off the final answer: when the 1001st interim answer is to be
// passed over, the request fails with eUnexpected.
constexpr int kMostInterimAnswers = 1000;
// Unless a size is set, reads that come back full are doubled up to this: on a fast connection the
// system calls cost more than the bytes.
constexpr std::uint32_t kLargestRead = 128 << 10;

using Buffer = std::vector<std::uint8_t>;

// A read that can be left waiting: to cancel one is to close the connection.
Task<Buffer> ReadAhead(std::shared_ptr<TcpSocket> connection, std::size_t size,
                       CancellationToken token) {
  // The read has a buffer and a connection pointer of its own, so it stays valid while the
  // transport goes on to send the body.
  Buffer bytes(size);
  const std::size_t count = co_await connection->AsyncRead(bytes, 1, token);
  bytes.resize(count);
  co_return bytes;
}

// An answer alone doesn't tell whether a body follows: one to HEAD may name a length and still
// have none, and after a successful CONNECT the tunnel's bytes begin. The route comes first, since
// a tunnel is asked for with CONNECT whatever the request's method is.
ResponseParser::Request KindOf(const RequestSettings& request, Http1Route route) {
  if (route == Http1Route::kTunnel) return ResponseParser::Request::kConnect;
  return request.method == RequestType::kHead ? ResponseParser::Request::kHead
                                              : ResponseParser::Request::kOrdinary;
}

class BoostBeastHttpTransport : public Implements<IHttpTransport> {
 public:
  BoostBeastHttpTransport(const TransportSettings& settings, std::shared_ptr<TcpSocket> connection,
                          Http1Route route)
      : tracer_(settings.tracer),
        token_(settings.token),
        io_(settings.io),
        connection_(std::move(connection)),
        timeout_(settings.request.requestTimeout),
        largest_read_(settings.chunkSize ? settings.chunkSize : kLargestRead),
        chunk_size_(settings.GetChunkSize()),
        kind_(KindOf(settings.request, route)),
        head_(MakeRequestHead(tracer_, settings.url, settings.request, route)),
        writer_(settings),
        parser_(std::in_place, tracer_, kind_) {
    Trace(tracer_, kTraceInfo) << "BoostBeastHttpTransport " << this;
  }

  ~BoostBeastHttpTransport() {
    Trace(tracer_, kTraceInfo) << "~BoostBeastHttpTransport " << this;
    if (read_ahead_) connection_->Close();  // or that read would hold it for ever
  }

  Step<> WriteRequestHttpHeaders() override {
    Trace(tracer_, kTraceInfo) << "WriteRequestHttpHeaders ";
    Trace(tracer_, kTraceInfo) << "> '" << MaskedHeaders{head_.text} << "'";
    const auto* const bytes = reinterpret_cast<const std::uint8_t*>(head_.text.data());
    co_await connection_->AsyncWrite({bytes, bytes + head_.text.size()}, token_);
    Trace(tracer_, kTraceInfo) << "write is done 1";
  }

  // Gives true when the body should be sent, after a 100 or when the wait has run out, and false
  // when the final answer is already there.
  Step<bool> WaitForContinue() override {
    // The time limit stops this source alone. The read gets `token_` instead, because stopping
    // that one would close the connection.
    const CancellationSource wait(token_);
    const Timeout timeout(*io_, tracer_, wait, kContinueWait);
    while (!ParseHeader(/*stop_at_continue=*/true)) {
      read_ahead_ = ReadAhead(connection_, chunk_size_, token_);
      const std::exception_ptr failure =
          co_await CatchFailure(UntilStopped(*read_ahead_, wait.GetToken()));
      // The unfinished read stays in `read_ahead_`, and the next Receive takes up what it brings.
      if (failure && IsTimedOut(wait, token_)) co_return true;
      // Awaits the same read again, so if it was the read that failed, its error is raised here.
      co_await Receive(token_);
    }
    co_return parser_->status() == kStatusContinue;
  }

  Step<bool> WriteHttpRequestBody(byte_range_t piece, bool) override {
    const std::size_t written = co_await connection_->AsyncWrite(piece, token_);
    // Needed by CanReuseConnection: if the body was cut short, the server would take the next
    // request for the rest of it.
    sent_ += written;
    // The answer's body may be read while the request's is still going out, and then progress in
    // sending counts as well.
    if (standstill_) standstill_->Restart();
    co_return true;
  }

  Step<> ReadReaponseHttpHeaders() override {
    Trace(tracer_, kTraceInfo) << "ReadReaponseHttpHeaders";
    // Parses before it reads, because WaitForContinue may have left the final header, or the start
    // of it, in the buffer.
    while (!ParseHeader(/*stop_at_continue=*/false)) {
      Trace(tracer_, kTraceInfo) << "AsyncRead headers iteration";
      co_await Receive(token_);
      Trace(tracer_, kTraceInfo) << "ParseHttpResponseHeaders ";
    }
  }

  Step<> ReadResponseHttpBody() override {
    const std::optional<std::uint64_t> length = parser_->GetContentLength();
    if (kind_ == ResponseParser::Request::kHead) {
      Trace(tracer_, kTraceInfo) << "Http HEAD: Ignore response body content length "
                                 << length.value_or(0);
    }
    // Then the writer sees neither Begin nor End.
    if (IsResponseDone()) co_return;
    Trace(tracer_, kTraceInfo) << "MoveResultToConsumer remain size " << unread_.size()
                               << " content length " << length.value_or(0);
    if (parser_->IsChunked()) {
      Trace(tracer_, kTraceWarning) << "chunked response. setting download size to 0";
    } else if (!length) {
      Trace(tracer_, kTraceWarning) << "no content length was provided. not a chunked response.";
    }
    // A length of 0 also stands for one the answer doesn't name.
    writer_.Begin(parser_->headers(), length.value_or(0));
    co_await ReadBody(Body::kWanted);
    // Not reached when reading fails or is stopped, as that leaves by an exception.
    writer_.End();
  }

  Step<> ReadAndIgnoreResponseBody() override {
    TraceHeader();
    Trace(tracer_, kTraceInfo) << "ignore response";
    Trace(tracer_, kTraceInfo) << "ReadAndIgnoreResponseBody remain size " << unread_.size();
    // The connection is good for nothing after a body that ends with it, so there is no point in
    // waiting for that.
    const bool is_over = IsResponseDone() || parser_->EndsWithConnection();
    // Only after `is_over` is worked out, since IsResponseDone looks at this flag. From now on
    // ReadResponseHttpBody returns at once.
    closed_ = true;
    if (!is_over) co_await ReadBody(Body::kIgnored);
  }

  void StopTransport() override {}

  std::uint16_t GetStatusCode() const override {
    return parser_->IsHeaderDone() ? parser_->status() : 0;
  }
  const HttpHeaders& GetResponseHeaders() const override { return parser_->headers(); }
  bool HasRequestContent() const override { return head_.contentLength != 0; }
  bool IsHttp2() const override { return false; }
  ip_endpoint_t GetRemoteEndpoint() const override { return connection_->GetRemoteEndpoint(); }
  bool IsExpect100Continue() const override { return head_.expectsContinue; }

  bool CanReuseConnection() const override {
    // Each condition rules out a doubt about where the next answer begins: an unfinished body, a
    // final answer yet to come, a server that will close, bytes beyond the answer's end, a waiting
    // read that would swallow what comes next, or a request body of which, say, 5 of 10 bytes were
    // sent.
    return parser_->IsDone() && !IsInterim() && parser_->IsPersistent() && unread_.empty() &&
           !read_ahead_ && sent_ == head_.contentLength;
  }
  bool HasResponseBegun() const override { return response_begun_; }
  bool IsUntouched() const override { return false; }

 private:
  enum class Body { kWanted, kIgnored };

  bool IsInterim() const { return parser_->IsHeaderDone() && parser_->status() / 100 == 1; }
  bool IsResponseDone() const { return parser_->IsDone() || closed_; }

  // Moves what is unread to the front of the buffer, and gives the room behind it.
  std::span<std::uint8_t> MakeRoom() {
    // With 300 bytes unread and a chunk size of 4096, these move to the front, the buffer grows to
    // at least 4396 and the room is the 4096 bytes from offset 300.
    const std::size_t kept = unread_.size();
    if (unread_.data() != buffer_.data()) std::ranges::copy(unread_, buffer_.begin());
    if (buffer_.size() < kept + chunk_size_) buffer_.resize(kept + chunk_size_);
    // The resize may have moved the storage, so the old view can't be used any more. The copy
    // comes before it for the same reason.
    unread_ = byte_range_t(buffer_).first(kept);
    return std::span(buffer_).subspan(kept, chunk_size_);
  }

  // Adds at least one byte to those that are unread.
  Step<> Receive(CancellationToken token) {
    const std::span<std::uint8_t> room = MakeRoom();
    std::size_t count;
    if (read_ahead_) {
      // The connection allows one read at a time, so one that is still waiting has to be used up
      // before another starts. It is taken out first, which leaves the member empty even if the
      // read fails.
      const Task<Buffer> read = *std::exchange(read_ahead_, std::nullopt);
      const Buffer bytes = co_await read;
      // It fits, because `chunk_size_` changes only at the end of this method and so is what the
      // read was started with.
      std::ranges::copy(bytes, room.begin());
      count = bytes.size();
    } else {
      count = co_await connection_->AsyncRead(room, 1, token);
    }
    unread_ = byte_range_t(buffer_).first(unread_.size() + count);
    response_begun_ = true;
    if (count == chunk_size_ && chunk_size_ < largest_read_) chunk_size_ *= 2;
  }

  // Whether what has come holds the final answer's header. Interim answers are passed over.
  bool ParseHeader(bool stop_at_continue) {
    // A final header stays as it is, so calling this again does no parsing. What follows it in the
    // buffer belongs to the body.
    if (parser_->IsHeaderDone() && !IsInterim()) return true;
    // If a 100 and a 200 came together, the first round parses the 100 and the second the 200.
    // With `stop_at_continue` the loop ends after the 100, which the next call then passes over.
    do {
      if (IsInterim()) {
        if (++interim_answers_ > kMostInterimAnswers) throw ResultCodeException(eUnexpected);
        if (parser_->status() == kStatusContinue && !head_.expectsContinue) {
          Trace(tracer_, kTraceInfo)
              << "got enexpected 100-continue response. wait for next response part.";
        }
        // The next header needs a fresh parser. This ends the old one's headers, and with them
        // references that GetResponseHeaders gave out.
        parser_.emplace(tracer_, kind_);
      }
      // The view is of const bytes, so the writable address is found through its offset. PutHeader
      // moves the view's start past what it took: if that was 380 of 500 bytes, 380 are wiped and
      // 120 stay unread.
      std::uint8_t* const header = buffer_.data() + (unread_.data() - buffer_.data());
      parser_->PutHeader(unread_);
      platform::SecureWipe(header, unread_.data() - header);  // it may have set cookies
      if (!parser_->IsHeaderDone()) return false;
      TraceHeader();
    } while (IsInterim() && !(stop_at_continue && parser_->status() == kStatusContinue));
    return true;
  }

  Step<> ReadBody(Body body) {
    // The time limit stops this source and not `token_`, so that the handler below can tell a
    // timeout from a stop by the caller.
    const CancellationSource reads(token_);
    for (;;) {
      // Pieces are taken until there are no more, and each is dealt with before Receive, which
      // moves and overwrites the buffer.
      for (byte_range_t piece; !(piece = parser_->PutBody(unread_)).empty();) {
        if (body == Body::kIgnored) {
          Trace(tracer_, kTraceInfo) << "< ignore body " << piece.size();
          continue;
        }
        Trace(tracer_, kTraceDebug) << "< " << piece.size() << " " << writer_.Shown(piece);
        co_await writer_.Write(piece);
      }
      Trace(tracer_, kTraceInfo) << "beast parser isdone " << parser_->IsDone();
      // Asked before reading, since the whole body may have come with the header. Another read
      // would then wait for bytes that nobody sends.
      if (parser_->IsDone()) break;

      Trace(tracer_, kTraceInfo) << (body == Body::kWanted ? "ReadResponseHttpBody"
                                                           : "AsyncReadBody iteration ");
      // Starts anew before each read, so the limit is on a standstill and not on the whole body:
      // at 30 seconds, one that brings something every 20 gets through.
      if (standstill_) {
        standstill_->Restart();
      } else if (timeout_) {
        standstill_.emplace(*io_, tracer_, reads, *timeout_);
      }
      try {
        co_await Receive(reads.GetToken());
      } catch (const network_services::BoostErrorCodeException& failure) {
        // The end of the stream completes only a body that has no other mark of its end. In any
        // other case a part is missing, and the failure is passed on.
        if (failure.error_code() != boost::asio::error::eof || !parser_->EndsWithConnection())
          throw;
        Trace(tracer_, kTraceInfo) << "Server closed connection. end of file";
        closed_ = true;
        break;
      } catch (const ResultCodeException&) {
        // When the time limit stopped the read, the failure says eCancelled, although the caller
        // cancelled nothing.
        if (IsTimedOut(reads, token_)) throw ResultCodeException(eTimeout);
        throw;
      }
    }
  }

  void TraceHeader() const {
    Trace(tracer_, kTraceInfo) << "< Http status " << parser_->status();
    for (const HttpHeaderItem& header : parser_->headers()) {
      Trace line(tracer_, kTraceInfo);
      // Without a stream this level isn't traced, and the other headers needn't be gone through.
      if (!line.stream()) return;
      *line.stream() << "< Header: '" << header.Name << "' : '"
                     << MaskedValue{header.Name, header.Value} << "'";
    }
  }

  // The constructor relies on the order of these members: the head and the parser are made with
  // the tracer, and the parser also with `kind_`.
  const ObjectPtr<ITracer> tracer_;
  const CancellationToken token_;
  const std::shared_ptr<IIoContextProvider> io_;
  const std::shared_ptr<TcpSocket> connection_;
  const std::optional<std::uint64_t> timeout_;
  const std::uint32_t largest_read_;
  // The room that one read is offered. Without a set size it can grow: if a read of 64 KiB comes
  // back full, the next may bring 128 KiB, and there it stays.
  std::uint32_t chunk_size_;
  const ResponseParser::Request kind_;
  const RequestHead head_;
  BodyWriter writer_;
  std::optional<ResponseParser> parser_;

  Buffer buffer_;
  byte_range_t unread_;  // in the buffer
  std::optional<Task<Buffer>> read_ahead_;
  std::uint64_t sent_ = 0;             // of the body
  std::optional<Timeout> standstill_;  // while the answer's body is read
  int interim_answers_ = 0;
  // Turns true with the first bytes received, even if they belong to an interim answer.
  bool response_begun_ = false;
  bool closed_ = false;  // a body that ends with the connection is over, or a body is ignored
};

}  // namespace

ObjectPtr<IHttpTransport> CreateHttp1Transport(const TransportSettings& settings,
                                               std::shared_ptr<TcpSocket> connection,
                                               Http1Route route) {
  return Object<BoostBeastHttpTransport>::New(settings, std::move(connection), route);
}

}  // namespace network_casablanca
