// Who may use a file, written as a security descriptor (SDDL): "D:(A;;FR;;;WD)".
//
// This system has no such lists. What comes closest are the permissions of the owner, of the group
// and of all others: the owner may always read and write, "users" are the group, and everyone is
// both the group and the others. Entries for other accounts say nothing here.
#pragma once

#include <cstdint>
#include <string_view>

#include "platform/files/file.h"

namespace oxu::platform {

// Permission bits as in 0640.
using Permissions = std::uint32_t;

// kInvalidParameter for a text that isn't a security descriptor.
Error ReadAccessText(std::string_view text, Permissions* permissions);

Error SetPermissions(const File& file, Permissions permissions);

}  // namespace oxu::platform
