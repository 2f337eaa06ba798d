// What the two ends of a Connection send each other: a header, as it lies in memory, and a body.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include <oxu/remoting/rope.h>
#include <oxu/serialization/binary_message.h>

namespace oxu::host {

enum class FrameKind : std::uint32_t {
  kRequest = 1,  // code: the method
  kReply = 2,    // code: whether the stub could carry the call
  kRelease = 3,  // code: how many references to the receiver's handle are given back
  kRetain = 4,   // one more: it is about to be sent back
};

struct FrameHeader {
  // The largest buffer that a stub lends, and room for what is around it.
  static constexpr std::uint32_t kLargestBody = kMostMessageMemory + 4096;

  FrameKind kind{};
  std::uint32_t size = 0;  // of the body
  std::uint32_t call = 0;  // a reply has that of its request
  std::uint32_t code = 0;
  std::uint64_t handle = 0;
};
static_assert(sizeof(FrameHeader) == 24);

struct Frame {
  FrameHeader header;
  remoting::Packet::Block body;
};

// Cuts a stream of bytes into frames. A body grows as it arrives, whatever its header announces.
class FrameAssembler {
 public:
  // All three may raise std::bad_alloc. False: these are no frames.
  [[nodiscard]] bool Put(byte_range_t bytes, std::vector<Frame>& complete);

  // Where the next bytes belong, for those who can put them there; none between bodies.
  std::span<std::uint8_t> RoomInBody();
  void Filled(std::size_t size, std::vector<Frame>& complete);

  bool IsBetweenFrames() const { return header_size_ == 0; }

 private:
  Frame frame_;
  std::size_t header_size_ = 0;  // of what has come
  std::size_t body_size_ = 0;
};

}  // namespace oxu::host
