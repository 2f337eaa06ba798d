// A memory cache that has room for everything, or for nothing.
#pragma once

#include <algorithm>
#include <mutex>
#include <vector>

#include <oxu/memory/memory_cache.h>
#include <oxu/runtime/implements.h>

// A test sets result before a cache is requested and looks at asked afterwards.
class FakeMemoryCache
    : public oxu::Implements<oxu::IMemoryCacheManager, oxu::IPriorityMemoryCacheManager> {
 public:
  oxu::result_t CreateCache(const oxu::CacheSourceSettings* settings, oxu::IRandomAccessIO*,
                            oxu::IRandomAccessIO** out) override {
    // Recorded before result is looked at, so refused requests are listed too. On refusal *out is
    // not written.
    asked.push_back(*settings);
    if (oxu::Succeeded(result)) *out = oxu::MakeObject<Cache>().relinquish();
    return result;
  }
  oxu::result_t CreateCacheWithPriority(const oxu::CacheSourceSettings* settings,
                                        oxu::IRandomAccessIO* backing,
                                        oxu::IRandomAccessIO** out) override {
    // Shares the path above, so both kinds of request end up in asked in the order they came.
    return CreateCache(settings, backing, out);
  }
  oxu::result_t ShrinkUsedMemory() override { return oxu::sOk; }

  oxu::result_t result = oxu::sOk;
  std::vector<oxu::CacheSourceSettings> asked;

 private:
  class Cache : public oxu::Implements<oxu::IRandomAccessIO> {
   public:
    oxu::result_t ReadAt(std::uint64_t position, oxu::ByteRange* range) override {
      const std::lock_guard guard(mutex_);
      // Brings a position beyond the end back to the end, so the subtraction below cannot wrap.
      // With 3 bytes, a range of 4 at position 2 gives from 2 and size 1.
      const std::uint64_t from = std::min<std::uint64_t>(position, bytes_.size());
      const std::uint64_t size =
          std::min<std::uint64_t>(range->end - range->begin, bytes_.size() - from);
      // The caller learns how much was read from the moved end; at the end of the data the range
      // becomes empty.
      range->end = std::copy_n(bytes_.data() + from, size, range->begin);
      return oxu::sOk;
    }
    oxu::result_t WriteAt(std::uint64_t position, oxu::ByteRange* range) override {
      const std::lock_guard guard(mutex_);
      const std::size_t size = range->end - range->begin;
      // An empty write must not lengthen the data. Otherwise resize fills a gap with zeros: 2
      // bytes and one more at position 4 give 5.
      if (size > 0) bytes_.resize(std::max(bytes_.size(), position + size));
      std::copy(range->begin, range->end, bytes_.data() + position);
      return oxu::sOk;
    }
    oxu::result_t Flush() override { return oxu::sOk; }
    oxu::result_t GetSize(std::uint64_t* size) override {
      *size = bytes_.size();
      return oxu::sOk;
    }
    oxu::result_t SetSize(std::uint64_t size) override {
      bytes_.resize(size);
      return oxu::sOk;
    }

   private:
    std::mutex mutex_;
    std::vector<std::uint8_t> bytes_;
  };
};
