// Files as streams.
#pragma once

#include <cstdint>

#include <oxu/runtime/io.h>
#include <oxu/runtime/result.h>
#include <oxu/runtime/text/string_view.h>

namespace oxu {

// Opens a file as filesystem::File::Open does. The stream also has what <oxu/runtime/file_io.h>
// declares of files: their properties, their deletion, a change of access.
result_t OpenFileAsIo(wstring_view_t path, std::uint32_t access, std::uint32_t disposition,
                      ObjectPtr<IIO>& out, std::uint32_t options = 0);

}  // namespace oxu
