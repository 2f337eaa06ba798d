/*
 * Reserves loopback ports and runs programs as child processes that serve on them. A reservation
 * is a bound TCP socket that doesn't listen, beside which the server binds the same number; the
 * kernel's socket tables then tell when the server is ready. Each server leads a process group of
 * its own and prints into a file, so that stopping reaches its children and an error can quote its
 * output.
 */
#include "support/servers/server_process.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <fstream>
#include <random>
#include <stdexcept>
#include <thread>

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// A socket on 127.0.0.1, or -1. Port 0 is replaced by the system's choice.
int Bind(int type, std::uint16_t& port) {
  const int socket = ::socket(AF_INET, type | SOCK_CLOEXEC, 0);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof address;
  // SO_REUSEADDR is not set yet, so a port that another socket has bound is refused; this is how a
  // reservation finds out that its port is free.
  if (bind(socket, reinterpret_cast<sockaddr*>(&address), size) != 0) {
    close(socket);
    return -1;
  }
  getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size);
  port = ntohs(address.sin_port);
  return socket;
}

// One that the system gives to nobody who asks for any port, or 0 where it gives them all. Programs
// that let the system pick one, and bind it again later, would otherwise come into a test's way.
std::uint16_t PickPort() {
  constexpr std::uint16_t kLowest = 10'000;
  std::uint16_t first_given = 0;
  std::ifstream("/proc/sys/net/ipv4/ip_local_port_range") >> first_given;
  // At least 1,000 ports must lie below the system's range. If that starts at 32768, the choice is
  // from 10000 to 32767. If the file can't be read, the value stays 0 and the system picks.
  if (first_given < kLowest + 1'000) return 0;
  static std::random_device random;
  return std::uniform_int_distribution<std::uint16_t>(kLowest, first_given - 1)(random);
}

bool IsListening(std::uint16_t port, ServerProcess::Protocol protocol) {
  const bool tcp = protocol == ServerProcess::Protocol::kTcp;
  constexpr unsigned kListening = 0x0A, kUnconnected = 0x07;
  // A server that listens on IPv6's wildcard address can serve IPv4 as well but is listed only in
  // the second table.
  for (const char* version : {"", "6"}) {
    std::ifstream table(std::string("/proc/thread-self/net/") + (tcp ? "tcp" : "udp") + version);
    for (std::string line; std::getline(table, line);) {
      unsigned local = 0, state = 0;
      // "0: 0100007F:1F90 00000000:0000 0A" gives port 0x1F90, which is 8080, and state 0x0A. The
      // table's heading doesn't fit the pattern and is skipped.
      if (std::sscanf(line.c_str(), "%*u: %*[^:]:%x %*s %x", &local, &state) != 2) continue;
      if (tcp && state != kListening) break;  // the listening ones come first
      if (local == port && (tcp || state == kUnconnected)) return true;
    }
  }
  return false;
}

// The pointers lead into `texts`, which must outlive them unchanged. The null at the end is what
// execve() stops at.
std::vector<char*> Pointers(std::vector<std::string>& texts) {
  std::vector<char*> pointers;
  for (std::string& text : texts) pointers.push_back(text.data());
  pointers.push_back(nullptr);
  return pointers;
}

}  // namespace

ReservedPort::ReservedPort() {
  constexpr int kMostTries = 1000;
  for (int tries = 0;; ++tries) {
    number_ = PickPort();
    socket_ = Bind(SOCK_STREAM, number_);
    if (socket_ < 0 && tries < kMostTries) continue;
    if (socket_ < 0) throw std::runtime_error("No free port");
    // By now the number is a definite one, even if the system chose it. If UDP has it in use, the
    // TCP socket is given up too and another number is tried.
    if (const int datagrams = Bind(SOCK_DGRAM, number_); datagrams >= 0) {
      close(datagrams);
      break;
    }
    close(socket_);
  }
  // Set only after the bind, which had to be exclusive. From now on a server that sets the option
  // too can bind the port, since this socket never listens.
  const int on = 1;
  setsockopt(socket_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
}

ReservedPort::~ReservedPort() { close(socket_); }

std::filesystem::path PeersFolder() { return OXU_PEERS; }
std::filesystem::path PeersLibraries() { return PeersFolder() / "usr/lib" / OXU_ARCHITECTURE; }

std::filesystem::path FindProgram(const std::string& name) {
  if (name.starts_with('/')) return name;
  for (const std::filesystem::path& root : {PeersFolder(), std::filesystem::path("/")}) {
    for (const char* folder : {"usr/sbin", "usr/bin", "sbin", "bin"}) {
      if (exists(root / folder / name)) return root / folder / name;
    }
  }
  throw std::runtime_error("No program " + name + ": run scripts/unpack-peers");
}

ServerProcess::ServerProcess(const std::vector<std::string>& command, const ReservedPort& port,
                             Protocol protocol, const std::vector<std::string>& environment) {
  std::vector<std::string> arguments = command;
  arguments.front() = FindProgram(command.front());
  // A name may occur twice, and getenv() returns the first entry: the caller's variables win over
  // the library path, and both win over what is inherited.
  std::vector<std::string> variables = environment;
  variables.push_back("LD_LIBRARY_PATH=" + PeersLibraries().string());
  for (char** variable = environ; *variable; ++variable) variables.push_back(*variable);
  // Everything that allocates happens before the fork. In the child of a process with several
  // threads, a lock of the allocator may be held by a thread that doesn't exist there.
  const std::vector<char*> argv = Pointers(arguments);
  const std::vector<char*> envp = Pointers(variables);
  const std::string output = folder_.path() / "output";

  pid_ = fork();
  if (pid_ < 0) throw std::runtime_error("No process for " + command.front());
  if (pid_ == 0) {
    // Parent and child both do this, so the group exists whichever of them runs first.
    setpgid(0, 0);
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    const int file = open(output.c_str(), O_WRONLY | O_CREAT | O_APPEND, 0600);
    // An input that never ends: some servers stop at its end.
    int input[2];
    if (pipe(input) != 0) _exit(126);
    dup2(input[0], STDIN_FILENO);
    dup2(file, STDOUT_FILENO);
    dup2(file, STDERR_FILENO);
    // The server holds the writing end of its own input, so reading from it blocks.
    constexpr int kInputWriter = 3;
    dup2(input[1], kInputWriter);
    // Other inherited descriptors would stay open in the server, and a connection among them
    // wouldn't end while it runs.
    close_range(kInputWriter + 1, ~0u, 0);
    execve(argv[0], argv.data(), envp.data());
    // Unlike exit(), this runs none of the test's exit handlers in the child. The wait below
    // notices the end and reports it.
    _exit(127);
  }
  setpgid(pid_, pid_);
  WaitUntilListening(port, protocol);
}

void ServerProcess::WaitUntilListening(const ReservedPort& port, Protocol protocol) {
  const Clock::time_point deadline = Clock::now() + 60s;
  while (!IsListening(port.number(), protocol)) {
    siginfo_t ended{};
    // WNOWAIT leaves an ended server unreaped, so its number can't go to another process before
    // Stop() uses it. While the server runs, si_pid stays 0.
    waitid(P_PID, pid_, &ended, WEXITED | WNOHANG | WNOWAIT);
    if (ended.si_pid != 0 || Clock::now() > deadline) {
      // The constructor calls this function too, and when it throws, no destructor would stop the
      // server.
      Stop();
      throw std::runtime_error("No server on port " + port.text() + ":\n" + output());
    }
    std::this_thread::sleep_for(2ms);
  }
}

void ServerProcess::Stop() {
  if (pid_ <= 0) return;
  // The negative number means the whole group. The check above matters: with 0 this would kill the
  // test's own group.
  kill(-pid_, SIGKILL);
  waitpid(pid_, nullptr, 0);
  pid_ = 0;
}

std::vector<std::string> WaitForLines(const std::filesystem::path& log, std::size_t count) {
  const Clock::time_point deadline = Clock::now() + 10s;
  for (;;) {
    std::vector<std::string> lines;
    std::ifstream file(log);
    // A last line without its line break is still being written and is left out: "a\nb" gives only
    // "a". A log that doesn't exist yet gives no lines and is tried again.
    for (std::string line; std::getline(file, line) && !file.eof();) lines.push_back(line);
    if (lines.size() >= count || Clock::now() > deadline) return lines;
    std::this_thread::sleep_for(2ms);
  }
}
