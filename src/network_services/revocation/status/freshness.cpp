/*
 * Reads what an answer's headers say of its life, and turns the dates of a cached answer into the
 * time until its next refresh. ParseCacheHeader fills a Freshness header by header; its max age
 * can come back later as StatusInfo::maxAge, which FreshFor weighs against half of the answer's
 * life. After a request, IsNeedToUpdateLastAccessTime tells from its result whether it counts.
 * Nothing here keeps state between calls.
 */
#include "network_services/revocation/status/freshness.h"

#include <oxu/network_services/network_info/network_status.h>
#include <oxu/runtime/text/parse_decimal.h>

#include "network_services/revocation/cache/request_times.h"
#include "platform/threads/waitable.h"

namespace network_services::certificate_revocation_checker {
namespace {

// As a stream reads a number: as far as it goes, and the largest for one that is too large.
std::uint32_t LeadingNumber(std::string_view text) {
  // Blanks alone give npos, which min turns into the whole length, as remove_prefix must not go
  // past the end.
  text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
  if (text.starts_with('+')) text.remove_prefix(1);
  const auto number =
      text::ParseDecimal<std::uint32_t>(text.substr(0, text.find_first_not_of("0123456789")));
  return number.result == eNumericOverflow ? UINT32_MAX : number.value;
}

void ParseCacheControl(TracerRef tracer, HeaderDialect dialect, std::string_view value,
                       datetime_t time, std::uint32_t& max_age) {
  Line(tracer, kTraceInfo) << " Found Cache-Control header: " << value;
  // Only a value that is no more than this word ends here, with max_age as it was. "no-cache,
  // max-age=60" goes on and gives 60.
  if (dialect == HeaderDialect::kCurl ? value == "no-cache"
                                      : text::EqualsIgnoreCaseAscii(value, "no-cache")) {
    Line(tracer, kTraceInfo) << " Cache-Control: use conditional get";
    return;
  }
  constexpr std::string_view kMaxAge = "max-age=";
  const std::size_t at = value.find(kMaxAge);
  if (at == value.npos) return;

  const std::string_view rest = value.substr(at + kMaxAge.size());
  if (rest.empty() ||
      (dialect == HeaderDialect::kAsio && !text::ParseDecimal<std::uint32_t>(rest))) {
    Line(tracer, kTraceError) << " Cache-Control: error parsing " << (rest.empty() ? value : rest);
    return;
  }
  max_age = LeadingNumber(rest);
  Line(tracer, kTraceInfo) << " Cache-Control: use custom max age " << value << " (" << max_age
                           << " sec ) verifyAfter "
                           << TimeText{{time.ticks + max_age * datetime::kSecond}};
}

// A missing service or a failed query counts as a network that is up, so the failure is then held
// against the server.
bool IsNetworkDown(IServiceLocator* locator, TracerRef tracer) {
  ObjectPtr<INetworkStatus> network;
  if (Failed(GetInterface(locator, network))) return false;
  NetworkStatus status;
  if (const result_t result = network->GetNetworkStatus(&status); Failed(result)) {
    Line(tracer, kTraceDebug) << "GetNetworkStatus returned error " << ResultCodeWithText{result};
    return false;
  }
  Line(tracer, kTraceInfo) << "GetNetworkStatus " << status.status;
  return status.status == 0;
}

}  // namespace

void ParseCacheHeader(TracerRef tracer, HeaderDialect dialect, string_view_t name,
                      string_view_t value, datetime_t time, Freshness& freshness) {
  if (text::EqualsIgnoreCaseAscii(name, "Cache-Control")) {
    ParseCacheControl(tracer, dialect, value, time, freshness.max_age);
  } else if (text::EqualsIgnoreCaseAscii(name, "ETag")) {
    freshness.etag = value;
    Line(tracer, kTraceInfo) << "Found ETag: " << value;
  }
}

// 0 means due, and nothing else gives 0. An answer created at 0 s, valid till 3600 s and with a
// maxAge of 600 is due after min(1800, 600) = 600 s. Asked at 100 s it has 500 s left, which gives
// 500001 ms.
duration_t FreshFor(TracerRef tracer, datetime_t time, const StatusInfo& info) {
  const std::uint64_t created = info.creationTime.ticks;
  // The difference is signed: an answer created 10 s after its validTill gets a half period 5 s
  // before its creation, and is due at once.
  const datetime_t half_period{created +
                               static_cast<std::int64_t>(info.validTill.ticks - created) / 2};
  // A missing maximum age must not be the earlier of the two, so Invalid() has to order after real
  // times.
  const datetime_t max_age_time = info.maxAge == 0
                                      ? datetime_t::Invalid()
                                      : datetime_t{created + info.maxAge * datetime::kSecond};
  const bool due =
      time > half_period || time > max_age_time || WasSetBackSince(info.creationTime, time);
  Line(tracer, kTraceDebug) << "IsItPossibleToUpdateRevokationInfo currentTime " << TimeText{time}
                            << "; creationTime " << TimeText{info.creationTime} << "; validTill "
                            << TimeText{info.validTill} << "; halfPeriod " << TimeText{half_period}
                            << "; maxAgeTime " << TimeText{max_age_time} << " : "
                            << (due ? "true" : "false");
  if (due) return 0;
  const std::uint64_t left = std::min(half_period, max_age_time).ticks - time.ticks;
  // The added one keeps a partial last millisecond, and the exact end, from reading as 0. The cap
  // keeps the cast in range.
  return static_cast<duration_t>(
      std::min<std::uint64_t>(left / datetime::kMillisecond + 1, platform::kForever));
}

bool IsNeedToUpdateLastAccessTime(IServiceLocator* locator, TracerRef tracer, result_t result) {
  if (result == eCancelled) {
    Line(tracer, kTraceDebug) << " request was cancelled. ignoring last access time ";
    return false;
  }
  if (Failed(result) && IsNetworkDown(locator, tracer)) {
    Line(tracer, kTraceDebug) << " no network connection. ignoring last access time ";
    return false;
  }
  return true;
}

}  // namespace network_services::certificate_revocation_checker
