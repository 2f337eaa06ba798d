// Paths as texts; nothing here looks at files.
//
// Both "/" and "\" separate. A path that begins with "/" is one of this system and is joined with
// "/", any other with "\". A name from outside must hold neither before it is joined to a folder.
#pragma once

#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/text/string_view.h>

namespace oxu::filesystem {

constexpr bool IsSeparator(char16_t ch) { return ch == u'\\' || ch == u'/'; }

// "\\server\share..."
bool IsUncPath(wstring_view_t path);

// A UNC path, one that begins with "/", or one with a drive and a separator after it.
bool IsAbsolutePath(wstring_view_t path);

// Where the last component begins: after the last separator, else after a drive.
const char16_t* FindFileName(const char16_t* first, const char16_t* last);

void EnsureTrailingSeparator(wstring_t& path);

// Puts a separator between them when there is none. An empty tail changes nothing.
void AppendPath(wstring_t& path, wstring_view_t tail);

}  // namespace oxu::filesystem
