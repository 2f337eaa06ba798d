/*
 * Runs many requests over one connection with two coroutines, a read loop and a write loop, and an
 * nghttp2 session between them. SetConnection starts both; NewStream and WriteHttpRequestBody
 * queue output and make sure that the write loop runs. What the read loop parses comes back
 * through FindStream, TakeDataChunk and OnStreamClosed, which change the Http2Stream and wake the
 * coroutine that waits on it. A failure of one stream stays with that stream, while the first
 * failure of the session reaches every unfinished one through Stop. Each request ends with
 * StreamDone.
 */
#include "network_services/asio_client/http2/http2_router.h"

#include <algorithm>

#include "network_services/asio_client/http2/http2_session.h"
#include "network_services/asio_client/http2/nghttp_error.h"
#include "network_services/http/result_codes.h"
#include "network_services/socket/boost_error.h"
#include "network_services/socket/trace_prefix.h"
#include "oxu/runtime/sync/insist.h"
#include "oxu/runtime/trace/boundary.h"
#include "oxu/runtime/trace/prefix_tracer.h"

namespace network_casablanca {

using namespace oxu;
using network_services::NgHttpErrorCodeException;
using network_services::http_client::HttpsResultCodeWithText;

namespace {

constexpr std::uint32_t kDefaultReadChunkSize = 100000;

// Makes the exception without throwing it, as Stop hands the same one to every unfinished stream.
std::exception_ptr MakeRouterFailure(result_t result, std::int32_t error = 0,
                                     SourcePosition at = SourcePosition::Here()) {
  return std::make_exception_ptr(NgHttpErrorCodeException(result, error, at));
}

// What a failure says of the libraries below, for the trace.
struct LibraryErrors {
  const std::exception_ptr& failure;

  // Rethrowing is the way to learn the type behind an exception_ptr. A stream closed with
  // NGHTTP2_REFUSED_STREAM, which is 7, gives " ng 7 boost 0"; a failure of any other type gives
  // two zeros.
  friend TraceStream& operator<<(TraceStream& stream, LibraryErrors errors) {
    std::int32_t nghttp = 0, socket = 0;
    try {
      std::rethrow_exception(errors.failure);
    } catch (const NgHttpErrorCodeException& error) {
      nghttp = error.error_code();
    } catch (const network_services::BoostErrorCodeException& error) {
      socket = error.error_code().value();
    } catch (...) {
    }
    return stream << " ng " << nghttp << " boost " << socket;
  }
};

// Goes on after Http2Router::Wake.
class NextChange : public std::suspend_always {
 public:
  explicit NextChange(std::coroutine_handle<>& waiter) : waiter_(waiter) {}
  // The slot, a stream's reader or writer, holds one coroutine. A second one waiting on the same
  // slot would overwrite the first, which would then never go on. Wake doesn't say what has
  // changed, so the waiting is done in loops that test their condition again.
  void await_suspend(std::coroutine_handle<> waiter) { waiter_ = waiter; }

 private:
  std::coroutine_handle<>& waiter_;
};

void RaiseFailure(const Http2Stream& stream) {
  if (stream.failure) std::rethrow_exception(stream.failure);
}

}  // namespace

Http2Router::Http2Router(TracerRef tracer, std::shared_ptr<IIoContextProvider> io,
                         string_view_t host, std::uint16_t port, std::uint32_t read_chunk_size)
    : tracer_(MakePrefixTracer(network_services::MakeObjectTracePrefix("http2d", this), tracer)),
      io_(std::move(io)),
      host_(host),
      port_(port),
      read_chunk_size_(read_chunk_size ? read_chunk_size : kDefaultReadChunkSize),
      session_(std::make_unique<Http2Session>(tracer_, *this)),
      connect_finished_(*io_) {
  Trace(tracer_, kTraceInfo) << "Http2Router for " << host_ << ":" << port_;
  // Nothing is written yet; the write loop starts with SetConnection.
  session_->SubmitSettings();
}

Http2Router::~Http2Router() {
  Trace(tracer_, kTraceInfo) << "~Http2Router {";
  stop_.RequestStop();
  Trace(tracer_, kTraceInfo) << "~Http2Router }";
}

void Http2Router::SetConnection(std::shared_ptr<TcpSocket> connection) {
  Trace(tracer_, kTraceInfo) << "SetConnection " << connection.get();
  // A router has one connection in its life, so a second one is closed as well.
  if (connection_ || stop_.IsStopRequested()) return connection->Close();
  connection_ = std::move(connection);
  StartWriteTask();
  // The write loop waits for this task when the server hangs up, so it has to be set before the
  // first write can fail. The loop's ResumeOn at its start leaves time for that.
  read_task_ = ReadAllPendingData();
}

void Http2Router::Http2ConnectionIsNotSupported() {
  Trace(tracer_, kTraceWarning) << "Http2ConnectionIsNotSupported";
  // No stop is requested here. NewStream refuses all the same, since there is no connection, and
  // raises this status.
  status_ = eNotSupported;
  connect_finished_.Set(false);
}

void Http2Router::OnSessionError(result_t result, SourcePosition at) {
  FailSession(MakeRouterFailure(result, 0, at));
}

void Http2Router::FailSession(std::exception_ptr failure) {
  // The first cause counts: whatever was under way then fails as well.
  if (stop_.IsStopRequested()) {
    Trace(tracer_, kTraceInfo) << "Cancelled";
    return;
  }
  // Set before Stop, which ends the waiting for the connection: whoever goes on then reads the
  // status to tell success from failure.
  status_ = ResultOf(failure);
  Trace(tracer_, kTraceError) << "OnSessionError " << HttpsResultCodeWithText(status_);
  Stop(failure);
}

// The map is emptied before any stream is touched, so FindStream finds nothing from here on and
// StreamDone returns false. A stream whose answer is complete gets no failure, but is woken too,
// so that an upload still waiting sees `closed` and ends.
void Http2Router::Stop(const std::exception_ptr& failure) {
  stop_.RequestStop();
  if (connection_) connection_->Close();
  for (const auto& [id, stream] : std::exchange(streams_, {})) {
    stream->closed = true;
    if (!stream->end_received) FailStream(*stream, failure);
    Wake(*stream);
  }
  connect_finished_.Set(true);
}

// If the router has stopped already, the earlier cause stays in status_. No write loop starts
// after the stop, so the tasks awaited here are the last ones. Their failures are caught so that
// one of them doesn't cut the wait for the others short.
Task<> Http2Router::CloseHttp2Session() {
  const auto self = shared_from_this();
  Trace(tracer_, kTraceInfo) << "CloseHttp2Session";
  if (!stop_.IsStopRequested()) {
    status_ = eCancelled;
    Stop(MakeRouterFailure(eCancelled));
  }
  if (write_task_) co_await CatchFailure(*write_task_);
  if (read_task_) co_await CatchFailure(*read_task_);
  if (watchdog_) co_await CatchFailure(watchdog_->task);
}

void Http2Router::OnSettings() {
  // The server may send settings again, and those must not replace a later status such as a
  // failure.
  if (status_ == eNotInitialized) status_ = sOk;
  connect_finished_.Set(true);
  // New settings can enlarge the windows of open streams, and uploads that had run out of window
  // can then go on.
  ResumeUploads();
}

bool Http2Router::TakesRequests() const {
  return !retired_ && !stop_.IsStopRequested() && session_->TakesRequests();
}

std::uint32_t Http2Router::GetMostStreams() const { return session_->GetMostStreams(); }

std::shared_ptr<Http2Stream> Http2Router::NewStream(const HttpHeaders& headers, bool has_body,
                                                    IHttp2StreamCallbacks& callbacks,
                                                    const CancellationToken& token) {
  // Before SetConnection this raises eNotInitialized or eNotSupported, after a stop its cause.
  if (!connection_ || stop_.IsStopRequested()) {
    std::rethrow_exception(MakeRouterFailure(status_));
  }
  if (token.IsStopRequested()) ThrowCheckResultFailed(eCancelled);
  // The same code with which a server refuses a stream that it hasn't processed: nothing of this
  // request has been sent.
  if (!TakesRequests()) throw NgHttpErrorCodeException(eUnexpected, NGHTTP2_REFUSED_STREAM);

  const auto stream = std::make_shared<Http2Stream>();
  stream->callbacks = &callbacks;
  stream->id = session_->SubmitRequest(headers, has_body);
  // The request goes out now, so its answer has to find a stream.
  Insist([&] {
    streams_.emplace(stream->id, stream);
    // The stop may come on any thread.
    stream->cancellation.emplace(token, [router = weak_from_this(), io = io_, id = stream->id] {
      RunOn(*io, [router, id]() -> Step<> {
        // The callback has a weak pointer and an id, so it doesn't keep the router alive, and it
        // does nothing when the stream is gone by the time it runs.
        if (const auto self = router.lock()) self->CancelStream(id, eCancelled);
        co_return;
      });
    });
  });
  Trace(tracer_, kTraceInfo) << "New http2 stream [" << stream->id << "] callbacks " << &callbacks;
  StartWriteTask();
  return stream;
}

Step<> Http2Router::WriteHttpRequestBody(Http2Stream& stream, byte_range_t chunk, bool is_last) {
  Trace(tracer_, kTraceInfo) << "WriteHttpRequestBody for stream [" << stream.id << "] of size "
                             << chunk.size() << " isLast " << is_last;
  stream.outgoing.insert(stream.outgoing.end(), chunk.begin(), chunk.end());
  stream.outgoing_is_last = is_last;
  // A closed stream has nothing to resume, and the loop below then ends at once. That raises
  // nothing if the answer was complete.
  if (!stream.closed) session_->ResumeData(stream.id);
  StartWriteTask();
  while (stream.HasFrame() && !stream.closed && !stream.failure) {
    co_await NextChange(stream.writer);
  }
  // The watchdog measures from here on, not from before the upload.
  stream.last_data = Deadline::Clock::now();
  RaiseFailure(stream);
}

void Http2Router::ResumeUploads() {
  for (const auto& [id, stream] : streams_) {
    if (stream->HasFrame()) session_->ResumeData(id);
  }
}

Step<> Http2Router::ReadReaponseHttpHeaders(Http2Stream& stream) {
  Trace(tracer_, kTraceInfo) << "ReadReaponseHttpHeaders for stream [" << stream.id << "]";
  while (!stream.header_done && !stream.failure) co_await NextChange(stream.reader);
  // A later failure is the body's, however soon it has come.
  if (!stream.header_done) RaiseFailure(stream);
}

// While a held part is being delivered the read loop can add to `held`, hence the loop. If 5000
// bytes arrive during the delivery of 30000, the next round delivers them. Nothing is awaited
// between finding `held` empty and the switch to kDelivered, so no chunk is lost or overtakes
// another.
Step<> Http2Router::ReadResponseHttpBody(Http2Stream& stream,
                                         std::optional<std::uint64_t> timeout) {
  Trace(tracer_, kTraceInfo) << "ReadResponseHttpBody for stream [" << stream.id << "]";
  while (!stream.held.empty() && !stream.failure) {
    const std::vector<std::uint8_t> held = std::exchange(stream.held, {});
    co_await Deliver(stream, held);
  }
  stream.data = Http2Stream::Data::kDelivered;
  stream.timeout = timeout;
  co_await AwaitEnd(stream);
}

Step<> Http2Router::ReadAndIgnoreResponseBody(Http2Stream& stream,
                                              std::optional<std::uint64_t> timeout) {
  Trace(tracer_, kTraceInfo) << "ReadAndIgnoreResponseBody for stream [" << stream.id << "]";
  stream.data = Http2Stream::Data::kIgnored;
  // Chunks that come later are dropped in TakeDataChunk, but still count as a sign of life for the
  // timeout.
  stream.held = {};
  stream.timeout = timeout;
  co_await AwaitEnd(stream);
}

// Ends only when no delivery is running either, even after a failure: the callback may still be
// using the chunk and the caller's objects.
Step<> Http2Router::AwaitEnd(Http2Stream& stream) {
  const auto is_over = [&] { return stream.end_received || stream.failure; };
  stream.last_data = Deadline::Clock::now();
  if (stream.timeout && !is_over()) StartWatchdog(*stream.timeout);
  while (!is_over() || stream.delivering) co_await NextChange(stream.reader);
  RaiseFailure(stream);
}

// The caller needs a shared_ptr of its own to the stream, because erasing drops the router's and
// the stream is used after that. After Stop the map is empty, and there is nothing left to reset.
bool Http2Router::StreamDone(Http2Stream& stream) {
  Trace(tracer_, kTraceInfo) << "StreamDone " << stream.id;
  stream.cancellation.reset();
  if (streams_.erase(stream.id) == 0) return false;
  Trace(tracer_, kTraceInfo) << "Removed stream [" << stream.id << "]";
  ResetStream(stream);
  return true;
}

Http2Stream* Http2Router::FindStream(std::int32_t id) {
  const auto found = streams_.find(id);
  if (found != streams_.end()) return found->second.get();
  // Id 0 is the connection itself in HTTP/2, so not finding it is no news.
  if (id != 0) Trace(tracer_, kTraceDebug) << "cant find stream [" << id << "]";
  return nullptr;
}

// Without a reader yet the chunk is copied to `held`, up to kWindowSize in all; one byte more
// fails the stream. With a reader it isn't copied: returning false pauses the parser until
// ProcessReceivedData has delivered it. For a stream that has failed or is ignored it is dropped.
bool Http2Router::TakeDataChunk(Http2Stream& stream, byte_range_t chunk) {
  stream.last_data = Deadline::Clock::now();
  if (stream.failure || stream.data == Http2Stream::Data::kIgnored) return true;
  if (stream.data == Http2Stream::Data::kDelivered) {
    pending_chunk_ = {streams_.at(stream.id), chunk};
    return false;
  }
  // To pause the parser for it would stall every other stream, and this one's own upload.
  if (stream.held.size() + chunk.size() > Http2Session::kWindowSize) {
    AbortStream(stream, MakeRouterFailure(eUnexpected, NGHTTP2_FLOW_CONTROL_ERROR));
  } else {
    stream.held.insert(stream.held.end(), chunk.begin(), chunk.end());
  }
  return true;
}

Step<> Http2Router::Deliver(Http2Stream& stream, byte_range_t chunk) {
  stream.delivering = true;
  try {
    co_await stream.callbacks->OnDataChunkReceive(chunk);
  } catch (...) {
    // What the callback throws ends this stream alone and reaches its reader through AwaitEnd; the
    // read loop goes on with the others.
    AbortStream(stream, std::current_exception());
  }
  stream.delivering = false;
  stream.last_data = Deadline::Clock::now();
  // A reader woken by the failure itself may have found `delivering` still set and gone back to
  // waiting, so it needs this second call.
  if (stream.failure) Wake(stream);
}

// A close before the end of the answer is a failure whatever the code, even with 0 for "no error".
// `closed` is set first, so a later ResetStream sends nothing.
void Http2Router::OnStreamClosed(Http2Stream& stream, std::uint32_t error_code) {
  stream.closed = true;
  // So nghttp2 also closes what is later than the last stream that a GOAWAY names.
  if (error_code == NGHTTP2_REFUSED_STREAM) stream.untouched = true;
  if (error_code == NGHTTP2_HTTP_1_1_REQUIRED) stream.untouched = wants_http1_ = true;
  stream.callbacks->OnStreamClosed(error_code);
  // A whole answer counts, whatever the server says of the rest of the request.
  if (!stream.end_received) {
    Trace(tracer_, kTraceError) << "Got unexpected stream closed for stream [" << stream.id << "]";
    FailStream(stream, MakeRouterFailure(eUnexpected, error_code));
  }
  Wake(stream);
}

void Http2Router::FailStream(Http2Stream& stream, std::exception_ptr failure) {
  // The first failure stays; what follows from it, such as the reset, doesn't hide it.
  if (stream.failure) return;
  Trace(tracer_, kTraceError) << "SetStreamException for [" << stream.id << "] "
                              << HttpsResultCodeWithText(ResultOf(failure))
                              << LibraryErrors{failure};
  stream.failure = std::move(failure);
  Wake(stream);
}

// In a turn of its own: this is called from inside nghttp2, which must not be entered again.
void Http2Router::Wake(Http2Stream& stream) {
  for (std::coroutine_handle<>* const waiter : {&stream.reader, &stream.writer}) {
    if (!*waiter) continue;
    // The slot is cleared at once, not when the coroutine runs. A second Wake before that finds it
    // empty and can't resume the same coroutine twice.
    io_->GetWeakScheduler()->schedule(
        [](void* waiter) { std::coroutine_handle<>::from_address(waiter).resume(); },
        std::exchange(*waiter, nullptr).address());
  }
}

void Http2Router::AbortStream(Http2Stream& stream, std::exception_ptr failure) {
  ResetStream(stream);
  FailStream(stream, std::move(failure));
}

// May be called repeatedly, as only the first call finds the stream open. That call retires the
// router even when no reset is sent.
void Http2Router::ResetStream(Http2Stream& stream) {
  if (std::exchange(stream.closed, true)) return;
  retired_ = true;
  // After the whole answer the rest of a body ends with the connection: a reset is an offence to
  // Tomcat, which would close it on all others.
  if (stream.end_received) return;
  session_->SubmitReset(stream.id);
  StartWriteTask();
}

void Http2Router::CancelStream(std::int32_t id, result_t reason) {
  Trace(tracer_, kTraceInfo) << "Cancel stream " << id;
  if (Http2Stream* const stream = FindStream(id)) AbortStream(*stream, MakeRouterFailure(reason));
}

// Can be called after anything that may have queued output. A running loop asks the session for
// more after every write, and nothing is awaited between its finding none and clearing writing_,
// so no output is left behind.
void Http2Router::StartWriteTask() {
  if (writing_) {
    Trace(tracer_, kTraceDebug) << "Write task is running already";
  } else if (stop_.IsStopRequested()) {
    Trace(tracer_, kTraceInfo) << "Write task is not started: m_stopping is set";
  } else if (!session_->WantsToWrite()) {
    Trace(tracer_, kTraceDebug) << "Write task is not started: nghttp2_session_want_write = 0";
  } else {
    Insist([this] { write_task_ = WriteAllPendingData(); });
    // Set after the call, which is right only because the coroutine suspends at its start. If it
    // ran through at once, its own `writing_ = false` would come first and no write would ever
    // start again.
    writing_ = true;
  }
}

Task<> Http2Router::WriteAllPendingData() {
  const auto self = shared_from_this();
  const CancellationToken stop = stop_.GetToken();
  Trace(tracer_, kTraceDebug) << "WriteAllPendingData started";
  std::exception_ptr failure;
  try {
    // What the requests that are ready to run have to send then leaves in the same write.
    co_await ResumeOn(*io_);
    while (!stop.IsStopRequested()) {
      // Fills the buffer anew each round; an empty one means that the session has nothing to send
      // for now.
      session_->Send(write_buffer_);
      if (write_buffer_.empty()) break;
      const std::size_t written = co_await connection_->AsyncWrite(write_buffer_, stop);
      Trace(tracer_, kTraceDebug) << "nghttp2_session_want_write: " << session_->WantsToWrite()
                                  << " writed " << written;
    }
    // nghttp2 has given the connection up, and has told the server why.
    if (!session_->WantsToRead()) OnSessionError(eUnexpected);
  } catch (...) {
    if (!stop.IsStopRequested()) TraceCurrentException(tracer_, nullptr);
    // A handler can't contain co_await, so the failure is kept for the wait below.
    failure = std::current_exception();
  }
  if (failure) {
    // Who has hung up may have answered before: the read loop hears all of that, and then the end.
    // Nothing is written meanwhile, as a second write would never end.
    retired_ = true;
    const bool hung_up = ResultOf(failure) == network_services::eUnexpectedNetworkError;
    if (hung_up) co_await CatchFailure(*read_task_);
    // After a hang-up the read loop has usually failed the session itself, and this then only
    // traces. It counts when that loop ended without doing so because writing_ was set.
    FailSession(failure);
  }
  Trace(tracer_, kTraceDebug) << "WriteAllPendingData ended";
  // Comes last: until here StartWriteTask starts no second loop, not even during the wait for the
  // read loop.
  writing_ = false;
}

// Also runs while there is no stream, and so notices when the server hangs up.
Task<> Http2Router::ReadAllPendingData() {
  const auto self = shared_from_this();
  const CancellationToken stop = stop_.GetToken();
  Trace(tracer_, kTraceInfo) << "ReadAllPendingData started";
  try {
    // Pending chunks point into this buffer.
    std::vector<std::uint8_t> buffer(read_chunk_size_);
    while (!stop.IsStopRequested() && session_->WantsToRead()) {
      Trace(tracer_, kTraceDebug) << "ReadAllPendingData iteration";
      const std::size_t count = co_await connection_->AsyncRead(buffer, 1, stop);
      // Awaited before the next read overwrites the buffer. A slow callback therefore holds up
      // reading for all streams.
      co_await ProcessReceivedData(byte_range_t(buffer).first(count));
      // Parsing can itself queue output, such as acknowledgements and window updates.
      if (session_->WantsToWrite()) StartWriteTask();
    }
    Trace(tracer_, kTraceDebug) << "ReadAllPendingData: want read: false";
    if (!writing_) OnSessionError(eUnexpected);  // else the write loop does, when it is through
  } catch (...) {
    if (!stop.IsStopRequested()) TraceCurrentException(tracer_, nullptr);
    FailSession(std::current_exception());
  }
}

Step<> Http2Router::ProcessReceivedData(byte_range_t received) {
  // The parser takes all there is unless it pauses on a chunk, and must then be called again even
  // without bytes, to finish the frame.
  while (!stop_.IsStopRequested()) {
    session_->Receive(received);
    if (!pending_chunk_) break;
    // Taken out before the delivery, so the slot is free for the next pause. The copy also keeps
    // the stream alive if StreamDone removes it meanwhile.
    const PendingChunk chunk = *std::exchange(pending_chunk_, std::nullopt);
    Trace(tracer_, kTraceDebug) << " Got pending data chunk of size  " << chunk.bytes.size();
    Trace(tracer_, kTraceDebug) << "remain bytes to process " << received.size();
    co_await Deliver(*chunk.stream, chunk.bytes);
  }
}

// One serves all streams, at the pace of the shortest limit so far.
void Http2Router::StartWatchdog(std::uint64_t period) {
  // With a period of 30000 ms running, a request for 60000 keeps it, while one for 10000 stops it
  // and starts a faster one. Zero is raised to 1.
  period = std::max<std::uint64_t>(period, 1);
  if (watchdog_ && watchdog_->period <= period) return;
  if (watchdog_) watchdog_->stop.RequestStop();
  const CancellationSource stop(stop_.GetToken());
  const auto fire = [self = shared_from_this()] { self->OnWatchDogFired(); };
  watchdog_ = {period, stop, StartWatchdogTimer(*io_, tracer_, period, fire, stop.GetToken())};
}

void Http2Router::OnWatchDogFired() {
  Trace(tracer_, kTraceDebug) << "OnWatchDogFired";
  const auto now = Deadline::Clock::now();
  // Cancelling in the loop is possible because it doesn't erase from the map: Wake only schedules
  // the reader, which calls StreamDone in a later turn at the earliest.
  for (const auto& [id, stream] : streams_) {
    if (!stream->timeout || stream->end_received || stream->failure) continue;
    const std::uint64_t elapsed =
        std::chrono::ceil<std::chrono::milliseconds>(now - stream->last_data).count();
    // The time is rounded up to whole milliseconds and has to exceed the limit: at 30000, exactly
    // 30000 ms pass and 30000.4 ms count as 30001 and fail. Data just after one check can delay
    // the finding until the second check from then.
    if (elapsed <= *stream->timeout) continue;
    Trace(tracer_, kTraceInfo) << "Slow transfer is detected for stream [" << id
                               << "]: no read last " << elapsed / 1000 << " s / timeout "
                               << *stream->timeout / 1000 << " s";
    CancelStream(id, eTimeout);
  }
}

}  // namespace network_casablanca
