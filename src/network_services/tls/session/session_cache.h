// Where TLS sessions wait to be resumed.
#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <unordered_map>

#include <oxu/network_services/tls/tls_services.h>

#include "oxu/runtime/object/object.h"

namespace network_services {

// The operations are those of ISslSessionCache.
class SslSessionCache {
 public:
  using Clock = std::chrono::steady_clock;

  // `now` can be replaced to control expiry. It is called with the mutex held, so it must not call
  // back into this cache.
  explicit SslSessionCache(oxu::TracerRef tracer,
                           std::function<Clock::time_point()> now = Clock::now);

  void SetLimits(const SslSessionCacheSettings& limits);
  oxu::result_t StoreSession(oxu::string_view_t host, std::uint16_t port, oxu::duration_t lifetime,
                             oxu::byte_range_t session);
  oxu::result_t GetSession(oxu::string_view_t host, std::uint16_t port, oxu::bytes_t* session);

  // Borrowed: the pointer is good for as long as the cache lives.
  oxu::ITracer* tracer() const { return tracer_.get(); }

 private:
  using Key = std::pair<std::string, std::uint16_t>;
  // The standard library has no hash for pairs. Adding the port gives the ports of one host
  // different hashes.
  struct KeyHash {
    std::size_t operator()(const Key& key) const {
      return std::hash<std::string>()(key.first) + key.second;
    }
  };
  struct Entry {
    Key key;
    oxu::secure_bytes_t session;  // holds the secret of its connections
  };
  using ByExpiry = std::multimap<Clock::time_point, Entry>;

  // Needs the mutex held and an entry that is in both containers.
  void Remove(ByExpiry::iterator entry);

  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const std::function<Clock::time_point()> now_;

  // Guards the three members below; the two above don't change after construction.
  std::mutex mutex_;
  SslSessionCacheSettings limits_;
  ByExpiry entries_;
  // Points into entries_. Iterators of a multimap survive the insertion and removal of other
  // entries, which is why they can be kept here.
  std::unordered_map<Key, ByExpiry::iterator, KeyHash> by_key_;
};

// CLSID_SslSessionCache, which clients share.
class SslSessionCacheImpl : public oxu::ObjectBase,
                            public oxu::Implements<ISslSessionCache, ISslSessionCacheConstruct> {
 public:
  // The base is constructed before cache_, so its tracer is there to be passed on.
  explicit SslSessionCacheImpl(oxu::IServiceLocator* locator)
      : ObjectBase(locator), cache_(tracer()) {}

  // A null `lifetime` stands for the longest that the limits allow.
  oxu::result_t StoreSession(oxu::range_t<const char*> host, std::uint16_t port,
                             const oxu::duration_t* lifetime, oxu::byte_range_t session) override;
  oxu::result_t GetSession(oxu::range_t<const char*> host, std::uint16_t port,
                           oxu::bytes_t* session) override;
  oxu::result_t Construct(const SslSessionCacheSettings& settings) override;

 private:
  SslSessionCache cache_;
};

// One for a single client, with the default limits. Raises std::bad_alloc.
oxu::ObjectPtr<ISslSessionCache> MakePrivateSessionCache(oxu::TracerRef tracer);

}  // namespace network_services
