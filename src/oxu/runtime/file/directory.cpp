/*
 * Creates folders together with their missing parents, and walks through the entries of one.
 * CreateDirectories climbs from the wanted folder to the nearest that exists, then creates the
 * missing ones on the way back down. DirectoryIterator stands on its first entry as soon as Open
 * succeeds, so Next is called only after that entry has been used.
 */
#include "oxu/runtime/file/directory.h"

#include <vector>

#include "oxu/runtime/file/path.h"

namespace oxu::filesystem {
namespace {

// The last character always stays, so "/a//" becomes "/a" but "/" remains the root.
wstring_view_t WithoutTrailingSeparators(wstring_view_t path) {
  while (path.size() > 1 && IsSeparator(path.back())) path = path.substr(0, path.size() - 1);
  return path;
}

// Links to folders count.
bool IsFolder(wstring_view_t path) {
  std::uint32_t attributes;
  return Succeeded(GetAttributes(path, &attributes)) && attributes & platform::kAttributeDirectory;
}

// The path must not be empty, since its first character is read; CreateDirectories has refused
// that case.
result_t MakeAbsolute(wstring_t& path) {
  if (IsSeparator(path.front())) return sOk;
  std::u16string current;
  if (const platform::Error error = platform::CurrentDirectory(&current)) {
    return Win32ErrorToResult(error);
  }
  wstring_t absolute(current);
  AppendPath(absolute, path);
  path = std::move(absolute);
  return sOk;
}

}  // namespace

result_t CreateDirectories(wstring_view_t path) {
  if (path.empty()) return eInvalidArgument;
  wstring_t absolute(path);
  if (const result_t result = MakeAbsolute(absolute); Failed(result)) return result;

  // These views point into `absolute`, which must stay unchanged until the last folder is made.
  std::vector<wstring_view_t> missing;
  wstring_view_t level = WithoutTrailingSeparators(absolute);
  while (!IsFolder(level)) {
    const result_t exists = IsExists(level);
    if (exists == sOk && IsFolder(level)) break;  // made meanwhile
    if (exists == sOk) return eInvalidPathName;
    if (Failed(exists)) return exists;
    missing.push_back(level);
    const auto parent =
        static_cast<std::size_t>(FindFileName(level.begin(), level.end()) - level.begin());
    if (parent == 0) return ePathNotFound;
    level = WithoutTrailingSeparators(level.substr(0, parent));
  }

  // The outermost folder was added last, so it is made first. If only "/a" exists, "/a/b/c" leaves
  // "/a/b/c" and "/a/b" in the list, and "/a/b" comes first.
  for (; !missing.empty(); missing.pop_back()) {
    const platform::Error error = platform::CreateDirectory(missing.back());
    const bool made_meanwhile = error == platform::kAlreadyExists && IsFolder(missing.back());
    if (error && !made_meanwhile) return Win32ErrorToResult(error);
  }
  return sOk;
}

result_t DirectoryIterator::Open(wstring_view_t directory) {
  if (const platform::Error error = reader_.Open(directory)) return Win32ErrorToResult(error);
  const result_t result = Next();
  // A folder without entries fails to open, whereas running out of them later is sFalse from Next.
  return result == sFalse ? eFileNotFound : result;
}

result_t DirectoryIterator::Next() {
  std::u16string name;
  bool more = false;
  if (const platform::Error error = reader_.Next(&name, &more)) return Win32ErrorToResult(error);
  if (!more) return sFalse;
  name_ = wstring_t(name);
  return sOk;
}

result_t DirectoryIterator::GetData(FileAttributesData* data) const {
  platform::FileInformation information;
  const result_t result = Win32ErrorToResult(reader_.GetInformation(&information));
  if (Succeeded(result)) *data = FileAttributesData(information);
  return result;
}

}  // namespace oxu::filesystem
