// Opening trace files.
#pragma once

#include <cstdint>

#include <oxu/runtime/result.h>
#include <oxu/runtime/text/string_view.h>

#include "oxu/runtime/file/file.h"
#include "platform/files/folder.h"

namespace oxu {

// Opens a file for one writer, whom others may read. `share` is what else they may do,
// `disposition` as in platform/files/file.h. A `shared` file lies in a folder that others can write
// to: eAccessDenied when it is another user's, who could read what is written.
result_t OpenTraceFile(wstring_view_t path, bool shared, std::uint32_t share,
                       std::uint32_t disposition, filesystem::File* file);

// The same for one of the folder's files.
result_t OpenTraceFile(const platform::Folder& folder, wstring_view_t name, bool shared,
                       std::uint32_t share, std::uint32_t disposition, filesystem::File* file);

}  // namespace oxu
