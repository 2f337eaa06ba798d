// Tells a request's caller how far its bodies have come, and never the same twice in a row.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>

#include <oxu/network_services/http/http_request.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace network_casablanca {

class ProgressReporter {
 public:
  using Progress = network_services::http_client::HttpProgressInfo;

  // The callback may be empty.
  ProgressReporter(oxu::TracerRef tracer, std::function<void(const Progress&)> callback)
      : tracer_(tracer.get()), callback_(std::move(callback)) {}

  // Each of these changes the record and reports it.
  void Reset() { Update(current_, {}); }
  void SetUploadSize(std::uint64_t size) { Update(current_.UploadFullSize, size); }
  void SetDownloadSize(std::uint64_t size) { Update(current_.DownloadFullSize, size); }
  void AddSent(std::uint64_t count) {
    Update(current_.UploadProcessedSize, current_.UploadProcessedSize + count);
  }
  void AddReceived(std::uint64_t count) {
    Update(current_.DownloadCurrentSize, current_.DownloadCurrentSize + count);
  }

  const Progress& current() const { return current_; }

 private:
  template <class Value>
  void Update(Value& field, const Value& value) {
    field = value;
    Report();
  }
  void Report();

  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const std::function<void(const Progress&)> callback_;
  Progress current_;
  std::optional<Progress> reported_;
};

}  // namespace network_casablanca
