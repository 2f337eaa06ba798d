// Storage that is kept in memory, sector by sector, as far as the budget allows.
//
// A sector is in memory, or in the backing storage, or has never been written and is all zeros.
// When there is no more memory, another sector of the same cache makes room; when there is none at
// all, the backing storage is read and written directly.
#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include <boost/icl/interval_set.hpp>

#include <oxu/memory/memory_cache.h>

#include "oxu/memory/memory_cache/disk_reservation.h"
#include "oxu/memory/memory_cache/memory_budget.h"
#include "oxu/runtime/object/object.h"

namespace oxu {

class CachedSourceImpl : public ObjectBase, public Implements<IRandomAccessIO> {
 public:
  explicit CachedSourceImpl(IServiceLocator* locator) : ObjectBase(locator) {}
  // Saves what is only in memory, unless the settings say otherwise.
  ~CachedSourceImpl();

  // Once, before anything else. The quota may be null.
  result_t Init(std::shared_ptr<MemoryBudget> budget, ObjectPtr<IBlockAllocator> allocator,
                ObjectPtr<IRandomAccessIO> backing, const CacheSourceSettings& settings,
                std::uint8_t priority, ObjectPtr<IDiskQuota> quota);

  result_t ReadAt(std::uint64_t position, ByteRange* range) override;
  result_t WriteAt(std::uint64_t position, ByteRange* range) override;
  result_t Flush() override;
  result_t GetSize(std::uint64_t* size) override;
  result_t SetSize(std::uint64_t size) override;

 private:
  struct Sector {
    block_handle_t block = kNoBlock;
    std::uint64_t last_use = 0;  // of the monotonic clock
    bool is_dirty = false;       // newer than in the backing storage
  };
  using Sectors = std::map<std::uint64_t, Sector>;  // by their number
  class MiddleOut;

  // A part of one sector.
  struct Piece {
    std::uint64_t sector;
    std::uint32_t offset;
    std::uint32_t size;
    std::uint8_t* bytes;
  };

  struct LockedSector {
    Sector* sector = nullptr;  // null when there is no memory for it
    std::uint8_t* memory = nullptr;
  };

  // All these are called in an operation.

  // What the budget calls.
  std::uint32_t FreeMemoryUnsafe(std::uint32_t count, std::uint32_t promised,
                                 std::uint64_t last_use) noexcept;

  // Moves the end of the range from its begin behind each piece that succeeded. `handle` may do
  // less than the piece, and then makes it smaller.
  template <class Handle>
  result_t ForEachPiece(std::uint64_t position, std::uint64_t size, ByteRange* range,
                        Handle handle);
  result_t ReadPiece(const Piece& piece);
  result_t WritePiece(Piece& piece);
  result_t ReadDirectly(const Piece& piece);
  result_t WriteDirectly(Piece& piece);

  // `call` is for the trace.
  bool ReserveDisk(std::uint64_t size, const char* call);
  result_t Extend(std::uint64_t size);
  result_t Shorten(std::uint64_t size);

  // Brings a sector into memory, where it stays until it is unlocked. If it is all zeros, its
  // memory is left as it was.
  result_t GetSectorData(std::uint64_t index, LockedSector* out);
  void Unlock(const LockedSector& locked) { allocator_->UnlockBlock(&locked.sector->block); }
  result_t LoadSector(std::uint64_t index, std::uint8_t* memory);
  result_t SaveSector(std::uint64_t index, Sector& sector);

  // Gives memory to a sector that has none; the end of `sectors_` when there is none to be had.
  Sectors::iterator AttachBlock(std::uint64_t index);
  void DetachBlock(Sectors::iterator sector);
  bool AllocateBlock(block_handle_t* block);
  void FreeBlock(block_handle_t* block);

  result_t WriteToBacking(std::uint64_t position, std::uint8_t* bytes, std::uint64_t size);
  result_t SetInBacking(std::uint64_t index);
  bool IsInBacking(std::uint64_t index) const { return boost::icl::contains(in_backing_, index); }
  bool IsAllZeros(std::uint64_t index) const {
    return !sectors_.contains(index) && !IsInBacking(index);
  }
  bool HasWholeSectors() const { return settings_.flags & CacheSourceSettings::kWholeSectors; }
  std::uint64_t CountSectors(std::uint64_t size) const {
    return size / settings_.sector_size + (size % settings_.sector_size != 0);
  }
  // Of the backing storage, for so much data.
  std::uint64_t StoredSize(std::uint64_t size) const {
    return HasWholeSectors() ? CountSectors(size) * settings_.sector_size : size;
  }

  std::shared_ptr<MemoryBudget> budget_;
  std::shared_ptr<BudgetMember> member_;  // its operations guard all that follows
  ObjectPtr<IBlockAllocator> allocator_;
  ObjectPtr<IRandomAccessIO> backing_;
  CacheSourceSettings settings_;
  DiskReservation disk_;
  std::uint64_t size_ = 0;
  Sectors sectors_;  // those in memory
  boost::icl::interval_set<std::uint64_t> in_backing_;
};

}  // namespace oxu
