// A network of the test's own.
#pragma once

#include <fcntl.h>
#include <sched.h>
#include <unistd.h>

#include <cstdlib>
#include <stdexcept>
#include <string>

namespace oxu {

// Has only loopback, which is up. The calling thread is in it until this dies, and so is what that
// thread starts meanwhile. Takes the right to administer the system.
class NetworkNamespace {
 public:
  NetworkNamespace()
      : outer_(open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC)),
        entered_(outer_ >= 0 && unshare(CLONE_NEWNET) == 0) {
    if (entered_) Ip("link set lo up");
  }
  NetworkNamespace(const NetworkNamespace&) = delete;
  ~NetworkNamespace() {
    if (entered_) setns(outer_, CLONE_NEWNET);
    close(outer_);
  }

  bool entered() const { return entered_; }

  // Runs "ip" with the arguments; on the thread that has entered.
  void Ip(const std::string& arguments) const {
    const std::string command = "PATH=$PATH:/usr/sbin:/sbin ip " + arguments;
    if (!entered_ || std::system(command.c_str()) != 0) throw std::runtime_error(command);
  }

  // A link that is up and has no address, not even a link-local one. Its far end is NAME + "p".
  void AddLink(const std::string& name) const {
    Ip("link add " + name + " type veth peer name " + name + "p");
    for (const std::string& end : {name, name + "p"}) {
      Ip("link set " + end + " addrgenmode none");
      Ip("link set " + end + " up");
    }
  }

 private:
  const int outer_;
  const bool entered_;
};

}  // namespace oxu
