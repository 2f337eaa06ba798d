// Answers, failures and queries in progress of one kind, each with the time at which it expires.
//
// Lookups answer sOk with the results, eNotFound for a failure, eLocked for a query in progress.
// Lifetimes are in 100 ns. Any thread may do anything.
#pragma once

#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>

#include "network_services/dns_resolver/lookup_kinds.h"

namespace network_services::dns_resolver {

template <class Kind>
class DnsCacheTable {
 public:
  struct Key {
    typename Kind::Key text;
    bool decode_punycode;

    auto operator<=>(const Key&) const = default;
  };
  using Results = typename Kind::Results;

  // eNotMatched when nothing of use is there: the query is now in progress, and is the caller's.
  oxu::result_t FindEntryOrInsertTemporary(const Key& key, std::uint32_t max_results,
                                           std::uint64_t lifetime, Results* results);

  // Until the query is no longer in progress. eNotFound also when it is gone or the time is up.
  oxu::result_t Wait(const Key& key, std::chrono::milliseconds timeout, Results* results);

  // Both do nothing for a key that isn't there.
  void Succeed(const Key& key, std::uint32_t max_results, const Results& results,
               std::uint64_t lifetime);
  void Fail(const Key& key, std::uint64_t lifetime);

  // 0 for none.
  void SetLimit(std::uint32_t max_entries);
  void Clear();

 private:
  enum class State { kInProgress, kFailed, kResolved };
  using Expiries = std::multimap<std::uint64_t, const Key*>;

  struct Entry {
    State state;
    Results results;
    std::uint32_t result_limit;  // of the query that gave them, 0 for none
    typename Expiries::iterator expiry;
  };

  // With the lock, as all below. Null also for one that has expired.
  Entry* FindCurrent(const Key& key);
  static oxu::result_t Read(const Entry& entry, Results* results);
  void Change(Entry& entry, State state, std::uint64_t lifetime);
  void Insert(const Key& key, std::uint64_t lifetime);
  void EvictEarliest();

  std::mutex mutex_;
  std::condition_variable changed_;
  std::uint32_t max_entries_ = 0;
  std::map<Key, Entry> entries_;
  Expiries expiries_;
};

extern template class DnsCacheTable<Forward>;
extern template class DnsCacheTable<Reverse>;

}  // namespace network_services::dns_resolver
