// Folders whose content is safe from the other users of the machine, whatever its own rights are.
#pragma once

#include <filesystem>

namespace oxu::host {

// With those above it that are missing. Each is made for the process's user alone, whatever the
// umask says; one that exists keeps its rights.
void MakePrivateFolder(const std::filesystem::path& folder);

// Closes a folder of the process's user that an older kit has left its files in, open to everybody.
// One that is open to a group alone is meant to be: processes of several users may share it.
void CloseOldDataFolder(const std::filesystem::path& folder);

bool IsPrivateFolder(const std::filesystem::path& folder);

}  // namespace oxu::host
