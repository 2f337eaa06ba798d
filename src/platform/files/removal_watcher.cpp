#include "platform/files/removal_watcher.h"

#include <sys/inotify.h>
#include <unistd.h>

#include <cstring>

#include "platform/errors/native_error.h"
#include "platform/files/path.h"

namespace oxu::platform {

Error RemovalWatcher::Open() {
  const int queue = inotify_init1(IN_CLOEXEC | IN_NONBLOCK);
  if (queue < 0) return LastError().number();
  queue_ = File(queue);
  return kNoError;
}

Error RemovalWatcher::Add(std::u16string_view folder, int* watch) {
  std::string native;
  if (const Error error = NativePath(folder, &native)) return error;
  const int added = inotify_add_watch(descriptor(), native.c_str(), IN_DELETE | IN_ONLYDIR);
  if (added < 0) return TranslatePathErrno(errno, native.c_str());
  *watch = added;
  return kNoError;
}

void RemovalWatcher::Remove(int watch) { inotify_rm_watch(descriptor(), watch); }

std::vector<RemovalWatcher::Notice> RemovalWatcher::Take() {
  char buffer[4096];
  const ssize_t size = RetryInterrupted([&] { return read(descriptor(), buffer, sizeof buffer); });
  std::vector<Notice> notices;
  for (const char* at = buffer; at - buffer < size;) {
    inotify_event event;
    std::memcpy(&event, at, sizeof event);
    const char* const name = at + sizeof event;
    at = name + event.len;
    if (event.mask & IN_Q_OVERFLOW) {
      notices.push_back({Notice::kOverflow, kNoWatch, {}});
    } else if (event.mask & IN_DELETE) {
      notices.push_back({Notice::kRemoved, event.wd, WidePath({name, strnlen(name, event.len)})});
    }
  }
  return notices;
}

}  // namespace oxu::platform
