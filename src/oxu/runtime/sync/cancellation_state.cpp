#include "oxu/runtime/sync/cancellation_state.h"

#include <algorithm>

#include "platform/threads/thread.h"

namespace oxu {
namespace {

// Waits longer from round to round: for another thread's few instructions at first, then for its
// turn on the processor, then for something that takes its time.
void BackOff(int round) {
  if (round < 4) {
    for (int i = 0; i < 1 << round; ++i) platform::PauseProcessor();
  } else if (round < 8) {
    platform::YieldThread();
  } else {
    platform::SleepFor(1);
  }
}

// The list's lock is held for a few instructions only, so nobody sleeps for it.
void BackOffFromLock(int& round) {
  BackOff(round);
  round = std::min(round + 1, 7);
}

// The callbacks that run on this thread, the innermost first.
struct RunningCallback {
  const CancellationCallbackRecord* record;  // null when it was removed from within
  RunningCallback* outer;
};
constinit thread_local RunningCallback* innermost = nullptr;

void Run(CancellationCallbackRecord& record) noexcept {
  RunningCallback running{&record, innermost};
  innermost = &running;
  record.callback(&record);
  innermost = running.outer;
  // Whoever waits for this may free the record at once.
  if (running.record) record.done.store(true);
}

void Unlink(CancellationCallbackRecord& record) {
  record.previous->next = record.next;
  record.next->previous = record.previous;
  record.next = record.previous = nullptr;
}

}  // namespace

CancellationState::CancellationState() { list_.next = list_.previous = &list_; }

std::uint32_t CancellationState::Release() noexcept {
  const std::uint64_t left = (word_.fetch_sub(kReference) - kReference) & kReferences;
  if (left == 0) delete this;
  return static_cast<std::uint32_t>(left);
}

void CancellationState::Lock() noexcept {
  for (int round = 0; word_.fetch_or(kLocked) & kLocked;) BackOffFromLock(round);
}

bool CancellationState::RequestStop() noexcept {
  std::uint64_t word = word_.load();
  for (int round = 0;;) {
    // Without references the state is being destroyed, and its parent stops just now.
    if (word & kStopRequested || !(word & kReferences)) return false;
    if (word & kLocked) {
      BackOffFromLock(round);
      word = word_.load();
    } else if (word_.compare_exchange_weak(word, (word | kLocked | kStopRequested) + kReference)) {
      break;  // a callback may drop all other references
    }
  }
  while (list_.next != &list_) {
    CancellationCallbackRecord& record = *list_.next;
    Unlink(record);
    Unlock();
    Run(record);
    Lock();
  }
  Unlock();
  Release();
  return true;
}

bool CancellationState::AddCallback(CancellationCallbackRecord* added,
                                    void (*callback)(CancellationCallbackRecord*)) noexcept {
  CancellationCallbackRecord& record = *added;
  record.callback = callback;
  record.next = record.previous = nullptr;
  record.done.store(false);
  std::uint64_t word = word_.load();
  for (int round = 0;;) {
    // Asked first: the source that requested stop may be gone.
    if (word & kStopRequested) {
      Run(record);
      return false;
    }
    if (!(word & kSources)) {
      record.done.store(true);
      return false;
    }
    if (word & kLocked) {
      BackOffFromLock(round);
      word = word_.load();
    } else if (word_.compare_exchange_weak(word, word | kLocked)) {
      break;
    }
  }
  record.next = &list_;
  record.previous = list_.previous;
  record.previous->next = list_.previous = &record;
  Unlock();
  return true;
}

void CancellationState::RemoveCallback(CancellationCallbackRecord* removed) noexcept {
  CancellationCallbackRecord& record = *removed;
  Lock();
  const bool waiting = record.next;
  if (waiting) {
    Unlink(record);
    record.done.store(true);  // who removes it once more has nothing to wait for
  }
  Unlock();
  if (waiting) return;

  for (RunningCallback* running = innermost; running; running = running->outer) {
    if (running->record == &record) {
      running->record = nullptr;
      return;
    }
  }
  for (int round = 0; !record.done.load(); ++round) BackOff(round);
}

}  // namespace oxu
