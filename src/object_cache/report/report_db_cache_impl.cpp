/*
 * Stores each record as one report object with two pieces of data: the value, and a CacheInfo with
 * its expiry and deleted mark. An operation on a key first turns it into an object id with
 * FindObject, then reads or writes the pieces through that id. The pieces are written by separate
 * calls, and this class holds no lock of its own around them. The report's error codes are
 * translated to result_t before they reach the caller.
 */
#include "object_cache/report/report_db_cache_impl.h"

#include <oxu/runtime/get_interface.h>

#include "legacy/varnel/varnel_error.h"
#include "oxu/runtime/time/clock.h"
#include "oxu/runtime/trace/boundary.h"
#include "oxu/runtime/trace/failed_call.h"

namespace oxu::object_cache {

using varnel::tObjectId;
using vl_oxu::VarnelErrorToOxuResult;

// Stored beside each value.
struct ReportDbCacheImpl::CacheInfo {
  // An absolute time in ticks, not a duration.
  std::uint64_t expiry = 0;
  // Nonzero hides the record from Get, though its value and expiry remain in the report.
  std::uint8_t deleted = 0;
  // Fills the struct up to 16 bytes, so that no undefined padding is written to the report.
  std::uint8_t reserved[7] = {};
};

ReportDbCacheImpl::ReportDbCacheImpl(IServiceLocator* locator, ObjectPtr<IReportDb> report,
                                     const ObjectsCacheSettings& settings)
    : tracer_(GetInterfaceOrThrow<ITracer>(locator)),
      report_(std::move(report)),
      name_(text::ToUtf8(settings.dbPath)) {
  // InitDB uses all three members, so it can only run once they are initialized.
  if (const result_t result = InitDB(settings); Failed(result)) ThrowCheckResultFailed(result);
}

result_t ReportDbCacheImpl::InitDB(const ObjectsCacheSettings& settings) {
  constexpr std::uint32_t kFlags = 1;
  if (name_.empty()) return eInvalidArgument;
  // The database has to be opened before the limits are set, since those calls look its name up.
  varnel::tERROR error = report_->OpenDb(name_, kFlags);
  if (Failed(error)) {
    Trace(tracer_, kTraceError) << "InitDB(" << name_ << ", " << kFlags << ") failed with error "
                                << ResultCodeWithText{error};
    return VarnelErrorToOxuResult(error);
  }
  Trace(tracer_, kTraceInfo) << "InitDB(" << name_ << ", " << kFlags << ") succeeded";

  // A limit that is absent is not sent to the report. The first one that fails stops the rest, and
  // its error is the answer.
  if (settings.sizeLimitMb) error = report_->SetSizeLimit(name_, *settings.sizeLimitMb);
  if (Succeeded(error) && settings.dayLimit)
    error = report_->SetAgeLimit(name_, *settings.dayLimit);
  if (Succeeded(error) && settings.recordsLimit) {
    error = report_->SetRecordsLimit(name_, *settings.recordsLimit);
  }
  return VarnelErrorToOxuResult(error);
}

result_t ReportDbCacheImpl::Set(const vector_t<CacheEntry>& entries) {
  for (const CacheEntry& entry : entries) {
    const result_t result = TraceIfFailed(tracer_, Set(entry.key, entry.entry, entry.timeToLive),
                                          "Set(entry.key, entry.entry, entry.timeToLive)");
    if (Failed(result)) return result;
  }
  return sOk;
}

result_t ReportDbCacheImpl::Set(byte_range_t key, byte_range_t value, std::uint64_t time_to_live) {
  // The report takes 32-bit lengths, and the cast below would silently cut a longer value.
  if (value.size() > UINT32_MAX) return eInvalidSize;
  return Guarded(tracer_, nullptr, [&] {
    tObjectId object = 0;
    result_t result =
        TraceIfFailed(tracer_, FindObject(key, true, &object), "FindObject(key, true, object_id)");
    if (Failed(result)) return result;
    // The value goes in before its info, so if this write fails, the stored expiry is left as it
    // was.
    result = VarnelErrorToOxuResult(report_->SetObjectData(
        object, value.data(), static_cast<std::uint32_t>(value.size()), varnel::kObjectValue));
    if (Failed(result)) return result;
    Trace(tracer_, kTraceInfo) << "Set: record will expire in " << time_to_live / kTicksPerSecond
                               << " seconds";
    // The info is built afresh with deleted at 0, so setting a deleted key brings it back.
    return SetCacheInfo(object, {.expiry = ExpiryTime(datetime::Current().ticks, time_to_live)});
  });
}

result_t ReportDbCacheImpl::Get(byte_range_t key, Buffer* value, std::uint64_t* time_left) {
  return Guarded(tracer_, nullptr, [&] {
    tObjectId object = 0;
    result_t result = FindObject(key, false, &object);
    // A missing key is an ordinary answer here and is passed on without an error trace.
    if (result == eNotFound) return result;
    if (Failed(TraceIfFailed(tracer_, result, "FindObject(key, false, object_id)"))) return result;

    CacheInfo info;
    if (result = GetCacheInfo(object, &info); Failed(result)) return result;
    if (info.deleted) return eNotFound;

    // The value is read into a buffer of its own and swapped in only when complete, so a failed
    // read leaves the caller's buffer as it was.
    Buffer bytes(value->allocator());
    result = TraceIfFailed(tracer_, GetCacheValue(object, &bytes), "GetCacheValue(object_id, buf)");
    if (Failed(result)) return result;
    value->swap(bytes);

    const std::uint64_t now = datetime::Current().ticks;
    *time_left = TimeLeft(now, info.expiry);
    // Unlike time_left, the traced number can be negative. With now at 50'000'000 and the expiry
    // at 20'000'000, the unsigned difference wraps, the cast makes it -30'000'000, and the trace
    // says -3 while time_left is 0.
    Trace(tracer_, kTraceInfo) << "Get: record will expire in "
                               << static_cast<std::int64_t>(info.expiry - now) /
                                      static_cast<std::int64_t>(kTicksPerSecond)
                               << " seconds";
    return sOk;
  });
}

result_t ReportDbCacheImpl::Delete(byte_range_t key) {
  return Guarded(tracer_, nullptr, [&] {
    tObjectId object = 0;
    CacheInfo info;
    result_t result = TraceIfFailed(tracer_, FindObject(key, false, &object),
                                    "FindObject(key, false, object_id)");
    // The info is read first so that the expiry survives when it is written back with the mark.
    // Deleting a marked record again therefore succeeds.
    if (Succeeded(result)) result = GetCacheInfo(object, &info);
    if (Failed(result)) return result;
    info.deleted = 1;
    return SetCacheInfo(object, info);
  });
}

// On failure the count is set to 0 as well, so it is defined whatever the result.
result_t ReportDbCacheImpl::GetCount(std::uint64_t* count) {
  std::uint32_t objects = 0;
  const result_t result = VarnelErrorToOxuResult(report_->GetObjectCount(name_, &objects, 0, 0));
  *count = Succeeded(result) ? objects : 0;
  return result;
}

result_t ReportDbCacheImpl::FindObject(byte_range_t key, bool create, tObjectId* object) {
  if (key.size() > UINT32_MAX) return eInvalidSize;
  // An empty key is passed as a null pointer with length 0.
  return VarnelErrorToOxuResult(report_->FindObject(name_, 0, key.empty() ? nullptr : key.data(),
                                                    static_cast<std::uint32_t>(key.size()), create,
                                                    0, object));
}

result_t ReportDbCacheImpl::GetCacheInfo(tObjectId object, CacheInfo* info) {
  // The struct is written to the report byte for byte, so its size and field order are the stored
  // format.
  static_assert(sizeof *info == 16);
  std::uint32_t length = 0;
  const varnel::tERROR error =
      report_->GetObjectData(object, info, sizeof *info, &length, varnel::kObjectInfo);
  return TraceIfFailed(tracer_, VarnelErrorToOxuResult(error), "GetCacheInfo(object_id, info)");
}

result_t ReportDbCacheImpl::SetCacheInfo(tObjectId object, const CacheInfo& info) {
  return VarnelErrorToOxuResult(
      report_->SetObjectData(object, &info, sizeof info, varnel::kObjectInfo));
}

// Another thread may replace the value between the question for its length and the reading.
result_t ReportDbCacheImpl::GetCacheValue(tObjectId object, Buffer* value) {
  constexpr int kAttempts = 5;
  std::uint32_t length = 0;
  // Asks only for the length: with no buffer, errBUFFER_TOO_SMALL is an expected answer and not a
  // failure.
  varnel::tERROR error = report_->GetObjectData(object, nullptr, 0, &length, varnel::kObjectValue);
  if (Failed(error) && error != varnel::errBUFFER_TOO_SMALL) return VarnelErrorToOxuResult(error);
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    const std::uint32_t size = length;
    value->resize(size);
    // If a value of 10 bytes has meanwhile been replaced by one of 14, this answers that the
    // buffer is too small and sets length to 14, which the next attempt uses as its size.
    error = report_->GetObjectData(object, value->data(), size, &length, varnel::kObjectValue);
    if (Failed(error) && error != varnel::errBUFFER_TOO_SMALL) return VarnelErrorToOxuResult(error);
    if (Succeeded(error) && length <= size) {
      // The value may also have become shorter, so the buffer is cut to what was actually read.
      value->resize(length);
      return sOk;
    }
  }
  return eUnexpected;
}

}  // namespace oxu::object_cache
