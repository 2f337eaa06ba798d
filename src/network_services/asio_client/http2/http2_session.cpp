#include "network_services/asio_client/http2/http2_session.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>

#include "network_services/asio_client/http2/nghttp_error.h"
#include "platform/memory/wiped_blocks.h"

namespace network_casablanca {

using namespace oxu;
using network_services::NgHttpErrorCodeException;
using network_services::NgHttpErrorName;

namespace {

constexpr std::uint32_t kMaxConcurrentStreams = 500;
// Of all header blocks of a stream, with 32 bytes for each field as the protocol counts them.
constexpr std::size_t kHeaderLimit = 256 << 10;
constexpr std::size_t kFieldOverhead = 32;
// Of DATA, where a frame has to fit into what is left of a window. Tomcat takes a few smaller ones
// in a row for an attack.
constexpr std::uint32_t kSmallestPart = 1024;

std::string_view FrameTypeName(std::uint8_t type) {
  static constexpr std::string_view kNames[] = {
      "DATA",   "HEADERS",       "PRIORITY",     "RST_STREAM", "SETTINGS", "PUSH_PROMISE", "PING",
      "GOAWAY", "WINDOW_UPDATE", "CONTINUATION", "ALTSVC",     "",         "ORIGIN"};
  return type < std::size(kNames) ? kNames[type] : "";
}

std::string_view AsText(const std::uint8_t* text, std::size_t length) {
  return {reinterpret_cast<const char*>(text), length};
}

std::string_view Trimmed(std::string_view value) {
  const std::size_t begin = value.find_first_not_of(" \t");
  if (begin == value.npos) return {};
  return value.substr(begin, value.find_last_not_of(" \t") + 1 - begin);
}

// For the library to copy: it writes nothing there.
std::uint8_t* AsBytes(const string_t& text) {
  return reinterpret_cast<std::uint8_t*>(const_cast<char*>(text.data()));
}

bool EndsHeaders(const nghttp2_frame_hd& frame) {
  return frame.type == NGHTTP2_HEADERS && (frame.flags & NGHTTP2_FLAG_END_HEADERS);
}

bool EndsStream(const nghttp2_frame_hd& frame) {
  return (frame.type == NGHTTP2_HEADERS || frame.type == NGHTTP2_DATA) &&
         (frame.flags & NGHTTP2_FLAG_END_STREAM);
}

std::exception_ptr MakeFailure(result_t result, SourcePosition at = SourcePosition::Here()) {
  return std::make_exception_ptr(NgHttpErrorCodeException(result, 0, at));
}

}  // namespace

template <auto Member, class... Arguments>
int Http2Session::Call(void* session, Arguments... arguments) {
  auto& self = *static_cast<Http2Session*>(session);
  try {
    return (self.*Member)(arguments...);
  } catch (...) {
    self.failure_ = std::current_exception();
    return NGHTTP2_ERR_CALLBACK_FAILURE;
  }
}

Http2Session::Http2Session(TracerRef tracer, Http2Router& router)
    : tracer_(tracer), router_(router) {
  using Self = Http2Session;
  nghttp2_session_callbacks* callbacks = nullptr;
  Check(nghttp2_session_callbacks_new(&callbacks), "nghttp2_session_callbacks_new");
  nghttp2_session_callbacks_set_on_frame_recv_callback(callbacks, [](auto*, auto frame, auto self) {
    return Call<&Self::OnFrameReceived>(self, frame);
  });
  nghttp2_session_callbacks_set_on_data_chunk_recv_callback(
      callbacks, [](auto*, auto flags, auto id, auto data, auto size, auto self) {
        return Call<&Self::OnDataChunkReceive>(self, flags, id, byte_range_t(data, data + size));
      });
  nghttp2_session_callbacks_set_on_frame_send_callback(callbacks, [](auto*, auto frame, auto self) {
    return Call<&Self::OnFrameSend>(self, frame);
  });
  nghttp2_session_callbacks_set_on_frame_not_send_callback(
      callbacks,
      [](auto*, auto frame, auto, auto self) { return Call<&Self::OnFrameNotSend>(self, frame); });
  nghttp2_session_callbacks_set_on_stream_close_callback(
      callbacks, [](auto*, auto id, auto error, auto self) {
        return Call<&Self::OnStreamClosed>(self, id, error);
      });
  nghttp2_session_callbacks_set_on_header_callback(
      callbacks,
      [](auto*, auto frame, auto name, auto name_size, auto value, auto size, auto, auto self) {
        return Call<&Self::OnHeader>(self, frame, AsText(name, name_size), AsText(value, size));
      });
  nghttp2_session_callbacks_set_on_invalid_header_callback(
      callbacks, [](auto*, auto frame, auto name, auto size, auto, auto, auto, auto self) {
        return Call<&Self::OnInvalidHeader>(self, frame->hd.stream_id, AsText(name, size));
      });
  nghttp2_session_callbacks_set_error_callback2(
      callbacks, [](auto*, auto error, auto message, auto size, auto self) {
        return Call<&Self::OnErrorCallback>(self, error, std::string_view(message, size));
      });

  // What it copies may be cookies and credentials.
  nghttp2_mem memory{
      nullptr, [](auto size, auto*) { return std::malloc(size); },
      [](auto* block, auto*) { platform::FreeWiped(block); },
      [](auto count, auto size, auto*) { return std::calloc(count, size); },
      [](auto* block, auto size, auto*) { return platform::ReallocateWiped(block, size); }};
  // Servers do put blanks around the values of their headers.
  nghttp2_option* option = nullptr;
  int result = nghttp2_option_new(&option);
  nghttp2_session* session = nullptr;
  if (result == 0) {
    nghttp2_option_set_no_rfc9113_leading_and_trailing_ws_validation(option, 1);
    result = nghttp2_session_client_new3(&session, callbacks, this, option, &memory);
    nghttp2_option_del(option);
  }
  nghttp2_session_callbacks_del(callbacks);
  Check(result, "nghttp2_session_client_new");
  session_.reset(session);
}

void Http2Session::Check(int result, const char* what) const {
  if (result == 0) return;
  Trace(tracer_, kTraceError) << "Could not " << what << ": " << result << " "
                              << nghttp2_strerror(result);
  ThrowCheckResultFailed(eUnspecified);
}

void Http2Session::SubmitSettings() {
  Trace(tracer_, kTraceInfo) << "SubmitSettings";
  const nghttp2_settings_entry settings[] = {
      {NGHTTP2_SETTINGS_MAX_CONCURRENT_STREAMS, kMaxConcurrentStreams},
      {NGHTTP2_SETTINGS_INITIAL_WINDOW_SIZE, kWindowSize}};
  Check(nghttp2_submit_settings(session_.get(), NGHTTP2_FLAG_NONE, settings, std::size(settings)),
        "submit SETTINGS");
  // No setting reaches the window of the connection, which would hold every stream to 64 KiB.
  Check(nghttp2_session_set_local_window_size(session_.get(), NGHTTP2_FLAG_NONE, 0, kWindowSize),
        "submit WINDOW_UPDATE");
}

std::int32_t Http2Session::SubmitRequest(const HttpHeaders& headers, bool has_body) {
  std::vector<nghttp2_nv> fields;
  fields.reserve(headers.size());
  for (const auto& [name, value] : headers) {
    fields.push_back({AsBytes(name), AsBytes(value), name.size(), value.size(), 0});
  }
  nghttp2_data_provider body{};
  body.read_callback = [](auto*, auto id, auto room, auto size, auto flags, auto*,
                          auto self) -> ssize_t {
    return Call<&Http2Session::OnDataSourceReadCallback>(self, id, std::span(room, size), flags);
  };
  // No DATA frame leaves while a window is 0, not even the empty one that would end a request
  // without a body. Without a provider its header frame ends it.
  const std::int32_t id = nghttp2_submit_request(
      session_.get(), nullptr, fields.data(), fields.size(), has_body ? &body : nullptr, nullptr);
  if (id < 0) ThrowCheckFailedWithMessage(nghttp2_strerror(id));
  return id;
}

void Http2Session::SubmitReset(std::int32_t id) {
  const int result =
      nghttp2_submit_rst_stream(session_.get(), NGHTTP2_FLAG_NONE, id, NGHTTP2_STREAM_CLOSED);
  Trace(tracer_, kTraceDebug) << "nghttp2_submit_rst_stream [" << id << "] : " << result;
}

void Http2Session::ResumeData(std::int32_t id) {
  // It also fails when the library hasn't asked for data yet, which it then still will.
  if (nghttp2_session_resume_data(session_.get(), id) == NGHTTP2_ERR_NOMEM) throw std::bad_alloc();
}

std::uint32_t Http2Session::GetMostStreams() const {
  return nghttp2_session_get_remote_settings(session_.get(),
                                             NGHTTP2_SETTINGS_MAX_CONCURRENT_STREAMS);
}

bool Http2Session::TakesRequests() const {
  return nghttp2_session_check_request_allowed(session_.get());
}

void Http2Session::Send(std::vector<std::uint8_t>& buffer) {
  buffer.clear();
  for (;;) {
    const std::uint8_t* data = nullptr;
    const ssize_t size = nghttp2_session_mem_send(session_.get(), &data);
    if (failure_) std::rethrow_exception(failure_);
    if (size < 0) ThrowCheckFailedWithMessage("unexpected error from nghttp2_session_mem_send");
    if (size == 0) break;
    Trace(tracer_, kTraceInfo) << "WriteData: nghttp2_session_mem_send: " << size;
    buffer.insert(buffer.end(), data, data + size);
  }
  if (buffer.empty()) Trace(tracer_, kTraceInfo) << "WriteData: no data to send";
}

void Http2Session::Receive(byte_range_t& bytes) {
  Trace(tracer_, kTraceDebug) << " put to parser " << bytes.size();
  const ssize_t taken = nghttp2_session_mem_recv(session_.get(), bytes.data(), bytes.size());
  if (failure_) std::rethrow_exception(failure_);
  if (taken < 0) throw NgHttpErrorCodeException(eUnexpected, taken);
  Trace(tracer_, kTraceDebug) << " processed " << taken;
  bytes.remove_prefix(taken);
}

int Http2Session::OnFrameReceived(const nghttp2_frame* frame) {
  const nghttp2_frame_hd& head = frame->hd;
  Trace(tracer_, kTraceInfo) << "<< OnFrameReceived " << unsigned{head.type} << " ("
                             << FrameTypeName(head.type) << ") flags " << unsigned{head.flags}
                             << " for stream [" << head.stream_id << "]";
  if (head.type == NGHTTP2_GOAWAY) Trace(tracer_, kTraceError) << "Got GOAWAY frame";
  if (head.type == NGHTTP2_RST_STREAM) {
    Trace(tracer_, kTraceError) << "Got RST_STREAM frame";
    if (frame->rst_stream.error_code != NGHTTP2_REFUSED_STREAM) router_.Retire();
  }
  if (head.type == NGHTTP2_SETTINGS) router_.OnSettings();
  if (head.type == NGHTTP2_WINDOW_UPDATE) {
    TraceWindows();
    router_.ResumeUploads();
  }
  Http2Stream* const stream = router_.FindStream(head.stream_id);
  if (!stream) return 0;
  if (EndsHeaders(head)) {
    Trace(tracer_, kTraceInfo) << "<< got FLAG_END_HEADERS ";
    if (!stream->interim) stream->header_done = true;
    router_.Wake(*stream);
  }
  if (EndsStream(head)) {
    Trace(tracer_, kTraceInfo) << "<< got NGHTTP2_FLAG_END_STREAM ";
    stream->end_received = true;
    router_.Wake(*stream);
  }
  return 0;
}

int Http2Session::OnDataChunkReceive(std::uint8_t flags, std::int32_t id, byte_range_t chunk) {
  Trace(tracer_, kTraceDebug) << "<< OnDataChunkReceive " << chunk.size() << " for stream [" << id
                              << "] flags " << unsigned{flags};
  Http2Stream* const stream = router_.FindStream(id);
  if (!stream) {
    Trace(tracer_, kTraceError) << "Stream [" << id << "] was not found";
    return 0;
  }
  return router_.TakeDataChunk(*stream, chunk) ? 0 : NGHTTP2_ERR_PAUSE;
}

int Http2Session::OnFrameSend(const nghttp2_frame* frame) {
  const nghttp2_frame_hd& head = frame->hd;
  Trace(tracer_, kTraceDebug) << "<< OnFrameSend " << unsigned{head.type} << " "
                              << FrameTypeName(head.type) << " for stream [" << head.stream_id
                              << "]";
  Http2Stream* const stream = router_.FindStream(head.stream_id);
  if (!stream) return 0;
  if (head.type == NGHTTP2_HEADERS) stream->untouched = false;
  if (EndsHeaders(head)) Trace(tracer_, kTraceInfo) << "got FLAG_END_HEADERS ";
  if (EndsStream(head)) Trace(tracer_, kTraceInfo) << "got NGHTTP2_FLAG_END_STREAM ";
  if (head.type == NGHTTP2_WINDOW_UPDATE) TraceWindows();
  return 0;
}

int Http2Session::OnFrameNotSend(const nghttp2_frame* frame) {
  const nghttp2_frame_hd& head = frame->hd;
  Trace(tracer_, kTraceError) << "<< OnFrameNotSend " << unsigned{head.type} << " "
                              << FrameTypeName(head.type) << " for stream [" << head.stream_id
                              << "]";
  // Any other frame is dropped because its stream has ended, and that tells how.
  Http2Stream* const stream = router_.FindStream(head.stream_id);
  if (stream && head.type == NGHTTP2_HEADERS) {
    stream->closed = true;
    // What a sound session drops has a fault of its own, and would have it on any other.
    router_.FailStream(*stream, TakesRequests()
                                    ? std::make_exception_ptr(ResultCodeException(eUnspecified))
                                    : MakeFailure(eUnspecified));
  }
  return 0;
}

int Http2Session::OnStreamClosed(std::int32_t id, std::uint32_t error_code) {
  Trace(tracer_, kTraceInfo) << "<< OnStreamClosed for stream [" << id << "] error_code "
                             << error_code << " : " << NgHttpErrorName(error_code);
  if (Http2Stream* const stream = router_.FindStream(id)) {
    router_.OnStreamClosed(*stream, error_code);
  }
  return 0;
}

int Http2Session::OnHeader(const nghttp2_frame* frame, std::string_view name,
                           std::string_view value) {
  if (frame->hd.type != NGHTTP2_HEADERS) {
    Trace(tracer_, kTraceError) << "OnHeader got unexpected frame type "
                                << unsigned{frame->hd.type};
    return NGHTTP2_ERR_TEMPORAL_CALLBACK_FAILURE;  // resets the stream that was promised
  }
  Http2Stream* const stream = router_.FindStream(frame->hd.stream_id);
  if (!stream) return 0;
  stream->response_begun = true;
  stream->header_size += name.size() + value.size() + kFieldOverhead;
  if (stream->header_size > kHeaderLimit) return RefuseHeader(*stream, MakeFailure(eUnexpected));
  if (name == ":status") stream->interim = value.starts_with('1');
  try {
    stream->callbacks->OnHeader(name, Trimmed(value));
  } catch (...) {
    return RefuseHeader(*stream, std::current_exception());
  }
  return 0;
}

int Http2Session::OnInvalidHeader(std::int32_t id, std::string_view name) {
  Trace(tracer_, kTraceError) << "Invalid header for stream [" << id << "] '" << name << "'";
  Http2Stream* const stream = router_.FindStream(id);
  return stream ? RefuseHeader(*stream, MakeFailure(eInvalidArgument)) : 0;
}

// With this answer the library resets that stream alone.
int Http2Session::RefuseHeader(Http2Stream& stream, std::exception_ptr failure) {
  stream.closed = true;
  router_.FailStream(stream, std::move(failure));
  return NGHTTP2_ERR_TEMPORAL_CALLBACK_FAILURE;
}

int Http2Session::OnErrorCallback(int error, std::string_view message) {
  // That of a bad header quotes its value, which may be a secret, and concerns only its stream.
  const bool of_header = error == NGHTTP2_ERR_HTTP_HEADER;
  Trace(tracer_, kTraceError) << "<< OnErrorCallback "
                              << (of_header ? message.substr(0, message.find(", value:"))
                                            : message);
  if (!of_header) router_.OnSessionError(eUnexpected);
  return 0;
}

int Http2Session::OnDataSourceReadCallback(std::int32_t id, std::span<std::uint8_t> room,
                                           std::uint32_t* flags) {
  Trace(tracer_, kTraceInfo) << "<< OnDataSourceReadCallback stream [" << id << "] wants read "
                             << room.size();
  Http2Stream* const stream = router_.FindStream(id);
  if (!stream) {
    Trace(tracer_, kTraceInfo) << "stream [" << id << "] was not found";
    return NGHTTP2_ERR_DEFERRED;
  }
  std::vector<std::uint8_t>& rest = stream->outgoing;
  const std::size_t count = std::min(rest.size(), room.size());
  const bool is_end = stream->outgoing_is_last && count == rest.size();
  const std::uint32_t whole_window =
      nghttp2_session_get_remote_settings(session_.get(), NGHTTP2_SETTINGS_INITIAL_WINDOW_SIZE);
  if (!stream->HasFrame() || (!is_end && count < std::min(kSmallestPart, whole_window / 2))) {
    Trace(tracer_, kTraceWarning) << " no data to send";
    return NGHTTP2_ERR_DEFERRED;
  }

  Trace(tracer_, kTraceInfo) << " transmit pending data " << count << " / " << rest.size();
  std::copy_n(rest.begin(), count, room.begin());
  rest.erase(rest.begin(), rest.begin() + count);
  if (is_end) {
    Trace(tracer_, kTraceInfo) << " last data will be transmitted ";
    *flags |= NGHTTP2_DATA_FLAG_EOF;
  }
  if (!stream->HasFrame()) router_.Wake(*stream);
  return count;
}

void Http2Session::TraceWindows() const {
  Trace(tracer_, kTraceDebug) << "remote window "
                              << nghttp2_session_get_remote_window_size(session_.get())
                              << "/ local window "
                              << nghttp2_session_get_local_window_size(session_.get());
}

}  // namespace network_casablanca
