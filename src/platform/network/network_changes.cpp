#include "platform/network/network_changes.h"

#include <linux/rtnetlink.h>

#include "platform/network/route_filter.h"

namespace oxu::platform {

Error NetworkChanges::Open(Kind kind) {
  std::uint32_t groups = 0;
  if (kind & kInterfaces) groups |= RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR;
  if (kind & kRoutes) groups |= RTMGRP_IPV4_ROUTE | RTMGRP_IPV6_ROUTE;
  if (const Error error = socket_.Open(groups)) return error;
  // Without the filter there is more to hear, and no less.
  if (kind & kRoutes) HearOfDefaultRoutesOnly(socket_.descriptor());
  signal_.emplace(socket_.descriptor());
  return kNoError;
}

}  // namespace oxu::platform
