/*
 * Keeps serialized TLS sessions in memory by host and port, each with a moment when it expires.
 * Two containers share one mutex: a multimap ordered by expiry owns the entries, and a hash map
 * finds them by key, so both must change together. Storing replaces the entry of the same key and,
 * when the cache is full, evicts those that expire first; a lookup drops an entry that it finds
 * expired. The classes that implement ISslSessionCache only adapt arguments and pass them on.
 */
#include "network_services/tls/session/session_cache.h"

#include "oxu/runtime/trace/prefix_tracer.h"

namespace network_services {
namespace {

using oxu::kTraceInfo;
using oxu::Trace;

std::int64_t Seconds(SslSessionCache::Clock::duration duration) {
  return std::chrono::duration_cast<std::chrono::seconds>(duration).count();
}

class PrivateSessionCache : public oxu::Implements<ISslSessionCache> {
 public:
  explicit PrivateSessionCache(oxu::TracerRef tracer) : cache_(tracer) {}

  oxu::result_t StoreSession(oxu::range_t<const char*> host, std::uint16_t port,
                             const oxu::duration_t* lifetime, oxu::byte_range_t session) override {
    // A null lifetime becomes 0, which the cache reads as the longest it allows.
    return cache_.StoreSession(host, port, lifetime ? *lifetime : 0, session);
  }
  oxu::result_t GetSession(oxu::range_t<const char*> host, std::uint16_t port,
                           oxu::bytes_t* session) override {
    return cache_.GetSession(host, port, session);
  }

 private:
  SslSessionCache cache_;
};

}  // namespace

SslSessionCache::SslSessionCache(oxu::TracerRef tracer, std::function<Clock::time_point()> now)
    : tracer_(MakePrefixTracer("httpcli\tssl_session", tracer)), now_(std::move(now)) {}

// Entries already stored keep their expiry, and a smaller maxEntries takes effect only at the next
// store.
void SslSessionCache::SetLimits(const SslSessionCacheSettings& limits) {
  const std::lock_guard lock(mutex_);
  limits_ = limits;
}

oxu::result_t SslSessionCache::StoreSession(oxu::string_view_t host, std::uint16_t port,
                                            oxu::duration_t lifetime, oxu::byte_range_t session) {
  return oxu::Guarded(tracer_, "StoreSession", [&] {
    // Copied before the lock is taken, so that other threads don't wait for it.
    Entry entry{{{host.begin(), host.end()}, port}, {session.begin(), session.end()}};

    const std::lock_guard lock(mutex_);
    const oxu::duration_t longest = limits_.sessionCacheMaxTimeout;
    // In milliseconds. 0 asks for the longest time, and more than that is cut: with a limit of
    // 3600000, a lifetime of 7200000 is valid for 3600 sec.
    const std::chrono::milliseconds validity(lifetime == 0 ? longest : std::min(lifetime, longest));
    Trace(tracer_, kTraceInfo) << "-> StoreSession " << session.size() << " for '" << host
                               << "': " << port << " :  valid for " << Seconds(validity) << " sec";
    // The former session goes first, so replacing one in a full cache evicts no other. It goes
    // even if maxEntries is 0 and nothing takes its place.
    if (const auto former = by_key_.find(entry.key); former != by_key_.end())
      Remove(former->second);
    // The first entry is the one that expires soonest, not the one stored first. The check for
    // empty ends the loop when maxEntries is 0.
    while (!entries_.empty() && entries_.size() >= limits_.maxEntries) {
      // A reference into the entry, so the trace line has to come before Remove.
      const Key& oldest = entries_.begin()->second.key;
      Trace(tracer_, oxu::kTraceDebug)
          << "StoreSession size reached limit " << limits_.maxEntries << ": remove oldest "
          << oldest.first << ": " << oldest.second;
      Remove(entries_.begin());
    }
    if (limits_.maxEntries == 0) return;

    // What may run out of memory comes before either container has the entry.
    ByExpiry added;
    const auto position = added.emplace(now_() + validity, std::move(entry));
    // If this allocation fails, `added` still owns the entry and neither container has changed.
    // Moving the node over afterwards allocates nothing, so the index is not left with an unset
    // iterator.
    ByExpiry::iterator& indexed = by_key_[position->second.key];
    indexed = entries_.insert(added.extract(position));
  });
}

oxu::result_t SslSessionCache::GetSession(oxu::string_view_t host, std::uint16_t port,
                                          oxu::bytes_t* session) {
  return oxu::Guarded(tracer_, "GetSession", [&]() -> oxu::result_t {
    const std::lock_guard lock(mutex_);
    const auto found = by_key_.find({{host.begin(), host.end()}, port});
    if (found == by_key_.end()) {
      Trace(tracer_, kTraceInfo) << "-> GetSession: not found for '" << host << "': " << port;
      return oxu::eNotFound;
    }
    const auto& [expiry, entry] = *found->second;
    const Clock::duration left = expiry - now_();
    // An entry that expires at this very moment still counts.
    if (left < left.zero()) {
      Trace(tracer_, kTraceInfo) << "-> GetSession: Session is expired '" << host << "': " << port
                                 << ": " << Seconds(-left) << " sec";
      Remove(found->second);
      return oxu::eNotFound;
    }
    *session = oxu::bytes_t(entry.session.begin(), entry.session.end());
    Trace(tracer_, kTraceInfo) << "-> GetSession " << session->size() << " for '" << host
                               << "': " << port << ": valid next " << Seconds(left) << " sec";
    return oxu::sOk;
  });
}

// The iterator is taken by value because callers pass the one stored in by_key_, which the first
// erase destroys. That erase also reads its key from the entry, so the entry itself must go last.
void SslSessionCache::Remove(ByExpiry::iterator entry) {
  by_key_.erase(entry->second.key);
  entries_.erase(entry);
}

oxu::result_t SslSessionCacheImpl::StoreSession(oxu::range_t<const char*> host, std::uint16_t port,
                                                const oxu::duration_t* lifetime,
                                                oxu::byte_range_t session) {
  return cache_.StoreSession(host, port, lifetime ? *lifetime : 0, session);
}

oxu::result_t SslSessionCacheImpl::GetSession(oxu::range_t<const char*> host, std::uint16_t port,
                                              oxu::bytes_t* session) {
  return cache_.GetSession(host, port, session);
}

// Until this is called the default limits hold.
oxu::result_t SslSessionCacheImpl::Construct(const SslSessionCacheSettings& settings) {
  cache_.SetLimits(settings);
  Trace(cache_.tracer(), kTraceInfo)
      << "-> SslSessionCacheImpl Construct: " << settings.maxEntries << "; sessionCacheMaxTimeout "
      << settings.sessionCacheMaxTimeout / 1000 << "sec";
  return oxu::sOk;
}

oxu::ObjectPtr<ISslSessionCache> MakePrivateSessionCache(oxu::TracerRef tracer) {
  return oxu::Object<PrivateSessionCache>::New(tracer);
}

}  // namespace network_services
