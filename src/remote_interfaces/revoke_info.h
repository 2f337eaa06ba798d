// The time of a request for a revocation status, as peers know it.
#pragma once

#include <oxu/runtime/value/record.h>

namespace network_services::certificate_revocation_checker {

struct RevokeInfo {
  oxu::datetime_t lastAccessTime;
};
OXU_RECORD(RevokeInfo, 0x938E4F37, lastAccessTime);

}  // namespace network_services::certificate_revocation_checker
