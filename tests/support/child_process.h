// Another process that opens something and keeps it until it is killed.
#pragma once

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdint>

#include <gtest/gtest.h>

class ChildProcess {
 public:
  // `body` runs in a copy of this process and calls the function that it is given with a result,
  // which does not return. Only the test's own thread may run meanwhile.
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
