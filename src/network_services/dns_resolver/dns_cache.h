// The DNS cache service.
#pragma once

#include <mutex>

#include "network_services/dns_resolver/dns_cache_table.h"
#include "network_services/network_info/network_moves.h"
#include "oxu/runtime/object/object.h"

namespace network_services::dns_resolver {

class DnsCache : public oxu::ObjectBase,
                 public oxu::Implements<IDnsCache, IDnsCacheSettingsSetter, IDnsCacheSettings,
                                        IDnsResolutionSink> {
 public:
  explicit DnsCache(oxu::IServiceLocator* locator)
      : ObjectBase(locator), moves_(locator, tracer()) {}

  oxu::result_t CreateCachingForwardResolver(IDnsForwardResolver* resolver,
                                             IDnsForwardResolver** out) override;
  oxu::result_t CreateCachingReverseLookuper(IDnsReverseLookuper* lookuper,
                                             IDnsReverseLookuper** out) override;
  oxu::result_t ClearCache() override;

  oxu::result_t SetSettings(const DnsCacheSettings* settings) override;
  oxu::result_t GetSettings(DnsCacheSettings* settings) override;

  oxu::result_t LookupForward(const oxu::wstring_t& name, const DnsCacheRequest* request,
                              Forward::Results* addresses) override;
  oxu::result_t LookupReverse(const oxu::string_t& address, const DnsCacheRequest* request,
                              Reverse::Results* names) override;
  oxu::result_t ForwardFailed(const oxu::wstring_t& name, const DnsCacheRequest* request) override;
  oxu::result_t ReverseFailed(const oxu::string_t& address,
                              const DnsCacheRequest* request) override;
  oxu::result_t ForwardSucceeded(const oxu::wstring_t& name, const DnsCacheRequest* request,
                                 const Forward::Results& addresses) override;
  oxu::result_t ReverseSucceeded(const oxu::string_t& address, const DnsCacheRequest* request,
                                 const Reverse::Results& names) override;

 private:
  template <class Kind>
  oxu::result_t CreateCaching(typename Kind::Resolver* resolver, typename Kind::Resolver** out);
  template <class Kind>
  oxu::result_t InternalResolve(DnsCacheTable<Kind>& table, const typename Kind::Key& text,
                                const DnsCacheRequest* request, typename Kind::Results* results);
  // Without results for a failure.
  template <class Kind>
  oxu::result_t Complete(DnsCacheTable<Kind>& table, const typename Kind::Key& text,
                         const DnsCacheRequest* request, const typename Kind::Results* results);

  void TraceOutcome(oxu::result_t result) const;
  DnsCacheSettings CurrentSettings();

  NetworkMoves moves_;
  std::mutex settings_mutex_;
  DnsCacheSettings settings_;
  DnsCacheTable<Forward> forward_;
  DnsCacheTable<Reverse> reverse_;
};

}  // namespace network_services::dns_resolver
