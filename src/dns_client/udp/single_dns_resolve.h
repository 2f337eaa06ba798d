// One query to one server.
#pragma once

#include "dns_client/messages/dns_message.h"
#include "dns_client/udp/async_dns_client_impl.h"
#include "dns_client/udp/udp_socket.h"

namespace dns_client {

class SingleDnsResolve {
 public:
  // The socket is still to be told of it. `on_end` is called when it is no longer pending. Raises
  // eInvalidArgument for a host that is no name.
  SingleDnsResolve(oxu::ITracer* tracer, oxu::string_view_t host, QueryType type,
                   std::shared_ptr<UdpSocket> socket, std::function<void()> on_end);
  ~SingleDnsResolve();

  // The same query each time, for a datagram may have been lost.
  void Send();

  // Until the answer, a malformed one, the second datagram that only looks like it, or a failure.
  bool is_pending() const { return is_pending_; }
  const std::optional<SingleResolveResult>& answer() const { return answer_; }

  // From the socket, which also hears of the answers to others.
  void OnReceived(DnsMessage message);
  // The server's port is closed, or there is no way to it.
  void OnFailure(const boost::system::error_code& error);

 private:
  // What the function raises ends it.
  template <class Function>
  void Try(Function function);
  void Parse(DnsMessage message);

  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const oxu::string_t host_;
  const char* const family_;
  DnsQuery query_;
  const std::shared_ptr<UdpSocket> socket_;
  const std::function<void()> on_end_;
  std::uint16_t id_;
  bool is_sent_ = false;
  bool is_pending_ = true;
  bool has_read_again_ = false;
  std::optional<SingleResolveResult> answer_;
};

}  // namespace dns_client
