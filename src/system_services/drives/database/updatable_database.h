// The drive database that is in use, and the one that an update has brought.
#pragma once

#include <memory>
#include <mutex>

#include <oxu/runtime/host_services.h>
#include <oxu/system_services/drives/drive_database.h>

#include "oxu/runtime/sync/read_write_lock.h"
#include "system_services/drives/database/database_copy.h"
#include "system_services/drives/database/drive_database.h"

namespace oxu::drives {

class UpdatableDatabase {
 public:
  // Does without a database when there is no sound one. Raises when it can't tell where to look.
  UpdatableDatabase(TracerRef tracer, IEnvironment& environment);

  // Answers `look_up(database)`, during which the database stays the same. It may be a closed one.
  template <class LookUp>
  result_t Read(LookUp look_up) {
    const SharedLockGuard guard(rwLockDb_);
    return look_up(std::as_const(current_->database));
  }

  // Those of IUpdateHandler.
  result_t VerifyUpdate(const vector_t<UpdatedCategory>& categories);
  void HandleUpdate();
  void RollbackUpdate();

 private:
  struct Slot {
    explicit Slot(TracerRef tracer) : database(tracer) {}

    DatabaseCopy copy;
    DriveDatabase database;  // is closed before its file goes
  };

  bool UseNonUpdatableDatabase(IEnvironment& environment);
  // From the folder in use. A failure leaves `slot` as it was.
  result_t CopyDatabase(std::unique_ptr<Slot>& slot) const;

  const TracerRef tracer_;
  wstring_t folder_;
  ReadWriteLock rwLockDb_;
  std::unique_ptr<Slot> current_;  // never null

  std::mutex update_mutex_;
  std::unique_ptr<Slot> verified_;
};

}  // namespace oxu::drives
