// The queries of one resolve: every server is asked for both address families at once. It is used
// on the I/O thread.
#pragma once

#include "dns_client/udp/single_dns_resolve.h"
#include "oxu/threading/io_context/timeout.h"

namespace dns_client {

class DnsResolveRequest : public std::enable_shared_from_this<DnsResolveRequest> {
 public:
  // Makes all sockets, for when one is refused, nothing may have been sent. Raises what
  // SingleDnsResolve does. The callback may be null.
  DnsResolveRequest(oxu::ObjectPtr<oxu::ITracer> tracer,
                    std::shared_ptr<oxu::IIoContextProvider> io, oxu::string_view_t host,
                    DnsServerSource servers, const oxu::CancellationToken& token,
                    DnsResolveStrategy strategy, IDnsSocketCallback* callback);

  // Once. The answers that came before the token's stop, those for IPv4 first; maybe none.
  oxu::Step<SingleResolveResults> Run();

  // Ends it with what has come, if it has waited for so long that others may have its descriptors.
  // True once.
  bool GiveWay();
  bool gave_way() const { return gave_way_; }

 private:
  using Outcome = std::optional<SingleResolveResult>;  // nothing for a query that has failed

  void MakeQueries();
  void RunNewQueries();
  oxu::Branch<Outcome> RunQuery(std::size_t index);
  void OnAnswer(const Question& question);
  oxu::Branch<> RepeatQueries();

  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const std::shared_ptr<oxu::IIoContextProvider> io_;
  const DnsServerSource servers_;
  const DnsResolveStrategy strategy_;
  const oxu::ObjectPtr<IDnsSocketCallback> callback_;
  // These two by QueryType. The sources end the queries of a family.
  const std::shared_ptr<const Question> questions_[2];
  const oxu::CancellationSource families_[2];
  const oxu::CancellationSource over_;
  const oxu::Deadline due_;  // for giving way
  bool gave_way_ = false;

  DnsServers asked_;
  std::vector<std::unique_ptr<SingleDnsResolve>> queries_;  // null once they have ended
  std::vector<oxu::Branch<Outcome>> running_;               // the same, in the same order
  bool answered_[2] = {};                                   // by QueryType
  std::optional<oxu::Timeout> patience_;
};

}  // namespace dns_client
