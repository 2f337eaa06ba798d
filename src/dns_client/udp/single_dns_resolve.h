// One query to one server.
#pragma once

#include "dns_client/messages/dns_message.h"
#include "dns_client/udp/async_dns_client_impl.h"
#include "dns_client/udp/udp_socket.h"

namespace dns_client {

// What all servers are asked about one address family.
struct Question {
  // Draws the id. Raises eInvalidArgument for a host that is no name.
  Question(oxu::ITracer* tracer, oxu::string_view_t name, QueryType asked);

  const char* family() const { return type == QueryType::kIpv4 ? "ipv4" : "ipv6"; }

  const oxu::string_t host;
  const QueryType type;
  std::uint16_t id;
  DnsQuery query;
};

class SingleDnsResolve final : public UdpSocket::Listener {
 public:
  // The socket is still to be told of it. `on_end` is called when it is no longer pending, with
  // is_heard().
  SingleDnsResolve(oxu::ITracer* tracer, std::shared_ptr<const Question> question,
                   std::shared_ptr<UdpSocket> socket, std::function<void(bool)> on_end);
  ~SingleDnsResolve();

  // The same query each time, for a datagram may have been lost.
  void Send();

  // Until the answer, a malformed one, the second datagram that only looks like it, or a failure.
  bool is_pending() const { return is_pending_; }
  // Whether there is somebody at the server's address.
  bool is_heard() const { return is_heard_; }
  const std::optional<SingleResolveResult>& answer() const { return answer_; }

 private:
  void OnReceived(DnsMessage message) override;
  void OnFailure(const boost::system::error_code& error) override;

  // What the function raises ends it.
  template <class Function>
  void Try(Function function);
  void Parse(DnsMessage message);

  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const std::shared_ptr<const Question> question_;
  const std::shared_ptr<UdpSocket> socket_;
  const std::function<void(bool)> on_end_;
  bool is_sent_ = false;
  bool is_pending_ = true;
  bool is_heard_ = false;
  bool has_read_again_ = false;
  std::optional<SingleResolveResult> answer_;
};

}  // namespace dns_client
