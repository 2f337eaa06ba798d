// A DNS server on loopback that answers what the test says, and the list that leads a client to it.
//
//   ScriptedDnsServer server(AnswerWith({"192.0.2.1", "2001:db8::1"}));
//   host.Provide<IDnsServerList>(MakeObject<FakeDnsServerList>(server.port()));
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include <oxu/dns_client/resolver.h>
#include <oxu/runtime/implements.h>

namespace dns_client {

struct ReceivedQuery {
  explicit ReceivedQuery(std::string message);

  // With those of the addresses that are of the family asked for.
  std::string Answer(const std::vector<std::string>& addresses, std::uint32_t ttl = 300,
                     std::uint8_t response_code = 0) const;

  std::string bytes;  // without the options that may follow the question
  std::string name;
  bool ipv6;
};

class ScriptedDnsServer {
 public:
  struct Datagram {
    std::string bytes;
    bool from_stranger = false;  // it comes from another port
  };
  // Runs on the server's thread.
  using Script = std::function<std::vector<Datagram>(const ReceivedQuery&)>;

  // Without a script it is silent.
  explicit ScriptedDnsServer(Script script = {});
  ScriptedDnsServer(const ScriptedDnsServer&) = delete;
  ~ScriptedDnsServer();

  std::uint16_t port() const { return port_; }
  oxu::ip_endpoint_t endpoint() const { return {oxu::ipv4_t{0x7F000001}, port_}; }
  // One that is sent again counts once.
  std::size_t queries() const { return queries_; }

 private:
  void Serve();

  const Script script_;
  int socket_;
  int stranger_;
  std::uint16_t port_;
  std::set<std::pair<std::uint16_t, std::string>> seen_;  // with the port that they came from
  std::atomic<std::size_t> queries_ = 0;
  std::thread thread_;
};

// The same addresses for every name.
ScriptedDnsServer::Script AnswerWith(std::vector<std::string> addresses, std::uint32_t ttl = 300);

// One server of 127.0.0.1. Like the system's list, it learns of another only when it is told to
// look.
class FakeDnsServerList : public oxu::Implements<IDnsServerList> {
 public:
  explicit FakeDnsServerList(std::uint16_t port) : port_(port), next_port_(port) {}

  void MoveTo(std::uint16_t port);

  oxu::result_t GetDnsServers(oxu::vector_t<DnsServerAddress>* servers, bool* changed) override;
  oxu::result_t ClearCachedSystemDnsServers() override;

 private:
  std::mutex mutex_;
  std::uint16_t port_;
  std::uint16_t next_port_;
  bool changed_ = false;
};

}  // namespace dns_client
