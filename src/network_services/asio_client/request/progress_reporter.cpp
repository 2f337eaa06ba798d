#include "network_services/asio_client/request/progress_reporter.h"

#include "network_services/http/printers.h"

namespace network_casablanca {

void ProgressReporter::Report() {
  if (!callback_ || reported_ == current_) return;
  oxu::Trace(tracer_, oxu::kTraceDebug)
      << "progress " << network_services::http_client::ProgressText{current_};
  callback_(current_);
  reported_ = current_;
}

}  // namespace network_casablanca
