// Files that only this process uses, and only while it runs.
#pragma once

#include <oxu/runtime/result.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/text/string_view.h>

#include "oxu/runtime/file/file.h"

namespace oxu {

// Opens a new file in `folder`; an empty one stands for the system's own. ePathNotFound when the
// folder is missing, or a link. Whoever the calling thread acts for, the file belongs to the
// process. It loses its name at once, and so goes when it is closed, if only by a kill.
result_t OpenTemporaryFile(wstring_view_t folder, filesystem::File& file);

// Turns a folder into the path of a new temporary file there. An empty one becomes the system's
// folder first. eBufferTooSmall for a path of more than 260 characters, unless it is a UNC path.
result_t MakeTemporaryFileName(wstring_t& path);

}  // namespace oxu
