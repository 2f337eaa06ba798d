/*
 * Keeps the first bytes of an append-only store in a heap block and hands what lies beyond it to
 * another IO. Reads and writes take the same path: inHead counts the bytes that fall in the block,
 * those are copied, and transferRest passes on the remainder with its position shifted. The shared
 * size_ is where the next write must start and where reads stop.
 */
#include "mime_parser/streams/spilling_io.h"

#include <algorithm>
#include <memory>

#include <oxu/runtime/implements.h>

namespace mime {
namespace {

// The block is allocated in full up front, so a large expected size must not decide its length.
constexpr std::uint64_t kLargestHead = 4 << 20;

class SpillingIo : public oxu::Implements<IRandomAccessIO> {
 public:
  SpillingIo(std::uint64_t headSize, ObjectPtr<IRandomAccessIO> rest)
      : headSize_(headSize),
        head_(std::make_unique_for_overwrite<std::uint8_t[]>(headSize)),
        rest_(std::move(rest)) {}

  result_t ReadAt(std::uint64_t position, oxu::ByteRange* range) override {
    // Clipped to size_, so bytes of the block that were never written can't be read; at or past
    // the end the range comes back empty.
    const std::uint64_t left = size_ - std::min(position, size_);
    range->end = range->begin + std::min<std::uint64_t>(range->end - range->begin, left);
    const std::size_t count = inHead(position, *range);
    if (count != 0) std::copy_n(&head_[position], count, range->begin);
    return transferRest(&IRandomAccessIO::ReadAt, position, count, *range);
  }

  result_t WriteAt(std::uint64_t position, oxu::ByteRange* range) override {
    if (position != size_) return oxu::eNotSupported;
    const std::size_t count = inHead(position, *range);
    if (count != 0) std::copy_n(range->begin, count, &head_[position]);
    const result_t result = transferRest(&IRandomAccessIO::WriteAt, position, count, *range);
    // After a failure size_ stays, so the same position can be written again.
    if (oxu::Succeeded(result)) size_ += range->end - range->begin;
    return result;
  }

  result_t Flush() override { return oxu::sOk; }
  result_t GetSize(std::uint64_t* size) override {
    *size = size_;
    return oxu::sOk;
  }
  result_t SetSize(std::uint64_t) override { return oxu::eNotSupported; }

 private:
  using Transfer = result_t (IRandomAccessIO::*)(std::uint64_t, oxu::ByteRange*);

  std::size_t inHead(std::uint64_t position, const oxu::ByteRange& range) const {
    return std::min<std::uint64_t>(range.end - range.begin,
                                   headSize_ - std::min(position, headSize_));
  }

  result_t transferRest(Transfer transfer, std::uint64_t position, std::size_t done,
                        oxu::ByteRange& range) {
    oxu::ByteRange rest{range.begin + done, range.end};
    if (rest.begin == rest.end) return oxu::sOk;
    // With a head of 100, 30 bytes at 90 put 10 in the head and 20 at 90 + 10 - 100 = 0 of rest_.
    const result_t result = (*rest_.*transfer)(position + done - headSize_, &rest);
    range.end = rest.end;
    return result;
  }

  const std::uint64_t headSize_;
  const std::unique_ptr<std::uint8_t[]> head_;
  const ObjectPtr<IRandomAccessIO> rest_;
  std::uint64_t size_ = 0;
};

}  // namespace

ObjectPtr<IRandomAccessIO> CreateSpillingIo(std::uint64_t expectedSize,
                                            ObjectPtr<IRandomAccessIO> rest) {
  return oxu::MakeObject<SpillingIo>(std::min(expectedSize, kLargestHead), std::move(rest));
}

}  // namespace mime
