// Tells the host's statistics of drives, but not too often.
#pragma once

#include <oxu/serialization/serializable_data_storage.h>
#include <oxu/services/statistics_sender.h>
#include <oxu/system_services/drives/drive_statistics.h>

#include "oxu/runtime/time/clock.h"
#include "oxu/runtime/trace/trace_stream.h"

namespace oxu::drives {

class StatisticsReporter {
 public:
  // Sends nothing when the host lacks one of the services.
  StatisticsReporter(IServiceLocator* locator, TracerRef tracer);

  // From any thread; raises nothing. What fails is tried again with the next call.
  void SendDriveStatistics(const DriveData& data, datetime_t now = datetime::Current()) const;

 private:
  void SendIfDue(const DriveData& data, datetime_t now) const;
  DriveStatisticSendingCriteria LoadCriteria() const;
  result_t SendDriveData(DriveData data) const;

  const TracerRef tracer_;
  ObjectPtr<ISerializableDataStorage> storage_;
  ObjectPtr<IStatisticsSendChecker> checker_;
};

}  // namespace oxu::drives
