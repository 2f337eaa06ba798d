/*
 * Limits how often one source is asked, a source being a URL together with a key. Update writes
 * down the time of a request, and IsItPossibleToMakeRequestTo compares it with the time of the
 * next one against a timeout taken from a feature value. The mutex guards the map alone; reading
 * the feature and tracing happen outside it.
 */
#include "network_services/revocation/cache/request_times.h"

#include <oxu/runtime/text/parse_decimal.h>

#include "network_services/tls/features.h"

namespace network_services::certificate_revocation_checker {
namespace {

// In seconds.
constexpr std::uint32_t kDefaultTimeout = 300;
constexpr std::uint32_t kShortestTimeout = 30;
constexpr std::uint32_t kLongestTimeout = 86400;

}  // namespace

bool RequestTimes::IsItPossibleToMakeRequestTo(string_view_t url, oxu::byte_range_t key,
                                               datetime_t time) const {
  datetime_t last;
  {
    const Source source({url.begin(), url.end()}, {key.begin(), key.end()});
    const std::lock_guard lock(mutex_);
    const auto found = times_.find(source);
    if (found == times_.end()) return true;
    last = found->second;
  }
  const std::uint32_t timeout = GetRevokeCheckRepeatTimeoutSeconds();
  // Signed, so that a time before the last request gives a negative number. With a timeout of 300,
  // 299 seconds refuse and 300 allow; -30 refuses, while -90 allows, because more than 60 seconds
  // back counts as a clock that was set back.
  const std::int64_t passed =
      static_cast<std::int64_t>(time.ticks - last.ticks) / datetime::kSecond;
  const bool possible = passed >= timeout || WasSetBackSince(last, time);
  Line(tracer_, kTraceInfo) << "IsItPossibleToMakeRequestToImpl : " << (possible ? "true" : "false")
                            << " (currentTime " << TimeText{time} << "; lastTime " << TimeText{last}
                            << " : diff " << passed << " sec; RevokeCheckRepeatTimeoutSec "
                            << timeout << ")";
  return possible;
}

void RequestTimes::Update(string_view_t url, oxu::byte_range_t key, datetime_t time) {
  Source source({url.begin(), url.end()}, {key.begin(), key.end()});
  const std::lock_guard lock(mutex_);
  // Overwrites even a later time, so after the clock was set back the waiting starts from the new
  // time.
  times_[std::move(source)] = time;
}

std::uint32_t RequestTimes::GetRevokeCheckRepeatTimeoutSeconds() const {
  const string_t value =
      GetFeatureValue(locator_, tracer_, "HttpClient.RevokeCheckRepeatTimeoutSeconds");
  if (value.empty()) return kDefaultTimeout;
  const auto seconds = text::ParseDecimal<std::uint32_t>(value);
  if (!seconds) {
    Line(tracer_, kTraceError) << "Cant convert feature value '" << value << "' to uint";
    return kDefaultTimeout;
  }
  if (seconds.value > kLongestTimeout) Line(tracer_, kTraceWarning) << " res > " << kLongestTimeout;
  if (seconds.value < kShortestTimeout) {
    Line(tracer_, kTraceWarning) << " res < " << kShortestTimeout;
  }
  // A value of 10 becomes 30 and 90000 becomes 86400, one day; the warnings above only report it.
  return std::clamp(seconds.value, kShortestTimeout, kLongestTimeout);
}

}  // namespace network_services::certificate_revocation_checker
