// One resolve: the servers are asked in the order of resolv.conf, the next one when the former has
// failed or has been silent for a second, and those that have failed once more after all others, as
// that may pass. All are still listened to, and the first one's word counts. It is used on the I/O
// thread.
#pragma once

#include "dns_client/udp/single_dns_resolve.h"
#include "oxu/threading/io_context/task.h"
#include "oxu/threading/io_context/timers.h"

namespace dns_client {

// What the resolves of one client share. It ends on the I/O thread.
struct ResolveContext {
  oxu::ObjectPtr<oxu::ITracer> tracer;
  std::shared_ptr<oxu::IIoContextProvider> io;
  UdpSockets sockets{};
  oxu::ObjectPtr<IDnsSocketCallback> callback{};  // may be null
};

class DnsResolveRequest {
 public:
  DnsResolveRequest(std::shared_ptr<ResolveContext> context, oxu::string_view_t host,
                    DnsServerSource servers, oxu::CancellationToken token);

  // Once. What one server has said before the token's stop, for IPv4 first; nothing when all have
  // failed. Raises eInvalidArgument for a host that is no name, and what the host has against a
  // socket.
  oxu::Step<SingleResolveResults> Run();

 private:
  struct Server;

  // The server whose word counts, or null.
  const Server* FindWordThatCounts() const;
  // False when there are no descriptors for it. True also when all have been asked.
  bool AskNextServer();
  // Until something has happened, which may have been before; true when that is the end of a
  // period.
  oxu::Step<bool> Wait();

  const std::shared_ptr<ResolveContext> context_;
  const oxu::string_t host_;
  const DnsServerSource servers_;
  const oxu::CancellationToken token_;

  std::vector<std::shared_ptr<Server>> asked_;
  oxu::Deadline period_;
  oxu::CancellationSource news_;  // stops when a query has ended
};

}  // namespace dns_client
