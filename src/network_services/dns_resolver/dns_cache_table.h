// Answers, failures and queries in progress of one kind, each with the time at which it expires.
//
// Lookups answer sOk with the results, eNotFound for a failure, eLocked for a query in progress.
// Lifetimes are in 100 ns. Any thread may do anything.
#pragma once

#include <chrono>
#include <condition_variable>
#include <map>
#include <memory>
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
  struct Entry;
  using EntryPtr = std::shared_ptr<const Entry>;

  // eNotMatched when nothing of use is there: the query is now in progress, and is the caller's.
  // With eLocked comes what to wait for.
  oxu::result_t FindEntryOrInsertTemporary(const Key& key, std::uint32_t max_results,
                                           std::uint64_t lifetime, Results* results,
                                           EntryPtr* in_progress);

  // Until the query is no longer in progress. eNotFound also when it was cleared or the time is up.
  oxu::result_t Wait(const EntryPtr& entry, std::chrono::milliseconds timeout, Results* results);

  // Both do nothing for a key that isn't there.
  void Succeed(const Key& key, std::uint32_t max_results, const Results& results,
               std::uint64_t lifetime);
  void Fail(const Key& key, std::uint64_t lifetime);

  // 0 for none.
  void SetLimit(std::uint32_t max_entries);
  void Clear();
  // Clears it for those who come from now on. The outcome of a query in progress still goes to
  // those who wait for it, and isn't kept.
  void Forget();

 private:
  enum class State { kInProgress, kFailed, kResolved };
  using Entries = std::map<Key, std::shared_ptr<Entry>>;
  using Expiries = std::multimap<std::uint64_t, const Key*>;

  // With the lock, as all below.
  static oxu::result_t Read(const Entry& entry, Results* results);
  void Change(typename Entries::iterator found, State state, std::uint64_t lifetime);
  void Insert(const Key& key, std::uint64_t lifetime);
  void Remove(typename Entries::iterator found);
  void EvictEarliest() { Remove(entries_.find(*expiries_.begin()->second)); }

  std::mutex mutex_;
  std::condition_variable changed_;
  std::uint32_t max_entries_ = 0;
  Entries entries_;
  Expiries expiries_;
};

template <class Kind>
struct DnsCacheTable<Kind>::Entry {
  State state = State::kInProgress;
  Results results;
  std::uint32_t result_limit = 0;  // of the query that gave them, 0 for none
  bool is_forgotten = false;       // only while it is in progress
  typename Expiries::iterator expiry;
};

extern template class DnsCacheTable<Forward>;
extern template class DnsCacheTable<Reverse>;

}  // namespace network_services::dns_resolver
