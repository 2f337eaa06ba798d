// Reading, writing and repairing one shared file.
//
// Neither the file nor its backup is ever changed in place: new contents are written beside them,
// flushed and renamed. Every change, a repair too, is made under the lock; readers take none.
#pragma once

#include <memory>
#include <optional>

#include <oxu/filesystem_services/shared_file.h>

#include "filesystem_services/shared_file/lock_file.h"
#include "filesystem_services/shared_file/monitor_holder.h"
#include "filesystem_services/shared_file/versioned_contents.h"
#include "oxu/runtime/object/object.h"

namespace oxu {

class SharedFileAccessor : public ObjectBase, public Implements<ISharedFileAccessor> {
 public:
  SharedFileAccessor(IServiceLocator* locator, wstring_view_t path,
                     std::uint32_t broken_lock_threshold, std::shared_ptr<MonitorHolder> monitor);

  result_t GetPath(wstring_t* path) override;
  result_t Read(vector_t<std::uint8_t>* payload, std::uint32_t* version) override;
  result_t Write(byte_range_t payload, std::uint32_t expected_version) override;
  result_t Subscribe(ISharedFileSubscriber* subscriber) override;
  result_t Unsubscribe(ISharedFileSubscriber* subscriber) override;

 private:
  // Takes over the lock of a writer who died, and puts right what he left. sOk when there is no
  // lock file or `lock` now holds it, eLocked when its writer may be alive.
  result_t CheckBrokenLock(const SharedFolder& folder, LockFile& lock);
  result_t RepairAfterDeadWriter(const SharedFolder& folder);

  // Stores valid contents, and sFalse for damaged ones, whose file is then `*source`.
  result_t ReadFileOrBackup(const SharedFolder& folder, std::optional<VersionedContents>& contents,
                            const wstring_t** source);
  // Under the lock. Stores valid contents, or deletes the damage and answers ePathNotFound.
  result_t Restore(const SharedFolder& folder, const wstring_t& damaged,
                   std::optional<VersionedContents>& contents);

  // Under the lock. Raises unless the file has that version.
  void CheckVersionAndBackUp(const SharedFolder& folder, const filesystem::File& file,
                             std::uint32_t expected_version);

  result_t GetLastWriteTime(const SharedFolder& folder, const wstring_t& path,
                            std::uint64_t* time) const;
  ObjectPtr<ISharedFilesMonitor> GetMonitor();

  const wstring_t path_;
  const wstring_t lock_path_;
  const wstring_t backup_path_;
  const std::uint32_t broken_lock_threshold_;  // milliseconds
  const std::shared_ptr<MonitorHolder> monitor_;
};

}  // namespace oxu
