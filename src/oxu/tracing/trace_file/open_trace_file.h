// Opening trace files.
#pragma once

#include <cstdint>

#include <oxu/runtime/result.h>
#include <oxu/runtime/text/string_view.h>

#include "oxu/runtime/file/file.h"

namespace oxu {

// Opens a file for one writer, whom others may read. `share` is what else they may do,
// `disposition` as in platform/files/file.h. A `shared` file lies in a folder that others can write
// to.
result_t OpenTraceFile(wstring_view_t path, bool shared, std::uint32_t share,
                       std::uint32_t disposition, filesystem::File* file);

}  // namespace oxu
