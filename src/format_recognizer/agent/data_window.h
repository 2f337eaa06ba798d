// Reads at offsets from a buffer or from a stream, so that one routine recognizes both.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include <oxu/runtime/io.h>

#include "format_recognizer/agent/bytes.h"

namespace format_recognizer {

// Reads at the stream's position until `buffer` is full or the data ends.
oxu::result_t ReadUpTo(oxu::IIO& io, std::span<std::uint8_t> buffer, Bytes& read);

class DataWindow {
 public:
  // `beyond_end` is the answer to a read that the data can't serve.
  DataWindow(Bytes data, oxu::result_t beyond_end) : data_(data), beyond_end_(beyond_end) {}
  // So it is here, also for a stream that fails, for a read of more than `capacity` bytes, and once
  // about twice the stream's size has been read: a sound one is read about once, but others can
  // lead anywhere, time and again.
  DataWindow(oxu::IIO& io, std::uint64_t capacity, oxu::result_t beyond_end = oxu::eNotMatched);

  // From now on offsets count from there.
  void SetBase(std::uint64_t base) { base_ = base; }
  // For many small reads that lie close together: takes more than was asked for off the stream, the
  // more the longer they go on from one block to the next, and little after a leap.
  void ReadAhead() { ahead_ = kFirstAhead; }

  // Exactly `count` bytes. Those of a stream are valid until the next read.
  oxu::result_t Read(std::uint64_t offset, std::uint64_t count, Bytes& bytes);
  // As many of them as there are; none after a failure.
  Bytes ReadSome(std::uint64_t offset, std::uint64_t count);

  oxu::result_t beyond_end() const { return beyond_end_; }

 private:
  // Less than twice an archive's smallest entry, so that a sound one can be read in any order.
  static constexpr std::uint64_t kLeastAhead = 128;
  static constexpr std::uint64_t kFirstAhead = 4 << 10;
  static constexpr std::uint64_t kMostAhead = 64 << 10;

  bool Fill(std::int64_t position, std::uint64_t count);

  Bytes data_;
  oxu::IIO* io_ = nullptr;
  std::uint64_t capacity_ = 0;
  std::vector<std::uint8_t> buffer_;
  std::uint64_t filled_from_ = 0;
  std::uint64_t filled_size_ = 0;
  std::uint64_t ahead_ = 0;
  std::uint64_t left_ = UINT64_MAX;  // to be read
  std::uint64_t base_ = 0;
  oxu::result_t beyond_end_;
};

}  // namespace format_recognizer
