/*
 * Counts the bytes that all caches hold and moves memory between them when the high limit is
 * reached. AcquireBlock charges a sector if there is room; otherwise AskOthers collects promises
 * from other caches, and Redeem makes them good by taking over each cache for an operation in
 * which it frees sectors. The budget's lock guards the counts and the member list, but isn't held
 * while a thread waits for a cache or the cache frees. Freed bytes therefore stay in `allocated`
 * until the caller of Redeem subtracts them. ShrinkUsedMemory uses the same promises to go down
 * towards the low limit.
 */
#include "oxu/memory/memory_cache/memory_budget.h"

#include <algorithm>
#include <compare>
#include <optional>

#include "oxu/runtime/trace/trace_stream.h"
#include "platform/process/clock.h"

namespace oxu {

MemoryBudget::Use MemoryBudget::GetUse() const {
  const std::lock_guard guard(lock_);
  return use_;
}

// A thread that works on several caches, for they lie on top of each other, could hold one up that
// it waits for. It doesn't wait then.
std::chrono::steady_clock::time_point MemoryBudget::GetDeadline() {
  constexpr std::chrono::seconds kPatience(10);
  const auto now = std::chrono::steady_clock::now();
  return BudgetMember::operations_of_thread_ > 1 ? now : now + kPatience;
}

void MemoryBudget::SetLimits(const MemoryCacheLimits& limits) {
  Trace(tracer_, kTraceNotable) << "cache\tset limits: low=" << limits.low
                                << ", high=" << limits.high;
  {
    const std::lock_guard guard(lock_);
    limits_ = limits;
    // The lock ends with this block, for ShrinkUsedMemory takes it again and the mutex isn't
    // recursive. Shrinking spares sectors younger than the maximum age, so more than the new high
    // limit may stay in use until AcquireBlock asks for the excess.
    if (limits.high >= use_.allocated) return;
  }
  ShrinkUsedMemory();
}

MemoryCacheLimits MemoryBudget::GetLimits() const {
  const std::lock_guard guard(lock_);
  return limits_;
}

result_t MemoryBudget::Register(Member member, const void* source) {
  std::size_t count;
  {
    const std::lock_guard guard(lock_);
    const std::uint64_t kept = member->CountKept();
    // Before a cache has sectors, `kept` is above zero only if it needs memory: 2 private sectors
    // of 64 KiB make 128 KiB. With no private sectors one is counted.
    if (kept > 0 && limits_.high > 0 && !CanKeep(kept)) return eOutOfMemory;
    members_.push_back(member);
    needing_members_ += member->needs_memory_;
    use_.kept += kept;
    count = members_.size();
  }
  Trace(tracer_, kTraceDebug) << "oxu::MemoryCacheManagerImpl::Register: source=" << source
                              << ", source count=" << count;
  return sOk;
}

void MemoryBudget::Unregister(const Member& member, const void* source) {
  Trace(tracer_, kTraceDebug) << "oxu::MemoryCacheManagerImpl::Unregister: source=" << source
                              << " - closing";
  const std::lock_guard guard(lock_);
  use_.allocated -= std::uint64_t{member->sectors_} * member->sector_size_;
  ChangeSectors(*member, -std::int64_t{member->sectors_});
  // At zero sectors a cache that needs memory still counts its reserved part, which ChangeSectors
  // leaves in; for others this subtracts nothing.
  use_.kept -= member->CountKept();
  needing_members_ -= member->needs_memory_;
  members_.remove(member);
}

result_t MemoryBudget::AcquireBlock(const Member& member, const void* source) {
  if (Trace line(tracer_, kTraceDetail); TraceStream* stream = line.stream()) {
    const std::lock_guard guard(lock_);
    *stream << "oxu::MemoryCacheManagerImpl::AcquireBlock: source=" << source
            << ", size=" << member->sector_size_ << ", "
            << (member->sectors_ < member->private_sectors_ ? "private, " : "")
            << "currently allocated=" << use_.allocated << "(private=" << use_.private_part << ")";
  }
  const auto deadline = GetDeadline();
  std::vector<Member> unable;
  std::unique_lock guard(lock_);
  if (needing_members_ > 0 && !member->needs_memory_ && member->sectors_ < member->kept_sectors() &&
      !CanKeep(member->sector_size_)) {
    return eOutOfMemory;  // what is free now is kept for others
  }
  // Beyond its kept part such a cache grows only while its own total fits the low limit: with 256
  // KiB and sectors of 64 KiB the fourth is allowed, the fifth, at 320 KiB, is not.
  if (member->takes_little_ && member->sectors_ >= member->kept_sectors() &&
      (member->sectors_ + std::uint64_t{1}) * member->sector_size_ > limits_.low) {
    return eOutOfMemory;
  }
  // When Charge fails, `allocated + size` is above the high limit, so the difference asked for
  // below can't wrap: with 130 in use, a limit of 100 and a sector of 10 it is 40.
  while (!Charge(*member)) {
    const std::uint64_t size = member->sector_size_;
    if (use_.private_part + size > limits_.high) return eOutOfMemory;
    if (member->promised_ != 0) {
      if (member->sectors_ != 0) return eOutOfMemory;
      // There is nothing left to give, for the cache was cut short meanwhile.
      member->promised_ = 0;
      // A new number makes all promises given so far void: threads in WaitFor give up, and Redeem
      // doesn't subtract them from `promised_`, which is zero already.
      ++member->void_promises_;
    }
    // More than the sector when the limit has been lowered since.
    const std::vector<Promise> promises =
        AskOthers(member, std::max(size, use_.allocated + size - limits_.high), unable);
    if (promises.empty()) {
      // What is just on its way to others can be had from them when they have it. That is worth
      // waiting for when the cache can do nothing without.
      const bool can_wait = member->sectors_ == 0 && moves_ > 0 && member->stacked_waits_ == 0;
      if (!can_wait || std::chrono::steady_clock::now() >= deadline) return eOutOfMemory;
      // The short wait lets the loop check the deadline, and see room made by ReleaseBlock, which
      // notifies nobody.
      moved_.wait_for(guard, std::chrono::milliseconds(10));
      unable.clear();
      continue;
    }

    // What others free stays counted until the cache gets it, so that no third one can take it.
    ++moves_;
    guard.unlock();
    std::uint64_t freed = 0;
    for (const Promise& promise : promises) {
      const std::uint64_t bytes = Redeem(promise, BudgetMember::kAnyTime, member.get());
      // A cache that freed too little isn't asked again in the next round. AskOthers has reserved
      // the room, so this can't raise and leave later promises unredeemed.
      if (bytes < promise.sectors * std::uint64_t{promise.member->sector_size_}) {
        unable.push_back(promise.member);
      }
      freed += bytes;
    }
    guard.lock();
    --moves_;
    use_.allocated -= freed;
    moved_.notify_all();
  }
  return sOk;
}

void MemoryBudget::ReleaseBlock(const Member& member) {
  const std::lock_guard guard(lock_);
  use_.allocated -= member->sector_size_;
  ChangeSectors(*member, -1);
}

bool MemoryBudget::Charge(BudgetMember& member) {
  if (use_.allocated + member.sector_size_ > limits_.high) return false;
  use_.allocated += member.sector_size_;
  ChangeSectors(member, 1);
  return true;
}

// Replaces the member's old shares of `private_part` and `kept` by the new ones. With 2 private
// sectors, going from 3 sectors to 1 cuts the private part from 2 sectors to 1, while `kept` stays
// at 2 for a cache that needs memory. `allocated` is left to the caller, for freed bytes may be on
// their way to another cache.
void MemoryBudget::ChangeSectors(BudgetMember& member, std::int64_t change) {
  const auto private_part = [&] {
    return std::uint64_t{std::min(member.sectors_, member.private_sectors_)} * member.sector_size_;
  };
  use_.private_part -= private_part();
  use_.kept -= member.CountKept();
  // A negative change wraps modulo 2^32, and adding it then subtracts.
  member.sectors_ += static_cast<std::uint32_t>(change);
  use_.private_part += private_part();
  use_.kept += member.CountKept();
}

// Promises only sectors that are neither private nor promised already. With 8 sectors, 2 private
// and 1 promised, 5 are to spare; asked for 100 bytes in sectors of 30, the cache promises 4. Each
// promise must go through Redeem once, or `promised_` stays raised.
MemoryBudget::Promise MemoryBudget::TakePromise(const Member& member, std::uint64_t bytes) {
  const std::uint64_t kept = std::uint64_t{member->promised_} + member->private_sectors_;
  const std::uint64_t surplus = member->sectors_ - std::min<std::uint64_t>(member->sectors_, kept);
  const std::uint64_t needed = (bytes + member->sector_size_ - 1) / member->sector_size_;
  const auto sectors = static_cast<std::uint32_t>(std::min(needed, surplus));
  member->promised_ += sectors;
  return {member, sectors, member->void_promises_};
}

std::vector<MemoryBudget::Promise> MemoryBudget::AskOthers(const Member& member,
                                                           std::uint64_t bytes,
                                                           std::vector<Member>& unable) {
  std::vector<Promise> promises;
  promises.reserve(members_.size());
  unable.reserve(unable.size() + members_.size());  // from here on nothing may be raised
  std::list<Member> asked;
  for (const auto turn :
       {std::strong_ordering::less, std::strong_ordering::equal, std::strong_ordering::greater}) {
    for (auto next = members_.begin(); bytes > 0 && next != members_.end();) {
      // The iterator moves on before the splice carries its element into `asked`.
      const auto other = next++;
      if (*other == member || ((*other)->priority_ <=> member->priority_) != turn) continue;
      asked.splice(asked.end(), members_, other);
      if (std::find(unable.begin(), unable.end(), *other) != unable.end()) continue;
      Promise promise = TakePromise(*other, bytes);
      if (promise.sectors == 0) continue;
      bytes -= std::min(bytes, std::uint64_t{promise.sectors} * (*other)->sector_size_);
      promises.push_back(std::move(promise));
    }
  }
  // Caches that were asked go to the front, so the next search tries them first within each
  // priority.
  members_.splice(members_.begin(), asked);
  return promises;
}

std::uint64_t MemoryBudget::Redeem(const Promise& promise, std::uint64_t last_use,
                                   const BudgetMember* asking) {
  BudgetMember& member = *promise.member;
  std::optional<BudgetMember::Operation> operation;
  // WaitFor has already taken the cache, so the operation adopts it. It ends after the counts
  // below are settled, because `guard` is destroyed first.
  if (WaitFor(promise, asking)) operation.emplace(member, std::adopt_lock);
  std::uint32_t freed = 0;
  if (operation && member.free_memory_) {
    std::uint32_t promised;
    {
      const std::lock_guard guard(lock_);
      promised = IsVoid(promise) ? 0 : member.promised_;
    }
    if (promised > 0) {
      freed = member.free_memory_(promise.sectors, promised, last_use);
    }
  }
  const std::lock_guard guard(lock_);
  // The whole promise is struck off, even if fewer sectors were freed.
  if (!IsVoid(promise)) member.promised_ -= promise.sectors;
  ChangeSectors(member, -std::int64_t{freed});
  return std::uint64_t{freed} * member.sector_size_;
}

// True means that the cache is taken and the caller must begin an operation, which gives it back.
// Even when the deadline is now, one step of 10 ms is tried.
bool MemoryBudget::WaitFor(const Promise& promise, const BudgetMember* asking) {
  BudgetMember& member = *promise.member;
  if (member.IsUsedByThisThread()) return false;
  const auto deadline = GetDeadline();
  while (!member.TakeForMemory(std::chrono::milliseconds(10))) {
    // The thread that uses the cache may itself wait for the one that asks.
    if (asking && asking->stacked_waits_ > 0) return false;
    const std::lock_guard guard(lock_);
    if (IsVoid(promise) || std::chrono::steady_clock::now() >= deadline) return false;
  }
  return true;
}

void MemoryBudget::ShrinkUsedMemory() {
  const Use before = GetUse();
  Trace(tracer_, kTraceNotable) << "cache\tshrink memory: allocated=" << before.allocated
                                << ", private=" << before.private_part;
  std::uint64_t excess;
  std::uint64_t last_use = platform::MonotonicTicks();
  std::vector<Member> members;
  {
    const std::lock_guard guard(lock_);
    // Private sectors can't be had, so they raise the goal: with 900 in use, a low limit of 300
    // and a private part of 400, the excess is 500.
    const std::uint64_t goal = std::max<std::uint64_t>(limits_.low, use_.private_part);
    if (use_.allocated <= goal) return;
    excess = use_.allocated - goal;
    last_use -= std::min(last_use, limits_.maximum_age);
    // A copy, for the list may change while the lock is let go below.
    members.assign(members_.begin(), members_.end());
  }
  for (const Member& member : members) {
    if (excess == 0) break;
    Promise promise;
    {
      const std::lock_guard guard(lock_);
      promise = TakePromise(member, excess);
      if (promise.sectors == 0) continue;
      ++moves_;
    }
    const std::uint64_t freed = Redeem(promise, last_use, nullptr);
    excess -= std::min(excess, freed);
    const std::lock_guard guard(lock_);
    --moves_;
    use_.allocated -= freed;
    moved_.notify_all();
  }
  Trace(tracer_, kTraceDebug) << "oxu::MemoryCacheManagerImpl::ShrinkUsedMemory: compacted to "
                              << GetUse().allocated;
}

}  // namespace oxu
