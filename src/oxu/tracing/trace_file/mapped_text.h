// A text file that grows as memory: a line costs no system call, and is in the file when Append
// returns, even if the process is killed right after.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <mutex>
#include <span>
#include <string_view>

#include <oxu/runtime/result.h>

#include "oxu/runtime/file/file.h"
#include "oxu/tracing/trace_channel/line_lock.h"
#include "platform/files/mapped_view.h"
#include "platform/process/forks.h"

namespace oxu {

class MappedText {
 public:
  // Always kept free behind the text, so that the file can be ended on a full disk too.
  static constexpr std::size_t kReserve = 58;

  // The file grows ahead of its text: while it is open, its length is a multiple of this.
  static constexpr std::uint64_t kStep = 1 << 20;

  // Takes over a file that is open for reading and writing. Text is added behind what it has.
  result_t Open(filesystem::File file);
  bool IsOpen() const { return file_.IsOpen(); }

  // Adds the texts in one piece. Any number of threads may do so at once. After a failure, which is
  // a full disk above all, the file has nothing of them. When someone else has shortened the file,
  // text goes to its new end.
  result_t Append(std::span<const std::string_view> texts);

  // Where the next text will go.
  std::uint64_t size() const { return size_.load(std::memory_order_relaxed); }

  // Returns when the text has reached the device.
  result_t Flush();

  // Ends the file with a last text of up to kReserve characters. Nobody may be adding any more.
  void Close(std::string_view last);

 private:
  static constexpr std::uint64_t kNever = std::numeric_limits<std::uint64_t>::max();

  // Called without the lock of the view.
  enum class Placed { kYes, kNearEnd, kNoRoom, kFailed };
  Placed Place(std::span<const std::string_view> texts, std::size_t length);

  // These are called without any lock.
  result_t PlaceExtending(std::span<const std::string_view> texts, std::size_t length);
  void ExtendAhead();

  // These need the lock `extending_`.
  result_t Extend(std::size_t room);
  void FollowFile();

  // Needs the lock of the view, alone. Returns the size.
  std::uint64_t TakeBack();

  std::mutex extending_;  // for who uses the file or replaces the view
  filesystem::File file_;
  platform::OwnLock lock_;

  LineLock view_lock_;  // shared by who writes to the view; alone to replace it
  platform::MappedView view_;
  std::atomic<std::uint64_t> near_end_{0};      // from here on the next view is due
  std::atomic<std::uint64_t> full_at_{kNever};  // where the first text began that did not fit

  // Every line changes the size: what lines only read is kept away from it.
  char distance_before_[64];
  std::atomic<std::uint64_t> size_{0};
  char distance_behind_[64];
};

}  // namespace oxu
