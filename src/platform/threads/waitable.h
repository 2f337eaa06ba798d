// Things that a thread can wait for: events, semaphores, the end of a thread, descriptors.
//
// A signal is handed to a waiting thread at once and in the order in which threads came: two
// signals release two threads, however fast they follow each other. Time limits are kept on the
// monotonic clock.
//
// Events and semaphores cost no descriptor. Who has to wait for descriptors too gives them to
// WaitForAny as Descriptor. For a loop that polls and isn't ours, whoever sets the event also
// writes to an eventfd that the loop watches.
#pragma once

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <span>

#include "platform/errors/error.h"

namespace oxu::platform {

inline constexpr std::uint32_t kForever = 0xFFFFFFFF;

class Waitable {
 public:
  Waitable(const Waitable&) = delete;
  Waitable& operator=(const Waitable&) = delete;

  // No thread may be waiting. The thread whose wait a signal has ended may destroy the thing at
  // once, even while the signalling call has not returned.
  virtual ~Waitable() = default;

  // True when the wait ended with a signal, false when the time was up. 0 only looks.
  bool Wait(std::uint32_t milliseconds = kForever);

 protected:
  // What a signal does: end one wait and be used up, or stay and let every wait pass.
  enum class Signal { kUsedUp, kStays };

  Waitable(Signal signal, std::uint32_t count, int descriptor = -1)
      : signal_(signal), descriptor_(descriptor), count_(count) {}

  // Gives `count` signals. False, and nothing is done, when more than `limit` would be left over.
  bool Give(std::uint32_t count, std::uint32_t limit);
  void Clear();

  int descriptor() const { return descriptor_; }

 private:
  struct Waiter;
  struct Place;
  friend Error WaitForAny(std::span<Waitable* const> things, std::size_t* which,
                          std::uint32_t milliseconds);

  static Error WaitIn(std::span<Place> places, std::size_t* which, std::uint32_t milliseconds);

  const Signal signal_;
  const int descriptor_;
  std::mutex mutex_;
  std::uint32_t count_;
  Place* first_ = nullptr;  // the waiting threads, in the order in which they came
  Place* last_ = nullptr;
};

// Waits until one of several things is signalled and stores its index; when several are, the
// lowest. Only that one's signal is used up. kTimeout when the time was up. Fails otherwise only
// when it has to wait for descriptors too and the system has no further descriptor to give.
Error WaitForAny(std::span<Waitable* const> things, std::size_t* which,
                 std::uint32_t milliseconds = kForever);

// Signalled while a descriptor can be read, is closed by its peer or is broken, so that the next
// read tells. The descriptor stays its owner's.
class Descriptor final : public Waitable {
 public:
  explicit Descriptor(int descriptor) : Waitable(Signal::kStays, 0, descriptor) {}

  // False when its owner has closed it.
  bool IsOpen() const;
};

}  // namespace oxu::platform
