#include "platform/files/file_at.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <string>

#include "platform/errors/native_error.h"

namespace oxu::platform {
namespace {

struct OpenRequest {
  int flags = O_CLOEXEC | O_NOCTTY;
  int lock = 0;          // for flock; 0 none
  bool changes = false;  // writes or empties
  bool empties = false;
  bool takes_folders = false;
  bool follows_links = true;
  bool waits = true;  // for leases
  mode_t mode = 0600;
  int advice = POSIX_FADV_NORMAL;
};

// Where the file is looked up.
struct Place {
  int folder;
  const char* name;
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
  if (options & kOptionNoLinks) {
    made.follows_links = false;
    made.flags |= O_NOFOLLOW;
  }
  made.waits = !(options & kOptionNoWaiting);
  *request = made;
  return kNoError;
}

// Whether the name is still that of a file that was opened by it.
bool StillNamed(const Place& place, const struct stat& opened) {
  struct stat named;
  return fstatat(place.folder, place.name, &named, 0) == 0 && named.st_dev == opened.st_dev &&
         named.st_ino == opened.st_ino;
}

// Never hangs on a pipe that nobody writes to, also where one takes the place of a leased file.
int OpenNative(const Place& place, const OpenRequest& request) {
  constexpr useconds_t kLongestPause = 100'000;
  constexpr useconds_t kPatience = 60'000'000;  // the system ends a lease after 45 seconds
  useconds_t waited = 0;
  for (useconds_t pause = 1000;; pause = std::min(2 * pause, kLongestPause)) {
    const int descriptor = LookUp(place.folder, place.name, [&] {
      return openat(place.folder, place.name, O_NONBLOCK | request.flags, request.mode);
    });
    const bool is_leased = descriptor < 0 && errno == EWOULDBLOCK;
    if (!is_leased || !request.waits || waited >= kPatience) return descriptor;
    usleep(pause);
    waited += pause;
  }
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
Error Empty(const File& file, const Place& place, const OpenRequest& request, bool* stale) {
  struct stat status;
  if (fstat(file.descriptor(), &status) != 0) return LastError().number();
  if (!S_ISREG(status.st_mode)) return kNoError;
  if ((request.flags & O_ACCMODE) != O_RDONLY) {
    return ftruncate(file.descriptor(), 0) == 0 ? kNoError : LastError().number();
  }
  if (status.st_size == 0) return kNoError;
  const OpenRequest for_writing{
      .flags = O_WRONLY | O_CLOEXEC | (request.flags & O_NOFOLLOW),
      .waits = request.waits,
  };
  const File writer(OpenNative(place, for_writing));
  struct stat written;
  if (!writer.is_open() || fstat(writer.descriptor(), &written) != 0) return LastError().number();
  *stale = written.st_dev != status.st_dev || written.st_ino != status.st_ino;
  return *stale || ftruncate(writer.descriptor(), 0) == 0 ? kNoError : LastError().number();
}

// Prepares a file that has just been opened. kNoError with `stale` set: the name has meanwhile gone
// to another file, whose holder this lock would not keep out.
Error Prepare(const File& file, const Place& place, const OpenRequest& request, bool* stale) {
  struct stat status;
  if (fstat(file.descriptor(), &status) != 0) return LastError().number();
  const auto refuse = [&](Error error) {
    const bool created_here = request.flags & O_EXCL;
    if (created_here && StillNamed(place, status)) {
      unlinkat(place.folder, place.name, 0);
    }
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
    *stale = !StillNamed(place, status);
    if (*stale) return kNoError;
  }
  if (request.empties) {
    if (const Error error = Empty(file, place, request, stale)) return error;
  }
  if (locks_for_a_moment && !TryLock(file, request.lock != 0 ? request.lock : LOCK_UN)) {
    return refuse(kSharingViolation);
  }

  if (request.advice != POSIX_FADV_NORMAL) {
    posix_fadvise(file.descriptor(), 0, 0, request.advice);
  }
  return kNoError;
}

}  // namespace

bool MayBeBack(int folder, const char* name) {
  struct stat status;
  struct statfs system;
  std::string above = name;
  above.resize(above.rfind('/') + 1);
  const bool is_there = fstatat(folder, name, &status, AT_SYMLINK_NOFOLLOW) == 0;
  const File opened(is_there ? -1 : openat(folder, above.empty() ? "." : above.c_str(), O_PATH));
  const bool is_fuse =
      fstatfs(opened.descriptor(), &system) == 0 && system.f_type == FUSE_SUPER_MAGIC;
  errno = ENOENT;
  return is_there || is_fuse;
}

Error OpenFileAt(int folder, const char* name, std::uint32_t access, std::uint32_t disposition,
                 std::uint32_t options, File* opened) {
  OpenRequest request;
  if (const Error error = Translate(access, disposition, options, &request)) return error;
  const Place place{folder, name};
  constexpr int kAttempts = 100;
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    File file(OpenNative(place, request));
    if (!file.is_open()) {
      const bool met_link = errno == ELOOP && !request.follows_links;
      if (met_link) return kAccessDenied;
      return folder == AT_FDCWD ? TranslatePathErrno(errno, name) : LastError().number();
    }
    bool stale = false;
    if (const Error error = Prepare(file, place, request, &stale)) return error;
    if (!stale) {
      *opened = std::move(file);
      return kNoError;
    }
  }
  return kSharingViolation;
}

}  // namespace oxu::platform
