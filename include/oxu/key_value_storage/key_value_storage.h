// Entries of a key and a value, both any bytes, in an SQLite file or in a copy of one in memory.
//
//   factory->Create(u"/var/lib/app/state.kvdb", storage.Ref());
//   storage->Set(key, value);
//
// Every operation may be called from any thread, and any number of storages and processes may have
// one file open. What was stored outside a transaction has reached the device when the operation
// returns. Besides the results told with it, an operation may answer:
//
//   eBasesCorrupted   the file is damaged or no database; it is left as it is
//   eOutOfSpace       the disk is full
//   eUnexpected       another storage of this process held a lock for ten seconds
//   eUnspecified      another process did, or anything else failed in SQLite
//   eModuleNotFound   dblite.so doesn't lie beside the module
//
// A file has the access rights that its folder and the process's umask give it, since there may be
// readers with fewer rights (kPersistentWal). Whoever can read it can also hold up its writers,
// with a lock: keep what others must not touch in a folder that is closed to them. SQLite opens no
// path that is longer than 500 bytes as UTF-8, links resolved.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/range.h>
#include <oxu/runtime/value/record.h>
#include <oxu/runtime/value/vector.h>

namespace data_storage {

// All four need IAllocator and ITracer. Storages use IThreadPerformanceControl where there is one.

// IKeyValueStorageFactory, IKeyValueStorageFactoryEx and IKeyValueStorageFileManager.
inline constexpr oxu::FactoryClass CLSID_KeyValueStorageFactory{0xFDFF45E2};
// IIndexedKeyValueStorageFactory, IKeyValueStorageFactoryConstruct and
// IKeyValueStorageFactorySettings.
inline constexpr oxu::FactoryClass CLSID_KeyValueStorageFactoryWithSettings{0xA126B8E4};
// The same, and each Create closes the root folder to everybody but the calling thread's user.
inline constexpr oxu::FactoryClass CLSID_SecuredKeyValueStorageFactoryWithSettings{0x10594D35};
// IKeyValueDataSourceFactory. Its sources take IKeyValueStorageFactory from the locator.
inline constexpr oxu::FactoryClass CLSID_KeyValueDataSourceFactory{0xF0E3A378};

using Bytes = oxu::byte_range_t;  // which hosts use
using Buffer = oxu::vector_t<std::uint8_t>;
// Names an entry for as long as it exists. Never 0.
using EntryId = std::int64_t;

// Goes in the order of the ids, which is that of adding. Stands before the first entry at first,
// and keeps its storage alive. It holds no lock between its operations: entries may come and go
// meanwhile.
struct IKeyValueStorageEnumerator : oxu::Interface<0xB95F8112> {
  // All three: eInvalidState where there is no current entry. The first two: eNotFound when it has
  // been deleted since.
  virtual oxu::result_t GetKey(Buffer* key) = 0;
  virtual oxu::result_t GetValue(Buffer* value) = 0;
  virtual oxu::result_t GetId(EntryId* id) = 0;
  // sFalse after the last entry.
  virtual oxu::result_t MoveNext() = 0;
  virtual oxu::result_t Reset() = 0;
};

// An entry that is not there is eNotFound, and the outputs stay as they were. An `id` that is not
// wanted may be null.
struct IKeyValueStorage : oxu::Interface<0x44722379> {
  // eAlreadyExists, with the id of that entry, when the key is there.
  virtual oxu::result_t Add(oxu::byte_range_t key, oxu::byte_range_t value, EntryId* id) = 0;
  virtual oxu::result_t Update(oxu::byte_range_t key, oxu::byte_range_t value) = 0;
  virtual oxu::result_t UpdateById(EntryId id, oxu::byte_range_t value) = 0;
  // Updates or adds.
  virtual oxu::result_t Set(oxu::byte_range_t key, oxu::byte_range_t value) = 0;
  virtual oxu::result_t Get(oxu::byte_range_t key, Buffer* value, EntryId* id) = 0;
  virtual oxu::result_t GetById(EntryId id, Buffer* key, Buffer* value) = 0;
  virtual oxu::result_t Delete(oxu::byte_range_t key) = 0;
  virtual oxu::result_t DeleteById(EntryId id) = 0;
  virtual oxu::result_t CreateEnumerator(IKeyValueStorageEnumerator** out) = 0;
  // Gives unused space back to the file system. Fails inside a transaction.
  virtual oxu::result_t Compact() = 0;
  virtual oxu::result_t Clear() = 0;
};

// Every storage has it. A transaction belongs to the storage, not to a thread: whatever is done
// with the storage meanwhile is a part of it. Transactions don't nest.
//
// When somebody else has changed the file since the transaction read from it, its first change
// fails with eUnspecified: roll back and repeat the whole of it.
//
// A full disk may undo a transaction before its end. Further changes then answer eInvalidState
// until it has been rolled back, and committing it fails.
struct IKeyValueStorageTransaction : oxu::Interface<0x8D5109F6> {
  virtual oxu::result_t BeginTransaction() = 0;
  // When it fails, the transaction has been rolled back.
  virtual oxu::result_t CommitTransaction() = 0;
  virtual oxu::result_t RollbackTransaction() = 0;
};

struct IKeyValueStorageFactory : oxu::Interface<0x1C0E6B36> {
  // Opens or creates the file; its folder must exist.
  virtual oxu::result_t Create(const oxu::wstring_t& path, IKeyValueStorage** out) = 0;
  // A copy of the file, of which nothing is written back. The file is put into read-only mode when
  // that can be done.
  virtual oxu::result_t CreateInMemory(const oxu::wstring_t& base_path, IKeyValueStorage** out) = 0;
};

struct IKeyValueStorageFactoryEx : oxu::Interface<0xD57325FF> {
  enum Flags : std::uint32_t {
    kInMemory = 1,
    // The "-wal" and "-shm" files stay when the storage is closed, so that it can be read by those
    // who may not create them.
    kPersistentWal = 2,
  };
  virtual oxu::result_t Create(const oxu::wstring_t& path, std::uint32_t flags,
                               IKeyValueStorage** out) = 0;
};

struct IKeyValueStorageFileManager : oxu::Interface<0x1D1C5076> {
  // eNotFound when there is no such file, eSharingViolation while somebody has it open.
  virtual oxu::result_t Delete(const oxu::wstring_t& path) = 0;
  // In read-only mode the file has no write-ahead log and can be read from a read-only place.
  virtual oxu::result_t SetReadOnlyMode(const oxu::wstring_t& path, bool read_only) = 0;
  virtual oxu::result_t GetReadOnlyMode(const oxu::wstring_t& path, bool* read_only) = 0;
};

struct IndexedKeyValueStorageFactorySettings {
  oxu::wstring_t storagesRootPath;  // empty: the current folder
};
OXU_RECORD(IndexedKeyValueStorageFactorySettings, 0xDEB7D7A0, storagesRootPath);

// Storages by name: the file is the name with ".kvdb" in the root folder. A name that would lead
// out of it is eInvalidArgument.
struct IIndexedKeyValueStorageFactory : oxu::Interface<0x5B27B9C0> {
  // Creates the root folder when it is missing.
  virtual oxu::result_t Create(const oxu::wstring_t& name, IKeyValueStorage** out) = 0;
  // Answers as IKeyValueStorageFileManager::Delete does.
  virtual oxu::result_t Delete(const oxu::wstring_t& name) = 0;
};

struct IKeyValueStorageFactoryConstruct : oxu::Interface<0xB548F4D8> {
  virtual oxu::result_t Construct(const IndexedKeyValueStorageFactorySettings& settings) = 0;
};

struct IKeyValueStorageFactorySettings : oxu::Interface<0xECADE765> {
  // Storages that exist keep their files.
  virtual oxu::result_t SetSettings(const IndexedKeyValueStorageFactorySettings& settings) = 0;
  virtual oxu::result_t GetSettings(IndexedKeyValueStorageFactorySettings* settings) = 0;
};

// A storage that is opened when it is needed.
struct IKeyValueDataSource : oxu::Interface<0x74DE50CC> {
  virtual oxu::result_t CreateStorage(IKeyValueStorage** out) = 0;
};

struct IKeyValueDataSourceFactory : oxu::Interface<0xE1202C9E> {
  enum Flags : std::uint32_t {
    kInMemory = 1,
    // Unless it is in memory, the storage is made by the factory with kSecuredFactoryKey.
    kSecured = 2,
  };
  static constexpr std::uint32_t kSecuredFactoryKey = 0x10594D35;

  virtual oxu::result_t CreateDataSource(const oxu::wstring_t& name, std::uint32_t flags,
                                         IKeyValueDataSource** out) = 0;
};

}  // namespace data_storage
