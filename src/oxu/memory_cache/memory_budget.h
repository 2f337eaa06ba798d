// How much memory all caches may hold together, and which of them must give some back.
//
// A cache asks while it holds its own lock, and the memory may come from another cache, whose lock
// is then needed too. Two caches never wait for each other by that: one that has been asked for
// memory, and has not given it yet, gets none from others.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include <oxu/memory_cache.h>
#include <oxu/result.h>
#include <oxu/tracer.h>

namespace oxu {

// A cache as the budget sees it.
struct SectorHolder {
  static constexpr std::uint64_t kAnyTime = ~std::uint64_t{0};

  // Frees up to `count` sectors that were last used at `last_use` or before (of the monotonic
  // clock), and answers how many it freed. `promised` are all that it still has to give. The cache
  // is locked.
  virtual std::uint32_t FreeMemoryUnsafe(std::uint32_t count, std::uint32_t promised,
                                         std::uint64_t last_use) noexcept = 0;

 protected:
  ~SectorHolder() = default;
};

// The account of one cache. It outlives the cache, for others may still want memory from it.
class BudgetMember {
 public:
  BudgetMember(SectorHolder* holder, const CacheSourceSettings& settings, std::uint8_t priority)
      : sector_size_(settings.sector_size),
        private_sectors_(settings.private_sectors),
        priority_(priority),
        holder_(holder) {}

  // The cache's lock, held while an operation works on its sectors.
  class Operation {
   public:
    explicit Operation(BudgetMember& member) : member_(member), guard_(member.lock_) {
      ++member_.operations_;
      ++operations_of_thread_;
    }
    ~Operation() {
      --operations_of_thread_;
      --member_.operations_;
    }

   private:
    BudgetMember& member_;
    const std::lock_guard<std::recursive_timed_mutex> guard_;
  };

  // For the end of the cache, in its last operation: it isn't asked any more.
  void Close() { holder_ = nullptr; }

 private:
  friend class MemoryBudget;

  const std::uint32_t sector_size_;
  const std::uint32_t private_sectors_;
  const std::uint8_t priority_;

  std::recursive_timed_mutex lock_;
  SectorHolder* holder_;
  std::uint32_t operations_ = 0;
  inline static constinit thread_local std::uint32_t operations_of_thread_ = 0;

  // These are guarded by the lock of the budget.
  std::uint32_t sectors_ = 0;        // that the cache has memory for
  std::uint32_t promised_ = 0;       // of these, to others
  std::uint32_t void_promises_ = 0;  // how many times all promises were given up
};

class MemoryBudget {
 public:
  using Member = std::shared_ptr<BudgetMember>;

  explicit MemoryBudget(ObjectPtr<ITracer> tracer) : tracer_(std::move(tracer)) {}

  // Shrinks when more than the new limit is in use.
  void SetLimits(const MemoryCacheLimits& limits);
  MemoryCacheLimits GetLimits() const;

  // `source` is what the trace calls the cache.
  void Register(Member member, const void* source);
  // Once the cache has given up its memory.
  void Unregister(const Member& member, const void* source);

  // Lets a cache take memory for one more sector, for which others may have to give up some of
  // theirs; those of lower priority come first. The caller is in an operation of the cache.
  // eOutOfMemory when there is nothing to be had.
  result_t AcquireBlock(const Member& member, const void* source);
  // For memory that the cache gave up unasked.
  void ReleaseBlock(const Member& member);

  // Takes the memory of sectors that were not used for the maximum age, down to the low limit.
  void ShrinkUsedMemory();

 private:
  struct Promise {
    Member member;
    std::uint32_t sectors;
    std::uint32_t void_promises;  // of the member, when it was given
  };
  using CacheLock = std::unique_lock<std::recursive_timed_mutex>;

  // Until when this thread may wait for others.
  static std::chrono::steady_clock::time_point GetDeadline();

  struct Use {
    std::uint64_t allocated = 0;     // in bytes
    std::uint64_t private_part = 0;  // of private sectors
  };
  Use GetUse() const;

  // These need the lock.
  bool Charge(BudgetMember& member);
  void ChangeSectors(BudgetMember& member, std::int64_t change);
  Promise TakePromise(const Member& member, std::uint64_t bytes);
  std::vector<Promise> AskOthers(const Member& member, std::uint64_t bytes,
                                 std::vector<Member>& unable);

  static bool IsVoid(const Promise& promise) {
    return promise.void_promises != promise.member->void_promises_;
  }

  // Locks the cache, unless it can't keep the promise any more. The lock must not be held.
  bool WaitFor(const Promise& promise, CacheLock& cache);
  // Answers the bytes that were freed, which are still counted as allocated. The lock must not be
  // held.
  std::uint64_t Redeem(const Promise& promise, std::uint64_t last_use);

  const ObjectPtr<ITracer> tracer_;

  mutable std::mutex lock_;
  MemoryCacheLimits limits_;
  Use use_;
  std::list<Member> members_;

  std::uint32_t moves_ = 0;  // of memory between caches, right now
  std::condition_variable moved_;
};

}  // namespace oxu
