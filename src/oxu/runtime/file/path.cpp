#include "oxu/runtime/file/path.h"

#include <algorithm>
#include <iterator>

namespace oxu::filesystem {
namespace {

char16_t SeparatorOf(wstring_view_t path) { return path.starts_with(u'/') ? u'/' : u'\\'; }

}  // namespace

bool IsUncPath(wstring_view_t path) { return path.starts_with(u"\\\\"); }

bool IsAbsolutePath(wstring_view_t path) {
  return IsUncPath(path) || path.starts_with(u'/') ||
         (path.size() > 2 && path[1] == u':' && IsSeparator(path[2]));
}

const char16_t* FindFileName(const char16_t* first, const char16_t* last) {
  const char16_t* const after_separator =
      std::find_if(std::reverse_iterator(last), std::reverse_iterator(first), IsSeparator).base();
  if (after_separator != first) return after_separator;
  return last - first >= 2 && first[1] == u':' ? first + 2 : first;
}

void EnsureTrailingSeparator(wstring_t& path) {
  if (path.empty() || !IsSeparator(path.back())) path.push_back(SeparatorOf(path));
}

void AppendPath(wstring_t& path, wstring_view_t tail) {
  if (tail.empty()) return;
  const wstring_t copy(tail);  // it may lie in the path, which moves
  path.reserve(path.size() + 1 + copy.size());
  if (!path.empty()) EnsureTrailingSeparator(path);
  path.append(copy);
}

}  // namespace oxu::filesystem
