// What one cache takes from the host's disk quota: as many bytes as it is longer than its storage
// was at first. Without a quota all operations succeed and do nothing.
#pragma once

#include <cstdint>
#include <utility>

#include <oxu/memory/memory_cache.h>

namespace oxu {

class DiskReservation {
 public:
  DiskReservation() = default;
  DiskReservation(ObjectPtr<IDiskQuota> quota, std::uint64_t initial_size)
      : quota_(std::move(quota)), initial_size_(initial_size) {}

  // What a cache that grows from one size to another needs more.
  std::uint64_t Required(std::uint64_t from, std::uint64_t to) const {
    return to > from ? Reserved(to) - Reserved(from) : 0;
  }

  // False when the quota refuses.
  bool Grow(std::uint64_t from, std::uint64_t to) const {
    const std::uint64_t required = Required(from, to);
    return !quota_ || required == 0 || quota_->Reserve(Reserved(from), required);
  }

  void Shrink(std::uint64_t from, std::uint64_t to) const {
    const std::uint64_t spare = Required(to, from);
    if (quota_ && spare > 0) quota_->ReleaseReserved(Reserved(from), spare);
  }

 private:
  std::uint64_t Reserved(std::uint64_t size) const {
    return size > initial_size_ ? size - initial_size_ : 0;
  }

  ObjectPtr<IDiskQuota> quota_;
  std::uint64_t initial_size_ = 0;
};

}  // namespace oxu
