// A process that is killed in the middle of its work.
#pragma once

#include <signal.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <new>

namespace oxu {

// Runs `body(done)` in a copy of this process, which counts in `done` what it has finished, and
// kills it at some moment after the first. Answers the count. Only the test's own thread may run.
template <class Body>
int RunUntilKilled(Body body) {
  void* const page = mmap(nullptr, 1, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  std::atomic<int>& done = *new (page) std::atomic<int>(0);
  const pid_t child = fork();
  if (child == 0) {
    body(done);
    _exit(1);
  }
  bool ended = false;
  while (done == 0 && !(ended = waitpid(child, nullptr, WNOHANG) != 0)) usleep(200);
  if (!ended) {
    usleep(static_cast<useconds_t>(std::rand() % 20'000));
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
  }
  const int count = done;
  munmap(page, 1);
  return count;
}

}  // namespace oxu
