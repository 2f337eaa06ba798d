// How long a request and its phases take. For one thread at a time.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <optional>

#include <oxu/network_services/http/http_statistics.h>
#include <oxu/runtime/tracer.h>

namespace network_services::http_client {

enum class RequestPhase { kDnsResolve, kProxyConnect, kServerConnect, kRevocationCheck, kTransfer };

class HttpRequestTimings {
 public:
  // The request begins now.
  explicit HttpRequestTimings(oxu::ITracer* tracer) : tracer_(tracer) {}

  // A phase may be gone through several times: its durations add up. Starting one that runs starts
  // it anew, and stopping one that doesn't is only traced.
  void OnStart(RequestPhase phase);
  void OnStop(RequestPhase phase);
  bool IsRunning(RequestPhase phase) const { return Of(phase).start.has_value(); }

  std::uint32_t ElapsedMilliseconds() const { return MillisecondsSince(start_); }

  void FillErrorInfo(HttpErrorInfo& info) const;

 private:
  using Clock = std::chrono::steady_clock;

  struct Measurement {
    std::optional<Clock::time_point> start;
    oxu::optional_t<std::uint32_t> total;
  };

  static std::uint32_t MillisecondsSince(Clock::time_point start);
  Measurement& Of(RequestPhase phase) { return phases_[static_cast<std::size_t>(phase)]; }
  const Measurement& Of(RequestPhase phase) const {
    return phases_[static_cast<std::size_t>(phase)];
  }

  oxu::ObjectPtr<oxu::ITracer> tracer_;
  Clock::time_point start_ = Clock::now();
  std::array<Measurement, 5> phases_;
};

}  // namespace network_services::http_client
