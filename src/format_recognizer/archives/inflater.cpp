/*
 * Runs zlib over packed data piece by piece, each call going on where the last one stopped, until
 * the caller's buffer is full, the stream ends or zlib reports an error.
 */
#include "format_recognizer/archives/inflater.h"

#include <zlib.h>

namespace format_recognizer {

// Negative window bits make zlib expect bare deflate data; 16 added to them makes it expect a gzip
// wrapper.
Inflater::Inflater(Wrapping wrapping, std::span<std::uint8_t> output)
    : stream_(std::make_unique<z_stream>()),
      ready_(inflateInit2(stream_.get(), wrapping == kGzip ? MAX_WBITS + 16 : -MAX_WBITS) == Z_OK) {
  stream_->next_out = output.data();
  stream_->avail_out = static_cast<uInt>(output.size());
}

Inflater::~Inflater() {
  if (ready_) inflateEnd(stream_.get());
}

Inflater::Status Inflater::Feed(Bytes packed) {
  if (!ready_) return kFailed;
  stream_->next_in = const_cast<Bytef*>(packed.begin());
  stream_->avail_in = static_cast<uInt>(packed.size());
  // A stream that ends just as the buffer fills gives kEnded, not kFull, so IsFull has to be asked
  // as well.
  switch (inflate(stream_.get(), Z_SYNC_FLUSH)) {
    case Z_STREAM_END:
      return kEnded;
    case Z_OK:
      return IsFull() ? kFull : kHungry;
    default:
      return kFailed;
  }
}

bool Inflater::IsFull() const { return stream_->avail_out == 0; }

}  // namespace format_recognizer
