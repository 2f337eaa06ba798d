#include "platform/files/removal_watcher.h"

#include <sys/inotify.h>
#include <unistd.h>

#include <cstring>
#include <utility>

#include "platform/errors/native_error.h"
#include "platform/files/path.h"

namespace oxu::platform {

Error RemovalWatcher::Open() {
  const int queue = inotify_init1(IN_CLOEXEC | IN_NONBLOCK);
  if (queue < 0) return LastError().number();
  queue_ = File(queue);
  return kNoError;
}

Error RemovalWatcher::Add(std::u16string_view folder, Watches* watches) {
  std::string native;
  if (const Error error = NativePath(folder, &native)) return error;
  constexpr std::uint32_t kMoves = IN_MOVE_SELF | IN_DELETE_SELF | IN_ONLYDIR | IN_MASK_ADD;
  Watches added;
  for (std::size_t end = 0; end != native.npos;) {
    end = native.find('/', end + 1);
    added.push_back(inotify_add_watch(descriptor(), native.substr(0, end).c_str(),
                                      kMoves | (end == native.npos ? IN_DELETE : 0)));
  }
  const Error error =
      added.back() == kNoWatch ? TranslatePathErrno(errno, native.c_str()) : kNoError;
  for (const int watch : added) ++uses_[watch];
  Remove(std::exchange(*watches, std::move(added)));
  return error;
}

void RemovalWatcher::Remove(const Watches& watches) {
  for (const int watch : watches) {
    if (--uses_[watch] > 0) continue;
    uses_.erase(watch);
    inotify_rm_watch(descriptor(), watch);
  }
}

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
    } else if (event.mask & (IN_MOVE_SELF | IN_DELETE_SELF | IN_UNMOUNT)) {
      notices.push_back({Notice::kMoved, event.wd, {}});
    } else if (event.mask & IN_DELETE) {
      notices.push_back({Notice::kRemoved, event.wd, WidePath({name, strnlen(name, event.len)})});
    }
  }
  return notices;
}

}  // namespace oxu::platform
