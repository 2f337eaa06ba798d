/*
 * Sends the data of a drive to the statistics service, but not too often. SendIfDue loads what was
 * sent before, checks a limit for the month and a pause for the drive, sends, and saves the
 * updated memory only after success. The constructor gets the services in order, and the reporter
 * stays idle without storage. Failures never reach the caller.
 */
#include "system_services/drives/service/statistics_reporter.h"

#include <algorithm>

#include <oxu/services/persistent_storage.h>

#include "oxu/runtime/time/calendar.h"
#include "oxu/runtime/trace/boundary.h"
#include "system_services/drives/pages/drive_trace.h"

namespace oxu::drives {
namespace {

using Criterion = DriveStatisticSendingCriterion;

constexpr char16_t kCriteriaKey[] = u"QMRT";
constexpr std::u16string_view kStatisticsId = u"0x06f02d69";  // the serid of DriveData
constexpr std::size_t kRememberedDrives = 30;
constexpr std::uint32_t kSendingsInMonth = 100;
constexpr std::uint64_t kPauseInDays = 30;

// The year counts too: January of one year and January of the next are different months.
bool InSameMonth(datetime_t first, datetime_t second) {
  const CalendarFields a = datetime::ToCalendarFields(first);
  const CalendarFields b = datetime::ToCalendarFields(second);
  return a.year == b.year && a.month == b.month;
}

// The division drops part days, so with a limit of 30 a full 31 days must pass: 30 days and 23
// hours count as 30, which is not enough. A sending time later than now, as after the clock was
// set back, counts as no pause.
bool HasPaused(datetime_t sent, datetime_t now) {
  return now > sent && (now.ticks - sent.ticks) / datetime::kDay > kPauseInDays;
}

}  // namespace

StatisticsReporter::StatisticsReporter(IServiceLocator* locator, TracerRef tracer)
    : tracer_(tracer) {
  // Traces a failure and returns whether there was none, so that the checks below can be chained
  // and stop at the first service missing.
  const auto has = [tracer](result_t result, const char* failure,
                            const char* lost = "SerializableDataStorage") {
    if (Succeeded(result)) return true;
    DriveTrace(tracer, kTraceWarning)
        << failure << ": " << ResultCodeWithText{result} << " - Run without " << lost;
    return false;
  };
  ObjectPtr<IPersistentStorage> persistent;
  ObjectPtr<ISerializableDataStorageFactory> factory;
  // First whether there are any statistics: who opens the host's storage may write it too, over
  // what others have saved meanwhile.
  if (has(GetInterface(locator, checker_), "IStatisticsSendChecker is not available",
          "statistics") &&
      has(GetInterface(locator, persistent), "IPersistentStorage is not available") &&
      has(GetInterface(locator, factory), "ISerializableDataStorageFactory is not available")) {
    has(factory->CreateSerializableDataStorage(persistent.get(), storage_.Ref()),
        "CreateSerializableDataStorage failed");
  }
}

// The result of Guarded is dropped, so trouble with statistics can't spoil the reading of health.
// Storage is only created once the checker was found, so testing it covers both.
void StatisticsReporter::SendDriveStatistics(const DriveData& data, datetime_t now) const {
  if (storage_) Guarded(tracer_, kDriveTag, [&] { SendIfDue(data, now); });
}

void StatisticsReporter::SendIfDue(const DriveData& data, datetime_t now) const {
  DriveStatisticSendingCriteria criteria = LoadCriteria();
  vector_t<Criterion>& drives = criteria.sendingCriteria;
  // For an empty list this is the end iterator, hence the test for emptiness before it is used
  // below.
  const auto latest = std::ranges::max_element(drives, {}, &Criterion::sendingTime);
  Criterion* own = nullptr;
  for (Criterion& drive : drives) {
    if (drive.model == data.model && drive.serial == data.serial &&
        drive.firmware == data.firmware) {
      own = &drive;
    }
  }

  // No month is stored with the count; the latest sending tells it. With 100 sent and the latest
  // on 31 May, a call on 1 June starts again from 0.
  if (drives.empty() || !InSameMonth(latest->sendingTime, now)) criteria.sentInMonth = 0;
  if (criteria.sentInMonth >= kSendingsInMonth) return;
  if (own && !HasPaused(own->sendingTime, now)) return;
  // Anything but sOk, even another success code, means that nothing was sent. The memory is then
  // left unsaved, and the drive is tried again next time.
  if (SendDriveData(data) != sOk) return;

  if (!own) own = drives.size() >= kRememberedDrives ? latest : &drives.emplace_back();
  *own = {now, data.model, data.serial, data.firmware};
  ++criteria.sentInMonth;
  storage_->Save(kCriteriaKey, anyptr_view_t(criteria));
}

// Storage that can't be read, or holds another type, gives empty criteria, as if nothing had ever
// been sent.
DriveStatisticSendingCriteria StatisticsReporter::LoadCriteria() const {
  anyptr_t stored = DriveStatisticSendingCriteria();
  if (Failed(storage_->Load(kCriteriaKey, &stored))) return {};
  auto* const criteria = stored.get_if<DriveStatisticSendingCriteria>();
  return criteria ? std::move(*criteria) : DriveStatisticSendingCriteria();
}

// Takes a copy, because the serial number is altered before sending, while SendIfDue goes on to
// remember the full one.
result_t StatisticsReporter::SendDriveData(DriveData data) const {
  ObjectPtr<IStatisticsSender> sender;
  const result_t wanted = checker_->NeedToSend(
      {kStatisticsId.data(), kStatisticsId.data() + kStatisticsId.size()}, sender.Ref());
  if (wanted != sOk) return wanted;
  if (!sender) return eUnexpected;
  // Masks the last two characters: "AB1234" goes out as "AB12**". The size test keeps the start of
  // the fill inside the string.
  if (data.serial.size() >= 2) std::fill_n(data.serial.end() - 2, 2, '*');
  const anyptr_view_t record(data);
  return sender->Send(&record);
}

}  // namespace oxu::drives
