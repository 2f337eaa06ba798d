// How tokens and encrypted messages travel. All numbers are 32 bits, little-endian.
//
//   header    signature, package id, size of the payload
//   payload   version, number of buffers, and for each: size, type, content
#pragma once

#include <cstdint>
#include <optional>

#include "network_services/secure_transport/sspi/byte_queue.h"
#include "oxu/runtime/trace/trace_stream.h"

namespace oxu::secure_transport {

inline constexpr std::size_t kFrameHeaderSize = 12;

// In place of a package's id.
inline constexpr std::uint32_t SspiEncryptedData = 0x5E6A4659;

// The first buffer of each of the two types that mean anything.
struct FrameContent {
  byte_range_t token = {};
  std::optional<byte_range_t> data = {};
};

// The payload of a frame with nothing but a token.
constexpr std::uint32_t PayloadForToken(std::uint32_t token_size) { return 16 + token_size; }

// Answers the size of the payload; without any content that is 0, and nothing is written.
std::size_t WriteFrame(std::uint32_t package_id, const FrameContent& content, ByteQueue& output);

// Reads the frame at the front of `received`, into which `content` then points. Once the header is
// accepted, `frame_size` tells the bytes of the whole frame, also with sMoreDataNeeded.
// eInvalidSignature for a wrong header; a broken payload raises.
result_t ReadFrame(TracerRef tracer, byte_range_t received, std::uint32_t largest_payload,
                   FrameContent* content, std::uint64_t* frame_size);

}  // namespace oxu::secure_transport
