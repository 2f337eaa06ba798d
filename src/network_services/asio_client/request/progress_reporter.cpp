/*
 * Traces a progress record and hands it to the callback when it differs from the last one
 * reported.
 */
#include "network_services/asio_client/request/progress_reporter.h"

namespace network_casablanca {
namespace {

// The fraction is cut off: 1 of 3 gives 33. A whole of 0 gives 0 instead of a division by zero.
std::uint64_t Percentage(std::uint64_t part, std::uint64_t whole) {
  return whole == 0 ? 0 : static_cast<std::uint64_t>(float(part) / float(whole) * 100);
}

}  // namespace

void ProgressReporter::Report() {
  // reported_ starts empty, so even a first record of zeros is reported.
  if (!callback_ || reported_ == current_) return;
  const auto& [to_send, sent, to_receive, received] = current_;
  oxu::Trace(tracer_, oxu::kTraceDebug)
      << "progress (cur/tot): " << sent << "/" << to_send << " sent ( " << Percentage(sent, to_send)
      << "%), " << received << "/" << to_receive << " rcvd (" << Percentage(received, to_receive)
      << "%)";
  callback_(current_);
  reported_ = current_;
}

}  // namespace network_casablanca
