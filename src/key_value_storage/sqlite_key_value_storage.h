// The key-value storage: one connection, and the one table behind it.
#pragma once

#include <array>

#include <oxu/key_value_storage/key_value_storage.h>

#include "key_value_storage/checked_connection.h"
#include "oxu/runtime/object/object.h"
#include "platform/threads/critical_section.h"

namespace data_storage {

class SqliteKeyValueStorage : public ObjectBase,
                              public Implements<IKeyValueStorage, IKeyValueStorageTransaction> {
 public:
  explicit SqliteKeyValueStorage(IServiceLocator* locator) : ObjectBase(locator) {}

  // One of these two makes the storage usable. They raise their failures, like the next two.
  void Init(const wstring_t& path, bool persistent_wal);
  void InitInMemory(const wstring_t& base_path);

  // The journal mode of any file: DELETE is read-only mode, WAL is not.
  static void SetReadOnlyMode(ITracer* tracer, const wstring_t& path, bool read_only);
  static bool GetReadOnlyMode(ITracer* tracer, const wstring_t& path);

  result_t Add(oxu::byte_range_t key, oxu::byte_range_t value, EntryId* id) override;
  result_t Update(oxu::byte_range_t key, oxu::byte_range_t value) override;
  result_t UpdateById(EntryId id, oxu::byte_range_t value) override;
  result_t Set(oxu::byte_range_t key, oxu::byte_range_t value) override;
  result_t Get(oxu::byte_range_t key, Buffer* value, EntryId* id) override;
  result_t GetById(EntryId id, Buffer* key, Buffer* value) override;
  result_t Delete(oxu::byte_range_t key) override;
  result_t DeleteById(EntryId id) override;
  result_t CreateEnumerator(IKeyValueStorageEnumerator** out) override;
  result_t Compact() override;
  result_t Clear() override;

  result_t BeginTransaction() override;
  result_t CommitTransaction() override;
  result_t RollbackTransaction() override;

 private:
  friend class SqliteKeyValueStorageEnumerator;
  class WriteTransaction;
  struct Suffix;

  enum Query {
    kInsert,
    kUpdateByKey,
    kUpdateById,
    kSelectByKey,
    kSelectById,
    kDeleteByKey,
    kDeleteById,
    kSelectKey,
    kSelectValue,
    kSelectNextId,
    kBegin,
    kBeginImmediate,
    kCommit,
    kRollback,
    kQueryCount,
  };

  // How an entry was asked for, for the trace.
  struct Address {
    const char* kind;  // "hash" or "id"
    const char* noun;  // "key" or "index"
    std::uint64_t number;
  };

  // The frame of an operation: the lock, the thread's boost and the end of exceptions.
  template <class Body>
  result_t Operation(Body body);
  // The same for one that writes.
  template <class Body>
  result_t Change(Body body);
  bool IsTransactionLost() const;

  // Runs a query and, when it gives a row, `read` with the statement. Tells whether it did.
  template <class Read, class... Parameters>
  bool Select(Query query, Read read, const Parameters&... parameters);
  template <class... Parameters>
  void Run(Query query, const Parameters&... parameters);

  // What an operation answers whose statement should have changed exactly one entry.
  result_t ChangedOne(const char* done, const Address& entry,
                      SourcePosition at = SourcePosition::Here());
  result_t Maintain(const char* statement, const char* done);
  result_t ControlTransaction(Query query, const char* what);

  // For enumerators. The first answers 0 after the last entry.
  EntryId NextId(EntryId after);
  void ReadColumn(Query query, EntryId id, Buffer* out);

  platform::CriticalSection lock_;
  CheckedConnection db_;
  std::array<safe_sqlite3::Statement, kQueryCount> statements_;  // each prepared at its first use
  wstring_t name_;
  bool in_transaction_ = false;  // as far as the caller knows
};

}  // namespace data_storage
