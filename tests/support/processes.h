// Other processes, copies of this one. Only the test's own thread may run when they begin.
#pragma once

#include <signal.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <vector>

#include <gtest/gtest.h>

namespace oxu {

// One that opens something and keeps it until it is killed.
class ChildProcess {
 public:
  // `body` calls the function that it is given with a result, which does not return.
  template <class Body>
  explicit ChildProcess(Body body) {
    int ends[2];
    if (pipe(ends) != 0) std::abort();
    pid_ = fork();
    if (pid_ == 0) {
      body([&](std::int32_t result) {
        if (write(ends[1], &result, sizeof result) != sizeof result) _exit(1);
        for (;;) pause();
      });
      _exit(1);
    }
    close(ends[1]);
    EXPECT_EQ(read(ends[0], &result_, sizeof result_), ssize_t{sizeof result_});
    close(ends[0]);
  }
  ChildProcess(const ChildProcess&) = delete;
  ~ChildProcess() { Kill(); }

  std::int32_t result() const { return result_; }

  // Nothing in the process is cleaned up.
  void Kill() {
    if (pid_ <= 0) return;
    kill(pid_, SIGKILL);
    waitpid(pid_, nullptr, 0);
    pid_ = 0;
  }

 private:
  pid_t pid_ = 0;
  std::int32_t result_ = 0;
};

// Several that use one store at the same time. `Journal` is made of atomic numbers, all 0 at first.
// What a process writes there outlives it: before an operation that it has begun it, and afterwards
// that it was told of its success.
template <class Journal>
class KilledProcesses {
 public:
  // Pages that nobody has touched are numbers of 0, and take no memory.
  KilledProcesses()
      : journal_(static_cast<Journal*>(mmap(nullptr, sizeof(Journal), PROT_READ | PROT_WRITE,
                                            MAP_SHARED | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0))) {}
  KilledProcesses(const KilledProcesses&) = delete;
  ~KilledProcesses() { munmap(journal_, sizeof(Journal)); }

  Journal& journal() const { return *journal_; }

  // Keeps one process running for each number from 0 on, which does `work(number)` until it is
  // killed; a next one takes its place. Goes on for three seconds, or OXU_KILL_SECONDS. Answers how
  // many were killed.
  template <class Work>
  int Run(int count, Work work) {
    const char* const seconds = std::getenv("OXU_KILL_SECONDS");
    const auto end =
        std::chrono::steady_clock::now() + std::chrono::seconds(seconds ? std::atoi(seconds) : 3);
    std::vector<pid_t> processes(static_cast<std::size_t>(count), 0);
    int killed = 0;
    const auto kill_one = [&](pid_t& process) {
      kill(process, SIGKILL);
      int status = 0;
      waitpid(process, &status, 0);
      killed += WIFSIGNALED(status);
    };
    while (std::chrono::steady_clock::now() < end) {
      for (int number = 0; number < count; ++number) {
        pid_t& process = processes[static_cast<std::size_t>(number)];
        if (process != 0 && std::rand() % count != 0) continue;
        if (process != 0) kill_one(process);
        process = fork();
        if (process == 0) {
          prctl(PR_SET_PDEATHSIG, SIGKILL);  // or it would outlive a test that is killed itself
          work(number);
          _exit(0);
        }
      }
      usleep(static_cast<useconds_t>(std::rand() % kLongestPause));
    }
    for (pid_t& process : processes) kill_one(process);
    return killed;
  }

  // One process for each number, all at once, until they end by themselves.
  template <class Work>
  void RunToTheEnd(int count, Work work) {
    std::vector<pid_t> processes;
    for (int number = 0; number < count; ++number) {
      processes.push_back(fork());
      if (processes.back() != 0) continue;
      work(number);
      _exit(0);
    }
    for (const pid_t process : processes) waitpid(process, nullptr, 0);
  }

 private:
#ifdef __SANITIZE_THREAD__  // which takes a tenth of a second to load a library
  static constexpr int kLongestPause = 200'000;
#else
  static constexpr int kLongestPause = 30'000;
#endif

  Journal* const journal_;
};

}  // namespace oxu
