// The names of a shared file and of its companions.
#pragma once

#include <oxu/runtime/text/basic_string.h>

namespace oxu {

inline constexpr char16_t kLockSuffix[] = u".new";
inline constexpr char16_t kBackupSuffix[] = u".bak";

// Leaves the root as it is and takes empty components, "." and ".." out of the rest.
wstring_t NormalizePath(wstring_view_t path);

wstring_view_t FileNameOf(wstring_view_t path);

// What stands before the file name. Only a root keeps its separator.
wstring_view_t DirectoryOf(wstring_view_t path);

}  // namespace oxu
