// The system calls that SQLite makes in another way here, above all those for its locks: only it
// ends them.
//
// It takes POSIX locks. They belong to the process, and end when that closes any descriptor of the
// file, such as one through which it has just read the file for a backup. These belong to an open
// file of their own: one for all descriptors that SQLite has of a file, for its connections share
// what they have locked. Both kinds respect each other, within one process too.
#pragma once

struct sqlite3_vfs;

namespace oxu::platform {

// `system` is SQLite's own way to the system's files; null changes nothing.
void ReplaceSystemCalls(sqlite3_vfs* system);

}  // namespace oxu::platform
