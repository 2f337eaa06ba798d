#include "object_cache/report/shared_report.h"

#include <cstddef>
#include <map>

#include "platform/process/process_wide.h"

namespace oxu::object_cache {
namespace {

// A forked process keeps what is counted, but not who had it locked.
struct ReportLock : std::recursive_mutex {};

// Of the reports that the module made.
std::map<varnel::cReport*, std::size_t>& UseCounts() {
  static auto& counts = *new std::map<varnel::cReport*, std::size_t>;
  return counts;
}

}  // namespace

std::recursive_mutex& SharedReport::Lock() { return platform::ProcessWide<ReportLock>(); }

SharedReport::SharedReport(varnel::cReport* report, bool made_here) : report_(report) {
  const std::lock_guard lock(Lock());
  if (made_here || UseCounts().contains(report)) ++UseCounts()[report];
}

SharedReport::~SharedReport() {
  const std::lock_guard lock(Lock());
  const auto uses = UseCounts().find(report_);
  if (uses == UseCounts().end() || --uses->second != 0) return;
  UseCounts().erase(uses);
  report_->sysCloseObject();
}

}  // namespace oxu::object_cache
