// Who may do what with a file.
#pragma once

#include "platform/errors/error.h"
#include "platform/files/file.h"

namespace oxu::platform {

// Gives a file that the caller has just made the permissions and the access control list of
// another, and its owner and group as far as the caller may. Where the group has to be another,
// that one gets no more than everybody. An owner or a group that can't be kept stays in the list.
// kNotSupported when there is none for the group: all else is done then.
Error CopyAccessRights(const File& from, File& to);

// Whether the calling thread could open the file for writing.
Error CheckWriteAccess(const File& file);

}  // namespace oxu::platform
