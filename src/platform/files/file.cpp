#include "platform/files/file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <limits>

#include "platform/errors/native_error.h"
#include "platform/files/file_facts.h"
#include "platform/files/path.h"

namespace oxu::platform {
namespace {

constexpr std::uint64_t kLargestOffset = std::numeric_limits<off_t>::max();

struct OpenRequest {
  int flags = O_CLOEXEC | O_NOCTTY;
  int lock = 0;          // for flock; 0 none
  bool changes = false;  // writes or empties
  bool empties = false;
  bool takes_folders = false;
  bool follows_links = true;
  mode_t mode = 0600;
  int advice = POSIX_FADV_NORMAL;
};

Error Translate(std::uint32_t access, std::uint32_t disposition, std::uint32_t options,
                OpenRequest* request) {
  OpenRequest made;
  switch (disposition) {
    case kCreateAlways:
      made.flags |= O_CREAT, made.empties = true;
      break;
    case kCreateNew:
      made.flags |= O_CREAT | O_EXCL;
      break;
    case kOpenAlways:
      made.flags |= O_CREAT;
      break;
    case kOpenExisting:
      break;
    case kTruncateExisting:
      made.empties = true;
      break;
    default:
      return kInvalidParameter;
  }

  const bool writes = access & kAccessWrite;
  const bool reads = access & (kAccessRead | kAccessExecute | kAccessDelete);
  made.changes = writes || made.empties;
  if (writes) {
    made.flags |= reads ? O_RDWR : O_WRONLY;
  } else if (!reads && disposition == kOpenExisting) {
    made.flags |= O_PATH;  // for its facts only, which needs no right to the file
  }

  if (writes || reads) {
    const bool shares_reading = access & kShareRead;
    const bool shares_writing = access & kShareWrite;
    if (!shares_reading || (writes && !shares_writing)) {
      made.lock = LOCK_EX;
    } else if (!shares_writing) {
      made.lock = LOCK_SH;
    }
  }

  if (options & kOptionReadOnly) made.mode = 0400;
  if (options & kOptionRandomAccess) made.advice = POSIX_FADV_RANDOM;
  if (options & kOptionSequentialScan) made.advice = POSIX_FADV_SEQUENTIAL;
  made.takes_folders = options & kOptionBackupSemantics;
  made.follows_links = !(options & kOptionNoLinks);
  *request = made;
  return kNoError;
}

bool StillNamed(const char* path, const struct stat& opened) {
  struct stat named;
  return stat(path, &named) == 0 && named.st_dev == opened.st_dev && named.st_ino == opened.st_ino;
}

// Goes from folder to folder and fails with ELOOP at the first link.
int OpenWithoutLinks(const char* path, int flags, mode_t mode) {
  File folder(open(path[0] == '/' ? "/" : ".", O_PATH | O_CLOEXEC));
  for (;;) {
    path += std::strspn(path, "/");
    const std::string name(path, std::strcspn(path, "/"));
    path += name.size();
    if (path[std::strspn(path, "/")] == 0) {
      return openat(folder.descriptor(), name.c_str(), flags | O_NOFOLLOW, mode);
    }
    File next(openat(folder.descriptor(), name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
    struct stat status;
    if (!next.is_open() || fstat(next.descriptor(), &status) != 0) return -1;
    if (S_ISLNK(status.st_mode)) {
      errno = ELOOP;
      return -1;
    }
    folder = std::move(next);
  }
}

// An open never hangs on a pipe that nobody writes to.
int OpenWithoutWaiting(const char* path, const OpenRequest& request) {
  const auto open_with = [&](int flags) {
    flags |= request.flags;
    return RetryInterrupted([&] {
      return request.follows_links ? open(path, flags, request.mode)
                                   : OpenWithoutLinks(path, flags, request.mode);
    });
  };
  const int descriptor = open_with(O_NONBLOCK);
  // Someone has a lease on the file, which the system asks back while we wait.
  return descriptor < 0 && errno == EWOULDBLOCK ? open_with(0) : descriptor;
}

// False when another open file is in the way. Any other failure: the file system has no locks.
bool TryLock(const File& file, int lock) {
  return RetryInterrupted([&] { return flock(file.descriptor(), lock | LOCK_NB); }) == 0 ||
         errno != EWOULDBLOCK;
}

// Whoever denies writing holds a lock, so a writer needs the exclusive one at least for a moment.
// What is in his way may be no more than another writer's moment.
bool LockForAMoment(const File& file) {
  for (useconds_t pause = 50; pause < 50'000; pause *= 2) {
    if (TryLock(file, LOCK_EX)) return true;
    usleep(pause);
  }
  return TryLock(file, LOCK_EX);
}

// One that is not open for writing is emptied through a second descriptor, so that it stays so.
Error Empty(const File& file, const char* path, const OpenRequest& request, bool* stale) {
  struct stat status;
  if (fstat(file.descriptor(), &status) != 0) return LastError().number();
  if (!S_ISREG(status.st_mode)) return kNoError;
  if ((request.flags & O_ACCMODE) != O_RDONLY) {
    return ftruncate(file.descriptor(), 0) == 0 ? kNoError : LastError().number();
  }
  if (status.st_size == 0) return kNoError;
  const OpenRequest for_writing{.flags = O_WRONLY | O_CLOEXEC,
                                .follows_links = request.follows_links};
  const File writer(OpenWithoutWaiting(path, for_writing));
  struct stat written;
  if (!writer.is_open() || fstat(writer.descriptor(), &written) != 0) return LastError().number();
  *stale = written.st_dev != status.st_dev || written.st_ino != status.st_ino;
  return *stale || ftruncate(writer.descriptor(), 0) == 0 ? kNoError : LastError().number();
}

// Prepares a file that has just been opened. kNoError with `stale` set: the name has meanwhile gone
// to another file, whose holder this lock would not keep out.
Error Prepare(const File& file, const char* path, const OpenRequest& request, bool* stale) {
  struct stat status;
  if (fstat(file.descriptor(), &status) != 0) return LastError().number();
  const auto refuse = [&](Error error) {
    const bool created_here = request.flags & O_EXCL;
    if (created_here && StillNamed(path, status)) unlink(path);
    return error;
  };
  if (S_ISDIR(status.st_mode) && !request.takes_folders) return kAccessDenied;
  if (!request.follows_links &&
      (S_ISLNK(status.st_mode) || (!S_ISDIR(status.st_mode) && status.st_nlink > 1))) {
    return refuse(kAccessDenied);
  }
  if (!S_ISREG(status.st_mode) && !(request.flags & O_PATH)) {
    fcntl(file.descriptor(), F_SETFL, 0);  // reads wait as they do elsewhere
  }

  const bool locks_for_a_moment =
      request.changes && request.lock != LOCK_EX && S_ISREG(status.st_mode);
  if (locks_for_a_moment || request.lock != 0) {
    if (!(locks_for_a_moment ? LockForAMoment(file) : TryLock(file, request.lock))) {
      return refuse(kSharingViolation);
    }
    *stale = !StillNamed(path, status);
    if (*stale) return kNoError;
  }
  if (request.empties) {
    if (const Error error = Empty(file, path, request, stale)) return error;
  }
  if (locks_for_a_moment && !TryLock(file, request.lock != 0 ? request.lock : LOCK_UN)) {
    return refuse(kSharingViolation);
  }

  if (request.advice != POSIX_FADV_NORMAL) {
    posix_fadvise(file.descriptor(), 0, 0, request.advice);
  }
  return kNoError;
}

Error OpenFile(std::u16string_view path, const OpenRequest& request, File* opened) {
  std::string native;
  if (const Error error = NativePath(path, &native)) return error;
  constexpr int kAttempts = 100;
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    File file(OpenWithoutWaiting(native.c_str(), request));
    if (!file.is_open()) {
      const bool met_link = errno == ELOOP && !request.follows_links;
      return met_link ? kAccessDenied : TranslatePathErrno(errno, native.c_str());
    }
    bool stale = false;
    if (const Error error = Prepare(file, native.c_str(), request, &stale)) return error;
    if (!stale) {
      *opened = std::move(file);
      return kNoError;
    }
  }
  return kSharingViolation;
}

// The kernel transfers at most 2 GiB at once.
constexpr std::size_t kLargestTransfer = std::size_t{1} << 30;

// The descriptor is open, so a "bad" one only lacks the right.
Error TransferError(int descriptor) {
  const int native = errno;
  return native == EBADF && descriptor >= 0 ? kAccessDenied : TranslateErrno(native);
}

template <class Call>
Error ReadAll(int descriptor, std::size_t size, std::size_t* read, Call call) {
  *read = 0;
  while (*read < size) {
    const std::size_t part = std::min(size - *read, kLargestTransfer);
    const ssize_t got = RetryInterrupted([&] { return call(*read, part); });
    if (got < 0) return TransferError(descriptor);
    *read += static_cast<std::size_t>(got);
    if (static_cast<std::size_t>(got) < part) break;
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
    if (put == 0) return kDiskFull;
    *written += static_cast<std::size_t>(put);
  }
  return kNoError;
}

Error SetLock(int descriptor, std::uint64_t offset, std::uint64_t length, short kind, bool wait) {
  if (offset > kLargestOffset || length > kLargestOffset) return kInvalidParameter;
  struct flock range {};
  range.l_type = kind;
  range.l_whence = SEEK_SET;
  range.l_start = static_cast<off_t>(offset);
  range.l_len = static_cast<off_t>(length);
  const int command = wait ? F_OFD_SETLKW : F_OFD_SETLK;
  if (RetryInterrupted([&] { return fcntl(descriptor, command, &range); }) == 0) return kNoError;
  return errno == EAGAIN || errno == EACCES ? kLockViolation : TransferError(descriptor);
}

constexpr std::int64_t kSecondsFrom1601To1970 = 11'644'473'600;

std::uint64_t ToTicks(const statx_timestamp& time) {
  return static_cast<std::uint64_t>((time.tv_sec + kSecondsFrom1601To1970) * 10'000'000 +
                                    time.tv_nsec / 100);
}

timespec ToTimespec(std::uint64_t ticks) {
  constexpr std::uint64_t kTicksPerSecond = 10'000'000;
  if (ticks == 0) return {0, UTIME_OMIT};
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
  information.creation_time =
      status.stx_mask & STATX_BTIME ? ToTicks(status.stx_btime) : information.last_write_time;
  if ((status.stx_mode & 0222) == 0) information.attributes |= kAttributeReadOnly;
  if (S_ISDIR(status.stx_mode)) information.attributes |= kAttributeDirectory;
  if (information.attributes == 0) information.attributes = kAttributeNormal;
  return information;
}

}  // namespace

Error File::Open(std::u16string_view path, std::uint32_t access, std::uint32_t disposition,
                 std::uint32_t options) {
  File opened;
  OpenRequest request;
  Error error = Translate(access, disposition, options, &request);
  if (!error) error = OpenFile(path, request, &opened);
  *this = std::move(opened);
  return error;
}

Error File::Close() {
  const int descriptor = std::exchange(descriptor_, -1);
  // After an interrupted close the descriptor is closed too.
  if (descriptor < 0 || close(descriptor) == 0 || errno == EINTR) return kNoError;
  return LastError().number();
}

Error File::Read(void* buffer, std::size_t size, std::size_t* read) {
  auto* const bytes = static_cast<char*>(buffer);
  return ReadAll(descriptor_, size, read, [&](std::size_t done, std::size_t part) {
    return ::read(descriptor_, bytes + done, part);
  });
}

Error File::ReadAt(std::uint64_t position, void* buffer, std::size_t size,
                   std::size_t* read) const {
  auto* const bytes = static_cast<char*>(buffer);
  return ReadAll(descriptor_, size, read, [&](std::size_t done, std::size_t part) {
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
  if (origin > kEnd) return kInvalidParameter;
  const off_t reached = lseek(descriptor_, offset, kOrigins[origin]);
  if (reached < 0) return LastError().number();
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
  return SetLock(descriptor_, offset, length, F_UNLCK, false);
}

Error ReadFileFacts(int folder, const char* name, FileInformation* information) {
  struct statx status;
  if (statx(folder, name, AT_SYMLINK_NOFOLLOW, kFacts, &status) != 0) {
    return TranslatePathErrno(errno, name);
  }
  const bool link = S_ISLNK(status.stx_mode);
  struct statx target;
  if (link && statx(folder, name, 0, kFacts, &target) == 0) status = target;
  *information = ToInformation(status);
  if (link) {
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
    const mode_t wanted = read_only ? mode & ~kAnyWrite : mode | kOwnerWrite;
    if (wanted == mode || chmod(native.c_str(), wanted) == 0) return kNoError;
  }
  return TranslatePathErrno(errno, native.c_str());
}

Error RenameFile(std::u16string_view from, std::u16string_view to, Existing existing) {
  std::string old_name;
  std::string new_name;
  if (const Error error = NativePath(from, &old_name)) return error;
  if (const Error error = NativePath(to, &new_name)) return error;

  int renamed;
  if (existing == Existing::kReplace) {
    renamed = rename(old_name.c_str(), new_name.c_str());
  } else {
    renamed = renameat2(AT_FDCWD, old_name.c_str(), AT_FDCWD, new_name.c_str(), RENAME_NOREPLACE);
    if (renamed != 0 && errno == EINVAL) {
      // The file system can't do it in one step. A second name never replaces anything.
      renamed = link(old_name.c_str(), new_name.c_str());
      if (renamed == 0) renamed = unlink(old_name.c_str());
    }
  }
  if (renamed == 0) return kNoError;

  const int native = errno;
  struct stat status;
  if (native == ENOENT && lstat(old_name.c_str(), &status) == 0) return kPathNotFound;
  return TranslatePathErrno(native, old_name.c_str());
}

Error DeleteFile(std::u16string_view path) {
  std::string native;
  if (const Error error = NativePath(path, &native)) return error;
  if (unlink(native.c_str()) == 0) return kNoError;
  return TranslatePathErrno(errno, native.c_str());
}

}  // namespace oxu::platform
