#include "oxu/remoting/streams/output_stream.h"

#include <algorithm>
#include <utility>

#include "oxu/runtime/trace/boundary.h"

namespace oxu::remoting {

result_t OutputStream::Write(const void* data, std::uint32_t size, std::uint32_t* written) {
  const auto* const first = static_cast<const std::uint8_t*>(data);
  const result_t result = Write({first, first + size});
  *written = Succeeded(result) ? size : 0;
  return result;
}

result_t OutputStream::Write(byte_range_t bytes) {
  if (bytes.size() > kLongestStream - position_) return eInvalidSize;
  const std::size_t inside = std::min<std::uint64_t>(bytes.size(), size_ - position_);
  result_t result = inside == 0 ? sOk : Overwrite(bytes.first(inside));
  if (Failed(result)) return result;
  result = Guarded([&] { buffer_.append(bytes.begin() + inside, bytes.end()); });
  if (Failed(result)) return result;
  position_ += bytes.size();
  size_ = std::max(size_, position_);
  return sOk;
}

result_t OutputStream::Overwrite(byte_range_t bytes) {
  std::uint64_t offset = position_;
  for (Rope& leaf : packet_.nodes()) {
    if (bytes.empty()) return sOk;
    if (leaf.stream != stream_) continue;
    const byte_range_t old = leaf.bytes();
    if (offset >= old.size()) {
      offset -= old.size();
      continue;
    }
    auto* place = const_cast<std::uint8_t*>(old.data());
    if (!packet_.Owns(old)) {  // the caller's memory is not ours to change
      place = packet_.Allocate(old.size());
      if (!place) return eOutOfMemory;
      leaf = Rope::Leaf({place, std::ranges::copy(old, place).out}, stream_);
    }
    const std::size_t count = std::min(bytes.size(), old.size() - offset);
    std::ranges::copy(bytes.first(count), place + std::exchange(offset, 0));
    bytes.remove_prefix(count);
  }
  std::ranges::copy(bytes, buffer_.data() + offset);
  return sOk;
}

result_t OutputStream::BeginLeaf(std::size_t size) {
  if (position_ != size_) return eNotSupported;
  return size > kLongestStream - size_ ? eInvalidSize : Finish();
}

result_t OutputStream::WriteReference(byte_range_t bytes) {
  if (position_ == size_ && !may_reference_ && !packet_.Owns(bytes)) return Write(bytes);
  result_t result = BeginLeaf(bytes.size());
  if (Succeeded(result)) result = packet_.AddNode(Rope::Leaf(bytes, stream_));
  if (Succeeded(result)) position_ = size_ += bytes.size();
  return result;
}

result_t OutputStream::WriteVector(vector_t<std::uint8_t>* bytes) {
  const std::size_t size = bytes->size();
  result_t result = BeginLeaf(size);
  if (Succeeded(result)) result = packet_.AddNodeWithData(std::move(*bytes), stream_);
  if (Succeeded(result)) position_ = size_ += size;
  return result;
}

result_t OutputStream::Finish() { return packet_.AddNodeWithData(std::move(buffer_), stream_); }

}  // namespace oxu::remoting
