/*
 * Sends a request's body from the caller's stream to the transport, and can go back to its
 * beginning for another try. The constructor fixes the length and notes where the stream stands,
 * Write reads on from m_userInputBytesSent until that count reaches the length, and Rewind sets
 * stream and count back together. A repeated send therefore needs a successful Rewind first, or
 * Write goes on where the last one stopped.
 */
#include "network_services/asio_client/client/request_upload.h"

#include <algorithm>
#include <memory>

#include <oxu/runtime/text/hex_text.h>

#include "network_services/asio_client/client/client_services.h"
#include "network_services/http/headers.h"
#include "oxu/runtime/trace/boundary.h"

namespace network_casablanca {

using namespace oxu;

namespace {

// Of what is sent at a time, so that a slow connection is seen to move.
constexpr std::size_t kLargestPiece = 0x10000;

}  // namespace

RequestUpload::RequestUpload(const ClientServices& client, ITracer* tracer,
                             const RequestSettings& request)
    : client_(client), tracer_(tracer) {
  if (!request.body.input.is_valid()) return;
  source_ = request.body.input.streambuf();

  // Bytes beyond what the caller announces would be taken for the next request.
  const std::optional<std::uint64_t> announced = http::FindContentLength(request.headers);
  // The announced length wins over the stream's own size. With neither, the length is 0 and the
  // loop in Write doesn't run.
  length_ = announced ? *announced : request.body.GetSize().value_or(0);
  Guarded([&] {
    if (source_.can_seek()) start_ = source_.getpos(std::ios::in);
  });
}

bool RequestUpload::Rewind() {
  // With nothing sent, a stream that can't seek passes too.
  if (m_userInputBytesSent == 0) return true;
  if (!start_ || *start_ < 0 || source_.seekpos(*start_, std::ios::in) != *start_) return false;
  m_userInputBytesSent = 0;
  return true;
}

std::size_t RequestUpload::GetBufferSize() const {
  if (const std::uint32_t size = client_.settings.internalSendBufferSize.value_or(0)) return size;
  // A configured size of 0 counts as unset and ends up here. A body of 1 MiB gets buffers of 64
  // KiB, one above 20 MiB gets 1 MiB.
  if (length_ <= 0x10000) return 0x4000;
  return length_ <= 0x1400000 ? 0x10000 : 0x100000;
}

Step<> RequestUpload::Write(IHttpTransport& transport, ProgressReporter& progress,
                            std::optional<Timeout>& standstill) {
  if (!source_) {
    Trace(tracer_, kTraceInfo) << "request doesnt have content! but has content length ";
    co_return;
  }

  const std::size_t capacity = std::min<std::uint64_t>(GetBufferSize(), length_);
  const auto buffer = std::make_unique_for_overwrite<std::uint8_t[]>(capacity);
  while (m_userInputBytesSent < length_) {
    const std::size_t wanted = std::min<std::uint64_t>(length_ - m_userInputBytesSent, capacity);
    Trace(tracer_, kTraceInfo) << "ReadInputAndWriteHttpRequestBody iteration: needRead " << wanted
                               << " bytes from user stream; contentLength " << length_
                               << " m_userInputBytesSent " << m_userInputBytesSent;
    const std::size_t count = co_await source_.getn(buffer.get(), wanted);
    // No bytes means that the stream ended early; more than `wanted` would lie outside what was
    // asked for.
    if (count == 0 || count > wanted) ThrowCheckResultFailed(eMediaError);
    if (Trace line(tracer_, kTraceDebug); TraceStream* stream = line.stream()) {
      *stream << "> " << count << " ";
      if (client_.trace_protected) *stream << text::BytesToHex(buffer.get(), count);
    }

    // Counted before the transport takes them, so that Rewind seeks back even when the write below
    // fails.
    m_userInputBytesSent += count;
    const bool is_last = m_userInputBytesSent == length_;
    bool wants_more = true;
    // A full buffer of 1 MiB goes out as 16 pieces. Only the final piece of the final read is
    // marked as the last.
    for (std::size_t sent = 0; sent < count && wants_more;) {
      const std::size_t size = std::min(count - sent, kLargestPiece);
      const byte_range_t piece(buffer.get() + sent, buffer.get() + sent + size);
      sent += size;
      wants_more = co_await transport.WriteHttpRequestBody(piece, is_last && sent == count);
      if (standstill) standstill->Restart();
    }
    Trace(tracer_, kTraceInfo) << "Writed " << count << " bytes from user stream";
    Trace(tracer_, kTraceInfo) << "IsEof " << source_.is_eof() << " " << is_last;
    progress.AddSent(count);
    if (!wants_more) break;
  }
}

}  // namespace network_casablanca
