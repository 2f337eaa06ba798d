/*
 * Subscribes a netlink socket to the groups that a kind of change calls for, then makes the signal
 * for waiters from its descriptor.
 */
#include "platform/network/network_changes.h"

#include <linux/rtnetlink.h>

#include <vector>

#include "platform/network/route_filter.h"

namespace oxu::platform {

Error NetworkChanges::Open(Kind kind) {
  std::vector<std::uint32_t> groups;
  if (kind & kInterfaces) groups = {RTNLGRP_LINK, RTNLGRP_IPV4_IFADDR, RTNLGRP_IPV6_IFADDR};
  // kMoves is 2 | 4 = 6: without the bit of kInterfaces, but with that of kRoutes, so the route
  // groups follow.
  if (kind == kMoves) groups = {RTNLGRP_IPV4_IFADDR};
  if (kind & kRoutes) groups.insert(groups.end(), {RTNLGRP_IPV4_ROUTE, RTNLGRP_IPV6_ROUTE});
  if (const Error error = socket_.Open(NETLINK_ROUTE, groups)) return error;
  if (kind & kRoutes) {
    HearOfDefaultRoutesOnly(socket_.descriptor(), kind != kMoves);
    socket_.Drain();  // it may have heard of others before
  }
  signal_.emplace(socket_.descriptor());
  return kNoError;
}

}  // namespace oxu::platform
