// A scope in which a thread that acts for another user acts for the process's own.
#pragma once

#include "platform/process/identity.h"

namespace oxu::security {

using ScopedRevertToSelf = platform::ActAsProcess;

}  // namespace oxu::security
