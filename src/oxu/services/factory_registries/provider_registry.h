// What the registries of descriptors and of proxy/stub factories have in common: entries of their
// own, by id, and providers that are asked, in the order in which they came, for the ids that are
// not among these.
#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <unordered_map>
#include <utility>
#include <vector>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/value/vector.h>

#include "oxu/runtime/object/object.h"
#include "oxu/runtime/sync/read_write_lock.h"
#include "oxu/runtime/trace/trace_stream.h"

namespace oxu {

// Source tells what is registered:
//
//   Provider, Value                  a Value is a pointer, counted or not
//   kName, kEntry                    what the trace calls the registry and an entry
//   kKeepsAnswers                    whether an answer holds for later, or only who gave it
//   Value Ask(Provider&, id)         null when the provider has nothing
//   result_t GetIds(Provider&, vector_t<std::uint32_t>*)
//
// Providers are called without the lock, since they may call the registry. The operations raise
// what goes wrong.
template <class Source>
class ProviderRegistry : public ObjectBase {
 protected:
  using Id = std::uint32_t;
  using Provider = typename Source::Provider;
  using Value = typename Source::Value;

  explicit ProviderRegistry(IServiceLocator* locator) : ObjectBase(locator) {
    ThrowIfFailed(lock_.Init());
  }
  ~ProviderRegistry() = default;

  Value FindEntry(Id id) {
    ObjectPtr<Provider> likely;
    {
      const SharedLockGuard guard(lock_);
      if (const auto own = entries_.find(id); own != entries_.end()) return own->second;
      if (const auto known = cache_.find(id); known != cache_.end()) {
        if (known->second.value) return known->second.value;
        likely = ObjectPtr<Provider>(known->second.provider);
      }
    }
    if (likely) {
      if (Value value = Source::Ask(*likely, id)) return value;
    }
    const auto [provider, value] = AskAll(id);
    if (likely || provider) Remember(id, provider.get(), value);
    return value;
  }

  // Answers the entry that is in the way, or null when the new one was added.
  Value AddEntry(Id id, Value value, const char* operation) {
    if (AskAll(id).second) WarnOfDuplicate(operation, id);
    const ExclusiveLockGuard guard(lock_);
    const auto [entry, added] = entries_.emplace(id, std::move(value));
    return added ? Value() : entry->second;
  }

  result_t RemoveEntry(Id id) {
    typename std::map<Id, Value>::node_type removed;  // outlives the lock
    const ExclusiveLockGuard guard(lock_);
    removed = entries_.extract(id);
    return removed.empty() ? eNotFound : sOk;
  }

  // The registry's own ids come first, in ascending order.
  void ListIds(vector_t<Id>& out) {
    out.clear();
    {
      const SharedLockGuard guard(lock_);
      for (const auto& [id, value] : entries_) out.push_back(id);
    }
    for (const auto& provider : CopyProviders()) {
      const vector_t<Id> ids = IdsOf(*provider);
      out.append(ids.begin(), ids.end());
    }
  }

  result_t AddProvider(Provider* provider, const char* operation) {
    if (!provider) ThrowCheckFailed();
    for (const Id id : IdsOf(*provider)) {
      if (AskAll(id).second) WarnOfDuplicate(operation, id);
    }
    const ExclusiveLockGuard guard(lock_);
    if (FindProvider(provider) != providers_.end()) return eFound;
    providers_.emplace_back(provider);
    return sOk;
  }

  result_t RemoveProvider(Provider* provider) {
    ObjectPtr<Provider> removed;  // outlives the lock
    const ExclusiveLockGuard guard(lock_);
    const auto found = FindProvider(provider);
    if (found == providers_.end()) return eNotFound;
    removed = std::move(*found);
    providers_.erase(found);
    cache_.clear();
    return sOk;
  }

 private:
  struct Known {
    Provider* provider;  // one of providers_
    Value value;
  };

  std::vector<ObjectPtr<Provider>> CopyProviders() {
    const SharedLockGuard guard(lock_);
    return providers_;
  }

  auto FindProvider(Provider* provider) {
    return std::ranges::find(providers_, provider, &ObjectPtr<Provider>::get);
  }

  std::pair<ObjectPtr<Provider>, Value> AskAll(Id id) {
    for (auto& provider : CopyProviders()) {
      if (Value value = Source::Ask(*provider, id)) return {std::move(provider), std::move(value)};
    }
    return {};
  }

  // The provider may have gone while it was asked, and its answers with it.
  void Remember(Id id, Provider* provider, const Value& value) {
    const ExclusiveLockGuard guard(lock_);
    if (provider && FindProvider(provider) != providers_.end()) {
      cache_.insert_or_assign(id, Known{provider, Source::kKeepsAnswers ? value : Value()});
    } else {
      cache_.erase(id);
    }
  }

  // None when the provider fails.
  static vector_t<Id> IdsOf(Provider& provider) {
    vector_t<Id> ids;
    if (Failed(Source::GetIds(provider, &ids))) ids.clear();
    return ids;
  }

  void WarnOfDuplicate(const char* operation, Id id) {
    Trace(tracer(), kTraceWarning)
        << Source::kName << "::" << operation << " @" << static_cast<const void*>(this) << " "
        << Source::kEntry << " " << id << " has already registred";
  }

  ReadWriteLock lock_;  // guards all below
  std::map<Id, Value> entries_;
  std::vector<ObjectPtr<Provider>> providers_;
  std::unordered_map<Id, Known> cache_;
};

}  // namespace oxu
