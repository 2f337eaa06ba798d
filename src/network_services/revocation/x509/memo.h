// Decoding a chain and verifying its cached answers again would cost each connection more than its
// handshake. So what these steps gave is kept in memory, under all that they were given: a hit
// spares the work and changes no outcome. Times are judged anew at every check.
#pragma once

#include <algorithm>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include <oxu/network_services/revocation/revocation_cache.h>

#include "openssl/io_bio.h"
#include "platform/threads/critical_section.h"

namespace network_services::certificate_revocation_checker {

// Values by bytes, of which the least recently used go when their weights pass the budget. The
// latest stays, however heavy it is.
template <class Value>
class RecentValues {
 public:
  RecentValues(std::size_t count, std::size_t budget) : count_(count), budget_(budget) {}

  std::shared_ptr<Value> Find(std::string_view key) {
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find(entries_, key, &Entry::key);
    if (found == entries_.end()) return nullptr;
    entries_.splice(entries_.begin(), entries_, found);
    return found->value;
  }

  // Replaces an older value of the key.
  void Add(std::string_view key, std::shared_ptr<Value> value, std::size_t weight) {
    std::list<Entry> dropped;  // die outside the lock
    const std::lock_guard lock(mutex_);
    const auto drop = [&](auto entry) {
      weight_ -= entry->weight;
      dropped.splice(dropped.end(), entries_, entry);
    };
    const auto older = std::ranges::find(entries_, key, &Entry::key);
    if (older != entries_.end()) drop(older);
    entries_.push_front({std::string(key), std::move(value), weight});
    weight_ += weight;
    while (entries_.size() > count_ || (weight_ > budget_ && entries_.size() > 1)) {
      drop(std::prev(entries_.end()));
    }
  }

 private:
  struct Entry {
    std::string key;
    std::shared_ptr<Value> value;
    std::size_t weight;
  };

  const std::size_t count_;
  const std::size_t budget_;
  std::mutex mutex_;
  std::list<Entry> entries_;
  std::size_t weight_ = 0;
};

// Makes a number or an address a part of a key.
template <class T>
void AppendToKey(std::string& key, const T& value) {
  key.append(reinterpret_cast<const char*>(&value), sizeof value);
}

class Crl;
struct VerifiedOcspResponse;

struct CachedCrl {
  std::shared_ptr<Crl> crl;
  // Of the file that it is from.
  std::uint64_t size = 0;
  oxu::datetime_t written;
  // Of a list that is in no file.
  StatusInfo info;
};

// Weights are sizes in DER.
struct Memo {
  // One for the process, for as long as somebody holds it: the facades do.
  static std::shared_ptr<Memo> Get();

  oxu::CryptoSslModuleRef ssl_module;
  const oxu::openssl::IoBioMethod bio_method;  // through which CRLs are read
  RecentValues<X509> certificates{256, 1 << 20};
  RecentValues<const VerifiedOcspResponse> ocsp_responses{256, 1 << 20};
  RecentValues<const CachedCrl> crls{32, 64 << 20};  // by cache and URL
  // From a look at what is cached to its replacing, or a revocation could be lost in between, and
  // many would decode the same list.
  oxu::platform::CriticalSection section;
};

}  // namespace network_services::certificate_revocation_checker
