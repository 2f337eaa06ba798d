// The system's folder for temporary files.
#pragma once

#include <oxu/runtime/result.h>
#include <oxu/runtime/text/basic_string.h>

namespace oxu::filesystem {

// The path ends with a separator and has no links in it. A failure leaves `path` as it was.
result_t GetTempPath(wstring_t& path);

}  // namespace oxu::filesystem
