// Whose files are.
//
// The system's calls that tell and change it (setfsuid, chown) are privileged ones. A service's
// unit may end the process that makes any, so each is made only where it can change something.
#pragma once

#include <sys/types.h>

#include "platform/files/file.h"

namespace oxu::platform {

// Whom the calling thread opens and creates files for.
uid_t FileUser();
gid_t FileGroup();

// Gives a file another owner and group, as far as the calling thread may. False when it then has
// another group than this.
bool GiveFile(const File& file, uid_t owner, gid_t group);

}  // namespace oxu::platform
