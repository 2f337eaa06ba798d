// Who may use a file, written as a security descriptor (SDDL): "D:(A;;FR;;;WD)".
//
// What it says of everyone and of all users becomes the file's permissions: "users" are its group,
// and everyone is both the group and the others. Users and groups of this system (S-1-22-1-N and
// S-1-22-2-N) get entries in its access list. The owner and root may always read and write.
//
// A text that can't be kept is refused as a whole: one that names accounts that this system doesn't
// know, that denies something to those who may do all, that denies a group what its members may do
// for another reason, or that asks for an audit. Rights other than to read and to write say
// nothing.
#pragma once

#include <string_view>

#include "platform/files/access_list.h"

namespace oxu::platform {

// kInvalidParameter for a text that isn't a security descriptor, kNotSupported for one that can't
// be kept.
Error ReadAccessText(std::string_view text, AccessList* list);

}  // namespace oxu::platform
