// Names to addresses and back through the system's name service, and a cache in front of that.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/vector.h>

namespace network_services::dns_resolver {

// Both need IThreadPoolFactory, and answer IResolverTimeoutSetter, IResolverTimeout and
// IResolverEventsSource too. The system's lookups can't be cancelled: the last release waits for
// those that are running.
inline constexpr oxu::FactoryClass CLSID_DnsForwardResolver{0xF092C894};
inline constexpr oxu::FactoryClass CLSID_DnsReverseLookuper{0xE8E3BD9C};

// Answers IDnsCache, its settings' interfaces and IDnsResolutionSink. Empty in another network.
inline constexpr oxu::FactoryClass CLSID_DnsCache{0x89A14D89};

// A new IDnsForwardResolver or IDnsReverseLookuper, whichever is asked for, behind the locator's
// IDnsCache.
inline constexpr oxu::FactoryClass CLSID_CachingResolver{0x6C3802C3};

struct ForwardResolveRequest {
  std::uint32_t maxResults = 0;  // 0: all
};

struct ReverseLookupRequest {
  std::uint32_t maxResults = 0;
  bool decodePunycode = false;  // names that begin with "xn--" come in Unicode
};

// In both, the request may be null. sFalse with an empty list; eNotFound when the system knows that
// there is nothing, its error when it can't tell; eTimeout.
struct IDnsForwardResolver : oxu::Interface<0xBD2CE545> {
  // IPv4 addresses come first. The name may be in Unicode.
  virtual oxu::result_t Resolve(const oxu::wstring_view_t& name,
                                const ForwardResolveRequest* request,
                                oxu::vector_t<oxu::string_t>* addresses) = 0;
};

struct IDnsReverseLookuper : oxu::Interface<0x2B7B7D60> {
  virtual oxu::result_t Lookup(const oxu::string_view_t& address,
                               const ReverseLookupRequest* request,
                               oxu::vector_t<oxu::wstring_t>* names) = 0;
};

// How long a caller waits: 50 ms at least. 0, as at first, is for ever.
struct IResolverTimeoutSetter : oxu::Interface<0x484154FF> {
  virtual oxu::result_t SetTimeout(const std::uint32_t* milliseconds) = 0;  // ignores null
};

struct IResolverTimeout : oxu::Interface<0x382F5449> {
  virtual oxu::result_t SetTimeout(const std::uint32_t* milliseconds) = 0;
  virtual oxu::result_t GetTimeout(std::uint32_t* milliseconds) = 0;
};

struct DnsCacheRequest {
  std::uint32_t maxResults = 0;
  bool decodePunycode = false;  // of reverse lookups
  std::uint32_t timeout = 0;    // ms to wait for another caller's query; 0: ten minutes
};

// The cache as its resolvers see it. Requests may be null.
struct IDnsResolutionSink : oxu::Interface<0x89D6A965> {
  // eNotMatched: the caller must ask, and tell the outcome, for which others now wait. eNotFound
  // for a failure that is remembered, and when such a wait ends without an answer.
  virtual oxu::result_t LookupForward(const oxu::wstring_t& name, const DnsCacheRequest* request,
                                      oxu::vector_t<oxu::string_t>* addresses) = 0;
  virtual oxu::result_t LookupReverse(const oxu::string_t& address, const DnsCacheRequest* request,
                                      oxu::vector_t<oxu::wstring_t>* names) = 0;

  // The outcome of what nobody has looked up is dropped.
  virtual oxu::result_t ForwardFailed(const oxu::wstring_t& name,
                                      const DnsCacheRequest* request) = 0;
  virtual oxu::result_t ReverseFailed(const oxu::string_t& address,
                                      const DnsCacheRequest* request) = 0;
  virtual oxu::result_t ForwardSucceeded(const oxu::wstring_t& name, const DnsCacheRequest* request,
                                         const oxu::vector_t<oxu::string_t>& addresses) = 0;
  virtual oxu::result_t ReverseSucceeded(const oxu::string_t& address,
                                         const DnsCacheRequest* request,
                                         const oxu::vector_t<oxu::wstring_t>& names) = 0;
};

// Answers that come after their caller has given up go to the sinks, on any thread.
struct IResolverEventsSource : oxu::Interface<0x6748A5B0> {
  virtual oxu::result_t Subscribe(IDnsResolutionSink* sink) = 0;
  // sFalse for one that isn't subscribed. An answer under way may still arrive.
  virtual oxu::result_t Unsubscribe(IDnsResolutionSink* sink) = 0;
};

struct IDnsCache : oxu::Interface<0x4BC2DF50> {
  // What they make has the resolver's interface and those of the timeout, and asks the resolver
  // only when the cache has no answer. Callers who come meanwhile wait for that one query.
  virtual oxu::result_t CreateCachingForwardResolver(IDnsForwardResolver* resolver,
                                                     IDnsForwardResolver** out) = 0;
  virtual oxu::result_t CreateCachingReverseLookuper(IDnsReverseLookuper* lookuper,
                                                     IDnsReverseLookuper** out) = 0;
  virtual oxu::result_t ClearCache() = 0;
};

struct DnsCacheSettings {
  // In 100 ns; 0 stands for the default.
  std::uint64_t positiveTtl = 864'000'000'000;  // a day
  std::uint64_t negativeTtl = 36'000'000'000;   // an hour
  // 0: no limit. What expires first makes room.
  std::uint32_t maxForwardEntries = 0;
  std::uint32_t maxReverseEntries = 0;
};

struct IDnsCacheSettingsSetter : oxu::Interface<0x568DF0E9> {
  virtual oxu::result_t SetSettings(const DnsCacheSettings* settings) = 0;
};

struct IDnsCacheSettings : oxu::Interface<0xFE386C9D> {
  virtual oxu::result_t SetSettings(const DnsCacheSettings* settings) = 0;
  virtual oxu::result_t GetSettings(DnsCacheSettings* settings) = 0;
};

}  // namespace network_services::dns_resolver
