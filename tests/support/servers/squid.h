// A squid of the test's own: an HTTP proxy that caches nothing and leads to loopback only.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "support/servers/server_process.h"

class Squid {
 public:
  struct Options {
    std::string user = {};  // when given, Basic authentication is required
    std::string password = {};
    // More of squid.conf, before the rule that lets requests pass. Started by root, squid and its
    // helpers run as "nobody".
    std::string directives = {};
    std::vector<std::string> environment = {};  // "NAME=value"
  };

  Squid() : Squid(Options()) {}
  explicit Squid(const Options& options);
  ~Squid();

  std::uint16_t port() const { return port_.number(); }

  struct Request {
    std::string method, target;  // "CONNECT", "127.0.0.1:443"
    int status = 0;
    std::string user;  // "-" for none
  };
  // The requests that have ended, a tunnel with its connection, as soon as there are `count`.
  std::vector<Request> Requests(std::size_t count = 0) const;

  std::string errors() const { return process_->output(); }
  void Stop() { process_->Stop(); }

  // One of squid's helper programs, such as "negotiate_kerberos_auth", as a directive names it.
  static std::string Helper(const std::string& name);

 private:
  TemporaryFolder folder_;
  ReservedPort port_;
  std::optional<ServerProcess> process_;
};
