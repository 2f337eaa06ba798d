// When a cached answer is asked for again, and what servers say about that.
#pragma once

#include <oxu/runtime/services.h>

#include "network_services/revocation/contract/trace_forms.h"

namespace network_services::certificate_revocation_checker {

struct Freshness {
  string_t etag;
  std::uint32_t max_age = 0;  // seconds
};

// The two facades read the headers of an answer in slightly different ways.
enum class HeaderDialect {
  kCurl,  // letter case counts in values; "max-age=600, public" is 600
  kAsio,  // it does not; only digits may follow "max-age="
};

// Takes one header of an answer to a request of `time`. Later ones win.
void ParseCacheHeader(TracerRef tracer, HeaderDialect dialect, string_view_t name,
                      string_view_t value, datetime_t time, Freshness& freshness);

// For how many milliseconds an answer needs no refresh. That is due after half of its life, after
// its maximum age, and when the clock has been set back.
duration_t FreshFor(TracerRef tracer, datetime_t time, const StatusInfo& info);

// Whether a download that ended with `result` holds back the next. It doesn't when the server had
// no chance: when it was cancelled, or failed without any network.
bool IsNeedToUpdateLastAccessTime(IServiceLocator* locator, TracerRef tracer, result_t result);

}  // namespace network_services::certificate_revocation_checker
