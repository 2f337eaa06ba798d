/*
 * Plays a DNS server over UDP on loopback. One thread reads datagrams, turns each into a
 * ReceivedQuery and sends back whatever datagrams the script returns for it. Replies start from
 * the query's own bytes, so ID and question match what the client sent. The fake server list is
 * separate: a port given to MoveTo reaches GetDnsServers only after ClearCachedSystemDnsServers
 * has taken it over.
 */
#include "support/dns/scripted_dns_server.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <stdexcept>
#include <utility>

namespace dns_client {
namespace {

constexpr std::size_t kHeaderSize = 12;

// Highest byte first, as DNS wants it: 300 in 4 bytes becomes 00 00 01 2C.
void AppendNumber(std::string& message, std::uint32_t number, int size) {
  while (size-- > 0) message += static_cast<char>(number >> size * 8);
}

int OpenOnLoopback(std::uint16_t* port) {
  const int opened = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
  socklen_t size = sizeof address;
  auto* const any = reinterpret_cast<sockaddr*>(&address);
  if (bind(opened, any, size) != 0 || getsockname(opened, any, &size) != 0) {
    throw std::runtime_error("No UDP port for a DNS server");
  }
  *port = ntohs(address.sin_port);
  return opened;
}

}  // namespace

ReceivedQuery::ReceivedQuery(std::string message) : bytes(std::move(message)) {
  std::size_t at = kHeaderSize;
  // Each label has its length in front and a zero byte ends the name, so 1 "a" 4 "test" 0 becomes
  // "a.test", with `at` left on the zero.
  for (; bytes.at(at) != 0; at += 1 + bytes[at]) {
    name += (name.empty() ? "" : ".") + bytes.substr(at + 1, bytes[at]);
  }
  // Type and class follow the zero, two bytes each. 28 is the low byte of type AAAA.
  ipv6 = bytes.at(at + 2) == 28;
  // Ends right after the class. For "a.test" the zero is at 19, so 24 bytes stay.
  bytes.resize(at + 5);
  // The additional records are cut off, so their count must be 0 too.
  bytes[11] = 0;
}

std::string ReceivedQuery::Answer(const std::vector<std::string>& addresses, std::uint32_t ttl,
                                  std::uint8_t response_code) const {
  std::string answer = bytes;
  // Marks a response, with recursion desired. The next byte is the response code alone.
  answer[2] = '\x81';
  answer[3] = static_cast<char>(response_code);
  for (const std::string& text : addresses) {
    std::string address(ipv6 ? 16 : 4, 0);
    // Text of the other family does not parse and is left out, so one list can serve both A and
    // AAAA queries.
    if (inet_pton(ipv6 ? AF_INET6 : AF_INET, text.c_str(), address.data()) != 1) continue;
    // The low byte of the answer count.
    ++answer[7];
    AppendNumber(answer, 0xC000 | kHeaderSize, 2);  // the name of the question
    answer += bytes.substr(bytes.size() - 4);       // its type and class
    AppendNumber(answer, ttl, 4);
    AppendNumber(answer, address.size(), 2);
    answer += address;
  }
  return answer;
}

ScriptedDnsServer::ScriptedDnsServer(Script script) : script_(std::move(script)) {
  // Both calls write port_. The socket that Serve reads must come second, so that port() names it.
  stranger_ = OpenOnLoopback(&port_);
  socket_ = OpenOnLoopback(&port_);
  thread_ = std::thread([this] { Serve(); });
}

ScriptedDnsServer::~ScriptedDnsServer() {
  shutdown(socket_,
           SHUT_RD);  // fails on a socket without a peer, and wakes its reader all the same
  // The thread must have ended before its descriptors are closed, or it could read from a reused
  // number.
  thread_.join();
  close(socket_);
  close(stranger_);
}

void ScriptedDnsServer::Serve() {
  for (;;) {
    char buffer[512];
    sockaddr_in client;
    socklen_t size = sizeof client;
    auto* const any = reinterpret_cast<sockaddr*>(&client);
    const ssize_t count = recvfrom(socket_, buffer, sizeof buffer, 0, any, &size);
    if (count <= 0) return;
    // The whole message counts, ID included: a retry with a new ID or from another port is a new
    // query.
    if (seen_.insert({client.sin_port, std::string(buffer, count)}).second) ++queries_;
    if (!script_) continue;
    for (const Datagram& datagram : script_(ReceivedQuery(std::string(buffer, count)))) {
      sendto(datagram.from_stranger ? stranger_ : socket_, datagram.bytes.data(),
             datagram.bytes.size(), 0, any, size);
    }
  }
}

ScriptedDnsServer::Script AnswerWith(std::vector<std::string> addresses, std::uint32_t ttl) {
  return [addresses = std::move(addresses), ttl](const ReceivedQuery& query) {
    return std::vector<ScriptedDnsServer::Datagram>{{query.Answer(addresses, ttl)}};
  };
}

void FakeDnsServerList::MoveTo(std::uint16_t port) {
  const std::lock_guard guard(mutex_);
  next_port_ = port;
}

oxu::result_t FakeDnsServerList::GetDnsServers(oxu::vector_t<DnsServerAddress>* servers,
                                               bool* changed) {
  const std::lock_guard guard(mutex_);
  *servers = {{port_, htonl(INADDR_LOOPBACK)}};
  *changed = std::exchange(changed_, false);
  return oxu::sOk;
}

oxu::result_t FakeDnsServerList::ClearCachedSystemDnsServers() {
  const std::lock_guard guard(mutex_);
  // Keeps an earlier change that GetDnsServers has not reported yet, even if this call changes
  // nothing.
  changed_ |= std::exchange(port_, next_port_) != next_port_;
  return oxu::sOk;
}

}  // namespace dns_client
