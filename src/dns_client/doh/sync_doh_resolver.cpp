#include "dns_client/doh/sync_doh_resolver.h"

#include "dns_client/messages/address_list.h"
#include "oxu/runtime/trace/boundary.h"
#include "oxu/threading/io_context/task.h"

namespace dns_client {

using namespace oxu;

namespace {

constexpr char kResolverTag[] = "doh\t";

AlternativeResolvers CreateClients(const DohResolverFactory& factory,
                                   const vector_t<DohServerEntry>& servers) {
  AlternativeResolvers clients;
  for (const DohServerEntry& server : servers) clients.push_back(factory.Create(server));
  return clients;
}

}  // namespace

SyncDohResolver::SyncDohResolver(ITracer* tracer, std::shared_ptr<IIoContextProvider> io,
                                 const DohResolverFactory& factory,
                                 const vector_t<DohServerEntry>& servers,
                                 ObjectPtr<IAsyncDnsClientCache> cache,
                                 ISyncDohResolverFactory* owner)
    : tracer_(tracer),
      owner_(owner),
      io_(std::move(io)),
      client_(tracer, io_, CreateClients(factory, servers), std::move(cache)) {}

result_t SyncDohResolver::ResolveDomainName(const string_view_t& host, std::uint32_t timeout_ms,
                                            vector_t<ip_t>* addresses) {
  if (!addresses) return eInvalidArgument;
  if (io_->IsOwnThread()) return eInvalidState;
  return Guarded(tracer_, kResolverTag, [&] {
    const string_t name(host);
    const auto resolve = [&] { return client_.Resolve(name, kUseCache, {}, timeout_ms); };
    *addresses = GetResult(RunOn(*io_, resolve)).addresses;
    const result_t result = addresses->empty() ? eNotFound : sOk;
    Trace(tracer_, kTraceInfo) << kResolverTag << "ResolveDomainName addresses: ["
                               << AddressList(*addresses) << "] " << ResultCodeWithText{result};
    return result;
  });
}

}  // namespace dns_client
