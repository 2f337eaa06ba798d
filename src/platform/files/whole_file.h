// Files that are read and written as a whole.
#pragma once

#include <string>
#include <string_view>

#include "platform/errors/error.h"

namespace oxu::platform {

Error ReadWholeFile(std::u16string_view path, std::string* content);

// Makes a file with this content, or replaces the one that is there and keeps who may do what with
// it. At every moment, and after a crash of the system too, the path names the old file or the new
// one. Only where no new file can take the old one's place (in a folder that can't be written, where
// a file is a mount of its own, or where its group would lose its rights, for want of access lists)
// is the content written into the file that is there. Links are followed, also to where nothing is
// yet; other names of the same file keep the old content. A file that can't be written is left
// alone, and so is what is no file: a character device, such as /dev/null, is written to, all else
// is kAccessDenied.
Error ReplaceFile(std::u16string_view path, std::string_view content);

}  // namespace oxu::platform
