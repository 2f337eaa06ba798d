/*
 * Reads and replaces a small versioned file that several processes share. A lock file beside it
 * gives the right to change it, and a backup holds the previous state while a write is under way.
 * Read and Write both begin with CheckBrokenLock, which takes over a lock file that has grown too
 * old and repairs what its writer left. Write then saves the backup before it replaces the
 * original, and this order is what lets Read and the repair fall back on the backup.
 */
#include "filesystem_services/shared_file/shared_file_accessor.h"

#include "filesystem_services/shared_file/shared_file_path.h"
#include "filesystem_services/shared_file/shared_file_trace.h"
#include "oxu/runtime/sync/guards.h"
#include "platform/files/access_rights.h"
#include "platform/process/clock.h"

namespace oxu {
namespace {

using filesystem::File;

// None for a file that is missing.
result_t Load(const SharedFolder& folder, const wstring_t& path,
              std::optional<VersionedContents>& contents) {
  File file;
  contents.reset();
  const result_t result = folder.OpenForReading(path, &file);
  if (Succeeded(result)) contents.emplace(file);
  // A caller has three cases to tell apart: a failure, no contents, and contents that may still be
  // invalid.
  return result == eFileNotFound ? sOk : result;
}

bool IsValid(const std::optional<VersionedContents>& contents) {
  return contents && contents->IsValid();
}

// Raises "<text> [<path>]".
void Require(result_t result, const char16_t* text, const wstring_t& path,
             SourcePosition at = SourcePosition::Here()) {
  if (Succeeded(result)) return;
  ThrowCheckResultFailedWithMessage(result, wstring_t(text) + u" [" + path + u"]", at);
}

// Under the lock. With the access rights of `model`, if that is open. Raises "<failure> [<path>]".
void Replace(const SharedFolder& folder, const wstring_t& path, const VersionedContents& contents,
             const File& model, const char16_t* failure) {
  // Set once the callback runs, and so tells a new file that couldn't be made from one that
  // couldn't be filled or put in place.
  bool is_made = false;
  const result_t result = folder.Replace(path, contents.bytes(), [&](platform::File& made) {
    is_made = true;
    // A first write has no file whose rights could be copied.
    if (!model.IsOpen()) return platform::kNoError;
    const platform::Error error = platform::CopyAccessRights(model.system(), made);
    // A file system that has no such rights mustn't make writing impossible. Other errors stop the
    // replacement.
    return error == platform::kNotSupported ? platform::kNoError : error;
  });
  Require(result, is_made ? failure : u"Couldn't open file upon creation", path);
}

}  // namespace

// The other two paths are built from `path_`, so it has to be declared before them: members are
// initialized in the order of their declaration.
SharedFileAccessor::SharedFileAccessor(IServiceLocator* locator, wstring_view_t path,
                                       std::uint32_t broken_lock_threshold,
                                       std::shared_ptr<MonitorHolder> monitor)
    : ObjectBase(locator),
      path_(NormalizePath(path)),
      lock_path_(path_ + kLockSuffix),
      backup_path_(path_ + kBackupSuffix),
      broken_lock_threshold_(broken_lock_threshold),
      monitor_(std::move(monitor)) {}

result_t SharedFileAccessor::GetPath(wstring_t* path) {
  return Guarded(tracer(), kSharedFileTag, [&] { path->assign(path_); });
}

result_t SharedFileAccessor::Read(vector_t<std::uint8_t>* payload, std::uint32_t* version) {
  return Guarded(tracer(), kSharedFileTag, [&] {
    SharedFolder folder;
    std::uint64_t written;
    result_t result = folder.Open(path_);
    if (Failed(result)) return result;
    // On a network folder each can miss a file that is just being replaced.
    if (File file; Failed(folder.GetLastWriteTime(path_, &written)) &&
                   Failed(folder.OpenForReading(path_, &file))) {
      return ePathNotFound;
    }

    LockFile lock(tracer(), folder, lock_path_);
    result = CheckBrokenLock(folder, lock);
    // Held only after an old lock file has been taken over and the repair has succeeded. Reading
    // needs no lock, so it is given back before the file is read.
    if (lock.held()) {
      if (Failed(result = lock.Release())) return result;
      SharedFileTrace(tracer(), kTraceDebug)
          << "CheckBrokenLock: lock file [" << lock_path_ << "] was deleted with res "
          << ResultCodeWithText{result};
    }
    // Who may not repair the file may still read it.
    const bool read_only =
        result == eAccessDenied || result == Win32ErrorToResult(platform::kWriteProtected);
    // A lock of a living writer doesn't stop a reader either: ReadFileOrBackup turns to the backup
    // when the original can't be had.
    if (Failed(result) && result != eLocked && !read_only) return result;

    std::optional<VersionedContents> contents;
    const wstring_t* source;
    result = ReadFileOrBackup(folder, contents, &source);
    // The file was opened but its contents are invalid. Mending it changes files and so needs the
    // lock; if another has that by now, the read fails.
    if (result == sFalse) {
      ThrowIfFailed(lock.Create());
      result = Restore(folder, *source, contents);
    }
    if (Failed(result)) return result;

    // Touched only here, so a read that failed above has left the caller's vector alone.
    payload->clear();
    payload->append(contents->payload().begin(), contents->payload().end());
    *version = contents->version();
    return sOk;
  });
}

result_t SharedFileAccessor::Write(byte_range_t payload, std::uint32_t expected_version) {
  return Guarded(tracer(), kSharedFileTag, [&] {
    // Checked before anything on disk is touched, and by subtraction, so that a huge payload can't
    // make a sum wrap.
    if (payload.size() > VersionedContents::kLargestSize - VersionedContents::kHeaderSize) {
      ThrowCheckResultFailedWithMessage(eInvalidSize, "Couldn't add header to file");
    }
    SharedFolder folder;
    if (const result_t result = folder.Open(path_); Failed(result)) return result;
    LockFile lock(tracer(), folder, lock_path_);
    if (const result_t result = CheckBrokenLock(folder, lock); Failed(result)) return result;
    // CheckBrokenLock succeeds in two ways: with the lock taken over from a dead writer, or with
    // no lock file there. Only the second needs a new one, and Create fails if another writer has
    // been faster.
    if (!lock.held()) ThrowIfFailed(lock.Create());
    SharedFileTrace(tracer(), kTraceDetail) << "write transaction started";

    File file;
    // For a file that doesn't exist yet. `expected_version` isn't looked at then.
    std::uint32_t version = 1;
    if (result_t result = folder.OpenForReading(path_, &file); result != eFileNotFound) {
      // Replace puts a new file in the old one's place, so whether the user may write to the old
      // one has to be asked explicitly.
      if (Succeeded(result)) result = Win32ErrorToResult(platform::CheckWriteAccess(file.system()));
      Require(result, u"Couldn't open original file", path_);
      lock.ShareLike(file);
      // Has to come before Replace: it raises when the version is wrong, and otherwise saves the
      // state that is about to be lost.
      CheckVersionAndBackUp(folder, file, expected_version);
      // The check has passed, so this continues the file's own count: a caller who read version 7
      // writes version 8. When neither file tells a version, his number is taken as it is.
      version = expected_version + 1;
    }
    // `file` is still open here, or was never opened, and serves as the model for the access
    // rights.
    Replace(folder, path_, {version, payload}, file, u"Couldn't write data to original file");
    SharedFileTrace(tracer(), kTraceDetail) << "sfa write transaction succeeded";
    return sOk;
  });
}

result_t SharedFileAccessor::Subscribe(ISharedFileSubscriber* subscriber) {
  // The first request among all accessors of the factory starts the monitor. There is none when
  // that fails or once the factory is gone.
  const ObjectPtr<ISharedFilesMonitor> monitor = GetMonitor();
  return monitor ? monitor->Subscribe(this, subscriber) : eUnspecified;
}

result_t SharedFileAccessor::Unsubscribe(ISharedFileSubscriber* subscriber) {
  const ObjectPtr<ISharedFilesMonitor> monitor = GetMonitor();
  return monitor ? monitor->Unsibscribe(this, subscriber) : eUnspecified;
}

// Success means either that there is no lock file, with `lock` not held, or that an old one was
// taken over and the files repaired, with `lock` held; callers have to ask which. eLocked means
// that the lock file is too young to be given up, or that somebody still has it.
result_t SharedFileAccessor::CheckBrokenLock(const SharedFolder& folder, LockFile& lock) {
  std::uint64_t written;
  result_t result = GetLastWriteTime(folder, lock_path_, &written);
  if (Failed(result)) return result == eFileNotFound ? sOk : result;
  // The clock of another machine may be ahead. One that is set back blocks nobody for longer than
  // twice the threshold.
  const std::uint64_t now = platform::SystemTicks();
  const std::uint64_t distance = written > now ? written - now : now - written;
  // Compared in milliseconds. With a threshold of 5000, a lock file written 4999 ms ago is
  // respected and one written 5000 ms ago may be taken over.
  if (distance / (platform::kTicksPerSecond / 1000) < broken_lock_threshold_) return eLocked;

  if (Failed(result = lock.TakeOver())) return result;
  // When the repair fails or raises, the lock file must stay, since it is the sign that a repair
  // is due. Without this the destructor of `lock` would delete it, and the next caller would take
  // the files for whole.
  ScopeGuard leave_for_the_next([&] { lock.Abandon(); });
  if (Succeeded(result = RepairAfterDeadWriter(folder))) leave_for_the_next.Dismiss();
  return result;
}

// Needs the lock. Chooses between the original and the backup, and on success doesn't leave both
// in place.
result_t SharedFileAccessor::RepairAfterDeadWriter(const SharedFolder& folder) {
  std::optional<VersionedContents> original;
  result_t result = Load(folder, path_, original);
  if (Failed(result)) {
    SharedFileTrace(tracer(), kTraceError)
        << "Lock file is accesible, but original [" << path_ << "] is not";
    // Kept apart from the other errors because Read goes on in spite of it.
    return result == eAccessDenied ? result : eUnspecified;
  }
  // A backup, if there is one, stays where it is, and ReadFileOrBackup turns to it.
  if (!original) return sOk;

  std::optional<VersionedContents> backup;
  if (Failed(result = Load(folder, backup_path_, backup))) return result;
  if (!backup) {  // he died before he had touched anything
    SharedFileTrace(tracer(), kTraceError)
        << "Lock file [" << lock_path_ << "] is accessible, but bak file [" << backup_path_
        << "] does not exist";
    return sOk;
  }

  std::uint64_t original_time, backup_time;
  if (Failed(result = GetLastWriteTime(folder, path_, &original_time))) return result;
  if (Failed(result = GetLastWriteTime(folder, backup_path_, &backup_time))) return result;

  // A clock that was set back, or a copy of the folder, must not undo a write that has succeeded.
  const bool rewritten =
      original->IsValid() && backup->IsValid() && original->version() == backup->version() + 1;
  // With backup 7 and original 8, both valid, the write was completed, and the backup goes
  // whatever the times say. With 7 in both and a newer backup, the writer died before replacing
  // the original, and the backup takes its place. An invalid original gives way to a valid backup
  // of any age; an invalid backup is always dropped.
  if (backup->IsValid() && !rewritten && (!original->IsValid() || backup_time > original_time)) {
    SharedFileTrace(tracer(), kTraceDebug)
        << "backModifyTime (" << backup_time << ") > originalModifyTime (" << original_time
        << ")- removing original file " << path_;
    // One step both restores the original and removes the backup.
    result = folder.Rename(backup_path_, path_);
    if (Failed(result)) {
      SharedFileTrace(tracer(), kTraceError)
          << "Couldn't rename bak file [" << backup_path_
          << "] to original; error: " << ResultCodeWithText{result};
    }
  } else if (Failed(result = folder.Delete(backup_path_))) {
    SharedFileTrace(tracer(), kTraceError) << "Couldn't delete bak file [" << backup_path_
                                           << "]; error: " << ResultCodeWithText{result};
  } else {
    SharedFileTrace(tracer(), kTraceDebug) << "bak file [" << backup_path_ << "] was deleted";
  }
  return result;
}

// sOk with valid contents, or sFalse when a file was opened whose contents are invalid. `source`
// then tells Restore which of the two it was; it points to a field of this object.
result_t SharedFileAccessor::ReadFileOrBackup(const SharedFolder& folder,
                                              std::optional<VersionedContents>& contents,
                                              const wstring_t** source) {
  File file;
  *source = &path_;
  result_t result = folder.OpenForReading(path_, &file);
  // Both can happen while a writer is replacing the original. He has saved the backup by then, so
  // it can stand in.
  if (result == eSharingViolation || result == eFileNotFound) {
    SharedFileTrace(tracer(), kTraceError)
        << "Couldn't open original file [" << path_ << "]; error: " << ResultCodeWithText{result}
        << "; switching to bak";
    *source = &backup_path_;
    if (Failed(result = folder.OpenForReading(backup_path_, &file))) {
      SharedFileTrace(tracer(), kTraceError) << "Couldn't open bak file [" << backup_path_
                                             << "]; error: " << ResultCodeWithText{result};
      return result;
    }
  }
  // After the switch to the backup the result is a success, so this raises only for other errors
  // with the original.
  Require(result, u"Couldn't open original file", path_);
  return contents.emplace(file).IsValid() ? sOk : sFalse;
}

// Needs the lock. On success `contents` is valid; ePathNotFound means that nothing could be saved.
result_t SharedFileAccessor::Restore(const SharedFolder& folder, const wstring_t& damaged,
                                     std::optional<VersionedContents>& contents) {
  // Another may have been faster between the reading and the locking.
  File file;
  const result_t opened = folder.OpenForReading(damaged, &file);
  if (Failed(opened)) return opened == eFileNotFound ? ePathNotFound : opened;
  if (contents.emplace(file).IsValid()) return sOk;
  SharedFileTrace(tracer(), kTraceDetail)
      << damaged << " is corrupted, restore transaction during read started";

  const auto fail = [&](const wstring_t& path, const char* text, result_t result) {
    SharedFileTrace(tracer(), kTraceError) << path << text << ResultCodeWithText{result};
    return result;
  };

  // Only a damaged original has something to fall back on. For a damaged backup this stays empty,
  // and the branch below deletes the file.
  contents.reset();
  if (damaged == path_) {
    const result_t result = Load(folder, backup_path_, contents);
    if (Failed(result)) return fail(backup_path_, " couldn't be opened, res=", result);
  }
  if (!contents) {
    // Once a damaged original is out of the way, the next write finds no file and starts again
    // with version 1.
    const result_t result = folder.Delete(damaged);
    if (Failed(result)) return fail(damaged, " couldn't be removed, res = ", result);
    SharedFileTrace(tracer(), kTraceDetail)
        << "No data to restore, corrupted file succesfully deleted";
    return ePathNotFound;
  }
  if (!contents->IsValid()) {
    // Both have to go. If the damaged backup stayed, the next read would miss the original, turn
    // to the backup and have to repair again.
    for (const wstring_t* path : {&path_, &backup_path_}) {
      const result_t result = folder.Delete(*path);
      if (Failed(result)) return fail(*path, " corrupted file can't be removed, res=", result);
    }
    SharedFileTrace(tracer(), kTraceDetail)
        << "No data to restore, both file and .bak are corrupted and succesfully deleted";
    return ePathNotFound;
  }

  // Brings back the backup's version too. If version 8 was lost and the backup has 7, a writer who
  // still expects 8 is refused and has to read again. The backup itself stays.
  Replace(folder, path_, *contents, file, u"Couldn't write data to original file");
  SharedFileTrace(tracer(), kTraceDetail) << " restore transaction during read completed";
  return sOk;
}

// Needs the lock, and raises when the write mustn't go on. Nothing is changed before the version
// has been checked.
void SharedFileAccessor::CheckVersionAndBackUp(const SharedFolder& folder, const File& file,
                                               std::uint32_t expected_version) {
  std::optional<VersionedContents> current(file);
  const bool emptied = current->bytes().empty();
  if (emptied) {  // then the backup is the last state that readers know
    ThrowIfFailed(Load(folder, backup_path_, current));
    // Neither file tells a version, so there is nothing to compare with and nothing worth saving.
    // The write goes ahead.
    if (!IsValid(current)) return;
  }
  if (!current->IsValid()) {
    ThrowCheckResultFailedWithMessage(eUnspecified, "Couldn't load file header");
  }
  // If a caller read version 7 and another has written 8 since, going on would silently undo that
  // change.
  if (current->version() != expected_version) {
    ThrowCheckResultFailedWithMessage(
        eInvalidVersion, "File version check failed. Another write operation has been performed");
  }
  // Copying the empty original over the backup would destroy the one good state.
  if (emptied) return;
  // The header goes along, so the backup keeps its version number, which RepairAfterDeadWriter
  // compares with the original's.
  Replace(folder, backup_path_, *current, file, u"Couldn't write data to bak file");
}

result_t SharedFileAccessor::GetLastWriteTime(const SharedFolder& folder, const wstring_t& path,
                                              std::uint64_t* time) const {
  const result_t result = folder.GetLastWriteTime(path, time);
  // A missing file isn't traced, because having no lock file is the normal state.
  if (Failed(result) && result != eFileNotFound) {
    SharedFileTrace(tracer(), kTraceError)
        << "Couldn't get times from file [" << path << "]; error: " << ResultCodeWithText{result};
  }
  return result;
}

ObjectPtr<ISharedFilesMonitor> SharedFileAccessor::GetMonitor() {
  // Asked for anew each time and not kept, so that an accessor notices when the factory has
  // stopped the monitor.
  ObjectPtr<ISharedFilesMonitor> monitor = monitor_->GetMonitor(GetServiceLocator());
  if (!monitor) SharedFileTrace(tracer(), kTraceError) << "Couldn't get monitor";
  return monitor;
}

}  // namespace oxu
