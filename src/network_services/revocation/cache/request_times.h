// When each source was last asked, so that none is asked too often.
#pragma once

#include <map>
#include <mutex>
#include <string>

#include <oxu/runtime/services.h>

#include "network_services/revocation/contract/trace_forms.h"

namespace network_services::certificate_revocation_checker {

// Whether the clock has been set back since a check wrote down its time. Checks run side by side,
// so one that began a little later proves nothing.
inline bool WasSetBackSince(datetime_t recorded, datetime_t now) {
  return recorded.ticks > now.ticks + 60 * datetime::kSecond;
}

class RequestTimes {
 public:
  // Both outlive this object.
  RequestTimes(IServiceLocator* locator, ITracer* tracer) : locator_(locator), tracer_(tracer) {}

  // `key` tells the requests to one URL apart; it may be empty.
  bool IsItPossibleToMakeRequestTo(string_view_t url, oxu::byte_range_t key, datetime_t time) const;
  void Update(string_view_t url, oxu::byte_range_t key, datetime_t time);

 private:
  using Source = std::pair<std::string, std::string>;

  std::uint32_t GetRevokeCheckRepeatTimeoutSeconds() const;

  IServiceLocator* const locator_;
  ITracer* const tracer_;
  mutable std::mutex mutex_;
  std::map<Source, datetime_t> times_;
};

}  // namespace network_services::certificate_revocation_checker
