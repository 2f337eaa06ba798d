/*
 * Sends the received bytes of a body to the output stream, either as they come or through a
 * decoder that Begin picks from the Content-Encoding header. Begin therefore has to run before the
 * first Write, and End belongs after the last one, when the decoder can tell whether its input was
 * complete. Write passes its pieces to WriteAll, which repeats partial writes until a piece is
 * used up.
 */
#include "network_services/asio_client/transport/body_writer.h"

#include <oxu/runtime/text/hex_text.h>

#include "network_services/asio_client/stream/async_iio_stream_buffer.h"

namespace network_casablanca {

using namespace oxu;

BodyWriter::BodyWriter(const TransportSettings& settings)
    : tracer_(settings.tracer),
      token_(settings.token),
      output_(settings.output),
      direct_(output_ ? dynamic_cast<AsyncIioStreamBuffer*>(output_.get_base().get()) : nullptr),
      progress_(settings.progress),
      allowed_decoders_(settings.request.useContentDecoders),
      piece_size_(settings.GetChunkSize()),
      trace_protected_(settings.traceProtected) {}

void BodyWriter::Begin(const HttpHeaders& headers, std::uint64_t size) {
  decoder_ = ContentDecoder::Create(tracer_, allowed_decoders_,
                                    FindHeaderValue(headers, "Content-Encoding"), piece_size_);
  progress_.SetDownloadSize(size);
}

Step<> BodyWriter::Write(byte_range_t received) {
  if (!decoder_) {
    co_await WriteAll(received);
    progress_.AddReceived(received.size());
    co_return;
  }
  // Decode moves the front of `received` past what it used, so the loop ends on an empty piece and
  // not on empty input. If 100 bytes are all taken in the first round, progress grows by 100 there
  // and by 0 in the rounds that only bring out more decoded data.
  for (;;) {
    // A few bytes can make very many, without a read in between that would notice the stop.
    if (token_.IsStopRequested()) throw ResultCodeException(eCancelled);
    const std::size_t before = received.size();
    const byte_range_t piece = decoder_->Decode(received);
    co_await WriteAll(piece);
    Trace(tracer_, kTraceDebug) << "producer produced " << piece.size();
    progress_.AddReceived(before - received.size());
    if (piece.empty()) break;
  }
}

void BodyWriter::End() const {
  if (decoder_) decoder_->Finish();
}

Step<> BodyWriter::WriteAll(byte_range_t bytes) {
  while (!bytes.empty()) {
    std::size_t written;
    if (direct_) {
      written = direct_->Write(bytes.data(), bytes.size());
    } else {
      written = co_await output_.putn_nocopy(bytes.data(), bytes.size());
    }
    // Without this a stream that takes nothing would keep the loop running forever.
    if (written == 0) throw ResultCodeException(eMediaError);
    bytes.remove_prefix(written);
  }
}

TraceStream& operator<<(TraceStream& stream, BodyWriter::Dump dump) {
  return stream << text::BytesToHex(dump.bytes.data(), dump.bytes.size());
}

}  // namespace network_casablanca
