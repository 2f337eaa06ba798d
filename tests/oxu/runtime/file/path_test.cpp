/*
 * Checks the path functions on text alone, without touching the disk. Slash and backslash both
 * separate, and the roots of Windows and of POSIX are both understood.
 */
#include "oxu/runtime/file/path.h"

#include <gtest/gtest.h>

namespace oxu::filesystem {
namespace {

TEST(Path, KindsOfRoots) {
  // A path counts as absolute when it doesn't depend on a current drive or folder. So \dir is not
  // absolute, as it lacks the drive, nor is C:dir, which starts at the current folder of C:. A
  // leading slash is enough.
  constexpr struct {
    wstring_view_t path;
    bool unc;
    bool absolute;
  } kCases[] = {
      {u"\\\\server\\share", true, true},
      {u"\\\\", true, true},
      {u"\\dir", false, false},
      {u"C:\\dir", false, true},
      {u"C:/", false, true},
      {u"C:", false, false},
      {u"C:dir", false, false},
      {u"/var", false, true},
      {u"dir/a", false, false},
      {u"", false, false},
  };
  for (const auto& [path, unc, absolute] : kCases) {
    SCOPED_TRACE(testing::PrintToString(std::u16string(path)));
    EXPECT_EQ(IsUncPath(path), unc);
    EXPECT_EQ(IsAbsolutePath(path), absolute);
  }
}

TEST(Path, FileNameFollowsTheLastSeparatorOrTheDrive) {
  // The function gives a pointer to where the name starts. After a trailing separator that is the
  // end of the path, hence an empty name.
  constexpr struct {
    wstring_view_t path;
    wstring_view_t name;
  } kCases[] = {
      {u"C:x", u"x"},         {u"x", u"x"},   {u"C:\\dir\\x", u"x"},
      {u"/a\\b/x.y", u"x.y"}, {u"dir/", u""}, {u"", u""},
  };
  for (const auto& [path, name] : kCases) {
    EXPECT_EQ(wstring_view_t(FindFileName(path.begin(), path.end()), path.end()), name);
  }
}

TEST(Path, AppendJoinsWithTheSeparatorOfThePath) {
  // The separator is taken from the path: /var/x gets a slash, C:\dir a backslash. None is added
  // when one is there already or when either side is empty.
  constexpr struct {
    wstring_view_t path;
    wstring_view_t tail;
    wstring_view_t joined;
  } kCases[] = {
      {u"C:\\dir", u"a", u"C:\\dir\\a"},
      {u"C:\\dir\\", u"a", u"C:\\dir\\a"},
      {u"C:\\dir/", u"a", u"C:\\dir/a"},
      {u"/var/x", u"a", u"/var/x/a"},
      {u"", u"a", u"a"},
      {u"dir", u"", u"dir"},
  };
  for (const auto& [path, tail, joined] : kCases) {
    wstring_t text(path);
    AppendPath(text, tail);
    EXPECT_EQ(text, joined);
  }
}

TEST(Path, TrailingSeparator) {
  // Without a separator to imitate, a backslash is used, even for the empty path.
  for (const auto& [path, ended] : {std::pair<wstring_view_t, wstring_view_t>{u"", u"\\"},
                                    {u"dir", u"dir\\"},
                                    {u"dir/", u"dir/"},
                                    {u"/var", u"/var/"}}) {
    wstring_t text(path);
    EnsureTrailingSeparator(text);
    EXPECT_EQ(text, ended);
  }
}

}  // namespace
}  // namespace oxu::filesystem
