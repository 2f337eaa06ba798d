// Writes one stream into a packet.
#pragma once

#include <cstdint>

#include <oxu/remoting/rope.h>

#include "oxu/remoting/streams/call_stream.h"

namespace oxu::remoting {

// What it has written are the packet's leaves of its stream, then a buffer of its own.
class OutputStream final : public CallStream {
 public:
  // `may_reference`: what is written by reference outlives the packet. Otherwise it is copied,
  // unless it is the packet's own.
  OutputStream(Packet& packet, std::uint32_t stream, bool may_reference)
      : packet_(packet), stream_(stream), may_reference_(may_reference) {}

  result_t Write(const void* data, std::uint32_t size, std::uint32_t* written) override;
  result_t Write(byte_range_t bytes) override;
  // Both only at the end: eNotSupported.
  result_t WriteReference(byte_range_t bytes) override;
  result_t WriteVector(vector_t<std::uint8_t>* bytes) override;

  // Hands the buffer to the packet.
  result_t Finish();

 private:
  result_t Overwrite(byte_range_t bytes);
  result_t BeginLeaf(std::size_t size);

  Packet& packet_;
  const std::uint32_t stream_;
  const bool may_reference_;
  Packet::Block buffer_;
};

}  // namespace oxu::remoting
