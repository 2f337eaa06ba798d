// Real servers as peers of a test: on loopback, on ports that the system picks, ended with the
// test.
//
//   ReservedPort port;
//   ServerProcess server({"nghttpd", "--no-tls", port.text()}, port);
//
// What goes wrong while a peer is started raises std::runtime_error with what the peer has printed.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

#include "support/temporary_folder.h"

// A port of 127.0.0.1 that the system gives to nobody else while this lives, and that was free for
// UDP too. A server can take it with SO_REUSEADDR, as nearly all do; until one does, connections to
// it are refused.
class ReservedPort {
 public:
  ReservedPort();
  ReservedPort(const ReservedPort&) = delete;
  ~ReservedPort();

  std::uint16_t number() const { return number_; }
  std::string text() const { return std::to_string(number_); }

 private:
  int socket_ = -1;
  std::uint16_t number_ = 0;
};

// Where the peers' packages are unpacked, as if that were "/".
std::filesystem::path PeersFolder();
// For LD_LIBRARY_PATH.
std::filesystem::path PeersLibraries();

// A program of those packages, else of the machine.
std::filesystem::path FindProgram(const std::string& name);

class ServerProcess {
 public:
  enum class Protocol { kTcp, kUdp };

  // Returns when the server listens on the port; it is not connected to for that. `command` begins
  // with a name for FindProgram, and must keep the server in the foreground. `environment` adds
  // "NAME=value" entries. The server also ends when the calling thread does.
  ServerProcess(const std::vector<std::string>& command, const ReservedPort& port,
                Protocol protocol = Protocol::kTcp,
                const std::vector<std::string>& environment = {});
  ServerProcess(const ServerProcess&) = delete;
  ~ServerProcess() { Stop(); }

  // For a server with more than one port.
  void WaitUntilListening(const ReservedPort& port, Protocol protocol = Protocol::kTcp);

  // Kills the server and its children. When it returns, the server's own ports are closed.
  void Stop();

  // Its standard output and error so far.
  std::string output() const { return folder_.Read("output"); }

 private:
  TemporaryFolder folder_;
  pid_t pid_ = 0;
};

// The lines of a log that a server writes, as soon as there are `count` of them: servers log a
// request after they have answered it. After some seconds, the lines that there are.
std::vector<std::string> WaitForLines(const std::filesystem::path& log, std::size_t count);
