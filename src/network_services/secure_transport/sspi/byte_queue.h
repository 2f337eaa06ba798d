// Bytes that are added at one end and taken from the other, in one piece of memory.
#pragma once

#include <algorithm>

#include <oxu/runtime/crypto.h>

namespace oxu::secure_transport {

class ByteQueue {
 public:
  // Valid until the queue grows.
  byte_range_t bytes() const { return {bytes_.begin() + taken_, bytes_.end()}; }
  std::size_t size() const { return bytes_.size() - taken_; }
  bool empty() const { return size() == 0; }

  // Adds `count` bytes for the caller to fill. When it raises, it has added none.
  std::uint8_t* Grow(std::size_t count) {
    // No more is moved than was taken, so that taking stays linear.
    if (taken_ >= size()) {
      bytes_.erase(bytes_.begin(), bytes_.begin() + taken_);
      taken_ = 0;
    }
    bytes_.append_zeroed(count);
    return bytes_.end() - count;
  }

  void Append(byte_range_t more) {
    if (!more.empty()) std::ranges::copy(more, Grow(more.size()));
  }

  void Drop(std::size_t count) { taken_ += count; }

  // Moves as many bytes as fit, and shrinks the range to them.
  void TakeInto(range_t<>* range) {
    *range = range->first(std::min(range->size(), size()));
    std::ranges::copy(bytes().first(range->size()), range->begin());
    Drop(range->size());
  }

 private:
  bytes_t bytes_;
  std::size_t taken_ = 0;
};

}  // namespace oxu::secure_transport
