// What a cancellation source shares with its tokens: whether stop was requested, and the callbacks
// that wait for it. Use it through cancellation.h.
//
// A state goes once from running to stopped. Without sources it can't stop any more. It dies with
// its last reference.
#pragma once

#include <atomic>
#include <cstdint>

#include <oxu/runtime/implements.h>
#include <oxu/threading/sync_objects.h>

namespace oxu {

class CancellationState : public Implements<ICancellationToken> {
 public:
  // Begins with one source and one reference, which are the caller's.
  CancellationState();
  CancellationState(const CancellationState&) = delete;
  CancellationState& operator=(const CancellationState&) = delete;

  std::uint32_t AddRef() noexcept override {
    return static_cast<std::uint32_t>((word_.fetch_add(kReference) + kReference) & kReferences);
  }
  std::uint32_t Release() noexcept override;
  // A source holds a reference besides.
  void AddSource() noexcept { word_.fetch_add(kSource); }
  void ReleaseSource() noexcept { word_.fetch_sub(kSource); }

  bool IsStopRequested() noexcept override { return word_.load() & kStopRequested; }
  bool IsStopPossible() noexcept override { return word_.load() & (kStopRequested | kSources); }

  // Runs the callbacks on this thread, one after the other, in the order of their registration.
  // False when the state was stopped already.
  bool RequestStop() noexcept;

  bool AddCallback(CancellationCallbackRecord* record,
                   void (*callback)(CancellationCallbackRecord*)) noexcept override;
  void RemoveCallback(CancellationCallbackRecord* record) noexcept override;

 protected:
  virtual ~CancellationState() = default;

 private:
  // The parts of word_. Counts are too wide to run over.
  static constexpr std::uint64_t kReference = 1;
  static constexpr std::uint64_t kReferences = 0xFFFFFFFF;
  static constexpr std::uint64_t kSource = std::uint64_t{1} << 32;
  static constexpr std::uint64_t kSources = 0x3FFFFFFF * kSource;
  static constexpr std::uint64_t kStopRequested = std::uint64_t{1} << 62;
  static constexpr std::uint64_t kLocked = std::uint64_t{1} << 63;

  void Lock() noexcept;
  void Unlock() noexcept { word_.fetch_sub(kLocked); }

  std::atomic<std::uint64_t> word_{kSource | kReference};
  CancellationCallbackRecord list_;  // a ring that begins and ends here; changed under the lock
};

}  // namespace oxu
