#include "platform/machine/priorities.h"

#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <mutex>

#include "platform/errors/native_error.h"
#include "platform/threads/lasting_priorities.h"
#include "platform/threads/thread.h"

namespace oxu::platform {
namespace {

constexpr int kHighestNice = -20;
constexpr int kLowestNice = 19;

// An I/O priority is a class and a level in it, of which 0 is served first.
enum IoClass { kNoClass, kRealTime, kBestEffort, kIdle };
constexpr int kClassShift = 13;
constexpr int kNormalLevel = 4;
constexpr int IoPriority(IoClass io_class, int level) { return io_class << kClassShift | level; }

constexpr int kIoPriorities[] = {IoPriority(kIdle, 0), IoPriority(kBestEffort, 7),
                                 IoPriority(kBestEffort, kNormalLevel), IoPriority(kBestEffort, 0),
                                 IoPriority(kRealTime, kNormalLevel)};

constexpr int kOneThread = 1;

// Both answer -1 for a failure.
int ReadIo(std::uint32_t thread, int* priority) {
  const int value = static_cast<int>(syscall(SYS_ioprio_get, kOneThread, thread));
  // Some kernels tell a level without a class, and refuse to set that.
  *priority = value >> kClassShift == kNoClass ? 0 : value;
  return value < 0 ? -1 : 0;
}
int WriteIo(std::uint32_t thread, int priority) {
  return static_cast<int>(syscall(SYS_ioprio_set, kOneThread, thread, priority));
}

bool MayReturnTo(std::uint32_t thread, int nice) {
  rlimit limit;
  if (getrlimit(RLIMIT_NICE, &limit) == 0 && limit.rlim_cur >= rlim_t(20 - nice)) return true;
  // Trying a step upwards is the only test that also holds inside a user namespace.
  return nice == kHighestNice ? geteuid() == 0 : setpriority(PRIO_PROCESS, thread, nice - 1) == 0;
}

}  // namespace

struct ThreadPriorities::Life {
  std::mutex mutex;
  bool ended = false;
};

const std::shared_ptr<ThreadPriorities::Life>& ThreadPriorities::OwnLife() {
  thread_local const struct Witness {
    ~Witness() {
      const std::lock_guard guard(life->mutex);
      life->ended = true;
    }
    std::shared_ptr<Life> life = std::make_shared<Life>();
  } witness;
  return witness.life;
}

ThreadPriorities::ThreadPriorities() : id_(CurrentThreadId()), life_(OwnLife()) {}

template <class Call>
Error ThreadPriorities::WhileAlive(Call call) const {
  const std::lock_guard guard(life_->mutex);
  if (life_->ended) return kInvalidHandle;
  return call() == 0 ? kNoError : LastError().number();
}

bool ThreadPriorities::IsCallingThread() const {
  return id_ == CurrentThreadId() && !WhileAlive([] { return 0; });
}

Error ThreadPriorities::GetCpu(int* priority) const {
  return WhileAlive([&] {
    errno = 0;  // -1 is a priority too
    *priority = getpriority(PRIO_PROCESS, id_);
    return errno;
  });
}

Error ThreadPriorities::SetCpu(int priority) const {
  return WhileAlive([&] { return setpriority(PRIO_PROCESS, id_, priority); });
}

Error ThreadPriorities::LowerCpu() const {
  int nice;
  if (const Error error = GetCpu(&nice)) return error;
  if (nice != kLowestNice && IsCallingThread()) OwnLastingPriorities().nice_value = nice;
  return WhileAlive([&] {
    if (nice == kLowestNice || MayReturnTo(id_, nice)) {
      return setpriority(PRIO_PROCESS, id_, kLowestNice);
    }
    errno = EACCES;
    return -1;
  });
}

Error ThreadPriorities::GetIo(int* priority) const {
  return WhileAlive([&] { return ReadIo(id_, priority); });
}

Error ThreadPriorities::SetIo(int priority) const {
  return WhileAlive([&] { return WriteIo(id_, priority); });
}

Error ThreadPriorities::LowerIo() const {
  int io;
  if (const Error error = GetIo(&io)) return error;
  if (io != kIoPriorities[0] && IsCallingThread()) OwnLastingPriorities().io = io;
  return SetIo(kIoPriorities[0]);
}

Error GetProcessIoPriority(std::uint32_t* priority) {
  int value;
  if (ReadIo(getpid(), &value) != 0) return LastError().number();
  const int level = value & 7;
  switch (value >> kClassShift) {
    case kRealTime:
      *priority = 4;
      break;
    case kBestEffort:
      *priority = level < kNormalLevel ? 3 : level == kNormalLevel ? 2 : 1;
      break;
    case kIdle:
      *priority = 0;
      break;
    default:
      *priority = 2;
  }
  return kNoError;
}

Error SetProcessIoPriority(std::uint32_t priority) {
  if (priority >= std::size(kIoPriorities)) return kInvalidParameter;
  std::error_code error;
  for (std::filesystem::directory_iterator thread("/proc/self/task", error), end;
       !error && thread != end; thread.increment(error)) {
    const int id = std::atoi(thread->path().filename().c_str());
    if (WriteIo(id, kIoPriorities[priority]) != 0 && errno != ESRCH) return LastError().number();
  }
  return error ? TranslateErrno(error.value()) : kNoError;
}

int ProcessPriorityClass() { return getpriority(PRIO_PROCESS, getpid()); }

}  // namespace oxu::platform
