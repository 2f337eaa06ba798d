// What a process lets go of when it turns out to be a forked one.
//
// A process may fork at any moment, from any thread. The module holds no lock for that and does
// nothing in the parent. The child's only thread does a short list of things that need no lock:
// when the module is first used there, at the latest before fork returns.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "platform/files/file.h"

namespace oxu::platform {

// Another number in each process than in those that it descends from, whose ids may come again.
std::uint32_t Generation();

// What the module knows of the calling thread. That of a forked process begins anew.
struct ThreadFacts {
  std::uint32_t id = 0;    // 0 until somebody asks for it
  bool is_own = false;     // started by platform::Thread
  bool in_module = false;  // runs what may die with the module's threads, see teardown.h
  // The pools that it works for. Only the rooms that make them know their types.
  void* io_pool = nullptr;
  void* growing_pool = nullptr;
};
ThreadFacts& ThisThread();

// A forked process inherits open files and with them their locks and share modes, which then last
// until both processes have ended. Not so those of a File that has an OwnLock: the child's copy is
// a closed one. Ends before the File is closed or moved.
struct OwnLockPlace {
  struct End {
    void operator()(OwnLockPlace* place) const;
  };

  std::atomic<File*> file;
  OwnLockPlace* next;
};
using OwnLock = std::unique_ptr<OwnLockPlace, OwnLockPlace::End>;
OwnLock MakeOwnLock(File* file);

// For a thread that asks the C library for the time zone, a charset, or a list of accounts. That
// has a lock for each, which stays taken in a process that is forked meanwhile: there, nobody may
// ask any more.
enum class LibraryLock { kTimeZone, kCharsets, kAccounts };

class LibraryUse {
 public:
  explicit LibraryUse(LibraryLock lock);
  LibraryUse(const LibraryUse&) = delete;
  LibraryUse& operator=(const LibraryUse&) = delete;
  ~LibraryUse();

  explicit operator bool() const { return is_allowed_; }

 private:
  std::atomic<int>& users_;
  const bool is_allowed_;
};

}  // namespace oxu::platform
