// Which changes of routes a socket hears of.
#pragma once

namespace oxu::platform {

// Of a netlink socket that hears of routes: from now on the kernel keeps to itself what happens to
// others than default routes, of which there may be thousands a second, and unless `renewals`, that
// an address was given more time. A kernel without filters tells all.
void HearOfDefaultRoutesOnly(int descriptor, bool renewals);

}  // namespace oxu::platform
