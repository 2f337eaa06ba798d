// The object of CLSID_DriveInformation.
#pragma once

#include <oxu/system_services/drives/drive_database.h>
#include <oxu/system_services/drives/drive_information.h>

#include "oxu/runtime/object/object.h"
#include "oxu/runtime/sync/teardown.h"
#include "system_services/drives/service/connect_events.h"
#include "system_services/drives/service/request_queue.h"

namespace oxu::drives {

// Several threads may be inside one object at a time: the callers' own, and those of the pool, on
// which the asynchronous requests call the same private methods. Whatever is added to the members
// has to allow for that.
class DriveInformationService
    : public ObjectBase,
      public ImplementsNulling<IDriveInformation, IDriveSmartInformation, IVolumeInformation,
                               IDriveConnectEventsSubscription, IUpdateHandler>,
      public ThreadOwner {
 public:
  // Raises when the environment is not available, or when the system interface is neither offered
  // by the locator nor can be created.
  explicit DriveInformationService(IServiceLocator* locator);

  result_t GetAllDrives(vector_t<string_t>* descriptors) override;
  result_t GetDriveInformation(const string_t& descriptor, DriveInformation* drive) override;
  result_t GetAllDrivesAsync(IGetAllDrivesCallback* callback, ITaskHandle** handle) override;
  result_t GetDriveInformationAsync(const string_t& descriptor, IDriveInformationCallback* callback,
                                    ITaskHandle** handle) override;

  // Health has no direct counterpart, unlike the drives and volumes; it is read on the pool only.
  result_t GetSmartInformationAsync(const string_t& descriptor, ISmartInformationCallback* callback,
                                    ITaskHandle** handle) override;

  result_t GetAllVolumes(vector_t<SystemVolumeRecord>* volumes) override;
  result_t GetAllVolumesAsync(IVolumesCallback* callback, ITaskHandle** handle) override;

  result_t Subscribe(IDriveConnectEventsSink* sink) override;
  result_t Unsubscribe(IDriveConnectEventsSink* sink) override;

  result_t VerifyUpdate(const vector_t<UpdatedCategory>& categories) override;
  result_t HandleUpdate() override;
  result_t RollbackUpdate() override;

 private:
  // Has `read(record, cancellation)` run on the pool, and tells the callback of its outcome.
  template <class Record, class Read>
  result_t Queue(const char* operation, IDriveCallback<Record>* callback, ITaskHandle** handle,
                 Read read);
  // Traces a null callback under the operation's name and returns false.
  bool HasCallback(const char* operation, const IObject* callback) const;
  std::optional<DriveRecord> FindCached(const char* operation, const string_t& descriptor) const;

  // A null `cancellation` stands for a call that can't be interrupted.
  result_t DescribeDrive(const string_t& descriptor, DriveInformation& drive,
                         ISystemDriveCancellation* cancellation);
  // Works on its own copy of the record, so the health found is not written back to the cache.
  result_t ReadHealth(DriveRecord record, SmartInformation& smart,
                      ISystemDriveCancellation* cancellation);
  result_t GetAllVolumesInner(vector_t<SystemVolumeRecord>& volumes,
                              ISystemDriveCancellation* cancellation);

  // Stays first: the cache's collector and the queue are given references to this object, and
  // members are destroyed in reverse order.
  const ObjectPtr<ISystemDriveInformation> system_;
  UpdatableDatabase database_;
  const StatisticsReporter statistics_;
  // Holds a collector that refers to the three members above, so it must be declared after them.
  DriveCache cache_;
  // These two have threads at work in the others, and so end first.
  RequestQueue requests_;
  DriveConnectEvents events_;
};

}  // namespace oxu::drives
