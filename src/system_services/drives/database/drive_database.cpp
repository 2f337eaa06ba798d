/*
 * Answers look-ups by USB ids, or by model and firmware, from a SQLite file. The queries all go
 * through Select, which holds the mutex, binds the parameters and hands each row to a callback
 * until one is accepted. Open connects, then checks the file and tries both look-ups on it; if
 * that fails the connection is dropped, which is how the look-ups know that the database is
 * closed. FindDevice first settles on one device row, then follows its group and formula numbers
 * into two further tables.
 */
#include "system_services/drives/database/drive_database.h"

#include "oxu/runtime/trace/boundary.h"
#include "sqlite_loader/connection.h"
#include "system_services/drives/database/mask.h"
#include "system_services/drives/pages/drive_trace.h"

namespace oxu::drives {
namespace {

using safe_sqlite3::SqliteFunctionResult;

// Some columns pack two 32-bit numbers into one integer: 0x0000000200000005 has the high half 2
// and the low half 5.
std::uint32_t LowHalf(std::int64_t value) { return static_cast<std::uint32_t>(value); }
std::uint32_t HighHalf(std::int64_t value) { return static_cast<std::uint32_t>(value >> 32); }

// A lock timeout keeps a code of its own, so that callers can tell a busy database from a refused
// query.
result_t SqliteFailed(TracerRef tracer, SqliteFunctionResult result, std::string_view query) {
  if (result == safe_sqlite3::kLockTimeout) {
    DriveTrace(tracer, kTraceError) << "Error: SQLite step timeout";
    return eUnexpected;
  }
  DriveTrace(tracer, kTraceError) << "SQLite error: " << result.result << " at " << query;
  return eUnspecified;
}

}  // namespace

// `take` runs while mutex_ is held, and that mutex isn't recursive: a callback that starts another
// query would block its own thread.
template <class Take>
result_t DriveDatabase::Select(std::string_view query, std::initializer_list<Parameter> parameters,
                               Take take) const {
  const std::lock_guard lock(mutex_);
  Row row;
  SqliteFunctionResult result = row.Prepare(connection_, query);
  int index = 0;
  for (const Parameter& parameter : parameters) {
    if (result != SQLITE_OK) break;
    // SQLite counts parameters from 1, hence the increment before the use: the first value goes to
    // ?001.
    result = std::visit([&](auto value) { return row.Bind(++index, value); }, parameter);
  }
  if (result != SQLITE_OK) return SqliteFailed(tracer_, result, query);

  while ((result = row.Step()) == SQLITE_ROW) {
    if (!take(std::as_const(row))) continue;
    // The column reads in `take` hand back plain values, so an error in them shows only here. It
    // must be checked before the accepted row counts as a result; after the break it is reported
    // like a failed step.
    result = row.ColumnsResult();
    if (result == SQLITE_OK) return sOk;
    break;
  }
  return result == SQLITE_DONE ? sFalse : SqliteFailed(tracer_, result, query);
}

result_t DriveDatabase::Searched(const char* what, result_t result) const {
  if (Failed(result)) {
    DriveTrace(tracer_, kTraceError)
        << "Cannot search for " << what << ": " << ResultCodeWithText{result};
  }
  // sFalse is a success code, so a search without a match passes the trace above and becomes a
  // failure only here.
  return result == sFalse ? eNotFound : result;
}

// Sets connection_ and version_ without the mutex, so it has to finish before other threads start
// their look-ups.
result_t DriveDatabase::Open(wstring_view_t path) {
  const result_t result = Guarded(tracer_, kDriveTag, [&] { return Connect(path); });
  if (Failed(result)) {
    connection_.reset();
    return result;
  }
  DriveTrace(tracer_, kTraceInfo) << "Drive database successfully opened";
  return sOk;
}

result_t DriveDatabase::Connect(wstring_view_t path) {
  // Assigned before the checks, because these go through the look-ups, which refuse to work
  // without a connection.
  connection_ = safe_sqlite3::Connection::Open(path, SQLITE_OPEN_READONLY);
  if (connection_->opened() != SQLITE_OK) {
    DriveTrace(tracer_, kTraceError)
        << "Failed to open DB: " << path << "; SQLite returned " << connection_->opened().result;
    return eUnspecified;
  }
  result_t result = Select("PRAGMA JOURNAL_MODE = DELETE", {}, [](const Row&) { return true; });
  if (Succeeded(result)) result = CheckIntegrity();
  // Its outcome isn't asked for: a database without a readable version is still opened.
  if (Succeeded(result)) ReadVersion();
  return result;
}

result_t DriveDatabase::CheckIntegrity() const {
  DriveTrace(tracer_, kTraceInfo) << "Checking database integrity...";
  bool first = true;
  const bool intact = sOk == Select("PRAGMA INTEGRITY_CHECK(10);", {}, [&](const Row& row) {
                        // A sound database gives the single row "ok", up to ten problems give a
                        // row each. Declining those rows keeps Select going, so that all are
                        // traced, and it ends with sFalse, which is not intact.
                        if (std::exchange(first, false) && row.ColumnText(0) == "ok") return true;
                        DriveTrace(tracer_, kTraceError) << "Check: " << row.ColumnText(0);
                        return false;
                      });
  if (intact) DriveTrace(tracer_, kTraceNotable) << "Internal integrity check passed";

  const auto works = [this](const char* look_up, result_t result) {
    // Finding nothing is fine here: the query could be prepared and run, so the table and the
    // columns it names exist.
    if (result == sOk || result == eNotFound) return true;
    DriveTrace(tracer_, kTraceError) << look_up << " check failed: " << ResultCodeWithText{result};
    return false;
  };
  UsbDeviceMatch bridge;
  DeviceMatch device;
  // The order matters: a file that failed the integrity check is not queried further.
  if (intact && works("USB device", FindUsbDevice(1, 1, bridge)) &&
      works("Device", FindDevice("test", "", device))) {
    DriveTrace(tracer_, kTraceNotable) << "Database integrity check succeeded";
    return sOk;
  }
  DriveTrace(tracer_, kTraceError) << "Database integrity check failed";
  return eUnspecified;
}

void DriveDatabase::ReadVersion() {
  const auto take = [this](const Row& row) {
    // The major number is the high half: 0x0000000100000003 is version 1.3.
    version_ = {HighHalf(row.ColumnInt64(0)), LowHalf(row.ColumnInt64(0))};
    DriveTrace(tracer_, kTraceNotable) << "Database version: " << version_.major << "."
                                       << version_.minor << ", " << row.ColumnText(1);
    return true;
  };
  // A missing table and an empty one end alike: version_ keeps its initial 1.0.
  if (Select("SELECT Version, Description FROM Version LIMIT 1", {}, take) == sOk) return;
  DriveTrace(tracer_, kTraceInfo) << "Cannot read database version: assume the old one";
  DriveTrace(tracer_, kTraceNotable) << "Database version: 1.0";
}

result_t DriveDatabase::GetVersion(DatabaseVersion& version) const {
  if (!connection_) return eNotInitialized;
  // Needs no lock, since version_ changes only while the database is being opened.
  version = version_;
  return sOk;
}

result_t DriveDatabase::FindUsbDevice(std::uint32_t vid, std::uint32_t pid,
                                      UsbDeviceMatch& match) const {
  if (!connection_) return eNotInitialized;
  DriveTrace(tracer_, kTraceInfo) << "Search for USB device " << vid << ":" << pid << ", -1";
  const result_t result = Select(
      "SELECT rowid, FirmwareMask, ControllerType FROM UsbDevice WHERE Vid=?001 AND Pid=?002",
      {std::int64_t{vid}, std::int64_t{pid}}, [&](const Row& row) {
        // The first row is accepted, so of several with the same ids the one SQLite delivers first
        // wins. Without a row `match` stays as it was.
        match = {static_cast<std::uint64_t>(row.ColumnInt64(0)), LowHalf(row.ColumnInt64(2))};
        DriveTrace(tracer_, kTraceInfo)
            << "Found USB device " << match.rowid << " of type " << match.controllerType;
        return true;
      });
  if (result == sFalse) DriveTrace(tracer_, kTraceInfo) << "USB device not found";
  return Searched("USB device", result);
}

result_t DriveDatabase::FindDevice(std::string_view model, std::string_view firmware,
                                   DeviceMatch& match) const {
  if (!connection_) return eNotInitialized;
  DriveTrace(tracer_, kTraceInfo) << "Search for device " << model << ", " << firmware;
  std::int64_t rowid = 0, group = 0, formula = 0;
  // The model is the text and the column is the pattern, the reverse of the usual LIKE: "ABC123"
  // passes a row whose ModelCommon is "ABC%". This is a coarse choice; the masks decide in
  // MatchesDevice.
  result_t result = Select(
      "SELECT rowid, ModelMask, FirmwareMask, AttributeDescriptorGroupID, FormulaId FROM Device "
      "WHERE ?001 LIKE Device.ModelCommon",
      {model}, [&](const Row& row) {
        // Each candidate overwrites these three, so they mean something only when Select answers
        // sOk, having stopped at the accepted row.
        rowid = row.ColumnInt64(0);
        group = row.ColumnInt64(3);
        formula = row.ColumnInt64(4);
        return MatchesDevice(row, model, firmware) && rowid != 0;
      });
  if (result == sFalse) DriveTrace(tracer_, kTraceInfo) << "Device not found";
  if (result != sOk) return Searched("device", result);

  match.deviceRowId = static_cast<std::uint64_t>(rowid);
  DriveTrace(tracer_, kTraceInfo) << "Found device " << rowid << " (" << group << ", " << formula
                                  << ")";
  // These queries wait until Select has returned and released the mutex. If one fails, `match`
  // keeps what has been filled in so far.
  result = GetAttributeGroup(group, match);
  return Failed(result) ? result : GetHealthFormula(formula, match);
}

// A false answer merely skips the row, and the search goes on with the next candidate. That holds
// for an invalid mask too, so one bad entry doesn't spoil the look-up.
bool DriveDatabase::MatchesDevice(const Row& row, std::string_view model,
                                  std::string_view firmware) const {
  const std::int64_t rowid = row.ColumnInt64(0);
  const auto matches = [&](const char* what, std::string_view mask, std::string_view text) {
    // An empty text never reaches the matcher, as a mask like ".*" would accept it.
    const MaskMatch match = text.empty() ? MaskMatch::kNo : MatchMask(mask, text);
    if (match == MaskMatch::kInvalidMask) {
      DriveTrace(tracer_, kTraceWarning) << "Warning: device " << rowid << " has invalid " << what
                                         << " mask '" << mask << "' - skip";
    } else if (match == MaskMatch::kNo) {
      DriveTrace(tracer_, kTraceDebug)
          << "Device " << rowid << " with " << what << " mask '" << mask << "' doesn't match "
          << what << (text.empty() ? " because it is empty" : "");
    }
    return match == MaskMatch::kYes;
  };

  const std::string_view model_mask = row.ColumnText(1);
  const std::string_view firmware_mask = row.ColumnText(2);
  if (model_mask.empty()) {
    DriveTrace(tracer_, kTraceInfo)
        << "Warning: device " << rowid << " has empty model mask - skip";
    return false;
  }
  // The two masks differ when empty: without a model mask the row is unusable, without a firmware
  // mask it fits any firmware.
  return matches("model", model_mask, model) &&
         (firmware_mask.empty() || matches("firmware", firmware_mask, firmware));
}

// The callback declines each row in order to see the whole group, so success arrives as sFalse and
// is turned into sOk. A group without rows is therefore no error, and the device still counts as
// found.
result_t DriveDatabase::GetAttributeGroup(std::int64_t group, DeviceMatch& match) const {
  DriveTrace(tracer_, kTraceInfo) << "Search for attributes group " << group;
  const result_t result = Select(
      "SELECT rowid, Number, MeaningId, ReadMode FROM AttributeDescriptor WHERE GroupId=?001",
      {group}, [&](const Row& row) {
        const std::int64_t number = row.ColumnInt64(1), meaning = row.ColumnInt64(2);
        const std::int64_t read_mode = row.ColumnInt64(3);
        DriveTrace(tracer_, kTraceDebug) << "Found attribute " << row.ColumnInt64(0) << ": "
                                         << number << " -> " << meaning << " as " << read_mode;
        // Checked as a signed 64-bit number before it serves as an index, so that negative and
        // oversized values from the file are both skipped. If a number occurs twice, the later row
        // replaces the earlier one.
        if (number >= 0 && number < std::ssize(match.descriptors)) {
          match.descriptors[number] = {LowHalf(meaning), HighHalf(meaning),
                                       static_cast<std::uint64_t>(read_mode)};
        } else {
          DriveTrace(tracer_, kTraceInfo)
              << "Warning: attribute has index greater than expected, " << number << " - skip";
        }
        return false;
      });
  return Failed(result) ? Searched("attribute group", result) : sOk;
}

// Reads all rows like GetAttributeGroup, and a formula without items is a success too.
result_t DriveDatabase::GetHealthFormula(std::int64_t formula, DeviceMatch& match) const {
  DriveTrace(tracer_, kTraceInfo) << "Search for health formula " << formula;
  const result_t result = Select(
      "SELECT rowid, MeaningId, Weight, AttributeLimit FROM HealthFormula WHERE FormulaId=?001",
      {formula}, [&](const Row& row) {
        const std::int64_t meaning = row.ColumnInt64(1), limit = row.ColumnInt64(3);
        const double weight = row.ColumnDouble(2);
        DriveTrace(tracer_, kTraceDebug) << "Found formula item " << row.ColumnInt64(0) << ": "
                                         << meaning << ", " << weight << ", " << limit;
        // Items are appended, so a `match` that already holds some keeps them in front of the new
        // ones.
        match.formula.push_back({LowHalf(meaning), LowHalf(limit), weight});
        return false;
      });
  return Failed(result) ? Searched("health formula", result) : sOk;
}

}  // namespace oxu::drives
