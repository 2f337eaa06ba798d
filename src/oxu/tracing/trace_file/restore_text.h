// Text files whose writer was killed.
#pragma once

#include <cstdint>

#include <oxu/runtime/result.h>

#include "oxu/runtime/file/file.h"

namespace oxu {

// Makes a text file end with its last character, and that be the end of a line, and tells where
// that is. The file must be open for reading and writing.
//
// A trace file grows ahead of its text, in zeros. Who is killed leaves them behind the text, and
// also inside it, where threads were just writing their lines: these become empty lines.
result_t RestoreText(filesystem::File& file, std::uint64_t* size);

}  // namespace oxu
