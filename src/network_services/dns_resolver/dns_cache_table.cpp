#include "network_services/dns_resolver/dns_cache_table.h"

#include "platform/process/clock.h"

namespace network_services::dns_resolver {

using namespace oxu;

namespace {

// So that no single insertion pays for all that has expired.
constexpr int kMostPurged = 20;

// Goes on while the system sleeps, and doesn't step when its clock is set.
std::uint64_t Now() { return platform::UptimeTicks(); }

std::uint64_t After(std::uint64_t lifetime) {
  const std::uint64_t now = Now();
  return now + std::min(lifetime, UINT64_MAX - now);
}

}  // namespace

template <class Kind>
result_t DnsCacheTable<Kind>::FindEntryOrInsertTemporary(const Key& key, std::uint32_t max_results,
                                                         std::uint64_t lifetime, Results* results,
                                                         EntryPtr* in_progress) {
  const std::lock_guard lock(mutex_);
  const auto found = entries_.find(key);
  if (found == entries_.end()) {
    Insert(key, lifetime);
    return eNotMatched;
  }
  Entry& entry = *found->second;
  const std::uint32_t limit = entry.result_limit;
  const bool may_be_cut_short =
      limit != 0 && entry.results.size() == limit && (max_results == 0 || max_results > limit);
  if (entry.expiry->first > Now() && !may_be_cut_short && !entry.is_forgotten) {
    *in_progress = found->second;
    return Read(entry, results);
  }
  entry.results.clear();
  Change(found, State::kInProgress, lifetime);
  return eNotMatched;
}

template <class Kind>
result_t DnsCacheTable<Kind>::Wait(const EntryPtr& entry, std::chrono::milliseconds timeout,
                                   Results* results) {
  std::unique_lock lock(mutex_);
  const bool ended =
      changed_.wait_for(lock, timeout, [&] { return entry->state != State::kInProgress; });
  return ended ? Read(*entry, results) : eNotFound;
}

template <class Kind>
void DnsCacheTable<Kind>::Succeed(const Key& key, std::uint32_t max_results, const Results& results,
                                  std::uint64_t lifetime) {
  // Element by element, to be rid of the caller's allocator.
  Results own;
  for (const auto& text : results) own.emplace_back(text.data(), text.size());

  const std::lock_guard lock(mutex_);
  const auto found = entries_.find(key);
  if (found == entries_.end()) return;
  found->second->results = std::move(own);
  found->second->result_limit = max_results;
  Change(found, State::kResolved, lifetime);
}

template <class Kind>
void DnsCacheTable<Kind>::Fail(const Key& key, std::uint64_t lifetime) {
  const std::lock_guard lock(mutex_);
  const auto found = entries_.find(key);
  // A late answer can overtake its caller's report that the time was up.
  if (found == entries_.end() || found->second->state == State::kResolved) return;
  Change(found, State::kFailed, lifetime);
}

template <class Kind>
void DnsCacheTable<Kind>::SetLimit(std::uint32_t max_entries) {
  const std::lock_guard lock(mutex_);
  if (max_entries != 0 && max_entries < max_entries_) {
    while (entries_.size() > max_entries) EvictEarliest();
  }
  max_entries_ = max_entries;
}

template <class Kind>
void DnsCacheTable<Kind>::Clear() {
  const std::lock_guard lock(mutex_);
  while (!entries_.empty()) Remove(entries_.begin());
}

template <class Kind>
void DnsCacheTable<Kind>::Forget() {
  const std::lock_guard lock(mutex_);
  for (auto next = entries_.begin(); next != entries_.end();) {
    const auto found = next++;
    found->second->is_forgotten = found->second->state == State::kInProgress;
    if (!found->second->is_forgotten) Remove(found);
  }
}

template <class Kind>
result_t DnsCacheTable<Kind>::Read(const Entry& entry, Results* results) {
  if (entry.state != State::kResolved) return entry.state == State::kFailed ? eNotFound : eLocked;
  *results = entry.results;
  return sOk;
}

template <class Kind>
void DnsCacheTable<Kind>::Change(typename Entries::iterator found, State state,
                                 std::uint64_t lifetime) {
  Entry& entry = *found->second;
  entry.state = state;
  if (entry.is_forgotten && state != State::kInProgress) return Remove(found);
  auto node = expiries_.extract(entry.expiry);
  node.key() = After(lifetime);
  entry.expiry = expiries_.insert(std::move(node));
  changed_.notify_all();
}

template <class Kind>
void DnsCacheTable<Kind>::Insert(const Key& key, std::uint64_t lifetime) {
  while (max_entries_ != 0 && entries_.size() >= max_entries_) EvictEarliest();
  const std::uint64_t now = Now();
  for (int purged = 0; purged < kMostPurged; ++purged) {
    if (expiries_.empty() || expiries_.begin()->first > now) break;
    EvictEarliest();
  }

  // Made apart first: when memory runs out, the entry is in neither map.
  Expiries own{{After(lifetime), nullptr}};
  auto& [kept_key, entry] = *entries_.emplace(key, std::make_shared<Entry>()).first;
  own.begin()->second = &kept_key;
  entry->expiry = expiries_.insert(own.extract(own.begin()));
}

template <class Kind>
void DnsCacheTable<Kind>::Remove(typename Entries::iterator found) {
  Entry& entry = *found->second;
  if (entry.state == State::kInProgress) entry.state = State::kFailed;  // for those who wait
  expiries_.erase(entry.expiry);
  entries_.erase(found);
  changed_.notify_all();
}

template class DnsCacheTable<Forward>;
template class DnsCacheTable<Reverse>;

}  // namespace network_services::dns_resolver
