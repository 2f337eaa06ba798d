/*
 * Answers questions about drives, their health and their volumes, either directly or through
 * callbacks. An asynchronous request goes through Queue, which wraps the reading in a task for the
 * request queue; the outcome then reaches the callback from a pool thread. Drives are named by
 * descriptor and looked up in the cache, and the cached record is what the system interface is
 * given to reach the drive. Reading the health of a fixed drive also feeds the statistics. The
 * work runs inside Guarded, so that callers get a result code.
 */
#include "system_services/drives/service/drive_information_service.h"

#include "system_services/drives/pages/drive_trace.h"
#include "system_services/drives/service/smart_request.h"
#include "system_services/drives/system/system_drive_information.h"

namespace oxu::drives {
namespace {

// Traces before raising, because the exception carries only the code and not which service was
// missing.
void Require(TracerRef tracer, result_t result, const char* failure) {
  if (Succeeded(result)) return;
  DriveTrace(tracer, kTraceError) << failure << ": " << ResultCodeWithText{result};
  ThrowIfFailed(result);
}

// The host's own implementation is preferred, and one is created here only when the locator has
// none. If that fails too, this raises and the service is not constructed.
ObjectPtr<ISystemDriveInformation> SystemDrivesOf(IServiceLocator* locator, TracerRef tracer) {
  ObjectPtr<ISystemDriveInformation> of_host;
  if (Succeeded(GetInterface(locator, of_host))) return of_host;
  ObjectPtr<SystemDriveInformation> own;
  Require(tracer, Object<SystemDriveInformation>::CreateInstance(locator, own),
          "Create ISystemDriveInformation failed");
  return own;
}

ObjectPtr<IEnvironment> EnvironmentOf(IServiceLocator* locator, TracerRef tracer) {
  ObjectPtr<IEnvironment> environment;
  Require(tracer, GetInterface(locator, environment), "IEnvironment is not available");
  return environment;
}

// Called once the partitions have been asked for, so that the trace shows what the caller is about
// to get.
void TraceDrive(TracerRef tracer, const DriveRecord& record, const DriveInformation& drive) {
  const auto line = [tracer](const char* name, const auto& value) {
    DriveTrace(tracer, kTraceInfo) << name << ": " << value;
  };
  line("DriveInformation by descriptor", record.descriptor);
  line("devicePath", record.system.path);
  line("deviceModel", drive.model);
  line("serialNumber", drive.serial);
  line("firmwareVersion", drive.firmware);
  line("type", drive.driveType);
  line("userCapacity", drive.size);
  for (const string_t& partition : drive.partitions) line("partition Id", partition);
  line("driveInterface", drive.driveInterface);
}

void TraceVolume(TracerRef tracer, const SystemVolumeRecord& volume) {
  const auto line = [tracer](const char* name, const auto& value) {
    DriveTrace(tracer, kTraceInfo) << name << ": " << value;
  };
  line("volumeLabel", volume.label);
  line("volumeFlags", volume.flags);
  for (const wstring_t& point : volume.mountPoints) line("\tmountPoint", point);
  for (const string_t& name : volume.volumeNames) line("\tbackingStore", name);
}

}  // namespace

// Members are built in the order of their declaration, not of this list. The collector inside the
// cache keeps references to the system interface, the database and the statistics, so these three
// have to exist before it; the queue and the events come last, as they work with the others.
DriveInformationService::DriveInformationService(IServiceLocator* locator)
    : ObjectBase(locator),
      system_(SystemDrivesOf(locator, tracer())),
      database_(tracer(), *EnvironmentOf(locator, tracer())),
      statistics_(locator, tracer()),
      cache_(tracer(), DriveCollector(tracer(), *system_, database_, statistics_)),
      requests_(locator, tracer(), *system_),
      events_(locator, tracer(), cache_) {}

// Record is deduced from the callback's type, so the callback decides what `read` has to fill. A
// null callback is refused here with eInvalidArgument and nothing is queued. Otherwise the
// returned result tells only whether the request was queued; the outcome of the reading goes to
// the callback.
template <class Record, class Read>
result_t DriveInformationService::Queue(const char* operation, IDriveCallback<Record>* callback,
                                        ITaskHandle** handle, Read read) {
  if (!HasCallback(operation, callback)) return eInvalidArgument;
  // The task holds its own reference to the callback, since the caller may release his before a
  // pool thread gets to the request. It holds `this` as a plain pointer, which is why the queue
  // has to finish before the service's other members go.
  return requests_.Add(
      [this, read = std::move(read),
       kept = ObjectPtr<IDriveCallback<Record>>(callback)](ISystemDriveCancellation* cancellation) {
        // Lives on the pool thread's stack, so the pointer given to OnResult is good only during
        // that call.
        Record record;
        // This inner Guarded turns an exception from the reading into a result, so that the
        // callback still hears of it. Without it the exception would pass over OnResult and the
        // requester would wait in vain.
        const result_t result =
            Guarded(tracer(), kDriveTag, [&] { return read(record, cancellation); });
        // Called on failure as well, with whatever the record holds by then; the callback has to
        // look at the result first.
        kept->OnResult(result, &record);
      },
      handle);
}

bool DriveInformationService::HasCallback(const char* operation, const IObject* callback) const {
  if (!callback) DriveTrace(tracer(), kTraceError) << operation << " failed: callback is null";
  return callback != nullptr;
}

// Gives a copy of the cached record, which the caller may change or carry to another thread. The
// operation's name serves only the trace.
std::optional<DriveRecord> DriveInformationService::FindCached(const char* operation,
                                                               const string_t& descriptor) const {
  std::optional<DriveRecord> record = cache_.Find(descriptor);
  if (!record) {
    DriveTrace(tracer(), kTraceError)
        << operation << " failed: Not found drive by descriptor: " << descriptor;
  }
  return record;
}

result_t DriveInformationService::GetAllDrives(vector_t<string_t>* descriptors) {
  DriveTrace(tracer(), kTraceInfo) << "GetAllDrives";
  return Guarded(tracer(), kDriveTag, [&] { return cache_.ListDrives(*descriptors); });
}

// The cancellation object is ignored here: listing cannot be interrupted through it once it has
// begun.
result_t DriveInformationService::GetAllDrivesAsync(IGetAllDrivesCallback* callback,
                                                    ITaskHandle** handle) {
  return Guarded(tracer(), kDriveTag, [&] {
    return Queue("GetAllDrivesAsync", callback, handle,
                 [this](auto& descriptors, auto*) { return GetAllDrives(&descriptors); });
  });
}

result_t DriveInformationService::GetDriveInformation(const string_t& descriptor,
                                                      DriveInformation* drive) {
  return Guarded(tracer(), kDriveTag, [&] { return DescribeDrive(descriptor, *drive, nullptr); });
}

// The lookup happens on the pool thread. For an unknown descriptor this call therefore succeeds,
// and eNotFound arrives through the callback. The descriptor is captured by value because the
// caller's string may be gone by then.
result_t DriveInformationService::GetDriveInformationAsync(const string_t& descriptor,
                                                           IDriveInformationCallback* callback,
                                                           ITaskHandle** handle) {
  return Guarded(tracer(), kDriveTag, [&] {
    return Queue("GetDriveInformationAsync", callback, handle,
                 [this, descriptor](auto& drive, auto* cancellation) {
                   return DescribeDrive(descriptor, drive, cancellation);
                 });
  });
}

// Shared by the direct call, which passes no cancellation, and the asynchronous one. An unknown
// descriptor leaves `drive` untouched.
result_t DriveInformationService::DescribeDrive(const string_t& descriptor, DriveInformation& drive,
                                                ISystemDriveCancellation* cancellation) {
  DriveTrace(tracer(), kTraceInfo) << "GetDriveInformation for drive descriptor: " << descriptor;
  const std::optional<DriveRecord> record = FindCached("GetDriveInformation", descriptor);
  if (!record) return eNotFound;

  const DriveData& data = record->data;
  // The values go by position and must follow the order of DriveInformation's fields. The empty
  // braces clear the partitions, which are filled in next.
  drive = {data.model, data.serial, data.firmware,    data.driveType,
           data.size,  {},          record->interface};
  const result_t result =
      system_->GetDrivePartitions(record->system, &drive.partitions, cancellation);
  if (Failed(result)) {
    DriveTrace(tracer(), kTraceError)
        << "GetDrivePartitions for devicePath: " << record->system.path
        << " failed: " << ResultCodeWithText{result};
  }
  TraceDrive(tracer(), *record, drive);
  // Partitions are an extra: when they can't be read, the model, serial number and the rest are
  // still worth having, so the failure is only traced. Cancellation is the exception, since the
  // requester has to learn that the answer was cut short.
  return result == eCancelled ? result : sOk;
}

// Unlike GetDriveInformationAsync, this looks the drive up before queueing. An unknown descriptor
// gives eNotFound from the call itself, and the callback is never called.
result_t DriveInformationService::GetSmartInformationAsync(const string_t& descriptor,
                                                           ISmartInformationCallback* callback,
                                                           ITaskHandle** handle) {
  constexpr const char* kOperation = "GetSmartInformationAsync";
  DriveTrace(tracer(), kTraceInfo) << kOperation << " for drive descriptor: " << descriptor;
  // Queue makes the same check, but only after the lookup; checking first lets a null callback
  // give eInvalidArgument even when the descriptor is unknown too.
  if (!HasCallback(kOperation, callback)) return eInvalidArgument;
  return Guarded(tracer(), kDriveTag, [&] {
    std::optional<DriveRecord> record = FindCached(kOperation, descriptor);
    if (!record) return eNotFound;
    // The record travels with the task, so the reading does not depend on what the cache holds by
    // the time it begins.
    return Queue(kOperation, callback, handle,
                 [this, record = std::move(*record)](auto& smart, auto* cancellation) {
                   return ReadHealth(record, smart, cancellation);
                 });
  });
}

// Takes the record by value because reading the health writes into it, while the one captured by
// the task is const.
result_t DriveInformationService::ReadHealth(DriveRecord record, SmartInformation& smart,
                                             ISystemDriveCancellation* cancellation) {
  const result_t result = GetSmartInformation(*system_, record, smart, cancellation, tracer());
  // This has to follow the reading, which notes the health in the record's data. It is done for
  // fixed drives only, also after a failed reading, and before the callback is told, so a slow
  // sending delays the answer.
  if (const SystemDriveRecord& drive = record.system; drive.fixed) {
    const bool judged = record.data.health != DriveData::kUnknownHealth;
    record.data.interfaceChain = judged ? drive.interfaceChainObfuscated : drive.interfaceChain;
    statistics_.SendDriveStatistics(record.data);
  }
  return result;
}

result_t DriveInformationService::GetAllVolumes(vector_t<SystemVolumeRecord>* volumes) {
  return Guarded(tracer(), kDriveTag, [&] { return GetAllVolumesInner(*volumes, nullptr); });
}

result_t DriveInformationService::GetAllVolumesAsync(IVolumesCallback* callback,
                                                     ITaskHandle** handle) {
  return Guarded(tracer(), kDriveTag, [&] {
    return Queue("GetAllVolumesAsync", callback, handle, [this](auto& volumes, auto* cancellation) {
      return GetAllVolumesInner(volumes, cancellation);
    });
  });
}

// A null cancellation means that the call can't be interrupted, as in GetAllVolumes. Volumes are
// traced only when the system has listed them successfully.
result_t DriveInformationService::GetAllVolumesInner(vector_t<SystemVolumeRecord>& volumes,
                                                     ISystemDriveCancellation* cancellation) {
  DriveTrace(tracer(), kTraceInfo) << "GetAllVolumesInner";
  if (const result_t result = system_->GetVolumes(&volumes, cancellation); Failed(result)) {
    DriveTrace(tracer(), kTraceWarning)
        << "GetAllVolumesInner failed: " << ResultCodeWithText{result};
    return result;
  }
  for (const SystemVolumeRecord& volume : volumes) TraceVolume(tracer(), volume);
  return sOk;
}

result_t DriveInformationService::Subscribe(IDriveConnectEventsSink* sink) {
  return Guarded(tracer(), kDriveTag, [&] { return events_.Subscribe(sink); });
}

result_t DriveInformationService::Unsubscribe(IDriveConnectEventsSink* sink) {
  return Guarded(tracer(), kDriveTag, [&] { return events_.Unsubscribe(sink); });
}

result_t DriveInformationService::VerifyUpdate(const vector_t<UpdatedCategory>& categories) {
  return Guarded(tracer(), kDriveTag, [&] { return database_.VerifyUpdate(categories); });
}

// The database reports nothing back here, so this fails only if something is raised.
result_t DriveInformationService::HandleUpdate() {
  return Guarded(tracer(), kDriveTag, [this] { database_.HandleUpdate(); });
}

// The result of Guarded is dropped on purpose of the signature: whoever rolls back gets sOk even
// if the database has raised.
result_t DriveInformationService::RollbackUpdate() {
  Guarded(tracer(), kDriveTag, [this] { database_.RollbackUpdate(); });
  return sOk;
}

}  // namespace oxu::drives
