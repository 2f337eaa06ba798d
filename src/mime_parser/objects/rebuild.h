// Writing a mail back.
#pragma once

#include "mime_parser/objects/tree_context.h"

namespace mime {

// Replaces what `source` holds by the text of `root`, which is complete before the source is
// touched. A source that is a part of another mail is deleted when nothing is left of it.
result_t Rebuild(const TreeContext& context, const char* className, IMimeObject& root,
                 IRandomAccessIO& source);

}  // namespace mime
