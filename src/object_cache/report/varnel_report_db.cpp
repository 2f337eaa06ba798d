/*
 * Gets hold of the report under the host's root object, creating it if there is none, and maps
 * database names to the ids that the report's operations take. The constructor does all the
 * opening, including the clearing away of a corrupt report, so the other methods use report_
 * without checking it. OpenDb records ids in name_to_id_, and later calls by name find them there
 * under lock_. Built-in names carry their id in themselves, and calls by object id need no lookup.
 */
#include "object_cache/report/varnel_report_db.h"

#include <algorithm>

#include <oxu/runtime/get_interface.h>
#include <oxu/runtime/text/parse_decimal.h>

#include "legacy/varnel/varnel_object_holder.h"
#include "object_cache/objects_cache.h"
#include "object_cache/report/report_db_diagnostics.h"
#include "oxu/runtime/trace/failed_call.h"

namespace oxu::object_cache {
namespace {

using varnel::cReport;
using varnel::tDbId;
using varnel::tERROR;

constexpr int kOpenAttempts = 5;

// "ReportDb7" gives 7. "ReportDb0", "ReportDb07" and "ReportDb48" give nothing and are treated as
// ordinary names, which have to be opened first.
std::optional<tDbId> BuiltInId(std::string_view name) {
  constexpr std::string_view kPrefix = "ReportDb";
  constexpr tDbId kLast = 47;
  if (!name.starts_with(kPrefix)) return std::nullopt;
  name.remove_prefix(kPrefix.size());
  const auto id = text::ParseDecimal<tDbId>(name);
  if (!id || name.front() == '0' || id.value > kLast) return std::nullopt;
  return id.value;
}

}  // namespace

VarnelReportDb::VarnelReportDb(IServiceLocator* locator)
    : environment_(GetInterfaceOrThrow<IEnvironment>(locator)),
      tracer_(GetInterfaceOrThrow<ITracer>(locator)) {
  // OpenReport needs the environment and the tracer, so both are initialized before it runs.
  if (TraceIfFailed(tracer_, OpenReport(locator), "OpenReport(locator)") != sOk) ThrowCheckFailed();
}

result_t VarnelReportDb::OpenReport(IServiceLocator* locator) {
  ObjectPtr<IGRootProvider> provider;
  if (Failed(GetInterface(locator, provider))) {
    Trace(tracer_, kTraceError) << "Fail oxu::GetInterface(oxu::IGRootProvider)";
    return eInvalidState;
  }
  varnel::cRoot* root = nullptr;
  if (Failed(provider->GetGRoot(&root)) || !root) {
    Trace(tracer_, kTraceError) << "Fail varnelRootProvider->GetGRoot(root)";
    return eInvalidState;
  }

  // Held over the search, the creation and the clearing of the folder, so that no other holder of
  // this lock in the process comes in between. The constructor and destructor of SharedReport take
  // it again, which is why it is recursive.
  const std::lock_guard lock(SharedReport::Lock());
  for (int attempt = 0; attempt < kOpenAttempts; ++attempt) {
    if (const result_t result = FindOrCreateReport(*root); Failed(result)) return result;
    if (!report_->get().propGetBool(varnel::pgREPORT_CORRUPTED)) {
      Trace(tracer_, kTraceInfo) << "ReportDB created.";
      // Database 0 cannot be reached as "ReportDb0", so it gets a name of its own. lock_ is not
      // needed yet, as the object is still being constructed.
      name_to_id_.emplace("GlobalObjects", 0);
      return sOk;
    }
    // The use has to end before the files are deleted: if it is the last use of a report made by
    // the module, this closes the report.
    report_.reset();
    Trace(tracer_, kTraceInfo) << "Reportdb corruption detected. Report's folder will be deleted "
                                  "and brand new database will be created.";
    // The result is not checked, because the next attempt shows whether the report is sound.
    report_db_diagnostics::DeleteDb(*environment_, tracer_.get());
  }
  return eBasesCorrupted;
}

result_t VarnelReportDb::FindOrCreateReport(varnel::cRoot& root) {
  varnel::cObject* object = nullptr;
  tERROR error = root.sysGetChildObject(&object, varnel::IID_REPORT, varnel::PID_REPORT);
  // Only errNOT_FOUND leads to a creation; other errors go on to the failure check below.
  const bool create = error == varnel::errNOT_FOUND;
  if (create) error = root.sysCreateObject(&object, varnel::IID_REPORT, varnel::PID_REPORT, 0);
  vl_oxu::VarnelObjectHolder report(static_cast<cReport*>(object), create);
  if (create && Succeeded(error)) {
    // The setting is made between sysCreateObject and sysCreateObjectDone, while the new report is
    // not yet finished.
    error = report->propSetBool(varnel::pgREPORT_CHECK_CRC, IsCrcCheckingOn());
    if (Succeeded(error)) error = report->sysCreateObjectDone();
  }
  // That the creation was already completed is no failure, as long as there is an object.
  if (create && error == varnel::errALREADY_DONE && report) error = varnel::errOK;
  if (Failed(error)) {
    Trace(tracer_, kTraceError) << "Failed to create ReportDB " << ResultCodeWithText{error};
    return error;
  }
  // The holder gives the report up only after the use has been constructed, so it still has it if
  // that raises.
  report_.emplace(report.get(), create);
  (void)report.relinquish();
  return sOk;
}

bool VarnelReportDb::IsCrcCheckingOn() const {
  wstring_t setting;
  bool on = false;
  if (Succeeded(environment_->Expand(u"%ReportDbCrcChecking%", &setting))) {
    std::u16string_view number = setting;
    // Keeps the leading digits, then drops the leading zeros, so "1" and "001x" turn checking on
    // while "10", "0" and an empty setting leave it off. For "0" the search finds nothing, and min
    // limits the removal to the whole length.
    number = number.substr(0, number.find_first_not_of(u"0123456789"));
    number.remove_prefix(std::min(number.find_first_not_of(u'0'), number.size()));
    on = number == u"1";
  }
  Trace(tracer_, kTraceInfo) << "Report crc check: " << int{on};
  return on;
}

result_t VarnelReportDb::GetDbId(Name name, tDbId* id) {
  // Built-in names are resolved without the lock and without having been opened.
  if (const std::optional<tDbId> built_in = BuiltInId(name)) {
    *id = *built_in;
    return sOk;
  }
  const std::lock_guard lock(lock_);
  const auto found = name_to_id_.find(name);
  if (found == name_to_id_.end()) {
    const SourcePosition at = SourcePosition::Here();
    Trace(tracer_, kTraceError) << CheckFailureLocation{at.file, at.line,
                                                        "found != m_nameToId.end()", "bool"}
                                << "result = false";
    return eNotFound;
  }
  *id = found->second;
  return sOk;
}

// The operation is a member pointer whose first parameter is the database id, put in front of the
// given arguments. A name that cannot be resolved is answered with eNotInitialized, and the report
// is not called.
template <class Operation, class... Arguments>
tERROR VarnelReportDb::Forward(Operation operation, Name name, Arguments... arguments) {
  tDbId id = 0;
  if (Failed(TraceIfFailed(tracer_, GetDbId(name, &id), "GetDbId(dbName, dbId)")))
    return eNotInitialized;
  return (report_->get().*operation)(id, arguments...);
}

tERROR VarnelReportDb::OpenDb(Name name, std::uint32_t flags) {
  std::unique_lock lock(lock_);
  if (name_to_id_.contains(name)) return varnel::errOK;
  // The lock is not held while the report opens the database, so lookups by other threads need not
  // wait. Two threads may thus both open the same name.
  lock.unlock();

  const std::optional<tDbId> built_in = BuiltInId(name);
  // For a built-in name this is already the id; for others it is a placeholder that OpenDbByName
  // overwrites.
  tDbId id = built_in.value_or(0);
  const tERROR error = built_in
                           ? report_->get().OpenDb(id, flags)
                           : report_->get().OpenDbByName(text::ToWide(name).c_str(), flags, &id);
  lock.lock();
  // If another thread has added the name in the meantime, emplace keeps the id that is there.
  if (Succeeded(error)) name_to_id_.emplace(name, id);
  return error;
}

tERROR VarnelReportDb::Operation2(Value a, Value b, Value c, Value d) {
  return report_->get().Operation2(a, b, c, d);
}

tERROR VarnelReportDb::SetObjectData(varnel::tObjectId object, const void* data,
                                     std::uint32_t length, varnel::tDataKind kind) {
  // An object id is enough for the report, so no database name is resolved and lock_ is not taken.
  return report_->get().SetObjectData(object, data, length, kind);
}

tERROR VarnelReportDb::GetObjectData(varnel::tObjectId object, void* buffer, std::uint32_t size,
                                     std::uint32_t* length, varnel::tDataKind kind) {
  return report_->get().GetObjectData(object, buffer, size, length, kind);
}

tERROR VarnelReportDb::Operation7(Value a, Value b, Value c, Value d) {
  return report_->get().Operation7(a, b, c, d);
}

tERROR VarnelReportDb::Operation4(Value a, Value b, Value c, Value d, Value e, Value f, Value g) {
  return report_->get().Operation4(a, b, c, d, e, f, g);
}

tERROR VarnelReportDb::Operation0(Name name, Value a, Value b, Value c) {
  return Forward(&cReport::Operation0, name, a, b, c);
}

tERROR VarnelReportDb::Operation1(Name name, Value a, Value b, Value c, Value d, Value e, Value f,
                                  Value g) {
  return Forward(&cReport::Operation1, name, a, b, c, d, e, f, g);
}

tERROR VarnelReportDb::FindObject(Name name, Value a, const void* key, std::uint32_t key_length,
                                  bool create, Value b, varnel::tObjectId* object) {
  tDbId id = 0;
  // GetDbId traces an unknown name itself, so nothing is added here.
  if (Failed(GetDbId(name, &id))) return eNotInitialized;
  return report_->get().FindObject(id, a, key, key_length, create, b, object);
}

tERROR VarnelReportDb::GetObjectCount(Name name, std::uint32_t* count, Value a, Value b) {
  return Forward(&cReport::GetObjectCount, name, count, a, b);
}

tERROR VarnelReportDb::SetSizeLimit(Name name, std::uint32_t megabytes) {
  // The report takes bytes, so 30 megabytes become 31'457'280. The constant is 64 bits wide, which
  // keeps the product from overflowing.
  return Forward(&cReport::SetLimit, name, varnel::kLimitBytes, megabytes * kBytesPerMb);
}

tERROR VarnelReportDb::SetAgeLimit(Name name, std::uint32_t days) {
  // The age is passed in seconds, not in ticks: 30 days become 2'592'000.
  return Forward(&cReport::SetLimit, name, varnel::kLimitSeconds, days * kSecondsPerDay);
}

tERROR VarnelReportDb::SetSecondSizeLimit(Name name, std::uint32_t megabytes) {
  // Converted like the first size limit, but sent under a limit kind of its own, so the two are
  // set separately.
  return Forward(&cReport::SetLimit, name, varnel::kSecondLimitBytes, megabytes * kBytesPerMb);
}

tERROR VarnelReportDb::SetSecondAgeLimit(Name name, std::uint32_t days) {
  return Forward(&cReport::SetLimit, name, varnel::kSecondLimitSeconds, days * kSecondsPerDay);
}

tERROR VarnelReportDb::SetRecordsLimit(Name name, std::uint64_t records) {
  // A number of records needs no conversion and is passed on as it is.
  return Forward(&cReport::SetLimit, name, varnel::kLimitRecords, records);
}

}  // namespace oxu::object_cache
