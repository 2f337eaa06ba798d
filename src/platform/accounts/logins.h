// Who is logged in, and who was, for the sources of this folder only.
#pragma once

#include <cstdint>
#include <optional>

#include "platform/accounts/name_service.h"

namespace oxu::platform {

// By logind where that knows the session, else by utmp.
Error FindUserOfSession(std::uint32_t session, UserEntry* user);

// In ticks since 1601.
std::optional<std::uint64_t> ReadLastLogin(uid_t user);

}  // namespace oxu::platform
