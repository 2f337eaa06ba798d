// The report of the stand-in for the older framework.
#pragma once

#include <vector>

#include <oxu/legacy/varnel_report.h>

#include "support/varnel/fake_varnel.h"

namespace oxu::varnel {

// What a real report keeps on the disk: it outlives the report objects.
struct ReportStore {
  struct Database {
    std::map<std::string, tObjectId> objects;
    std::map<tLimitKind, std::uint64_t> limits;
  };

  std::map<std::u16string, tDbId> names;
  std::map<tDbId, Database> databases;  // those that have been opened
  std::vector<std::map<tDataKind, std::string>> objects;
  int corrupt_openings = 0;           // so many of the next reports find their data corrupt
  std::function<void()> before_read;  // of an object's data
};

// Lets the root make reports over the store, which must outlive them.
void AddReportPlugin(FakeRoot& root, ReportStore& store);

}  // namespace oxu::varnel
