// The queries of one resolve. The servers are asked in their order, as resolv.conf means it: the
// next one when the former has failed or has been silent for a second. It is used on the I/O
// thread.
#pragma once

#include "dns_client/udp/single_dns_resolve.h"
#include "oxu/threading/io_context/task.h"
#include "oxu/threading/io_context/timers.h"

namespace dns_client {

class DnsResolveRequest : public std::enable_shared_from_this<DnsResolveRequest> {
 public:
  // Raises eInvalidArgument for a host that is no name. The callback may be null.
  DnsResolveRequest(oxu::ObjectPtr<oxu::ITracer> tracer,
                    std::shared_ptr<oxu::IIoContextProvider> io, oxu::string_view_t host,
                    DnsServerSource servers, const oxu::CancellationToken& token,
                    IDnsSocketCallback* callback);

  // Asks the first server that hasn't been asked, if there is one, for both address families at
  // once. False when there are no descriptors for it. Raises what SingleDnsResolve does.
  bool AskNextServer();

  // Once, after the first server has been asked. What the first one that answers has said before
  // the token's stop, for IPv4 first; nothing when all have failed.
  oxu::Step<SingleResolveResults> Run();

  // Ends it with what has come, if it has waited for so long that others may have its descriptors.
  // True once.
  bool GiveWay();
  bool gave_way() const { return gave_way_; }

 private:
  struct Server;

  oxu::Branch<> RunQuery(std::shared_ptr<Server> server, std::size_t family);
  std::shared_ptr<Server> FindAnswer() const;
  // Until something has happened, which may have been before; true when that is the end of a
  // period.
  oxu::Step<bool> Wait();

  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const std::shared_ptr<oxu::IIoContextProvider> io_;
  const DnsServerSource servers_;
  const oxu::ObjectPtr<IDnsSocketCallback> callback_;
  const std::shared_ptr<const Question> questions_[2];  // by QueryType
  const oxu::CancellationSource over_;
  const oxu::Deadline due_;  // for giving way
  bool gave_way_ = false;

  std::vector<std::shared_ptr<Server>> asked_;
  oxu::Deadline period_;
  oxu::CancellationSource news_;  // stops when a query has ended
};

}  // namespace dns_client
