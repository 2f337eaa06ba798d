// Look-ups in one drive database, which is only ever read. Several threads may look at once.
//
// They answer eNotFound, eUnspecified for what SQLite has refused, eUnexpected after ten seconds
// before a lock, and eNotInitialized unless the database is open.
#pragma once

#include <initializer_list>
#include <memory>
#include <mutex>
#include <string_view>
#include <variant>

#include <oxu/runtime/text/string_view.h>

#include "oxu/runtime/trace/trace_stream.h"
#include "system_services/drives/pages/model_knowledge.h"

namespace oxu::safe_sqlite3 {
class Connection;
class Statement;
}  // namespace oxu::safe_sqlite3

namespace oxu::drives {

struct DatabaseVersion {
  std::uint32_t major = 0;
  std::uint32_t minor = 0;
};

struct UsbDeviceMatch {
  std::uint64_t rowid = 0;
  std::uint32_t controllerType = 0;
};

class DriveDatabase {
 public:
  explicit DriveDatabase(TracerRef tracer) : tracer_(tracer) {}

  // Once, before the look-ups. Stays closed unless the file is sound and has the tables.
  result_t Open(wstring_view_t path);

  result_t GetVersion(DatabaseVersion& version) const;
  result_t FindUsbDevice(std::uint32_t vid, std::uint32_t pid, UsbDeviceMatch& match) const;
  // Adds to what `match` knows already.
  result_t FindDevice(std::string_view model, std::string_view firmware, DeviceMatch& match) const;

 private:
  using Row = safe_sqlite3::Statement;
  using Parameter = std::variant<std::int64_t, std::string_view>;

  // Goes through the rows until `take(row)` answers true, which gives sOk; else sFalse.
  template <class Take>
  result_t Select(std::string_view query, std::initializer_list<Parameter> parameters,
                  Take take) const;
  // Of a search for `what`: traces its failure, and answers sFalse as eNotFound.
  result_t Searched(const char* what, result_t result) const;

  result_t Connect(wstring_view_t path);
  result_t CheckIntegrity() const;
  void ReadVersion();
  bool MatchesDevice(const Row& row, std::string_view model, std::string_view firmware) const;
  result_t GetAttributeGroup(std::int64_t group, DeviceMatch& match) const;
  result_t GetHealthFormula(std::int64_t formula, DeviceMatch& match) const;

  const TracerRef tracer_;
  mutable std::mutex mutex_;  // a connection serves one thread at a time
  std::shared_ptr<safe_sqlite3::Connection> connection_;
  DatabaseVersion version_{1, 0};  // that of databases which don't tell theirs
};

}  // namespace oxu::drives
