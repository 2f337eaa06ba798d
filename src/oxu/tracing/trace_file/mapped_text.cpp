#include "oxu/tracing/trace_file/mapped_text.h"

#include <algorithm>
#include <shared_mutex>
#include <utility>

#include "oxu/tracing/trace_file/restore_text.h"

namespace oxu {
namespace {

// What the system maps as one page, where it keeps files in such large ones.
constexpr std::uint64_t kLargePage = 2 << 20;

constexpr std::uint64_t RoundDown(std::uint64_t offset, std::uint64_t unit) {
  return offset / unit * unit;
}
constexpr std::uint64_t RoundUp(std::uint64_t offset, std::uint64_t unit) {
  return RoundDown(offset + unit - 1, unit);
}

}  // namespace

result_t MappedText::Open(filesystem::File file) {
  lock_.reset();  // a forked process still has that of its parent's file
  file_ = std::move(file);
  lock_ = platform::MakeOwnLock(&file_.system());
  std::uint64_t size = 0;
  result_t result = RestoreText(file_, &size);
  const std::uint64_t end = RoundUp(size + kReserve, kStep);
  if (Succeeded(result)) {
    result = Win32ErrorToResult(view_.Map(file_.system(), RoundDown(size, kLargePage), end));
  }
  if (Failed(result)) {
    lock_.reset();
    file_.Close();
    return result;
  }
  size_ = size;
  near_end_ = end - kStep / 2;
  return sOk;
}

result_t MappedText::Append(std::span<const std::string_view> texts) {
  std::size_t length = 0;
  for (const std::string_view text : texts) length += text.size();
  switch (Place(texts, length)) {
    case Placed::kYes:
      return sOk;
    case Placed::kNearEnd:
      ExtendAhead();
      return sOk;
    default:
      return PlaceExtending(texts, length);
  }
}

// An addition reserves the room: under heavy use it is cheaper than an exchange that can fail. What
// doesn't fit has moved the size too far. Nothing else fits then, until TakeBack.
MappedText::Placed MappedText::Place(std::span<const std::string_view> texts, std::size_t length) {
  const std::shared_lock guard(view_lock_);
  const std::uint64_t at = size_.fetch_add(length, std::memory_order_relaxed);
  if (view_.end() < at + length + kReserve) {
    std::uint64_t end = full_at_;
    while (at < end && !full_at_.compare_exchange_weak(end, at)) {
    }
    return Placed::kNoRoom;
  }
  if (view_.Write(at, texts)) return Placed::kFailed;
  return at < near_end_.load(std::memory_order_relaxed) ? Placed::kYes : Placed::kNearEnd;
}

std::uint64_t MappedText::TakeBack() {
  size_ = std::min(size(), full_at_.exchange(kNever));
  return size();
}

// One thread makes the next view while the others go on writing to this one.
void MappedText::ExtendAhead() {
  const std::unique_lock extending(extending_, std::try_to_lock);
  if (!extending || size() < near_end_) return;
  FollowFile();
  // Who really needs the room will try again.
  if (Failed(Extend(0))) near_end_ = kNever;
}

result_t MappedText::PlaceExtending(std::span<const std::string_view> texts, std::size_t length) {
  const std::lock_guard extending(extending_);
  FollowFile();
  for (;;) {
    switch (Place(texts, length)) {
      case Placed::kNoRoom:
        if (const result_t result = Extend(2 * (length + kReserve)); Failed(result)) return result;
        break;
      case Placed::kFailed:
        return eUnspecified;
      default:
        return sOk;
    }
  }
}

result_t MappedText::Extend(std::size_t room) {
  const std::uint64_t size = [&] {
    const std::lock_guard alone(view_lock_);
    return TakeBack();
  }();
  const std::uint64_t begin = RoundDown(size, kLargePage);
  const std::uint64_t end = std::max(size + room + kReserve, view_.end() + 1);
  platform::MappedView view;  // the former one dies when the lock is free again
  platform::Error error = view.Map(file_.system(), begin, RoundUp(end, kLargePage));
  // The disk may still have space for less.
  if (error) error = view.Map(file_.system(), begin, RoundUp(end, kStep));
  if (error) return Win32ErrorToResult(error);

  const std::lock_guard alone(view_lock_);
  TakeBack();
  std::swap(view_, view);
  near_end_ = view_.end() - kStep;
  return sOk;
}

// Someone else may have shortened the file, to save space. The next text goes to its new end.
void MappedText::FollowFile() {
  std::uint64_t file_size;
  if (Failed(file_.GetSize(&file_size)) || file_size >= view_.end()) return;
  const std::lock_guard alone(view_lock_);
  size_ = std::min(TakeBack(), file_size);
  view_.Unmap();
  near_end_ = kNever;
}

result_t MappedText::Flush() {
  const std::lock_guard extending(extending_);
  return file_.Flush();
}

void MappedText::Close(std::string_view last) {
  if (!IsOpen()) return;  // a forked process has a copy of its parent's, which goes on
  FollowFile();
  if (size() + last.size() <= view_.end() && !view_.Write(size(), {&last, 1})) {
    size_ += last.size();
  }
  view_.Unmap();
  file_.SetSize(size());
  lock_.reset();
  file_.Close();
}

}  // namespace oxu
