// Another process that locks and unlocks when it is told to.
#pragma once

#include <poll.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <gtest/gtest.h>

#include <functional>

#include <oxu/threading/named_lock.h>

namespace oxu {

class Peer {
 public:
  using Operation = result_t (INamedReadWriteLock::*)();

  // `make` runs in the new process, to which a lock that existed before would belong as well.
  explicit Peer(const std::function<ObjectPtr<INamedReadWriteLock>()>& make) {
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
    process_ = fork();
    if (process_ == 0) {
      close(ends[0]);
      Serve(ends[1], make());
    }
    close(ends[1]);
    socket_ = ends[0];
  }
  Peer(const Peer&) = delete;
  ~Peer() {
    close(socket_);
    Kill();
  }

  // Tells it to call the operation; Answer waits until that has returned.
  void Start(Operation operation) {
    EXPECT_EQ(write(socket_, &operation, sizeof operation), ssize_t{sizeof operation});
  }
  result_t Answer() {
    result_t result = eUnexpected;
    EXPECT_EQ(read(socket_, &result, sizeof result), ssize_t{sizeof result});
    return result;
  }
  result_t Call(Operation operation) {
    Start(operation);
    return Answer();
  }
  bool HasAnswered() {
    pollfd answer{socket_, POLLIN, 0};
    return poll(&answer, 1, 0) == 1;
  }

  void Kill() {
    if (process_ == 0) return;
    kill(process_, SIGKILL);
    waitpid(process_, nullptr, 0);
    process_ = 0;
  }

 private:
  [[noreturn]] static void Serve(int socket, ObjectPtr<INamedReadWriteLock> lock) {
    Operation operation;
    while (read(socket, &operation, sizeof operation) == sizeof operation) {
      const result_t result = (lock.get()->*operation)();
      if (write(socket, &result, sizeof result) != sizeof result) break;
    }
    _exit(0);
  }

  pid_t process_;
  int socket_;
};

}  // namespace oxu
