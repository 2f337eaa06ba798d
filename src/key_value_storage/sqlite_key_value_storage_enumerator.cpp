/*
 * Walks through a storage by remembering nothing but the id of the current entry, where 0 stands
 * for none. MoveNext asks the storage for the next greater id, and GetKey and GetValue read the
 * entry anew by its id, so changes made in between are seen. The methods take the storage's lock
 * themselves, because NextId and ReadColumn rely on it being held.
 */
#include "key_value_storage/sqlite_key_value_storage_enumerator.h"

#include <mutex>

namespace data_storage {

result_t SqliteKeyValueStorageEnumerator::GetKey(Buffer* key) {
  return ReadCurrent(SqliteKeyValueStorage::kSelectKey, key);
}

result_t SqliteKeyValueStorageEnumerator::GetValue(Buffer* value) {
  return ReadCurrent(SqliteKeyValueStorage::kSelectValue, value);
}

result_t SqliteKeyValueStorageEnumerator::ReadCurrent(SqliteKeyValueStorage::Query query,
                                                      Buffer* out) {
  const std::lock_guard lock(storage_->lock_);
  if (current_ == 0) return eInvalidState;
  return Guarded(tracer(), kTag, [&] { storage_->ReadColumn(query, current_, out); });
}

result_t SqliteKeyValueStorageEnumerator::GetId(EntryId* id) {
  const std::lock_guard lock(storage_->lock_);
  if (current_ == 0) return eInvalidState;
  *id = current_;
  return sOk;
}

result_t SqliteKeyValueStorageEnumerator::MoveNext() {
  const std::lock_guard lock(storage_->lock_);
  return Guarded(tracer(), kTag, [&] {
    // After the last entry this is 0 again, so one more call starts over. If NextId throws, the
    // position stays.
    current_ = storage_->NextId(current_);
    return current_ != 0 ? sOk : sFalse;
  });
}

result_t SqliteKeyValueStorageEnumerator::Reset() {
  const std::lock_guard lock(storage_->lock_);
  current_ = 0;
  return sOk;
}

}  // namespace data_storage
