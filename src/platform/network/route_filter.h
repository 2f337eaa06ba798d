// Which changes of routes a socket hears of.
#pragma once

#include "platform/errors/error.h"

namespace oxu::platform {

// Of a netlink socket that hears of routes: from now on the kernel keeps to itself what happens to
// others than default routes, of which there may be thousands a second.
Error HearOfDefaultRoutesOnly(int descriptor);

}  // namespace oxu::platform
