/*
 * Keeps processes apart by a lock on the first byte of a shared file, and the threads of this one
 * by a reader count and a semaphore. The first reader locks the file for all readers here and the
 * last one unlocks it. A writer takes the semaphore, then the file through a handle of its own.
 * Unlock serves both sides and tells them apart by is_writer_, which is set only while a writer
 * holds the file.
 */
#include "oxu/threading/named_lock/named_lock.h"

#include <algorithm>
#include <mutex>

#include "oxu/runtime/file/data_folder.h"
#include "oxu/runtime/file/path.h"
#include "oxu/runtime/trace/prefix_tracer.h"

namespace oxu {
namespace {

using FileLock = platform::File::Lock;

result_t LockByte(filesystem::File& file, FileLock kind) {
  return Win32ErrorToResult(file.system().LockRange(0, 1, kind, true));
}

result_t UnlockByte(filesystem::File& file) {
  return Win32ErrorToResult(file.system().UnlockRange(0, 1));
}

}  // namespace

NamedReadWriteLock::NamedReadWriteLock(IServiceLocator* locator)
    : ObjectBase(locator), trace_(MakePrefixTracer("nrwl", tracer())) {}

result_t NamedReadWriteLock::Init(wstring_view_t name) {
  return Guarded(trace_, nullptr, [&]() -> result_t {
    // A zero could also cut the path short where it is read as a C string.
    const auto is_unsafe = [](char16_t ch) { return ch == 0 || filesystem::IsSeparator(ch); };
    if (std::any_of(name.begin(), name.end(), is_unsafe)) return eInvalidArgument;

    wstring_t path;
    if (const result_t result = GetDataFolder(GetServiceLocator(), &path); Failed(result)) {
      return result;
    }
    filesystem::AppendPath(path, u"oxu_lock_");
    path += name;

    // Without sharing, the second open below and those of other processes could be refused.
    constexpr std::uint32_t kAccess = platform::kAccessRead | platform::kAccessWrite |
                                      platform::kShareRead | platform::kShareWrite;
    result_t result = readers_file_.Open(path, kAccess, platform::kOpenAlways);
    if (Succeeded(result)) result = writer_file_.Open(path, kAccess, platform::kOpenExisting);
    if (Succeeded(result)) name_ = name;
    return result;
  });
}

result_t NamedReadWriteLock::LockShared() {
  const std::lock_guard guard(readers_section_);
  if (readers_ == 0) {
    // Done inside the section, so that no other reader counts itself in before the file is locked.
    // A failure leaves the count at 0.
    if (const result_t result = LockByte(readers_file_, FileLock::kShared); Failed(result)) {
      return result;
    }
    (void)is_writer_.load();
    readers_ = 1;
    Trace(trace_, kTraceDebug) << "First read lock aquired for '" << name_ << "'";
  } else {
    ++readers_;
    Trace(trace_, kTraceDebug) << "Another read lock aquired for '" << name_
                               << "', readers count = " << readers_;
  }
  return sOk;
}

result_t NamedReadWriteLock::Lock() {
  // Comes before the file, since all writers of this object use the one writer_file_. It is given
  // back if the file can't be locked.
  writer_section_.Wait();
  if (const result_t result = LockByte(writer_file_, FileLock::kExclusive); Failed(result)) {
    (void)writer_section_.Release();
    return result;
  }
  is_writer_.exchange(true);
  Trace(trace_, kTraceDebug) << "Write lock aquired for '" << name_ << "'";
  return sOk;
}

// The flag is enough to know the caller: while it is set, the file lock keeps readers out, so only
// the writer can have something to unlock.
result_t NamedReadWriteLock::Unlock() {
  // Cleared before the file is unlocked: a reader may come and go in the very next moment, and its
  // Unlock must not find the flag.
  return is_writer_.exchange(false) ? UnlockWriter() : UnlockReader();
}

result_t NamedReadWriteLock::UnlockWriter() {
  if (const result_t result = UnlockByte(writer_file_); Failed(result)) {
    // The file is still locked, so the flag returns and the semaphore stays taken: the writer can
    // call Unlock again.
    is_writer_ = true;
    return result;
  }
  // The semaphore is released after the file, so the next writer here finds the handle unlocked.
  Trace(trace_, kTraceDebug) << "Write lock released for '" << name_ << "'";
  (void)writer_section_.Release();
  return sOk;
}

result_t NamedReadWriteLock::UnlockReader() {
  const std::lock_guard guard(readers_section_);
  if (readers_ == 0) return eInvalidState;
  if (readers_ == 1) {
    // The count drops to 0 only after the file is unlocked. If that fails, the reader still counts
    // and can try again.
    if (const result_t result = UnlockByte(readers_file_); Failed(result)) return result;
    readers_ = 0;
    Trace(trace_, kTraceDebug) << "Last read lock released for '" << name_ << "'" << readers_;
  } else {
    --readers_;
    Trace(trace_, kTraceDebug) << "Read lock released for '" << name_
                               << "', readers count = " << readers_;
  }
  return sOk;
}

}  // namespace oxu
