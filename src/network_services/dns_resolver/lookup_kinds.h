// All that differs between resolving a name and looking an address up. Resolvers and the cache are
// written once, over these.
#pragma once

#include <oxu/network_services/network_info/dns_resolver.h>

namespace network_services::dns_resolver {

struct Forward {
  using Resolver = IDnsForwardResolver;
  using Key = oxu::wstring_t;
  using KeyView = oxu::wstring_view_t;
  using Results = oxu::vector_t<oxu::string_t>;

  static constexpr auto kLookup = &IDnsResolutionSink::LookupForward;
  static constexpr auto kFailed = &IDnsResolutionSink::ForwardFailed;
  static constexpr auto kSucceeded = &IDnsResolutionSink::ForwardSucceeded;
  static constexpr char kResolverTrace[] = "dnsresolver\tInnerForwardResolve ";
  static constexpr char kCacheTrace[] = "forward resolution of ";

  static oxu::result_t Ask(Resolver& resolver, KeyView name, const DnsCacheRequest& request,
                           Results* results) {
    const ForwardResolveRequest own{request.maxResults};
    return resolver.Resolve(name, &own, results);
  }

  // The resolver's interface, for a class that answers both kinds in one way.
  struct Adapter : Resolver {
    oxu::result_t Resolve(const KeyView& name, const ForwardResolveRequest* request,
                          Results* results) final {
      return Answer(name, {.maxResults = request ? request->maxResults : 0}, results);
    }
    virtual oxu::result_t Answer(KeyView name, DnsCacheRequest request, Results* results) = 0;
  };
};

struct Reverse {
  using Resolver = IDnsReverseLookuper;
  using Key = oxu::string_t;
  using KeyView = oxu::string_view_t;
  using Results = oxu::vector_t<oxu::wstring_t>;

  static constexpr auto kLookup = &IDnsResolutionSink::LookupReverse;
  static constexpr auto kFailed = &IDnsResolutionSink::ReverseFailed;
  static constexpr auto kSucceeded = &IDnsResolutionSink::ReverseSucceeded;
  static constexpr char kResolverTrace[] = "dnsresolver\tInnerReverseLookup ";
  static constexpr char kCacheTrace[] = "reverse lookup of ";

  static oxu::result_t Ask(Resolver& lookuper, KeyView address, const DnsCacheRequest& request,
                           Results* results) {
    const ReverseLookupRequest own{request.maxResults, request.decodePunycode};
    return lookuper.Lookup(address, &own, results);
  }

  struct Adapter : Resolver {
    oxu::result_t Lookup(const KeyView& address, const ReverseLookupRequest* request,
                         Results* results) final {
      const ReverseLookupRequest given = request ? *request : ReverseLookupRequest();
      return Answer(address, {given.maxResults, given.decodePunycode}, results);
    }
    virtual oxu::result_t Answer(KeyView address, DnsCacheRequest request, Results* results) = 0;
  };
};

// The two interfaces of a timeout, whose SetTimeout differ in what they make of a null pointer.
struct TimeoutSetterAdapter : IResolverTimeoutSetter {
  oxu::result_t SetTimeout(const std::uint32_t* milliseconds) final {
    return milliseconds ? StoreTimeout(*milliseconds) : oxu::sOk;
  }
  virtual oxu::result_t StoreTimeout(std::uint32_t milliseconds) = 0;
};

struct TimeoutAdapter : IResolverTimeout {
  oxu::result_t SetTimeout(const std::uint32_t* milliseconds) final {
    return milliseconds ? StoreTimeout(*milliseconds) : oxu::eInvalidArgument;
  }
  virtual oxu::result_t StoreTimeout(std::uint32_t milliseconds) = 0;
};

}  // namespace network_services::dns_resolver
