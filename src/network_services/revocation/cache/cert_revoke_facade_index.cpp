/*
 * Keeps a list of cached items in memory and as one serialized value in the storage that other
 * processes share. A change follows one path: take the lock, merge the stored list into list_,
 * edit a copy, run the caller's action on the data, write the copy, and put it in place of list_.
 * A failure on the way throws before list_ is replaced, and Guarded turns it into the returned
 * result. The lock is taken again by the nested ReadDataFromStorage, so it has to be recursive.
 */
#include "network_services/revocation/cache/cert_revoke_facade_index.h"

#include <algorithm>

#include <oxu/runtime/exception.h>

#include "oxu/runtime/sync/guards.h"
#include "oxu/runtime/time/clock.h"
#include "oxu/runtime/trace/boundary.h"

namespace network_services::certificate_revocation_checker {
namespace {

// Keeps the list in falling order of expiry, which partition_point relies on. With expiries 90,
// 70, 50 a new 70 goes in at position 1, before the old 70, and 50 stays last, where AddIndex
// looks for the next item to drop.
template <class List, class Item>
void Insert(List& list, const Item& item) {
  const auto expires_later = [&](const Item& other) { return other.expireOn > item.expireOn; };
  list.ids.insert(std::partition_point(list.ids.begin(), list.ids.end(), expires_later), item);
}

}  // namespace

template <class List>
void CertRevokeFacadeIndex<List>::ReadDataFromStorage() {
  const Stopwatch watch;
  ByteVector bytes;
  // Without a stored value list_ stays as it is, so items known to this process aren't lost.
  if (const result_t result = services_.storage->GetValue(key(), &bytes); Failed(result)) {
    Line(services_.tracer, kTraceDebug)
        << "ReadDataFromStorage: key was not found " << ResultCodeWithText{result};
    return;
  }
  // The result is dropped on purpose of the contract: bytes that can't be deserialized raise a
  // failure before list_ is touched, and the caller goes on with what is in memory.
  Guarded(services_.tracer, kTag, [&] {
    List stored;
    DeserializeFromBytes(*services_.serializer, bytes, stored);
    const CriticalSectionGuard guard(section_);
    // Of two processes that write at once, the later one doesn't know what the other has stored.
    for (const Item& item : list_.ids) {
      // For an id on both sides the stored item wins, since another process may have updated it.
      // If memory holds A and B and the storage B and C, the result is the stored B and C with A
      // inserted by expiry.
      if (std::ranges::count(stored.ids, item.id, &Item::id) == 0) Insert(stored, item);
    }
    list_ = std::move(stored);
    Line(services_.tracer, kTraceDebug) << "ReadDataFromStorage: readed keys " << list_.ids.size()
                                        << "; " << watch.ElapsedMilliseconds() << " ms";
  });
}

template <class List>
result_t CertRevokeFacadeIndex<List>::AddIndex(const Item& item, const StoreAction& store,
                                               const DeleteAction& remove) {
  return Guarded(services_.tracer, kTag, [&] {
    const CriticalSectionGuard guard(section_);
    ReadDataFromStorage();
    List list = list_;
    auto& items = list.ids;
    // An item with the new id keeps its data, because store is about to overwrite it. sFalse
    // counts as success, so Remove still takes the item off the list.
    const DeleteAction remove_others = [&](const Item& other) {
      return other.id == item.id ? sFalse : remove(other);
    };

    // Stops one below the limit to leave room for the new item: with a limit of 3 and 5 items,
    // three are dropped and the insertion brings the list back to 3. The limit must be at least 1,
    // as back() needs an item.
    while (items.size() >= limit_) {  // other processes may have added some
      const Stopwatch watch;
      Line(services_.tracer, kTraceDebug) << "Cache reached limit " << limit_;
      Line(services_.tracer, kTraceDebug)
          << "GetOldestIndex: " << items.back() << " # " << items.size();
      const Item oldest = Remove(list, items.size() - 1, remove_others);
      Line(services_.tracer, kTraceDebug)
          << "DeleteIndexImpl deleted index: " << oldest << " # " << items.size() << "; "
          << watch.ElapsedMilliseconds() << " ms";
    }
    // Going from the end keeps the positions still to be visited valid when an item is erased. The
    // decrement comes after the comparison, so for three items the body sees 2, 1, 0 and the
    // unsigned counter ends the loop in time.
    for (std::size_t position = items.size(); position-- > 0;) {
      if (items[position].id != item.id) continue;
      const Item same = Remove(list, position, remove_others);
      Line(services_.tracer, kTraceDebug)
          << "DeleteTheSameData deleted index: " << same << " # " << items.size();
    }

    const Stopwatch watch;
    // The data comes before the list: if store fails, no list that names the new item is written.
    ThrowIfFailed(store());
    const std::uint64_t store_time = watch.ElapsedMilliseconds();
    Insert(list, item);
    WriteDataToStorage(std::move(list));
    Line(services_.tracer, kTraceDebug)
        << "AddIndex: " << item << " # " << list_.ids.size() << "; append " << store_time
        << " ms; totalTime " << watch.ElapsedMilliseconds() << " ms";
  });
}

template <class List>
result_t CertRevokeFacadeIndex<List>::FindIndex(const Id& id, Item* item) {
  const CriticalSectionGuard guard(section_);
  auto found = std::ranges::find(list_.ids, id, &Item::id);
  if (found == list_.ids.end()) {
    // This may replace list_ and invalidate found, hence the second search.
    ReadDataFromStorage();
    found = std::ranges::find(list_.ids, id, &Item::id);
  }
  if (found == list_.ids.end()) return eNotFound;
  *item = *found;
  return sOk;
}

template <class List>
result_t CertRevokeFacadeIndex<List>::DeleteIndex(const Id& id, const DeleteAction& remove) {
  return Guarded(services_.tracer, kTag, [&] {
    const Stopwatch watch;
    const CriticalSectionGuard guard(section_);
    ReadDataFromStorage();
    const auto found = std::ranges::find(list_.ids, id, &Item::id);
    // Leaves the lambda normally, so a missing item is a success, and remove isn't called.
    if (found == list_.ids.end()) return;
    List list = list_;
    // The position was found in list_ but fits the copy, which has the same order.
    const Item deleted = Remove(list, found - list_.ids.begin(), remove);
    Line(services_.tracer, kTraceDebug)
        << "DeletetIndexImpl deleted index: " << deleted << " # " << list.ids.size() << "; "
        << watch.ElapsedMilliseconds() << " ms";
    WriteDataToStorage(std::move(list));
  });
}

// Limited to CRLIndex because OCSP items have neither startTime nor maxAge. The expiry isn't
// changed, so the list stays sorted without moving items.
template <class List>
result_t CertRevokeFacadeIndex<List>::UpdateIndex(
    const Id& id, datetime_t start_time,
    optional_t<std::uint32_t> max_age) requires std::same_as<List, CRLIndex> {
  return Guarded(services_.tracer, kTag, [&] {
    const CriticalSectionGuard guard(section_);
    ReadDataFromStorage();
    List list = list_;
    bool matched = false;
    for (Item& item : list.ids) {
      if (item.id != id) continue;
      item.startTime = start_time;
      item.maxAge = max_age.value_or(item.maxAge);
      matched = true;
    }
    if (!matched) return;
    WriteDataToStorage(std::move(list));
    Line(services_.tracer, kTraceDebug) << "UpdateIndex: succeeded";
  });
}

template <class List>
auto CertRevokeFacadeIndex<List>::Remove(List& list, std::size_t position,
                                         const DeleteAction& remove) const -> Item {
  // The data goes first: when its deletion fails, this throws with the item still in the list.
  ThrowIfFailed(remove(list.ids[position]));
  Item removed = std::move(list.ids[position]);
  list.ids.erase(list.ids.begin() + position);
  return removed;
}

template <class List>
void CertRevokeFacadeIndex<List>::WriteDataToStorage(List list) {
  const Stopwatch watch;
  const ByteVector bytes = SerializeToBytes(*services_.serializer, list, services_.allocator);
  // list_ is replaced after the storage has accepted the bytes, so a failed write leaves the old
  // list in memory.
  ThrowIfFailed(services_.storage->SetValue(key(), bytes));
  Line(services_.tracer, kTraceDebug) << "Serialize && SetValue of size " << bytes.size() << "; "
                                      << watch.ElapsedMilliseconds() << " ms";
  list_ = std::move(list);
}

template <class List>
oxu::byte_range_t CertRevokeFacadeIndex<List>::key() const {
  // A view of the characters behind key_, which is itself a view, so the text given to the
  // constructor must outlive the index.
  const auto* const first = reinterpret_cast<const std::uint8_t*>(key_.data());
  return {first, first + key_.size()};
}

// The member templates are defined in this source file, so both list types are instantiated here
// for other files to link to.
template class CertRevokeFacadeIndex<CRLIndex>;
template class CertRevokeFacadeIndex<OCSPIndex>;

}  // namespace network_services::certificate_revocation_checker
