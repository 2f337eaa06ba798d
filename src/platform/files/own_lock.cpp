#include "platform/files/own_lock.h"

#include <fcntl.h>
#include <pthread.h>
#include <unistd.h>

#include <cstdio>
#include <mutex>

namespace oxu::platform {
namespace {

constinit std::mutex mutex;  // guards the list, also while a process is forked
constinit OwnLock* first = nullptr;

}  // namespace

void OwnLock::OnForkInChild() {
  for (const OwnLock* lock = first; lock; lock = lock->next_) {
    char path[32];
    std::snprintf(path, sizeof path, "/proc/self/fd/%d", lock->descriptor_);
    const File again(open(path, O_RDWR | O_CLOEXEC));
    if (again.is_open()) dup3(again.descriptor(), lock->descriptor_, O_CLOEXEC);
  }
  mutex.unlock();
}

void OwnLock::Begin(const File& file) {
  static const int registered =
      pthread_atfork([] { mutex.lock(); }, [] { mutex.unlock(); }, OnForkInChild);
  (void)registered;
  End();
  const std::lock_guard guard(mutex);
  descriptor_ = file.descriptor();
  next_ = std::exchange(first, this);
}

void OwnLock::End() {
  if (descriptor_ < 0) return;
  const std::lock_guard guard(mutex);
  OwnLock** place = &first;
  while (*place != this) place = &(*place)->next_;
  *place = next_;
  descriptor_ = -1;
}

}  // namespace oxu::platform
