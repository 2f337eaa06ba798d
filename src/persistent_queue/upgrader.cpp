#include "persistent_queue/upgrader.h"

#include <oxu/persistent_queue/upgrade.h>

#include "oxu/runtime/file/attributes.h"
#include "persistent_queue/sqlite_factory.h"
#include "sqlite_loader/database_files.h"

namespace persistent_queue {
namespace {

using namespace oxu;

constexpr std::string_view kStorageName = "persistent_queue.QueueFactory";
constexpr char kPathKey[] = "persistent_queue.QueueFactory.DbFilePath";  // UTF-8

result_t GetOwnStorage(IUpgradeStorage* parent, ObjectPtr<IUpgradeStorage>& storage) {
  if (!parent) return eInvalidArgument;
  const result_t result =
      parent->GetStorage(kStorageName.data(), kStorageName.size(), storage.Ref());
  return Succeeded(result) && !storage ? eNotFound : result;
}

class FileImportTransaction : public Implements<IUpgradeTransaction> {
 public:
  FileImportTransaction(ObjectPtr<ITracer> tracer, string_t from, string_t to)
      : tracer_(std::move(tracer)), from_(std::move(from)), to_(std::move(to)) {}

  result_t Commit() override {
    return Guarded(tracer_, kFailed, [&] { return Import(); });
  }

 private:
  static constexpr char kFailed[] =
      "PersistentQueueUpgrader::FileImportTransaction\tCommit() FAIL: ";
  static constexpr duration_t kWait = 1'000;

  result_t Import() const {
    if (from_.empty() || to_.empty()) {
      Trace(tracer_, kTraceError) << kFailed << "m_from=" << from_ << "\n m_to=" << to_;
      return sFalse;
    }
    if (from_ == to_) return sOk;
    const wstring_t from = text::ToWide(from_);
    if (const result_t result = filesystem::IsExists(from); result != sOk) {
      Trace(tracer_, kTraceError) << kFailed << "oxu::filesystem::IsExists != oxu::sOk:" << from_
                                  << "\n result:" << ResultCodeWithText{result};
      return result;
    }
    const result_t result = sqlite_loader::ReplaceDatabase(text::ToWide(to_), from, kWait);
    if (Failed(result)) {
      Trace(tracer_, kTraceError) << kFailed << "oxu::filesystem::CopyFile:" << to_
                                  << "\n result:" << ResultCodeWithText{result};
    }
    return result;
  }

  const ObjectPtr<ITracer> tracer_;
  const string_t from_;
  const string_t to_;
};

class PersistentQueueUpgrader : public Implements<IComponentUpgrader> {
 public:
  explicit PersistentQueueUpgrader(const ConstructionContext& context)
      : locator_(context.locator), tracer_(GetTracer(context)) {}

  void SaveDbFilePath(IUpgradeStorage* transitional_storage) override {
    Guarded(tracer_, kFailed, [&] {
      ObjectPtr<IUpgradeStorage> storage;
      if (!Check(GetOwnStorage(transitional_storage, storage), "transitionalStorage.GetStorage")) {
        return;
      }
      const string_t path = CurrentPath();
      const auto* const bytes = reinterpret_cast<const std::uint8_t*>(path.data());
      if (Check(storage->SetValue(kPathKey, {bytes, bytes + path.size()}), "storage->SetValue")) {
        storage->Flush();
      }
    });
  }

  result_t CreateImportTransaction(IUpgradeStorage* data_store,
                                   IUpgradeTransaction** out) override {
    return Guarded(tracer_, kFailed, [&] {
      *out = Object<FileImportTransaction>::New(tracer_, RecordedPath(data_store), CurrentPath())
                 .relinquish();
    });
  }

  result_t CopyDbFilePath(IUpgradeStorage* source, IUpgradeStorage* target) override {
    ObjectPtr<IUpgradeStorage> from, to;
    if (Failed(GetOwnStorage(source, from))) return sFalse;
    if (const result_t result = GetOwnStorage(target, to); Failed(result)) return result;
    vector_t<std::uint8_t> path;
    if (Failed(from->GetValue(kPathKey, &path))) return sFalse;
    const result_t result = to->SetValue(kPathKey, path);
    return Failed(result) ? result : sOk;
  }

 private:
  static constexpr char kFailed[] = "PersistentQueueUpgrader\tFAIL ";

  bool Check(result_t result, const char* call) const {
    if (Failed(result)) {
      Trace(tracer_, kTraceError) << kFailed << call << ": " << ResultCodeWithText{result};
    }
    return Succeeded(result);
  }

  string_t CurrentPath() const {
    return text::ToUtf8(SqliteFactory::GetDatabasePath(locator_.get()));
  }

  // Empty when there is none.
  string_t RecordedPath(IUpgradeStorage* data_store) const {
    ObjectPtr<IUpgradeStorage> storage;
    vector_t<std::uint8_t> path;
    if (!Check(GetOwnStorage(data_store, storage), "dataStore.GetStorage") ||
        !Check(storage->GetValue(kPathKey, &path), "storage->GetValue")) {
      return {};
    }
    return string_t(string_view_t(reinterpret_cast<const char*>(path.data()), path.size()));
  }

  const ObjectPtr<IServiceLocator> locator_;
  const ObjectPtr<ITracer> tracer_;
};

}  // namespace

IObject* CreatePersistentQueueUpgrader(const ConstructionContext& context) {
  return Object<PersistentQueueUpgrader>::New(context).relinquish();
}

}  // namespace persistent_queue
