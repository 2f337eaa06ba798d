// Undoes the content codings gzip and deflate, a bounded piece at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include <oxu/runtime/value/range.h>

#include "oxu/runtime/trace/trace_stream.h"

struct z_stream_s;

namespace network_services::http_client {

enum ContentDecoders : std::uint32_t { kDecodeGzip = 0x1, kDecodeDeflate = 0x2 };

class ContentDecoder {
 public:
  // Null when the body is to stay as it is: for any other coding, and for one that isn't allowed.
  // The tracer must outlive the decoder. No piece is longer than `piece_size`, which isn't 0.
  static std::unique_ptr<ContentDecoder> Create(oxu::TracerRef tracer, std::uint32_t allowed,
                                                std::string_view coding, std::size_t piece_size);
  ~ContentDecoder();

  // What an Accept-Encoding says of these codings; empty when it names neither.
  static std::string SelectKnown(std::string_view accepted);

  // Takes bytes off the front of `input` until they make a piece, which is good until the next
  // call. It is empty only when all input is used and all output given. What follows the end of the
  // data is dropped, unless it is another gzip member. Raises eUnexpected for damaged data.
  oxu::byte_range_t Decode(oxu::byte_range_t& input);

  // At the body's end: raises eUnexpected when the data has begun and not ended.
  void Finish() const;

 private:
  enum class State {
    kFresh,
    kAfterFirstByte,
    kWrapped,
    kInside,
    kAfterMember,
    kAfterMagicByte,
    kEnded
  };

  ContentDecoder(oxu::TracerRef tracer, bool gzip, std::size_t piece_size);

  std::size_t Inflate(oxu::byte_range_t& input);
  std::size_t LookForWrapper(oxu::byte_range_t& input);
  void LookForNextMember(oxu::byte_range_t& input);

  const oxu::TracerRef tracer_;
  const bool gzip_;
  State state_ = State::kFresh;
  std::uint8_t first_byte_ = 0;
  std::vector<std::uint8_t> piece_;
  const std::unique_ptr<z_stream_s> stream_;
};

}  // namespace network_services::http_client
