#include "platform/process/forks.h"

#include <pthread.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <unistd.h>

#include <climits>
#include <new>
#include <utility>

#include "platform/process/identity.h"

namespace oxu::platform {
namespace {

using Flag = std::atomic<bool>;

constinit Flag has_begun_here = false;
// On a page that the system clears in a forked process, if it can. So a child also knows itself in
// the host's fork handlers that run before the one here.
constinit Flag* has_begun = &has_begun_here;

constinit pid_t process_id = 0;
constinit std::uint32_t generation = 0;
constinit thread_local ThreadFacts this_thread;

constinit std::atomic<OwnLockPlace*> own_locks = nullptr;

constexpr int kLocked = INT_MIN / 2;
constinit std::atomic<int> library_users[3]{};  // below 0: that lock is taken for good

void BeginProcess() {
  process_id = getpid();
  ++generation;
  *has_begun = true;
  if (std::exchange(this_thread, {}).is_own) {  // there is nobody to leave signals to any more
    sigset_t none;
    sigemptyset(&none);
    pthread_sigmask(SIG_SETMASK, &none, nullptr);
  }
  for (OwnLockPlace* place = own_locks; place; place = place->next) {
    if (File* const file = place->file) (void)file->Close();
  }
  own_locks = nullptr;  // the copies of these locks may end at any time
  for (std::atomic<int>& users : library_users) {
    if (users != 0) users = kLocked;
  }
}

void KnowProcess() {
  if (!has_begun->load(std::memory_order_relaxed)) BeginProcess();
}

int Load() {
  KnowProcess();
  void* const page =
      mmap(nullptr, sizeof(Flag), PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (page != MAP_FAILED && madvise(page, sizeof(Flag), MADV_WIPEONFORK) == 0) {
    has_begun = new (page) Flag(true);
  }
  return pthread_atfork(nullptr, nullptr, [] {
    has_begun_here = false;  // which nobody clears
    KnowProcess();
  });
}

[[maybe_unused]] const int loaded = Load();

}  // namespace

std::uint32_t CurrentProcessId() {
  KnowProcess();
  return static_cast<std::uint32_t>(process_id);
}

std::uint32_t Generation() {
  KnowProcess();
  return generation;
}

ThreadFacts& ThisThread() {
  KnowProcess();
  return this_thread;
}

OwnLock MakeOwnLock(File* file) {
  KnowProcess();
  for (OwnLockPlace* place = own_locks; place; place = place->next) {
    File* none = nullptr;
    if (place->file.compare_exchange_strong(none, file)) return OwnLock(place);
  }
  auto* const place = new OwnLockPlace{file, own_locks};
  while (!own_locks.compare_exchange_weak(place->next, place)) {
  }
  return OwnLock(place);
}

// A child that has only just begun may still have a copy.
void OwnLockPlace::End::operator()(OwnLockPlace* place) const {
  KnowProcess();  // which must not end its parent's
  flock(place->file.exchange(nullptr)->descriptor(), LOCK_UN);
}

LibraryUse::LibraryUse(LibraryLock lock)
    : users_(library_users[static_cast<int>(lock)]), is_allowed_((KnowProcess(), ++users_ > 0)) {}

LibraryUse::~LibraryUse() { --users_; }

}  // namespace oxu::platform
