// Getting rid of a corrupt report.
#pragma once

#include <oxu/runtime/host_services.h>
#include <oxu/runtime/tracer.h>

namespace oxu::object_cache::report_db_diagnostics {

// Deletes all files but the finished reports ("*.rpt") in "%Report%" and, in the same way, in its
// folders named "Database". Does nothing unless the variable is a full path below the root.
result_t DeleteDb(IEnvironment& environment, ITracer* tracer);

}  // namespace oxu::object_cache::report_db_diagnostics
