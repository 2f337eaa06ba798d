// The list of profiles in the registry of this process.
#pragma once

#include "platform/accounts/account_directory.h"

namespace oxu::platform {

// Below the local machine's root. Each profile is a key that is named by its identifier, with the
// values "Sid" and "ProfileImagePath".
inline constexpr char kProfileListKey[] =
    "SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion\\ProfileList";

// Makes the keys of this system's users those of the people who have a home folder now. Keys that
// the host has added for other identifiers stay. Tells all users on the way.
Error RefreshProfileList(AccountDirectory& accounts, std::vector<Account>* users);

}  // namespace oxu::platform
