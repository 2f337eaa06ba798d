#include "network_services/http/content_decoder.h"

#include <algorithm>
#include <array>
#include <limits>
#include <new>

#define ZLIB_CONST
#include <zlib.h>

#include <oxu/runtime/exception.h>

#include "network_services/http/headers.h"

namespace network_services::http_client {

using namespace oxu;

namespace {

constexpr int kGzipWrapper = 16;  // added to zlib's window bits
constexpr std::array<std::uint8_t, 2> kGzipMagic = {0x1F, 0x8B};

// One of ContentDecoders; 0 for a coding that isn't known here.
std::uint32_t ToDecoder(std::string_view coding) {
  if (text::EqualsIgnoreCaseAscii(coding, "gzip")) return kDecodeGzip;
  if (text::EqualsIgnoreCaseAscii(coding, "deflate")) return kDecodeDeflate;
  return 0;
}

}  // namespace

std::unique_ptr<ContentDecoder> ContentDecoder::Create(TracerRef tracer, std::uint32_t allowed,
                                                       std::string_view coding,
                                                       std::size_t piece_size) {
  const std::uint32_t decoder = ToDecoder(coding);
  if (decoder == 0) return nullptr;
  const bool gzip = decoder == kDecodeGzip;
  if (!(allowed & decoder)) {
    Trace(tracer, kTraceInfo) << (gzip ? "Gzip" : "Deflate")
                              << " content encoder is disabled by user";
    return nullptr;
  }
  Trace(tracer, kTraceInfo) << "Got " << (gzip ? "gzip" : "deflate") << " content encoding";
  return std::unique_ptr<ContentDecoder>(new ContentDecoder(tracer, gzip, piece_size));
}

std::string ContentDecoder::SelectKnown(std::string_view accepted) {
  std::string known;
  while (!accepted.empty()) {
    const std::string_view item = accepted.substr(0, accepted.find(','));
    accepted.remove_prefix(std::min(item.size() + 1, accepted.size()));
    if (!ToDecoder(text::Trim(item.substr(0, item.find(';')), text::IsSpace))) continue;
    if (!known.empty()) known += ',';
    known += item;
  }
  return known;
}

ContentDecoder::ContentDecoder(TracerRef tracer, bool gzip, std::size_t piece_size)
    : tracer_(tracer), gzip_(gzip), piece_(piece_size), stream_(std::make_unique<z_stream>()) {
  if (gzip) state_ = State::kWrapped;
  if (inflateInit2(stream_.get(), MAX_WBITS + (gzip ? kGzipWrapper : 0)) != Z_OK) {
    throw std::bad_alloc();
  }
}

ContentDecoder::~ContentDecoder() { inflateEnd(stream_.get()); }

byte_range_t ContentDecoder::Decode(byte_range_t& input) {
  Trace(tracer_, kTraceDebug) << "buffer size " << input.size();
  // Also without input: zlib may hold what didn't fit into the last piece.
  std::size_t produced = state_ == State::kInside ? Inflate(input) : 0;
  while (produced == 0 && !input.empty()) {
    if (state_ == State::kWrapped || state_ == State::kInside) {
      produced = Inflate(input);
    } else if (state_ == State::kFresh || state_ == State::kAfterFirstByte) {
      produced = LookForWrapper(input);
    } else if (state_ == State::kEnded) {
      input = {};
    } else {
      LookForNextMember(input);
    }
  }
  return byte_range_t(piece_).first(produced);
}

void ContentDecoder::Finish() const {
  if (state_ == State::kInside || state_ == State::kAfterFirstByte) {
    throw ResultCodeException(eUnexpected, "The body ends inside its compressed data");
  }
}

std::size_t ContentDecoder::Inflate(byte_range_t& input) {
  const uInt offered = std::min<std::size_t>(input.size(), std::numeric_limits<uInt>::max());
  stream_->next_in = input.data();
  stream_->avail_in = offered;
  stream_->next_out = piece_.data();
  stream_->avail_out = piece_.size();
  const int result = inflate(stream_.get(), Z_NO_FLUSH);
  if (result == Z_MEM_ERROR) throw std::bad_alloc();
  if (result != Z_OK && result != Z_STREAM_END && result != Z_BUF_ERROR) {
    throw ResultCodeException(eUnexpected, "Unrecoverable decompression stream error");
  }

  const bool done = result == Z_STREAM_END;
  const std::size_t used = offered - stream_->avail_in;
  const std::size_t produced = piece_.size() - stream_->avail_out;
  Trace(tracer_, kTraceDebug) << "decomressor processed " << used << " / " << input.size()
                              << " produced " << produced << " isdone " << done;
  input.remove_prefix(used);
  state_ = !done ? State::kInside : gzip_ ? State::kAfterMember : State::kEnded;
  return produced;
}

// By its name the coding has zlib's wrapper, but some servers send the bare data. The two bytes
// that tell may come apart.
std::size_t ContentDecoder::LookForWrapper(byte_range_t& input) {
  const std::uint8_t byte = input[0];
  input.remove_prefix(1);
  if (state_ == State::kFresh) {
    first_byte_ = byte;
    state_ = State::kAfterFirstByte;
    return 0;
  }
  const std::uint8_t both[] = {first_byte_, byte};
  const bool wrapped = (both[0] & 0xF) == Z_DEFLATED && (both[0] << 8 | both[1]) % 31 == 0;
  if (!wrapped) inflateReset2(stream_.get(), -MAX_WBITS);
  byte_range_t start(both, std::end(both));
  return Inflate(start);
}

// A byte at a time here as well.
void ContentDecoder::LookForNextMember(byte_range_t& input) {
  const bool first = state_ == State::kAfterMember;
  const bool matches = input[0] == kGzipMagic[first ? 0 : 1];
  input.remove_prefix(1);
  if (!matches) {
    state_ = State::kEnded;
  } else if (first) {
    state_ = State::kAfterMagicByte;
  } else {
    inflateReset(stream_.get());
    byte_range_t magic = kGzipMagic;
    Inflate(magic);
  }
}

}  // namespace network_services::http_client
