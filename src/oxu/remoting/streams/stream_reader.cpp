#include "oxu/remoting/streams/stream_reader.h"

#include <algorithm>
#include <cstring>

#include "oxu/runtime/trace/boundary.h"

namespace oxu::remoting {

result_t StreamReader::Assign(const Rope& rope, std::uint32_t stream) {
  std::size_t count = 0;
  std::uint64_t total = 0;
  ForEachSegment(rope, stream, [&](byte_range_t bytes) {
    ++count;
    total += bytes.size();
  });
  if (total > kLongestStream) return eInvalidSize;
  if (const result_t result = Guarded([&] { segments_.reserve(count); }); Failed(result)) {
    return result;
  }
  segments_.clear();
  ForEachSegment(rope, stream, [&](byte_range_t bytes) { segments_.push_back(bytes); });
  rope_ = rope;
  size_ = total;
  MoveTo(0);
  return sOk;
}

void StreamReader::MoveTo(std::uint64_t target) {
  position_ = target;
  for (index_ = 0; index_ < segments_.size() && target >= segments_[index_].size(); ++index_) {
    target -= segments_[index_].size();
  }
  offset_ = target;
}

byte_range_t StreamReader::Peek(std::uint64_t size) const {
  if (index_ == segments_.size()) return {};
  byte_range_t rest = segments_[index_];
  rest.remove_prefix(offset_);
  return rest.first(std::min<std::uint64_t>(size, rest.size()));
}

byte_range_t StreamReader::Take(std::uint64_t size) {
  const byte_range_t piece = Peek(size);
  position_ += piece.size();
  offset_ += piece.size();
  if (!piece.empty() && offset_ == segments_[index_].size()) {
    ++index_;
    offset_ = 0;
  }
  return piece;
}

std::size_t StreamReader::Copy(void* buffer, std::size_t size) {
  std::size_t done = 0;
  for (byte_range_t piece; !(piece = Take(size - done)).empty(); done += piece.size()) {
    std::memcpy(static_cast<std::uint8_t*>(buffer) + done, piece.data(), piece.size());
  }
  return done;
}

result_t StreamReader::Read(void* buffer, std::uint32_t size, std::uint32_t* read) {
  *read = static_cast<std::uint32_t>(Copy(buffer, size));
  return sOk;
}

result_t StreamReader::Read(ByteRange* range) {
  range->end = range->begin + Copy(range->begin, range->end - range->begin);
  return sOk;
}

result_t StreamReader::ReadReference(std::uint64_t size, byte_range_t* bytes) {
  if (!may_reference_) return eInvalidState;
  *bytes = Take(size);
  return sOk;
}

result_t StreamReader::GetChunk(std::uint64_t size, byte_range_t* bytes) {
  *bytes = Peek(size);
  return sOk;
}

result_t StreamReader::ReadRest(vector_t<std::uint8_t>* bytes) {
  return Guarded([&] {
    bytes->resize_uninitialized(remaining());
    Copy(bytes->data(), bytes->size());
  });
}

result_t StreamReader::Join(Packet& packet) {
  const std::uint64_t size = remaining();
  if (Peek(size).size() == size) return sOk;
  std::uint8_t* const block = packet.Allocate(size);
  if (!block) return eOutOfMemory;
  Copy(block, size);
  segments_.assign(1, {block, block + size});
  size_ = size;
  MoveTo(0);
  return sOk;
}

result_t StreamReader::DropTail(std::uint64_t size) {
  if (size > remaining()) return eInvalidArgument;
  size_ -= size;
  for (; size != 0 && size >= segments_.back().size(); segments_.pop_back()) {
    size -= segments_.back().size();
  }
  if (size != 0) segments_.back() = segments_.back().first(segments_.back().size() - size);
  MoveTo(position_);
  return sOk;
}

result_t StreamReader::TakeTrailer(std::uint32_t* word) {
  if (remaining() < sizeof(*word)) return eInvalidSize;
  const std::uint64_t position = position_;
  MoveTo(size_ - sizeof(*word));
  Copy(word, sizeof(*word));
  MoveTo(position);
  return DropTail(sizeof(*word));
}

result_t ReadStreamToVector(const Rope& rope, std::uint32_t stream, vector_t<std::uint8_t>& bytes) {
  StreamReader reader;
  const result_t result = reader.Assign(rope, stream);
  return Failed(result) ? result : reader.ReadRest(&bytes);
}

}  // namespace oxu::remoting
