// The folder of a shared file, as one operation sees it.
#pragma once

#include <cstdint>
#include <functional>

#include <oxu/runtime/result.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/range.h>

#include "oxu/runtime/file/file.h"
#include "platform/files/folder.h"

namespace oxu {

// It is opened once and no link is followed, so that nobody who owns a folder on the way can lead
// an operation elsewhere. The files are told by their whole paths, of which the names are used.
class SharedFolder {
 public:
  // That of the file.
  result_t Open(const wstring_t& path);

  // `access` is made of platform::Access.
  result_t OpenFile(const wstring_t& path, std::uint32_t access, std::uint32_t disposition,
                    filesystem::File* file) const;
  // Takes no lock, which others could keep from us, and needs none: no file is changed in place.
  result_t OpenForReading(const wstring_t& path, filesystem::File* file) const;
  // As platform::Folder::ReplaceFile.
  result_t Replace(const wstring_t& path, byte_range_t contents,
                   const std::function<platform::Error(platform::File&)>& give_rights) const;

  result_t GetLastWriteTime(const wstring_t& path, std::uint64_t* time) const;
  // Replaces an existing file.
  result_t Rename(const wstring_t& from, const wstring_t& to) const;
  result_t Delete(const wstring_t& path) const;

 private:
  platform::Folder folder_;
};

}  // namespace oxu
