// What a cancellation source shares with its tokens: whether stop was requested, and the callbacks
// that wait for it. Use it through cancellation.h.
//
// A state goes once from running to stopped. Without sources it can't stop any more. It dies with
// its last reference.
#pragma once

#include <atomic>
#include <cstdint>

#include <oxu/threading/sync_objects.h>

namespace oxu {

class CancellationState {
 public:
  // Begins with one source and one reference, which are the caller's.
  CancellationState();
  CancellationState(const CancellationState&) = delete;
  CancellationState& operator=(const CancellationState&) = delete;

  void AddReference() noexcept { word_.fetch_add(kReference); }
  void ReleaseReference() noexcept;
  // A source holds a reference besides.
  void AddSource() noexcept { word_.fetch_add(kSource); }
  void ReleaseSource() noexcept { word_.fetch_sub(kSource); }

  bool IsStopRequested() const noexcept { return word_.load() & kStopRequested; }
  bool IsStopPossible() const noexcept { return word_.load() & (kStopRequested | kSources); }

  // Runs the callbacks on this thread, one after the other, in the order of their registration.
  // False when the state was stopped already.
  bool RequestStop() noexcept;

  // False when the record was not added: because stop can't come, or because it has come, and then
  // its callback has just run on this thread.
  bool AddRegistration(CancellationCallbackRecord& record) noexcept;

  // For any record that AddRegistration has seen. Afterwards its callback is not running, save when
  // this is called from within it, and will not run.
  void RemoveRegistration(CancellationCallbackRecord& record) noexcept;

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
