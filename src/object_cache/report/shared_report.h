// Who closes the report.
#pragma once

#include <mutex>

#include <oxu/legacy/varnel_report.h>

namespace oxu::object_cache {

// One use of the report. A report that the host made is never closed. One that the module made is
// closed with its last use, which need not be that of its maker.
class SharedReport {
 public:
  // To be held from the search for the report until its use has been constructed.
  static std::recursive_mutex& Lock();

  SharedReport(varnel::cReport* report, bool made_here);
  SharedReport(const SharedReport&) = delete;
  SharedReport& operator=(const SharedReport&) = delete;
  ~SharedReport();

  varnel::cReport& get() const { return *report_; }

 private:
  varnel::cReport* const report_;
};

}  // namespace oxu::object_cache
