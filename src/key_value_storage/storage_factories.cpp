#include "key_value_storage/storage_factories.h"

#include <algorithm>
#include <string>

#include "key_value_storage/sqlite_key_value_storage.h"
#include "oxu/runtime/file/attributes.h"
#include "oxu/runtime/file/directory.h"
#include "oxu/runtime/file/path.h"
#include "platform/files/private_folder.h"
#include "sqlite_loader/database_files.h"

namespace data_storage {
namespace {

class SystemErrorWithLastError : public ResultCodeException {
 public:
  explicit SystemErrorWithLastError(platform::Error error,
                                    SourcePosition at = SourcePosition::Here())
      : ResultCodeException(Win32ErrorToResult(error), at), error_(error) {
    SetProperty("os.result", std::uint32_t{error});
  }

  wstring_t GetDescription() const override {
    wstring_t description = ResultCodeException::GetDescription();
    description.append(text::ToWide(" (sys error: " + std::to_string(error_) + ")"));
    return description;
  }

 private:
  std::uint32_t error_;
};

void ApplyFolderAcl(const wstring_t& folder) {
  if (const platform::Error error = platform::MakeFolderPrivate(folder)) {
    throw SystemErrorWithLastError(error);
  }
}

bool StaysInsideFolder(std::u16string_view name) {
  if (name.find(u'\0') != name.npos) return false;
  for (std::size_t begin = 0; begin < name.size();) {
    const std::size_t end = std::min(name.find_first_of(u"/\\", begin), name.size());
    if (name.substr(begin, end - begin) == u"..") return false;
    begin = end + 1;
  }
  return true;
}

ObjectPtr<SqliteKeyValueStorage> NewStorage(IServiceLocator* locator) {
  ObjectPtr<SqliteKeyValueStorage> storage;
  const result_t result = Object<SqliteKeyValueStorage>::CreateInstance(locator, storage);
  if (Failed(result)) ThrowCheckResultFailed(result);
  return storage;
}

void OpenStorage(IServiceLocator* locator, ITracer* tracer, const wstring_t& path,
                 bool persistent_wal, IKeyValueStorage** out) {
  ObjectPtr<SqliteKeyValueStorage> storage = NewStorage(locator);
  storage->Init(path, persistent_wal);
  *out = storage.relinquish();
  Trace(tracer, kTraceInfo) << kTag << "Create succeeded for \"" << path << '"';
}

result_t DeleteStorage(ITracer* tracer, const wstring_t& path) {
  const result_t result = sqlite_loader::DatabaseClaim(path).Delete();
  if (result == eFileNotFound || result == ePathNotFound) {
    Trace(tracer, kTraceInfo) << kTag << "Delete failed for \"" << path << "\", not found";
    return eNotFound;
  }
  if (Failed(result)) ThrowCheckResultFailed(result);
  Trace(tracer, kTraceInfo) << kTag << "Delete succeeded for \"" << path << '"';
  return sOk;
}

}  // namespace

result_t KeyValueStorageFactory::Create(const wstring_t& path, IKeyValueStorage** out) {
  return Create(path, 0, out);
}

result_t KeyValueStorageFactory::Create(const wstring_t& path, std::uint32_t flags,
                                        IKeyValueStorage** out) {
  if (flags & kInMemory) return CreateInMemory(path, out);
  const bool persistent_wal = flags & kPersistentWal;
  Trace(tracer(), kTraceNotable) << kTag << "Creating storage \"" << path << '"'
                                 << (persistent_wal ? " with persistent WAL" : "");
  return Guarded(tracer(), kTag,
                 [&] { OpenStorage(GetServiceLocator(), tracer(), path, persistent_wal, out); });
}

result_t KeyValueStorageFactory::CreateInMemory(const wstring_t& base_path,
                                                IKeyValueStorage** out) {
  Trace(tracer(), kTraceNotable) << kTag << "Creating storage in memory based on \"" << base_path
                                 << '"';
  return Guarded(tracer(), kTag, [&] {
    ObjectPtr<SqliteKeyValueStorage> storage = NewStorage(GetServiceLocator());
    storage->InitInMemory(base_path);
    *out = storage.relinquish();
    Trace(tracer(), kTraceInfo) << kTag << "Create in memory succeeded for base \"" << base_path
                                << '"';
  });
}

result_t KeyValueStorageFactory::Delete(const wstring_t& path) {
  Trace(tracer(), kTraceNotable) << kTag << "Deleting storage \"" << path << '"';
  return Guarded(tracer(), kTag, [&] { return DeleteStorage(tracer(), path); });
}

result_t KeyValueStorageFactory::SetReadOnlyMode(const wstring_t& path, bool read_only) {
  Trace(tracer(), kTraceNotable) << kTag << "Changing journal mode for storage \"" << path << '"';
  return Guarded(tracer(), kTag, [&] {
    SqliteKeyValueStorage::SetReadOnlyMode(tracer(), path, read_only);
    Trace(tracer(), kTraceInfo) << kTag << "Journal mode has been changed for \"" << path << '"';
  });
}

result_t KeyValueStorageFactory::GetReadOnlyMode(const wstring_t& path, bool* read_only) {
  Trace(tracer(), kTraceNotable) << kTag << "Getting journal mode for storage \"" << path << '"';
  return Guarded(tracer(), kTag, [&] {
    *read_only = SqliteKeyValueStorage::GetReadOnlyMode(tracer(), path);
    Trace(tracer(), kTraceInfo) << kTag << "Current mode for \"" << path << "\" is "
                                << (*read_only ? "" : "not ") << "read-only";
  });
}

result_t KeyValueStorageFactoryWithSettings::Create(const wstring_t& name, IKeyValueStorage** out) {
  Trace(tracer(), kTraceNotable) << kTag << "Creating storage \"" << name << '"';
  return Guarded(tracer(), kTag, [&] {
    OpenStorage(GetServiceLocator(), tracer(), BuildStoragePath(name, true), false, out);
  });
}

result_t KeyValueStorageFactoryWithSettings::Delete(const wstring_t& name) {
  Trace(tracer(), kTraceNotable) << kTag << "Deleting storage \"" << name << '"';
  return Guarded(tracer(), kTag,
                 [&] { return DeleteStorage(tracer(), BuildStoragePath(name, false)); });
}

result_t KeyValueStorageFactoryWithSettings::Construct(
    const IndexedKeyValueStorageFactorySettings& settings) {
  return TakeSettings("Construct", settings);
}

result_t KeyValueStorageFactoryWithSettings::SetSettings(
    const IndexedKeyValueStorageFactorySettings& settings) {
  return TakeSettings("SetSettings", settings);
}

result_t KeyValueStorageFactoryWithSettings::TakeSettings(
    const char* operation, const IndexedKeyValueStorageFactorySettings& settings) {
  Trace(tracer(), kTraceDebug) << kTag
                               << "data_storage::KeyValueStorageFactoryWithSettings::" << operation
                               << ": " << settings.storagesRootPath;
  const std::lock_guard lock(lock_);
  return Guarded(tracer(), kTag, [&] { settings_ = settings; });
}

result_t KeyValueStorageFactoryWithSettings::GetSettings(
    IndexedKeyValueStorageFactorySettings* settings) {
  const std::lock_guard lock(lock_);
  return Guarded(tracer(), kTag, [&] { *settings = settings_; });
}

wstring_t KeyValueStorageFactoryWithSettings::BuildStoragePath(const wstring_t& name,
                                                               bool prepare_root) {
  if (!StaysInsideFolder(name)) {
    throw InvalidArgumentException("The storage's name leads out of the root folder");
  }
  const std::lock_guard lock(lock_);
  wstring_t path = settings_.storagesRootPath;
  if (prepare_root) PrepareRoot(path);
  filesystem::AppendPath(path, sqlite_loader::WithSuffix(name, u".kvdb"));
  return path;
}

void KeyValueStorageFactoryWithSettings::PrepareRoot(const wstring_t& root) {
  if (root.empty() || filesystem::IsExists(root) != sFalse) return;
  if (const result_t result = filesystem::CreateDirectories(root); Failed(result)) {
    ThrowCheckResultFailedWithMessage(result, root);
  }
}

void SecuredKeyValueStorageFactoryWithSettings::PrepareRoot(const wstring_t& root) {
  KeyValueStorageFactoryWithSettings::PrepareRoot(root);
  ApplyFolderAcl(root);
}

}  // namespace data_storage
