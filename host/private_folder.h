// Folders and files that are safe from the other users of the machine.
#pragma once

#include <filesystem>

namespace oxu::host {

// With those above it that are missing. Each is made for the process's user alone, whatever the
// umask says; one that exists keeps its rights.
void MakePrivateFolder(const std::filesystem::path& folder);

// An older kit made its files in the data folder for everybody to read. Those of the process's user
// are closed to others, once; the folder, its group and all else that is in it keep their rights.
void CloseOldFiles(const std::filesystem::path& data_folder);

// Makes the file, unless it exists, and closes it to everybody but the process's user, with what
// SQLite keeps beside it. False where others could put a file in its place.
bool MakePrivateFile(const std::filesystem::path& file);

}  // namespace oxu::host
