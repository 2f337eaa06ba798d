// A real DNS server, which knows what its options tell it and asks no other.
//
//   const Dnsmasq server({"--host-record=a.test,192.0.2.1"});
#pragma once

#include "support/servers/server_process.h"

namespace dns_client {

class Dnsmasq {
 public:
  explicit Dnsmasq(std::vector<std::string> options)
      : process_(Command(std::move(options)), port_, ServerProcess::Protocol::kUdp) {}

  std::uint16_t port() const { return port_.number(); }
  void Stop() { process_.Stop(); }

 private:
  std::vector<std::string> Command(std::vector<std::string> options) const {
    options.insert(options.begin(),
                   {"dnsmasq", "--no-daemon", "--conf-file=/dev/null", "--no-resolv", "--no-hosts",
                    "--local=/#/", "--local-ttl=300", "--bind-interfaces",
                    "--listen-address=127.0.0.1", "--port=" + port_.text()});
    return options;
  }

  ReservedPort port_;
  ServerProcess process_;
};

}  // namespace dns_client
