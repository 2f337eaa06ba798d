/*
 * Keeps sectors of a slower backing storage in memory and serves reads and writes from them.
 * ForEachPiece cuts a request at sector bounds, and GetSectorData finds or attaches the sector of
 * each piece, loads it if needed and locks its block. Written sectors stay dirty until SaveSector
 * stores them, which happens on Flush, when a sector is swapped for another, or when the budget
 * asks for memory through FreeMemoryUnsafe. in_backing_ records which sectors the backing storage
 * holds validly; without a block, pieces go to it directly. Init must succeed before any other
 * method is called, as they work through member_.
 */
#include "oxu/memory/memory_cache/cached_source_impl.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>
#include <vector>

#include "oxu/runtime/sync/guards.h"
#include "oxu/runtime/trace/boundary.h"
#include "platform/process/clock.h"

namespace oxu {
namespace {

using SectorNumbers = boost::icl::interval<std::uint64_t>;

// Begins the trace lines: oxu::CachedSourceImpl::Flush@0x55d0c8a1f2b0
struct Caller {
  const char* function;
  const void* source;
};

TraceStream& operator<<(TraceStream& stream, const Caller& caller) {
  return stream << "oxu::CachedSourceImpl::" << caller.function << "@" << caller.source;
}

}  // namespace

// The order in which sectors give up their memory: from the middle of the cache outwards, and never
// its only one. The sectors may be erased on the way.
class CachedSourceImpl::MiddleOut {
 public:
  // Starting above_ at 1 or higher keeps sector 0 from being offered when the count is 0 or 1.
  // With 10 sectors, all in memory, the middle is 5 and the order is 5, 4, 6, 3, 7, 2, 8, 1, 9, 0.
  MiddleOut(Sectors& sectors, std::uint64_t sector_count)
      : sectors_(sectors),
        middle_(sector_count / 2),
        above_(std::max<std::uint64_t>(middle_, 1)),
        below_(middle_) {}

  // The end of the sectors when none is left.
  Sectors::iterator Next() {
    // Positions are kept as sector numbers and looked up anew on each call, so the iterator
    // returned before may have become invalid. At equal distance the lower sector goes first.
    const auto above = sectors_.lower_bound(above_);
    auto below = sectors_.lower_bound(below_);
    const bool has_below = below != sectors_.begin();
    if (has_below) --below;
    if (above != sectors_.end() &&
        (!has_below || above->first - middle_ < middle_ - below->first)) {
      above_ = above->first + 1;
      return above;
    }
    if (!has_below) return sectors_.end();
    below_ = below->first;
    return below;
  }

 private:
  Sectors& sectors_;
  const std::uint64_t middle_;
  std::uint64_t above_;  // the first that was not visited there
  std::uint64_t below_;  // the last that was visited there
};

result_t CachedSourceImpl::Init(std::shared_ptr<MemoryBudget> budget,
                                ObjectPtr<IBlockAllocator> allocator,
                                ObjectPtr<IRandomAccessIO> backing,
                                const CacheSourceSettings& settings, std::uint8_t priority,
                                ObjectPtr<IDiskQuota> quota) {
  if (!budget || !allocator || !backing || settings.sector_size == 0) return eInvalidArgument;
  budget_ = std::move(budget);
  allocator_ = std::move(allocator);
  backing_ = std::move(backing);
  settings_ = settings;
  if (const result_t result = backing_->GetSize(&size_); Failed(result)) return result;
  // What the backing storage has at the start counts as valid, including a last sector that is
  // only partly filled.
  in_backing_ += SectorNumbers::right_open(0, CountSectors(size_));
  disk_ = DiskReservation(std::move(quota), size_);
  Trace(tracer(), kTraceDebug) << Caller{"Init", this} << ": sector=" << settings.sector_size
                               << ", private=" << settings.private_sectors
                               << ", file size=" << size_ << ", priority=" << priority;
  auto member = std::make_shared<BudgetMember>(
      [this](auto... arguments) { return FreeMemoryUnsafe(arguments...); }, settings, priority);
  const result_t result = budget_->Register(member, this);
  // member_ is set only after registration has succeeded; the destructor takes a null member_ to
  // mean that there is nothing to flush or unregister.
  if (Succeeded(result)) member_ = std::move(member);
  return result;
}

CachedSourceImpl::~CachedSourceImpl() {
  if (!member_) return;
  // The result is dropped here, so a caller that must know whether its data was stored calls Flush
  // itself beforehand.
  if (!(settings_.flags & CacheSourceSettings::kNoFlushOnClose)) Flush();
  {
    const BudgetMember::Operation operation(*member_);
    // These blocks go straight to the allocator, without a ReleaseBlock for each, because the
    // member is unregistered as a whole right after.
    for (auto& [index, sector] : sectors_) {
      allocator_->FreeBlock(&sector.block, settings_.sector_size);
    }
    budget_->Unregister(member_, this);
    member_->Close();
  }
  disk_.Shrink(size_, 0);
}

template <class Handle>
result_t CachedSourceImpl::ForEachPiece(std::uint64_t position, std::uint64_t size,
                                        ByteRange* range, Handle handle) {
  const std::uint32_t sector_size = settings_.sector_size;
  // range->end serves as the progress mark: after a failure it stands behind the last piece that
  // succeeded. With sectors of 4096, position 5000 and size 8000 give pieces of 3192, 4096 and 712
  // bytes. The handler may shorten piece.size, and the loop goes on from there, but it must not
  // succeed with size 0, or the loop would never end.
  range->end = range->begin;
  while (size > 0) {
    const auto offset = static_cast<std::uint32_t>(position % sector_size);
    Piece piece{
        .sector = position / sector_size,
        .offset = offset,
        .size = static_cast<std::uint32_t>(std::min<std::uint64_t>(size, sector_size - offset)),
        .bytes = range->end,
    };
    if (const result_t result = handle(piece); Failed(result)) return result;
    position += piece.size;
    size -= piece.size;
    range->end += piece.size;
  }
  return sOk;
}

result_t CachedSourceImpl::ReadAt(std::uint64_t position, ByteRange* range) {
  const auto size = static_cast<std::uint64_t>(range->end - range->begin);
  // Emptied at once, so that each early return reports no bytes read.
  range->end = range->begin;
  Trace(tracer(), kTraceDetail) << Caller{"Read", this} << ": pos=" << position
                                << ", size=" << size;
  return Guarded(tracer(), "cache\t", [&] {
    const BudgetMember::Operation operation(*member_);
    if (operation.is_nested()) return eLocked;
    // Reading at or behind the end succeeds with an empty range, and a read across the end is cut:
    // 20 bytes at 90 of a source of 100 give 10.
    if (position >= size_) return sOk;
    return ForEachPiece(position, std::min(size, size_ - position), range,
                        [&](const Piece& piece) { return ReadPiece(piece); });
  });
}

result_t CachedSourceImpl::ReadPiece(const Piece& piece) {
  if (IsAllZeros(piece.sector)) {
    std::memset(piece.bytes, 0, piece.size);
    return sOk;
  }
  LockedSector locked;
  const result_t result = GetSectorData(piece.sector, &locked);
  if (Failed(result)) return result;
  // Success without a sector means that no block could be had for it. The sector isn't in memory
  // then, so the backing storage has no older version of it than the cache.
  if (!locked.sector) return ReadDirectly(piece);
  std::memcpy(piece.bytes, locked.memory + piece.offset, piece.size);
  Unlock(locked);
  return sOk;
}

result_t CachedSourceImpl::ReadDirectly(const Piece& piece) {
  if (HasWholeSectors()) return eOutOfMemory;
  const std::uint64_t position = piece.sector * settings_.sector_size + piece.offset;
  Trace(tracer(), kTraceDetail) << Caller{"Read", this} << ": fallback load from " << position
                                << ", " << piece.size << " bytes";
  ByteRange range{piece.bytes, piece.bytes + piece.size};
  const result_t result = backing_->ReadAt(position, &range);
  if (Failed(result)) {
    Trace(tracer(), kTraceError) << Caller{"Read", this}
                                 << ": Cannot read sector directly from file. error=0x"
                                 << Hex(result);
    return result;
  }
  // The backing storage may end within the piece; the rest reads as zeros, as it does in
  // LoadSector.
  std::fill(range.end, piece.bytes + piece.size, 0);
  return sOk;
}

result_t CachedSourceImpl::WriteAt(std::uint64_t position, ByteRange* range) {
  const auto size = static_cast<std::uint64_t>(range->end - range->begin);
  range->end = range->begin;
  Trace(tracer(), kTraceDetail) << Caller{"Write", this} << ": pos=" << position
                                << ", size=" << size;
  if (size == 0) return sOk;
  // ~position is the largest size for which position + size doesn't wrap around, so the sums below
  // are exact.
  if (size > ~position) return eInvalidArgument;
  return Guarded(tracer(), "cache\t", [&] {
    const BudgetMember::Operation operation(*member_);
    if (operation.is_nested()) return eLocked;
    const std::uint64_t reserved = std::max(size_, position + size);
    if (!ReserveDisk(reserved, "m_quota->Reserve(reservedSize, requiredSize)")) return eOutOfSpace;
    // Disk space is reserved for the whole write beforehand. On leaving, also after a failure or a
    // partial write, what lies beyond the size actually reached is given back.
    const ScopeGuard release_rest([&] { disk_.Shrink(reserved, size_); });

    // A write behind the end first extends the source up to its position, so that the gap reads as
    // zeros.
    if (position > size_) {
      if (const result_t result = Extend(position); Failed(result)) return result;
    }
    return ForEachPiece(position, size, range, [&](Piece& piece) {
      const result_t result = WritePiece(piece);
      if (Succeeded(result)) {
        const std::uint64_t start = piece.sector * settings_.sector_size + piece.offset;
        // The size grows piece by piece, so after a failure it covers just what was written. It
        // uses piece.size as the handler left it, which WriteDirectly may have reduced.
        size_ = std::max(size_, start + piece.size);
      }
      return result;
    });
  });
}

result_t CachedSourceImpl::WritePiece(Piece& piece) {
  // Must be asked before GetSectorData, which adds the sector to those in memory.
  const bool was_all_zeros = IsAllZeros(piece.sector);
  LockedSector locked;
  const result_t result = GetSectorData(piece.sector, &locked);
  if (Failed(result)) return result;
  if (!locked.sector) return WriteDirectly(piece);
  std::uint8_t* const begin = locked.memory + piece.offset;
  // Such a sector is not loaded, so a block attached for it has arbitrary contents. For 50 bytes
  // at offset 100 of a 4096-byte sector, bytes 0 to 99 and 150 to 4095 are cleared.
  if (was_all_zeros) {
    std::fill(locked.memory, begin, 0);
    std::fill(begin + piece.size, locked.memory + settings_.sector_size, 0);
  }
  std::memcpy(begin, piece.bytes, piece.size);
  locked.sector->is_dirty = true;
  Unlock(locked);
  return sOk;
}

result_t CachedSourceImpl::WriteDirectly(Piece& piece) {
  if (HasWholeSectors()) return eOutOfMemory;
  const std::uint64_t sector_start = piece.sector * settings_.sector_size;
  const std::uint64_t position = sector_start + piece.offset;
  Trace(tracer(), kTraceDetail) << Caller{"Write", this} << ": fallback write to " << position
                                << ", " << piece.size << " bytes";
  result_t result = sOk;
  // The subtraction below can't wrap, because WriteAt extends the source up to the position first
  // and then raises size_ with each piece. When the sector starts exactly at the end, there are no
  // zeros to write.
  if (!IsInBacking(piece.sector)) {
    // What the backing storage has there is not the zeros that the cache shows.
    std::vector<std::uint8_t> zeros(
        std::min<std::uint64_t>(settings_.sector_size, size_ - sector_start));
    result = WriteToBacking(sector_start, zeros.data(), zeros.size());
  }
  ByteRange range{piece.bytes, piece.bytes + piece.size};
  if (Succeeded(result)) result = backing_->WriteAt(position, &range);
  const auto written = static_cast<std::uint32_t>(range.end - range.begin);
  if (written > 0 && written < piece.size) {
    piece.size = written;  // whatever stopped it stops the next piece, too
    // A partial write counts as success with a shorter piece. Success with nothing written becomes
    // an error instead, since ForEachPiece would repeat the same piece forever.
    result = sOk;
  } else if (written == 0 && Succeeded(result)) {
    result = eOutOfSpace;
  }
  if (Failed(result)) {
    Trace(tracer(), kTraceError) << Caller{"Write", this}
                                 << ": Cannot write sector directly to file. error=0x"
                                 << Hex(result);
    return result;
  }
  return SetInBacking(piece.sector);
}

bool CachedSourceImpl::ReserveDisk(std::uint64_t size, const char* call) {
  if (disk_.Grow(size_, size)) return true;
  constexpr SourcePosition at = SourcePosition::Here();
  Trace(tracer(), kTraceError) << CheckFailureLocation{at.file, at.line, call, "result"}
                               << "result = false, disk quota: " << disk_.Required(size_, size)
                               << " bytes aren't available";
  return false;
}

// In memory and in the backing storage, older data may follow behind the end. What becomes visible
// of it is overwritten first.
result_t CachedSourceImpl::Extend(std::uint64_t size) {
  const std::uint64_t last = size_ / settings_.sector_size;
  const auto offset = static_cast<std::uint32_t>(size_ % settings_.sector_size);
  // Only the sector that holds the end can show old bytes, as Shorten has dropped all later ones.
  // Growing from 5000 to 6000 with sectors of 4096 clears min(3192, 1000) = 1000 bytes.
  if (offset != 0 && !IsAllZeros(last)) {
    std::vector<std::uint8_t> zeros(
        std::min<std::uint64_t>(settings_.sector_size - offset, size - size_));
    ByteRange range{zeros.data(), zeros.data() + zeros.size()};
    const result_t result =
        ForEachPiece(size_, zeros.size(), &range, [&](Piece& piece) { return WritePiece(piece); });
    if (Failed(result)) {
      Shorten(size_);  // takes back what was written of them
      return result;
    }
  }
  size_ = size;
  return sOk;
}

// The backing storage is cut, too: what was there must not come back after the cache has closed.
result_t CachedSourceImpl::Shorten(std::uint64_t size) {
  const std::uint64_t first_gone = CountSectors(size);
  // Computed before anything changes, because building the set may throw. The swap below can then
  // take it over once the backing storage has been cut, and a failure until then leaves the
  // bookkeeping as it was.
  auto left_in_backing = in_backing_ & SectorNumbers::right_open(0, first_gone);
  std::uint64_t held;
  result_t result = backing_->GetSize(&held);
  if (Succeeded(result) && held > StoredSize(size)) result = backing_->SetSize(StoredSize(size));
  if (Failed(result)) return result;

  in_backing_.swap(left_in_backing);
  for (auto sector = sectors_.lower_bound(first_gone); sector != sectors_.end();) {
    // The iterator moves on before DetachBlock erases the sector. Dirty data is dropped unsaved,
    // since it lies behind the new end.
    DetachBlock(sector++);
  }
  disk_.Shrink(std::exchange(size_, size), size);
  return sOk;
}

result_t CachedSourceImpl::SetSize(std::uint64_t size) {
  return Guarded(tracer(), "cache\t", [&] {
    const BudgetMember::Operation operation(*member_);
    if (operation.is_nested()) return eLocked;
    if (size <= size_) return Shorten(size);
    if (!ReserveDisk(size, "m_quota->Reserve(reservedSize, RequiredSize)")) return eOutOfSpace;
    const ScopeGuard release_rest([&] { disk_.Shrink(size, size_); });
    return Extend(size);
  });
}

result_t CachedSourceImpl::GetSize(std::uint64_t* size) {
  const BudgetMember::Operation operation(*member_);
  *size = size_;
  return sOk;
}

result_t CachedSourceImpl::Flush() {
  const BudgetMember::Operation operation(*member_);
  for (auto& [index, sector] : sectors_) {
    // After a failure, the sectors already saved are clean, so another Flush goes on with those
    // that are left.
    if (const result_t result = SaveSector(index, sector); Failed(result)) return result;
  }
  std::uint64_t held;
  result_t result = backing_->GetSize(&held);
  // Sectors that were never written are not saved, so the backing storage can be shorter than the
  // source and is lengthened here.
  if (Succeeded(result) && held < size_) result = backing_->SetSize(StoredSize(size_));
  return Failed(result) ? result : backing_->Flush();
}

// There are three outcomes: a failure, success with a locked sector that the caller must unlock,
// or success with *out untouched when no block is available. Callers pass an empty LockedSector
// and take a null sector as the sign to bypass the cache.
result_t CachedSourceImpl::GetSectorData(std::uint64_t index, LockedSector* out) {
  auto found = sectors_.find(index);
  const bool was_in_memory = found != sectors_.end();
  if (!was_in_memory) {
    found = AttachBlock(index);
    if (found == sectors_.end()) return sOk;
  }
  Sector& sector = found->second;
  auto* const memory = static_cast<std::uint8_t*>(allocator_->LockBlock(&sector.block));
  if (!memory) {
    if (was_in_memory) return eOutOfMemory;  // the backing storage may have older data
    DetachBlock(found);
    return sOk;
  }
  // A sector that was in memory is not loaded again, as that would overwrite changes not yet
  // saved.
  if (!was_in_memory && IsInBacking(index)) {
    if (const result_t result = LoadSector(index, memory); Failed(result)) {
      allocator_->UnlockBlock(&sector.block);
      DetachBlock(found);
      return result;
    }
  }
  sector.last_use = platform::MonotonicTicks();
  *out = {&sector, memory};
  return sOk;
}

result_t CachedSourceImpl::LoadSector(std::uint64_t index, std::uint8_t* memory) {
  const std::uint32_t sector_size = settings_.sector_size;
  const std::uint64_t position = index * sector_size;
  Trace(tracer(), kTraceDetail) << Caller{"GetSectorData", this} << ": load " << position;
  ByteRange range{memory, memory + sector_size};
  const result_t result = backing_->ReadAt(position, &range);
  if (Failed(result)) {
    Trace(tracer(), kTraceError) << Caller{"GetSectorData", this}
                                 << ": Cannot read sector from file. error=0x" << Hex(result);
    return result;
  }
  const auto read = static_cast<std::uint32_t>(range.end - memory);
  // A short read is no failure, and the rest of the sector is cleared below. With 5000 bytes
  // stored and sectors of 4096, sector 1 gets 904 bytes and 3192 zeros.
  if (read != sector_size && HasWholeSectors()) {
    Trace(tracer(), kTraceWarning)
        << Caller{"GetSectorData", this} << ": Cannot read full sector from file " << sector_size
        << "!=" << read;
  }
  std::fill(range.end, memory + sector_size, 0);
  return sOk;
}

result_t CachedSourceImpl::SaveSector(std::uint64_t index, Sector& sector) {
  if (!sector.is_dirty) return sOk;
  auto* const memory = static_cast<std::uint8_t*>(allocator_->LockBlock(&sector.block));
  if (!memory) return eOutOfMemory;
  const std::uint64_t position = index * settings_.sector_size;
  // With a size of 5000 and sectors of 4096, sector 1 is written with 4096 bytes if sectors are
  // kept whole, otherwise with 904. The subtraction relies on Shorten having detached the sectors
  // behind the end.
  const std::uint64_t size = HasWholeSectors()
                                 ? settings_.sector_size
                                 : std::min<std::uint64_t>(settings_.sector_size, size_ - position);
  result_t result = WriteToBacking(position, memory, size);
  allocator_->UnlockBlock(&sector.block);
  // The sector becomes clean only after it is recorded as stored. Without that record, it would
  // not be loaded again once its memory is gone.
  if (Succeeded(result)) result = SetInBacking(index);
  if (Failed(result)) {
    Trace(tracer(), kTraceError) << Caller{"SaveSector", this}
                                 << ": Cannot write sector to file. error=0x" << Hex(result);
    return result;
  }
  sector.is_dirty = false;
  return sOk;
}

CachedSourceImpl::Sectors::iterator CachedSourceImpl::AttachBlock(std::uint64_t index) {
  block_handle_t block;
  if (!AllocateBlock(&block)) {
    // A write at the end attaches a sector that size_ doesn't cover yet, so the count includes the
    // new index. For the very first sector it is 1, which offers no victim.
    const auto victim = MiddleOut(sectors_, std::max(CountSectors(size_), index + 1)).Next();
    if (victim != sectors_.end()) {
      Trace(tracer(), kTraceDetail)
          << Caller{"GetSectorData", this} << ": swap " << victim->first * settings_.sector_size
          << "->" << index * settings_.sector_size << (victim->second.is_dirty ? ", dirty" : "");
      // If the victim can't be saved, it stays in memory, still dirty, and the caller has to do
      // without a block.
      if (Failed(SaveSector(victim->first, victim->second))) return sectors_.end();
      // Moving the map node hands its block to the new index without an allocation or a change to
      // the budget. The old bytes are still in it, and the caller loads or clears them.
      auto node = sectors_.extract(victim);
      node.key() = index;
      return sectors_.insert(std::move(node)).position;
    }
    // Nothing works without a first sector, and meanwhile others may have given up some memory.
    if (!AllocateBlock(&block)) {
      Trace(tracer(), kTraceError)
          << Caller{"GetSectorData", this} << ": Cannot allocate required sector";
      return sectors_.end();
    }
  }
  try {
    return sectors_.emplace(index, Sector{.block = block}).first;
  } catch (const std::bad_alloc& error) {
    Trace(tracer(), kTraceError) << Caller{"GetSectorEntry", this} << ": Cannot resize m_sectors - "
                                 << error.what();
    // The block is in no sector yet, so nothing else would give it back.
    FreeBlock(&block);
    return sectors_.end();
  }
}

// Discards the contents without saving them, so a sector whose changes matter must go through
// SaveSector first.
void CachedSourceImpl::DetachBlock(Sectors::iterator sector) {
  FreeBlock(&sector->second.block);
  sectors_.erase(sector);
}

bool CachedSourceImpl::AllocateBlock(block_handle_t* block) {
  // The budget is asked before the allocator, and its block is returned if the allocator then
  // fails, which keeps the two counts in step.
  if (Failed(budget_->AcquireBlock(member_, this))) return false;
  if (allocator_->AllocateBlock(settings_.sector_size, block)) return true;
  budget_->ReleaseBlock(member_);
  return false;
}

void CachedSourceImpl::FreeBlock(block_handle_t* block) {
  allocator_->FreeBlock(block, settings_.sector_size);
  budget_->ReleaseBlock(member_);
}

result_t CachedSourceImpl::WriteToBacking(std::uint64_t position, std::uint8_t* bytes,
                                          std::uint64_t size) {
  std::uint8_t* const end = bytes + size;
  while (bytes != end) {
    ByteRange range{bytes, end};
    const result_t result = backing_->WriteAt(position, &range);
    if (Failed(result)) return result;
    // The backing storage may take less than it is given, and the loop continues behind that. No
    // progress at all ends it with an error.
    if (range.end == bytes) return eOutOfSpace;
    position += static_cast<std::uint64_t>(range.end - bytes);
    bytes = range.end;
  }
  return sOk;
}

result_t CachedSourceImpl::SetInBacking(std::uint64_t index) {
  if (IsInBacking(index)) return sOk;
  // Adding to the set may allocate. Guarded turns an exception into a result, which matters below
  // FreeMemoryUnsafe, where one that escaped would terminate the process.
  return Guarded([&] { in_backing_ += SectorNumbers::right_open(index, index + 1); });
}

std::uint32_t CachedSourceImpl::FreeMemoryUnsafe(std::uint32_t count, std::uint32_t promised,
                                                 std::uint64_t last_use) noexcept {
  Trace(tracer(), kTraceDetail) << Caller{"FreeMemoryUnsafe", this} << ": sectorCount=" << count
                                << ", curr.blocks="
                                << sectors_.size() -
                                       std::min<std::size_t>(sectors_.size(), promised)
                                << ", duty blocks=" << promised;
  std::uint32_t left = count;
  MiddleOut victims(sectors_, CountSectors(size_));
  while (left > 0) {
    const auto victim = victims.Next();
    if (victim == sectors_.end()) break;
    // Sectors used after last_use are passed over; the walk still ends, because Next doesn't
    // return the same sector twice.
    if (victim->second.last_use > last_use) continue;
    // A sector that can't be saved keeps its memory and ends the search, and those freed before it
    // still count in the result.
    if (const result_t result = SaveSector(victim->first, victim->second); Failed(result)) {
      Trace(tracer(), kTraceError) << Caller{"FreeMemoryUnsafe", this}
                                   << ": Cannot write sector to file. error=0x" << Hex(result);
      break;
    }
    // Freed without ReleaseBlock, unlike in DetachBlock; the caller learns the number of blocks
    // from the return value.
    allocator_->FreeBlock(&victim->second.block, settings_.sector_size);
    sectors_.erase(victim);
    --left;
  }
  if (left > 0) {
    Trace(tracer(), kTraceDebug) << Caller{"FreeMemoryUnsafe", this} << ": Cannot release " << left
                                 << " duty sectors, asked " << left;
  }
  return count - left;
}

}  // namespace oxu
