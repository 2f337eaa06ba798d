// How much memory all caches may hold together, and which of them must give some back.
//
// A cache asks in the middle of an operation, and the memory may come from another cache, whose
// operations must then pause. Two caches never wait for each other by that: one that has been asked
// for memory, and has not given it yet, gets none from others.
#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include <oxu/memory/memory_cache.h>
#include <oxu/runtime/result.h>
#include <oxu/runtime/tracer.h>

namespace oxu {

// The account of one cache. It outlives the cache, for others may still want memory from it.
class BudgetMember {
 public:
  static constexpr std::uint64_t kAnyTime = ~std::uint64_t{0};

  // Frees up to `count` of the cache's sectors that were last used at `last_use` or before (of the
  // monotonic clock), and answers how many it freed. `promised` are all that the cache has still to
  // give. Called in an operation, and raises nothing.
  using FreeMemory = std::function<std::uint32_t(std::uint32_t count, std::uint32_t promised,
                                                 std::uint64_t last_use)>;

  BudgetMember(FreeMemory free_memory, const CacheSourceSettings& settings, std::uint8_t priority)
      : sector_size_(settings.sector_size),
        private_sectors_(settings.private_sectors),
        needs_memory_((settings.flags & CacheSourceSettings::kWholeSectors) != 0),
        takes_little_((settings.flags & CacheSourceSettings::kLittleMemory) != 0),
        priority_(priority),
        free_memory_(std::move(free_memory)) {}

  // While it lives, its thread alone works on the cache's sectors. The thread may begin another one
  // in it: other caches whose storage lies in this one save their sectors when it asks for memory.
  class Operation {
   public:
    explicit Operation(BudgetMember& member) : member_(member) {
      if (!member.IsUsedByThisThread()) {
        const bool holds_up_others = operations_of_thread_ > 0;
        member.stacked_waits_ += holds_up_others;
        member.Take();
        member.stacked_waits_ -= holds_up_others;
      }
      Begin();
    }
    // When the thread has already taken the cache.
    Operation(BudgetMember& member, std::adopt_lock_t) : member_(member) { Begin(); }
    Operation(const Operation&) = delete;
    Operation& operator=(const Operation&) = delete;
    ~Operation() {
      --operations_of_thread_;
      if (--member_.operations_ != 0) return;
      member_.user_ = std::thread::id();
      member_.Give();
    }

    // Whether it began in the middle of another one, whose work it must not change.
    bool is_nested() const { return member_.operations_ > 1; }

   private:
    void Begin() {
      member_.user_ = std::this_thread::get_id();
      ++member_.operations_;
      ++operations_of_thread_;
    }

    BudgetMember& member_;
  };

  // For the end of the cache, in its last operation: it isn't asked any more.
  void Close() { free_memory_ = nullptr; }

 private:
  friend class MemoryBudget;

  bool IsUsedByThisThread() const { return user_ == std::this_thread::get_id(); }

  // One thread at a time takes the cache. Those that want memory go before those with an operation,
  // or a busy cache would keep all it has.
  void Take() {
    std::unique_lock guard(lock_);
    unused_.wait(guard, [&] { return !is_used_ && claims_ == 0; });
    is_used_ = true;
  }
  bool TakeForMemory(std::chrono::milliseconds patience) {
    std::unique_lock guard(lock_);
    ++claims_;
    const bool is_taken = unused_for_memory_.wait_for(guard, patience, [&] { return !is_used_; });
    --claims_;
    if (is_taken) is_used_ = true;
    return is_taken;
  }
  void Give() {
    std::unique_lock guard(lock_);
    is_used_ = false;
    std::condition_variable& next = claims_ > 0 ? unused_for_memory_ : unused_;
    guard.unlock();
    next.notify_all();  // the C library's notify_one wakes nobody now and then (its bug 25847)
  }

  const std::uint32_t sector_size_;
  const std::uint32_t private_sectors_;
  const bool needs_memory_;  // can't do without, so its part is kept free for it
  const bool takes_little_;
  const std::uint8_t priority_;

  std::mutex lock_;  // of the next four
  bool is_used_ = false;
  std::uint32_t claims_ = 0;
  std::condition_variable unused_;
  std::condition_variable unused_for_memory_;

  std::atomic<std::thread::id> user_;
  std::atomic<std::uint32_t> stacked_waits_{0};  // of threads that work on other caches meanwhile
  std::uint32_t operations_ = 0;
  inline static constinit thread_local std::uint32_t operations_of_thread_ = 0;
  FreeMemory free_memory_;

  // So many sectors nobody can take from it: its only one is never given.
  std::uint32_t kept_sectors() const { return std::max(private_sectors_, std::uint32_t{1}); }
  // What it keeps or is kept free for it, in bytes.
  std::uint64_t CountKept() const {
    return std::uint64_t{sector_size_} *
           (needs_memory_ ? kept_sectors() : std::min(sectors_, kept_sectors()));
  }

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
  // eOutOfMemory for a cache that needs memory when the limit has no room for its part. Without a
  // limit nobody is refused.
  result_t Register(Member member, const void* source);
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

  // Until when this thread may wait for others.
  static std::chrono::steady_clock::time_point GetDeadline();

  struct Use {
    std::uint64_t allocated = 0;     // in bytes
    std::uint64_t private_part = 0;  // of private sectors
    std::uint64_t kept = 0;          // by all caches, with what is kept free for them
  };
  Use GetUse() const;

  // These need the lock.

  // Whether the limit has room for so many more bytes that nobody can take.
  bool CanKeep(std::uint64_t size) const {
    return use_.kept <= limits_.high && size <= limits_.high - use_.kept;
  }
  bool Charge(BudgetMember& member);
  void ChangeSectors(BudgetMember& member, std::int64_t change);
  Promise TakePromise(const Member& member, std::uint64_t bytes);
  std::vector<Promise> AskOthers(const Member& member, std::uint64_t bytes,
                                 std::vector<Member>& unable);

  static bool IsVoid(const Promise& promise) {
    return promise.void_promises != promise.member->void_promises_;
  }

  // These are called without the lock, for they wait. `asking` is the cache that needs the memory,
  // or null.

  // False when the cache can't keep its promise.
  bool WaitFor(const Promise& promise, const BudgetMember* asking);
  // Answers the bytes that were freed, which are still counted as allocated.
  std::uint64_t Redeem(const Promise& promise, std::uint64_t last_use, const BudgetMember* asking);

  const ObjectPtr<ITracer> tracer_;

  mutable std::mutex lock_;
  MemoryCacheLimits limits_;
  Use use_;
  std::list<Member> members_;
  std::uint32_t needing_members_ = 0;  // of them, those that need memory

  std::uint32_t moves_ = 0;  // of memory out of caches, right now
  std::condition_variable moved_;
};

}  // namespace oxu
