// One query to one server, with a socket of its own, so that its port is hard to guess.
#pragma once

#include <array>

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

class SingleDnsResolve {
 public:
  // Raises what the callback, which may be null, has against the socket.
  SingleDnsResolve(oxu::ITracer* tracer, oxu::IIoContextProvider& io,
                   std::shared_ptr<const Question> question, const oxu::ip_endpoint_t& server,
                   oxu::CancellationToken token, IDnsSocketCallback* callback);
  ~SingleDnsResolve();

  // Sends the query, and waits for as long as the token lets it. Raises eInvalidResult for a
  // malformed answer, and for the second datagram that is not the answer.
  oxu::Step<SingleResolveResult> Run();

  // Sends the same query once more, while Run waits: a datagram may have been lost.
  void SendAgain();

 private:
  void Send();
  oxu::Step<DnsMessage> ReadAnswer();
  SingleResolveResult Parse(DnsMessage message) const;

  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const std::shared_ptr<const Question> question_;
  const oxu::ip_endpoint_t server_;
  UdpSocket socket_;
  std::array<std::uint8_t, kMaxDatagramSize> received_;
};

}  // namespace dns_client
