// Opening files in folders that other users can write to.
#pragma once

#include <cstdint>

#include <oxu/runtime/result.h>
#include <oxu/runtime/text/string_view.h>

#include "oxu/runtime/file/file.h"

namespace oxu {

// Like filesystem::File::Open, with `access` and `share` as parts of one word there, but only for
// the very file that the path names: eAccessDenied when a link stands anywhere on the path, or when
// the file has a second name. eInvalidArgument for the dispositions that empty a file. After a
// failure `file` is as it was.
result_t CreateSharedFile(std::uint32_t access, std::uint32_t share, std::uint32_t disposition,
                          std::uint32_t options, wstring_view_t path, filesystem::File* file);

}  // namespace oxu
