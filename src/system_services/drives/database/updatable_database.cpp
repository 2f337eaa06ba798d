#include "system_services/drives/database/updatable_database.h"

#include <algorithm>

#include <oxu/runtime/exception.h>

#include "oxu/runtime/file/attributes.h"
#include "system_services/drives/pages/drive_trace.h"

namespace oxu::drives {
namespace {

constexpr char16_t kUpdateCategory[] = u"QMRT";
constexpr char16_t kDatabaseName[] = u"drives.db";

template <class Named>
const Named* FindByName(const vector_t<Named>& all, wstring_view_t name) {
  const auto found = std::ranges::find_if(all, [&](const Named& one) { return one.name == name; });
  return found == all.end() ? nullptr : found;
}

}  // namespace

UpdatableDatabase::UpdatableDatabase(TracerRef tracer, IEnvironment& environment)
    : tracer_(tracer), current_(std::make_unique<Slot>(tracer)) {
  if (const result_t result = rwLockDb_.Init(); Failed(result)) {
    DriveTrace(tracer_, kTraceError) << "Create rwLockDb failed: " << ResultCodeWithText{result};
    ThrowIfFailed(result);
  }
  if (UseNonUpdatableDatabase(environment)) return;
  ThrowIfFailed(environment.Expand(u"%BaseFolder%/", &folder_));
  RemoveTempDatabases(folder_);
  if (Failed(CopyDatabase(current_))) DriveTrace(tracer_, kTraceWarning) << "Run without dataBase";
}

bool UpdatableDatabase::UseNonUpdatableDatabase(IEnvironment& environment) {
  if (Failed(environment.Expand(u"%Data%/", &folder_))) return false;
  if (filesystem::IsExists(folder_ + kDatabaseName) != sOk) return false;
  DriveTrace(tracer_, kTraceDebug) << "Trying to use non-updatable DB in dir: " << folder_;
  RemoveTempDatabases(folder_);
  if (Failed(CopyDatabase(current_))) return false;
  DriveTrace(tracer_, kTraceWarning) << "Non-updatable DB is used: " << current_->copy.path();
  return true;
}

result_t UpdatableDatabase::CopyDatabase(std::unique_ptr<Slot>& slot) const {
  auto made = std::make_unique<Slot>(tracer_);
  if (const result_t result = made->copy.Make(folder_, kDatabaseName, tracer_); Failed(result)) {
    return result;
  }
  if (const result_t result = made->database.Open(made->copy.path()); Failed(result)) {
    DriveTrace(tracer_, kTraceError) << "Init dataBase failed: " << ResultCodeWithText{result};
    return result;
  }
  slot = std::move(made);
  return sOk;
}

result_t UpdatableDatabase::VerifyUpdate(const vector_t<UpdatedCategory>& categories) {
  DriveTrace(tracer_, kTraceInfo) << "VerifyUpdate";
  const std::lock_guard lock(update_mutex_);
  verified_.reset();
  const UpdatedCategory* const category = FindByName(categories, kUpdateCategory);
  if (!category) {
    DriveTrace(tracer_, kTraceInfo) << "Category " << kUpdateCategory << " was not found!!!";
    return eNotFound;
  }
  if (!FindByName(category->entries, kDatabaseName)) {
    DriveTrace(tracer_, kTraceInfo) << "Config was not found " << kDatabaseName;
    return sOk;
  }
  DriveTrace(tracer_, kTraceInfo) << "Got updated " << kDatabaseName;
  return CopyDatabase(verified_);
}

void UpdatableDatabase::HandleUpdate() {
  DriveTrace(tracer_, kTraceInfo) << "HandleUpdate";
  const std::lock_guard lock(update_mutex_);
  if (!verified_) return;
  const ExclusiveLockGuard no_readers(rwLockDb_);
  current_ = std::move(verified_);
}

void UpdatableDatabase::RollbackUpdate() {
  DriveTrace(tracer_, kTraceInfo) << "RollbackUpdate";
  const std::lock_guard lock(update_mutex_);
  if (verified_) DriveTrace(tracer_, kTraceWarning) << "Do not use new database";
  verified_.reset();
}

}  // namespace oxu::drives
