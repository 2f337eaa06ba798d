// Goes through the entries of a storage by ascending id.
#pragma once

#include "key_value_storage/sqlite_key_value_storage.h"

namespace data_storage {

// It remembers only an id. A statement that stood on the entry would keep its read lock, and with
// it all other writers of the file waiting.
class SqliteKeyValueStorageEnumerator : public ObjectBase,
                                        public Implements<IKeyValueStorageEnumerator> {
 public:
  SqliteKeyValueStorageEnumerator(IServiceLocator* locator, SqliteKeyValueStorage* storage)
      : ObjectBase(locator), storage_(storage) {}

  result_t GetKey(Buffer* key) override;
  result_t GetValue(Buffer* value) override;
  result_t GetId(EntryId* id) override;
  result_t MoveNext() override;
  result_t Reset() override;

 private:
  result_t ReadCurrent(SqliteKeyValueStorage::Query query, Buffer* out);

  const ObjectPtr<SqliteKeyValueStorage> storage_;
  EntryId current_ = 0;  // 0 for none; under the storage's lock
};

}  // namespace data_storage
