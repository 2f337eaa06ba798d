// The bounded list of what the cache holds of one kind, kept as one value of the key-value storage.
#pragma once

#include <functional>

#include <oxu/key_value_storage/key_value_service.h>

#include "network_services/revocation/cache/stored_records.h"
#include "platform/threads/critical_section.h"

namespace network_services::certificate_revocation_checker {

// What the indexes of a cache work with. The cache keeps it alive.
struct IndexServices {
  ITracer* tracer;
  IAllocator* allocator;
  IKeyValueStorage* storage;
  IBinarySerializer* serializer;
};

// `List` is CRLIndex or OCSPIndex. Operations are serialised, together with the actions that they
// run. One that fails leaves the list as it was; data that it has deleted stays deleted. Other
// processes change the stored list too: so each change begins with that, as does a search in vain.
template <class List>
class CertRevokeFacadeIndex {
 public:
  using Item = typename decltype(List::ids)::value_type;
  using Id = decltype(Item::id);
  using StoreAction = std::function<result_t()>;
  using DeleteAction = std::function<result_t(const Item&)>;

  CertRevokeFacadeIndex(const IndexServices& services, std::string_view key, std::size_t limit)
      : services_(services), key_(key), limit_(limit) {}

  // A list that is missing or damaged counts as empty.
  void ReadDataFromStorage();

  // Replaces items of the same id, whose data `store` must overwrite: a reader never misses it. A
  // full list first loses the item that expires first.
  result_t AddIndex(const Item& item, const StoreAction& store, const DeleteAction& remove);
  result_t FindIndex(const Id& id, Item* item);

  // These succeed also when there is no such item.
  result_t DeleteIndex(const Id& id, const DeleteAction& remove);
  result_t UpdateIndex(const Id& id, datetime_t start_time,
                       optional_t<std::uint32_t> max_age) requires std::same_as<List, CRLIndex>;

 private:
  Item Remove(List& list, std::size_t position, const DeleteAction& remove) const;
  void WriteDataToStorage(List list);
  oxu::byte_range_t key() const;

  const IndexServices services_;
  const std::string_view key_;
  const std::size_t limit_;
  platform::CriticalSection section_;
  List list_;  // from the latest expiry to the earliest
};

}  // namespace network_services::certificate_revocation_checker
