// NetworkManager, firewalld and systemd-resolved, as a script plays them.
#pragma once

#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <stdexcept>
#include <string>

namespace network_services {

// Theirs is the system bus of this process until this dies. Made before other threads run.
class MachineServices {
 public:
  MachineServices() {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) std::abort();
    script_ = fork();
    if (script_ == 0) {
      dup2(ends[1], STDIN_FILENO);
      dup2(ends[1], STDOUT_FILENO);
      // The system's own, which has its packages.
      execl("/usr/bin/python3", "/usr/bin/python3", MACHINE_SERVICES, nullptr);
      _exit(1);
    }
    close(ends[1]);
    line_ = ends[0];
    setenv("DBUS_SYSTEM_BUS_ADDRESS", ReadLine().c_str(), 1);
  }
  MachineServices(const MachineServices&) = delete;
  ~MachineServices() {
    close(line_);
    waitpid(script_, nullptr, 0);
    unsetenv("DBUS_SYSTEM_BUS_ADDRESS");
  }

  // One of the script's commands.
  void Do(const std::string& command) const {
    const std::string line = command + "\n";
    send(line_, line.data(), line.size(), MSG_NOSIGNAL);
    if (ReadLine() != "done") throw std::runtime_error(command);
  }

 private:
  std::string ReadLine() const {
    std::string line;
    for (char ch; recv(line_, &ch, 1, 0) == 1 && ch != '\n';) line += ch;
    return line;
  }

  pid_t script_ = 0;
  int line_ = -1;
};

}  // namespace network_services
