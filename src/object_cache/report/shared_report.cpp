#include "object_cache/report/shared_report.h"

#include <cstddef>
#include <map>

namespace oxu::object_cache {
namespace {

// Of the reports that the module made.
std::map<varnel::cReport*, std::size_t>& UseCounts() {
  static auto& counts = *new std::map<varnel::cReport*, std::size_t>;
  return counts;
}

}  // namespace

std::recursive_mutex& SharedReport::Lock() {
  static std::recursive_mutex lock;
  return lock;
}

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
