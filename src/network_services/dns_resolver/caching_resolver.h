// A resolver behind a cache.
#pragma once

#include <atomic>

#include "network_services/dns_resolver/lookup_kinds.h"
#include "oxu/runtime/object/object.h"

namespace network_services::dns_resolver {

template <class Kind>
class CachingResolver
    : public oxu::ObjectBase,
      public oxu::Implements<typename Kind::Adapter, TimeoutSetterAdapter, TimeoutAdapter> {
 public:
  // A resolver without events gives no late answers; one without a timeout refuses ours.
  CachingResolver(oxu::IServiceLocator* locator, IDnsResolutionSink* cache,
                  typename Kind::Resolver* resolver)
      : ObjectBase(locator), cache_(cache), resolver_(resolver) {
    std::uint32_t milliseconds = 0;
    if (oxu::Succeeded(oxu::QueryInterface(resolver, timeouts_))) ReadTimeout(&milliseconds);
    if (oxu::Succeeded(oxu::QueryInterface(resolver, events_))) {
      oxu::ThrowIfFailed(events_->Subscribe(cache));
    }
  }

  ~CachingResolver() {
    if (events_) events_->Unsubscribe(cache_.get());
  }

  oxu::result_t Answer(typename Kind::KeyView text, DnsCacheRequest request,
                       typename Kind::Results* results) override {
    request.timeout = timeout_;
    return oxu::Guarded(tracer(), nullptr, [&] {
      const typename Kind::Key key(text);
      IDnsResolutionSink& cache = *cache_;
      oxu::result_t result = (cache.*Kind::kLookup)(key, &request, results);
      if (result != oxu::eNotMatched) return result;

      // Others wait for the outcome, so there must be one whatever happens.
      result = oxu::Guarded(tracer(), nullptr,
                            [&] { return Kind::Ask(*resolver_, text, request, results); });
      if (oxu::Failed(result) || oxu::Failed((cache.*Kind::kSucceeded)(key, &request, *results))) {
        (cache.*Kind::kFailed)(key, &request);
      }
      return oxu::Failed(result) ? result : oxu::sOk;
    });
  }

  oxu::result_t StoreTimeout(std::uint32_t milliseconds) override {
    timeout_ = milliseconds;
    return timeouts_ ? timeouts_->SetTimeout(&milliseconds) : oxu::eNoInterface;
  }

  oxu::result_t GetTimeout(std::uint32_t* milliseconds) override {
    if (!milliseconds) return oxu::eInvalidArgument;
    return timeouts_ ? ReadTimeout(milliseconds) : oxu::eNoInterface;
  }

 private:
  oxu::result_t ReadTimeout(std::uint32_t* milliseconds) {
    const oxu::result_t result = timeouts_->GetTimeout(milliseconds);
    if (oxu::Succeeded(result)) timeout_ = *milliseconds;
    return result;
  }

  const oxu::ObjectPtr<IDnsResolutionSink> cache_;
  const oxu::ObjectPtr<typename Kind::Resolver> resolver_;
  oxu::ObjectPtr<IResolverTimeout> timeouts_;
  oxu::ObjectPtr<IResolverEventsSource> events_;
  std::atomic<std::uint32_t> timeout_{0};  // the resolver's: as long is waited for another's query
};

}  // namespace network_services::dns_resolver
