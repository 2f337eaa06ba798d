/*
 * Wraps the system calls for an open file and for files named by a path, and turns errno into the
 * errors of this library. ReadAll and WriteAll loop over large transfers and get the actual call
 * handed in, so that those with and without a position share them. Facts come from statx by way of
 * ToInformation, and times are converted between ticks and the system's seconds in both
 * directions. RenameFileAt and ReadFileFacts take a folder, so they serve paths from the current
 * folder as well as names in an open one.
 */
#include "platform/files/file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <limits>

#include "platform/errors/native_error.h"
#include "platform/files/file_at.h"
#include "platform/files/folder.h"
#include "platform/files/path.h"

namespace oxu::platform {
namespace {

// Anything above it would turn negative when it is cast to off_t.
constexpr std::uint64_t kLargestOffset = std::numeric_limits<off_t>::max();

// The kernel transfers at most 2 GiB at once.
constexpr std::size_t kLargestTransfer = std::size_t{1} << 30;

// The descriptor is open, so a "bad" one only lacks the right.
Error TransferError(int descriptor) {
  // A closed File passes -1; then EBADF means what it says and is translated as it is.
  const int native = errno;
  return native == EBADF && descriptor >= 0 ? kAccessDenied : TranslateErrno(native);
}

// Files that the kernel writes as they are read come a page at a time, so a short read isn't their
// end. What waits in a pipe or a terminal is all that there is for now.
bool MayHaveMore(int descriptor) {
  struct stat status;
  return fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode);
}

// `call` gets the count of bytes done and the size of the next part. When a later part fails,
// `read` still tells how many bytes came before it. A size of 0 succeeds without any call.
template <class Call>
Error ReadAll(int descriptor, std::size_t size, std::size_t* read, Call call) {
  *read = 0;
  while (*read < size) {
    const std::size_t part = std::min(size - *read, kLargestTransfer);
    const ssize_t got = RetryInterrupted([&] { return call(*read, part); });
    if (got < 0) return TransferError(descriptor);
    *read += static_cast<std::size_t>(got);
    // Of 10,000 bytes asked, a regular file may give 4,096; the loop then asks for the other
    // 5,904, until it has them or gets 0. A pipe that gives 4,096 ends the loop, because one more
    // read could block.
    if (got == 0 || (static_cast<std::size_t>(got) < part && !MayHaveMore(descriptor))) break;
  }
  return kNoError;
}

template <class Call>
Error WriteAll(int descriptor, std::size_t size, std::size_t* written, Call call) {
  *written = 0;
  while (*written < size) {
    const std::size_t part = std::min(size - *written, kLargestTransfer);
    const ssize_t put = RetryInterrupted([&] { return call(*written, part); });
    if (put < 0) return TransferError(descriptor);
    // The part is never empty here, so a call that writes nothing and reports no error would keep
    // the loop going forever.
    if (put == 0) return kDiskFull;
    *written += static_cast<std::size_t>(put);
  }
  return kNoError;
}

// Takes, changes or drops a lock, as `kind` says. The F_OFD commands tie it to the open file and
// not to the process, so two Files of one process can stand in each other's way, and closing one
// of them doesn't drop the lock of the other.
Error SetLock(int descriptor, std::uint64_t offset, std::uint64_t length, short kind, bool wait) {
  if (offset > kLargestOffset || length > kLargestOffset) return kInvalidParameter;
  // The braces also set l_pid to 0, which the F_OFD commands demand.
  struct flock range {};
  range.l_type = kind;
  // Counted from the start of the file, so the current position has no say.
  range.l_whence = SEEK_SET;
  range.l_start = static_cast<off_t>(offset);
  range.l_len = static_cast<off_t>(length);
  const int command = wait ? F_OFD_SETLKW : F_OFD_SETLK;
  if (RetryInterrupted([&] { return fcntl(descriptor, command, &range); }) == 0) return kNoError;
  // Both numbers may stand for a lock that somebody else holds.
  return errno == EAGAIN || errno == EACCES ? kLockViolation : TransferError(descriptor);
}

constexpr std::int64_t kSecondsFrom1601To1970 = 11'644'473'600;

// The start of 1970 becomes 11,644,473,600 * 10,000,000 = 116,444,736,000,000,000 ticks. What is
// left below 100 nanoseconds is cut off.
std::uint64_t ToTicks(const statx_timestamp& time) {
  return static_cast<std::uint64_t>((time.tv_sec + kSecondsFrom1601To1970) * 10'000'000 +
                                    time.tv_nsec / 100);
}

timespec ToTimespec(std::uint64_t ticks) {
  constexpr std::uint64_t kTicksPerSecond = 10'000'000;
  // Makes the system leave this time alone, so one of the two can be set without the other.
  if (ticks == 0) return {0, UTIME_OMIT};
  // 116,444,736,015,000,000 ticks are 11,644,473,601 seconds and 5,000,000 ticks, which gives 1
  // second and 500,000,000 nanoseconds. The split comes before the subtraction, so the nanoseconds
  // stay positive for times before 1970 too: one tick before it gives -1 and 999,999,900.
  return {static_cast<std::int64_t>(ticks / kTicksPerSecond) - kSecondsFrom1601To1970,
          static_cast<long>(ticks % kTicksPerSecond * 100)};
}

// In the order that the system takes them.
std::array<timespec, 2> ToTimespecs(const FileTimes& times) {
  return {ToTimespec(times.last_access_time), ToTimespec(times.last_write_time)};
}

constexpr unsigned kFacts = STATX_BASIC_STATS | STATX_BTIME;

FileInformation ToInformation(const struct statx& status) {
  FileInformation information;
  information.size = status.stx_size;
  information.last_write_time = ToTicks(status.stx_mtime);
  information.last_access_time = ToTicks(status.stx_atime);
  // The mask of the answer tells whether the file system gave a creation time; without that bit
  // the field means nothing.
  information.creation_time =
      status.stx_mask & STATX_BTIME ? ToTicks(status.stx_btime) : information.last_write_time;
  // One write bit for anybody is enough to make it writable: 0444 is read-only, 0644 and 0464 are
  // not.
  if ((status.stx_mode & 0222) == 0) information.attributes |= kAttributeReadOnly;
  if (S_ISDIR(status.stx_mode)) information.attributes |= kAttributeDirectory;
  // Has to come after the other attributes, as it stands for their absence.
  if (information.attributes == 0) information.attributes = kAttributeNormal;
  information.is_own = status.stx_uid == geteuid();
  return information;
}

}  // namespace

Error File::Open(std::u16string_view path, std::uint32_t access, std::uint32_t disposition,
                 std::uint32_t options) {
  File opened;
  std::string native;
  Error error = NativePath(path, &native);
  if (!error && options & kOptionNoLinks) {
    // Without a separator npos + 1 wraps to 0: the folder part is empty, which Folder::Open takes
    // for the current folder. "a/b.txt" splits into "a/" and "b.txt".
    const std::size_t name = path.find_last_of(u"/\\") + 1;
    Folder folder;
    error = folder.Open(path.substr(0, name), Folder::Links::kRefuse);
    if (!error) {
      // The name is looked up in the folder just walked to, not by the whole path again, so a link
      // put into the path meanwhile doesn't matter.
      error = folder.OpenFile(path.substr(name), access, disposition, options, &opened);
    }
  } else if (!error) {
    error = OpenFileAt(AT_FDCWD, native.c_str(), access, disposition, options, &opened);
  }
  *this = std::move(opened);
  return error;
}

Error File::Close() {
  // Forgets the number first. The system may soon give it to another file, which a second Close or
  // the destructor would then close.
  const int descriptor = std::exchange(descriptor_, -1);
  // After an interrupted close the descriptor is closed too.
  if (descriptor < 0 || close(descriptor) == 0 || errno == EINTR) return kNoError;
  return LastError().number();
}

Error File::Read(void* buffer, std::size_t size, std::size_t* read) {
  auto* const bytes = static_cast<char*>(buffer);
  return ReadAll(descriptor_, size, read, [&](std::size_t done, std::size_t part) {
    // read moves the file's position itself, so only the place in the buffer is counted here.
    return ::read(descriptor_, bytes + done, part);
  });
}

Error File::ReadAt(std::uint64_t position, void* buffer, std::size_t size,
                   std::size_t* read) const {
  auto* const bytes = static_cast<char*>(buffer);
  return ReadAll(descriptor_, size, read, [&](std::size_t done, std::size_t part) {
    // pread leaves the file's position alone, so the offset moves along with the buffer: from
    // position 100, after 40 bytes, it goes on at 140.
    return pread(descriptor_, bytes + done, part, static_cast<off_t>(position + done));
  });
}

Error File::Write(const void* data, std::size_t size, std::size_t* written) {
  const auto* const bytes = static_cast<const char*>(data);
  return WriteAll(descriptor_, size, written, [&](std::size_t done, std::size_t part) {
    return ::write(descriptor_, bytes + done, part);
  });
}

Error File::WriteAt(std::uint64_t position, const void* data, std::size_t size,
                    std::size_t* written) const {
  const auto* const bytes = static_cast<const char*>(data);
  return WriteAll(descriptor_, size, written, [&](std::size_t done, std::size_t part) {
    return pwrite(descriptor_, bytes + done, part, static_cast<off_t>(position + done));
  });
}

Error File::Seek(std::int64_t offset, Origin origin, std::uint64_t* position) {
  constexpr int kOrigins[] = {SEEK_SET, SEEK_CUR, SEEK_END};
  // The enum can hold any 32-bit number, and a larger one would read past the array.
  if (origin > kEnd) return kInvalidParameter;
  const off_t reached = lseek(descriptor_, offset, kOrigins[origin]);
  if (reached < 0) return LastError().number();
  // Callers that don't want the new position pass null.
  if (position) *position = static_cast<std::uint64_t>(reached);
  return kNoError;
}

Error File::GetSize(std::uint64_t* size) const {
  struct stat status;
  if (fstat(descriptor_, &status) != 0) return LastError().number();
  *size = static_cast<std::uint64_t>(status.st_size);
  return kNoError;
}

Error File::SetSize(std::uint64_t size) {
  if (size > kLargestOffset) return kInvalidParameter;
  const auto length = static_cast<off_t>(size);
  if (RetryInterrupted([&] { return ftruncate(descriptor_, length); }) == 0) return kNoError;
  // This call says "invalid" of a descriptor that can't write.
  const bool can_write = (fcntl(descriptor_, F_GETFL) & O_ACCMODE) != O_RDONLY;
  return errno == EINVAL && !can_write ? kAccessDenied : TransferError(descriptor_);
}

Error File::GetInformation(FileInformation* information) const {
  struct statx status;
  if (statx(descriptor_, "", AT_EMPTY_PATH, kFacts, &status) != 0) return LastError().number();
  *information = ToInformation(status);
  return kNoError;
}

Error File::SetTimes(const FileTimes& times) {
  if (futimens(descriptor_, ToTimespecs(times).data()) == 0) return kNoError;
  return LastError().number();
}

Error File::Flush() {
  if (RetryInterrupted([&] { return fsync(descriptor_); }) == 0) return kNoError;
  return LastError().number();
}

Error File::LockRange(std::uint64_t offset, std::uint64_t length, Lock kind, bool wait) {
  return SetLock(descriptor_, offset, length, kind == Lock::kShared ? F_RDLCK : F_WRLCK, wait);
}

Error File::UnlockRange(std::uint64_t offset, std::uint64_t length) {
  // Giving up a lock never waits. Only this range is freed; what was locked around it stays so.
  return SetLock(descriptor_, offset, length, F_UNLCK, false);
}

Error ReadFileFacts(int folder, const char* name, FileInformation* information) {
  struct statx status;
  // Looks at the name itself first, because a call that follows links can't tell that there was
  // one.
  if (statx(folder, name, AT_SYMLINK_NOFOLLOW, kFacts, &status) != 0) {
    return TranslatePathErrno(errno, name);
  }
  const bool link = S_ISLNK(status.stx_mode);
  struct statx target;
  // The second look has a variable of its own, so when it fails the facts of the link are still
  // there.
  if (link && statx(folder, name, 0, kFacts, &target) == 0) status = target;
  *information = ToInformation(status);
  if (link) {
    // "Normal" means no other attribute, so it has to give way: a link to a plain file goes from
    // 0x80 to 0x400, one to a folder from 0x10 to 0x410.
    information->attributes &= ~std::uint32_t{kAttributeNormal};
    information->attributes |= kAttributeReparsePoint;
  }
  return kNoError;
}

Error GetFileInformation(std::u16string_view path, FileInformation* information) {
  std::string native;
  if (const Error error = NativePath(path, &native)) return error;
  return ReadFileFacts(AT_FDCWD, native.c_str(), information);
}

Error SetFileTimes(std::u16string_view path, const FileTimes& times) {
  std::string native;
  if (const Error error = NativePath(path, &native)) return error;
  // With flags of 0 a link is followed, and the times of its target change.
  if (utimensat(AT_FDCWD, native.c_str(), ToTimespecs(times).data(), 0) == 0) return kNoError;
  return TranslatePathErrno(errno, native.c_str());
}

Error SetReadOnly(std::u16string_view path, bool read_only) {
  std::string native;
  if (const Error error = NativePath(path, &native)) return error;
  struct stat status;
  if (stat(native.c_str(), &status) == 0) {
    constexpr mode_t kAnyWrite = 0222;
    constexpr mode_t kOwnerWrite = 0200;
    const mode_t mode = status.st_mode & 07777;
    // Taking the rights away and giving them back isn't symmetrical: 0664 becomes 0444, and then
    // 0644, as only the owner gets his bit again.
    const mode_t wanted = read_only ? mode & ~kAnyWrite : mode | kOwnerWrite;
    // A mode that already fits needs no chmod, which would fail for a file of another user.
    if (wanted == mode || chmod(native.c_str(), wanted) == 0) return kNoError;
  }
  return TranslatePathErrno(errno, native.c_str());
}

Error RenameFileAt(int folder, const char* from, const char* to, Existing existing) {
  int renamed;
  if (existing == Existing::kReplace) {
    renamed = renameat(folder, from, folder, to);
  } else {
    renamed = renameat2(folder, from, folder, to, RENAME_NOREPLACE);
    if (renamed != 0 && errno == EINVAL) {
      // The file system can't do it in one step. A second name never replaces anything.
      renamed = linkat(folder, from, folder, to, 0);
      // Only after the link succeeded; otherwise the file would lose its one name here.
      if (renamed == 0) renamed = unlinkat(folder, from, 0);
    }
  }
  if (renamed == 0) return kNoError;

  // Kept, because the fstatat below may change errno.
  const int native = errno;
  struct stat status;
  // ENOENT doesn't tell which name is meant. If `from` is there, the folder of `to` is missing, as
  // when "a.txt" should become "gone/b.txt".
  if (native == ENOENT && fstatat(folder, from, &status, AT_SYMLINK_NOFOLLOW) == 0) {
    return kPathNotFound;
  }
  return folder == AT_FDCWD ? TranslatePathErrno(native, from) : TranslateErrno(native);
}

Error RenameFile(std::u16string_view from, std::u16string_view to, Existing existing) {
  std::string old_name;
  std::string new_name;
  if (const Error error = NativePath(from, &old_name)) return error;
  if (const Error error = NativePath(to, &new_name)) return error;
  return RenameFileAt(AT_FDCWD, old_name.c_str(), new_name.c_str(), existing);
}

Error DeleteFile(std::u16string_view path) {
  std::string native;
  if (const Error error = NativePath(path, &native)) return error;
  // Of a link, this removes the link and not its target.
  if (unlink(native.c_str()) == 0) return kNoError;
  return TranslatePathErrno(errno, native.c_str());
}

}  // namespace oxu::platform
