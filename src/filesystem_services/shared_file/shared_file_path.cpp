/*
 * Path text is worked on here without touching the disk. NormalizePath lets AfterRoot find where
 * the root ends, copies the root unchanged and resolves the rest component by component with
 * TakeComponent. FileNameOf and DirectoryOf cut a path at its last name and return views into
 * their argument, so the caller's text must outlive the result.
 */
#include "filesystem_services/shared_file/shared_file_path.h"

#include <algorithm>
#include <vector>

#include "oxu/runtime/file/path.h"

namespace oxu {
namespace {

using filesystem::IsSeparator;

// Takes the first component, and the separator after it, off a path.
wstring_view_t TakeComponent(wstring_view_t& path) {
  const wstring_view_t component(path.begin(), std::find_if(path.begin(), path.end(), IsSeparator));
  // The last component has no separator after it, so the cut is limited to what is left.
  path.remove_prefix(std::min(component.size() + 1, path.size()));
  return component;
}

wstring_view_t AfterRoot(wstring_view_t path) {
  if (filesystem::IsUncPath(path)) {
    // "\\server\share\" and "\\?\X:\" are two components, "\\?\UNC\server\share\" are four.
    const int components = path.starts_with(u"\\\\?\\UNC\\") ? 4 : 2;
    path.remove_prefix(2);
    for (int i = 0; i < components; ++i) TakeComponent(path);
    return path;
  }
  if (path.size() >= 2 && path[1] == u':' && !IsSeparator(path[0])) path.remove_prefix(2);
  if (!path.empty() && IsSeparator(path[0])) path.remove_prefix(1);
  return path;
}

}  // namespace

wstring_t NormalizePath(wstring_view_t path) {
  wstring_view_t rest = AfterRoot(path);
  wstring_t normal(path.begin(), rest.begin());
  const bool absolute = !normal.empty() && IsSeparator(normal.back());

  std::vector<wstring_view_t> components;
  while (!rest.empty()) {
    const wstring_view_t component = TakeComponent(rest);
    if (component.empty() || component == u".") continue;
    // After a root that ends in a separator, a ".." with nothing to remove is dropped:
    // "C:\a\..\..\b" becomes "C:\b". Elsewhere it is kept: "a\..\..\b" becomes "..\b".
    if (component == u".." && !components.empty() && components.back() != u"..") {
      components.pop_back();
    } else if (component != u".." || !absolute) {
      components.push_back(component);
    }
  }

  for (const wstring_view_t& component : components) {
    // No separator goes before the first component, or the drive-relative "C:a" would turn into
    // "C:\a".
    if (&component != &components.front()) filesystem::EnsureTrailingSeparator(normal);
    normal += component;
  }
  return normal.empty() ? wstring_t(u".") : normal;
}

wstring_view_t FileNameOf(wstring_view_t path) {
  return {filesystem::FindFileName(path.begin(), path.end()), path.end()};
}

wstring_view_t DirectoryOf(wstring_view_t path) {
  wstring_view_t directory(path.begin(), FileNameOf(path).begin());
  // "C:\a.txt" gives "C:\", because "C:" alone would mean the current folder of that drive.
  const bool root = directory.size() == 1 || (directory.size() == 3 && directory[1] == u':');
  if (!root && !directory.empty() && IsSeparator(directory.back())) directory.remove_suffix(1);
  return directory;
}

}  // namespace oxu
