// The router's nghttp2 session, driven in memory: bytes go in and come out, and what the frames
// mean is told to the router and its streams. No exception passes through the library.
#pragma once

#include <cstddef>
#include <cstdint>
#include <exception>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

// cpprest defines this word away, and nghttp2 asks clang about it.
#pragma push_macro("dllimport")
#undef dllimport
#include <nghttp2/nghttp2.h>

#include <oxu/runtime/value/range.h>
#pragma pop_macro("dllimport")

#include "network_services/asio_client/http2/http2_router.h"

namespace network_casablanca {

class Http2Session {
 public:
  // What the server may send ahead, on each stream and on all together.
  static constexpr std::uint32_t kWindowSize = 32 << 20;

  // Both must outlive it.
  Http2Session(oxu::TracerRef tracer, Http2Router& router);

  // These queue frames for Send.
  void SubmitSettings();
  std::int32_t SubmitRequest(const HttpHeaders& headers, bool has_body);
  void SubmitReset(std::int32_t id);
  void ResumeData(std::int32_t id);  // the stream has a frame to send, or a wider window

  // Replaces the buffer's content with all that can be sent now.
  void Send(std::vector<std::uint8_t>& buffer);
  // Takes all of the bytes, or those up to the end of a chunk that the router wants to deliver.
  void Receive(oxu::byte_range_t& bytes);

  bool WantsToWrite() const { return nghttp2_session_want_write(session_.get()); }
  bool WantsToRead() const { return nghttp2_session_want_read(session_.get()); }
  std::uint32_t GetMostStreams() const;  // at once; 100 until the server has told
  bool TakesRequests() const;            // not after a GOAWAY, nor when all ids are used up

 private:
  // Calls a member for the library.
  template <auto Member, class... Arguments>
  static int Call(void* session, Arguments... arguments);

  int OnFrameReceived(const nghttp2_frame* frame);
  int OnDataChunkReceive(std::uint8_t flags, std::int32_t id, oxu::byte_range_t chunk);
  int OnFrameSend(const nghttp2_frame* frame);
  int OnFrameNotSend(const nghttp2_frame* frame);
  int OnStreamClosed(std::int32_t id, std::uint32_t error_code);
  int OnHeader(const nghttp2_frame* frame, std::string_view name, std::string_view value);
  int OnInvalidHeader(std::int32_t id, std::string_view name);
  int OnErrorCallback(int error, std::string_view message);
  int OnDataSourceReadCallback(std::int32_t id, std::span<std::uint8_t> room, std::uint32_t* flags);

  int RefuseHeader(Http2Stream& stream, std::exception_ptr failure);
  void Check(int result, const char* what) const;
  void TraceWindows() const;

  const oxu::TracerRef tracer_;
  Http2Router& router_;
  std::unique_ptr<nghttp2_session, void (*)(nghttp2_session*)> session_{nullptr,
                                                                        nghttp2_session_del};
  std::exception_ptr failure_;  // of a callback, until the library has returned
};

}  // namespace network_casablanca
