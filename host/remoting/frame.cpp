#include <oxu/host/remoting/frame.h>

#include <algorithm>
#include <cstring>
#include <utility>

namespace oxu::host {

bool FrameAssembler::Put(byte_range_t bytes, std::vector<Frame>& complete) {
  const auto take = [&](std::span<std::uint8_t> room) {
    const std::size_t size = std::min(room.size(), bytes.size());
    std::memcpy(room.data(), bytes.data(), size);
    bytes.remove_prefix(size);
    return size;
  };
  FrameHeader& header = frame_.header;
  while (!bytes.empty()) {
    if (header_size_ == sizeof(header)) {
      Filled(take(RoomInBody()), complete);
      continue;
    }
    header_size_ += take(
        {reinterpret_cast<std::uint8_t*>(&header) + header_size_, sizeof(header) - header_size_});
    if (header_size_ < sizeof(header)) break;
    if (header.kind < FrameKind::kRequest || header.kind > FrameKind::kRetain ||
        header.size > FrameHeader::kLargestBody) {
      return false;
    }
    Filled(0, complete);
  }
  return true;
}

std::span<std::uint8_t> FrameAssembler::RoomInBody() {
  constexpr std::size_t kFirstStep = 2 << 20;
  if (header_size_ < sizeof(FrameHeader)) return {};
  auto& body = frame_.body;
  if (body_size_ == body.size()) {
    const std::size_t size =
        std::min<std::size_t>(frame_.header.size, std::max(kFirstStep, 4 * body_size_));
    body.reserve(size);
    body.resize_uninitialized(size);
  }
  return {body.data() + body_size_, body.end()};
}

void FrameAssembler::Filled(std::size_t size, std::vector<Frame>& complete) {
  body_size_ += size;
  if (body_size_ < frame_.header.size) return;
  complete.push_back(std::move(frame_));
  header_size_ = body_size_ = 0;
}

}  // namespace oxu::host
