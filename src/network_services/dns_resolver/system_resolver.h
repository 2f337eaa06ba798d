// The forward resolver and the reverse lookuper. Each lookup runs on a pool, so that its caller can
// give up; what it finds after that goes to the sinks.
#pragma once

#include <atomic>
#include <memory>

#include <oxu/threading/thread_pool.h>

#include "network_services/dns_resolver/lookup_kinds.h"
#include "oxu/runtime/object/object.h"
#include "oxu/runtime/sync/subscriber_list.h"

namespace network_services::dns_resolver {

using ResolverEventMultiplexer = oxu::SubscriberList<IDnsResolutionSink>;

template <class Kind>
class SystemResolver : public oxu::ObjectBase,
                       public oxu::Implements<typename Kind::Adapter, TimeoutSetterAdapter,
                                              TimeoutAdapter, IResolverEventsSource> {
 public:
  explicit SystemResolver(oxu::IServiceLocator* locator);
  ~SystemResolver();

  oxu::result_t Answer(typename Kind::KeyView key, DnsCacheRequest request,
                       typename Kind::Results* results) override;

  oxu::result_t StoreTimeout(std::uint32_t milliseconds) override;
  oxu::result_t GetTimeout(std::uint32_t* milliseconds) override;

  oxu::result_t Subscribe(IDnsResolutionSink* sink) override;
  oxu::result_t Unsubscribe(IDnsResolutionSink* sink) override;

 private:
  oxu::result_t RunAndWait(oxu::IRunnable* task);

  std::atomic<std::uint32_t> timeout_{0};
  // Shared with the tasks, which may outlive the resolver.
  const std::shared_ptr<ResolverEventMultiplexer> sinks_ =
      std::make_shared<ResolverEventMultiplexer>();
  oxu::ObjectPtr<oxu::IThreadPool2> pool_;
};

using ForwardResolver = SystemResolver<Forward>;
using ReverseLookuper = SystemResolver<Reverse>;
extern template class SystemResolver<Forward>;
extern template class SystemResolver<Reverse>;

}  // namespace network_services::dns_resolver
