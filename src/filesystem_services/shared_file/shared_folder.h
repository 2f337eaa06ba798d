// The folder of a shared file, as one operation sees it.
#pragma once

#include <cstdint>

#include <oxu/runtime/result.h>
#include <oxu/runtime/text/basic_string.h>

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
  // New contents on their way to the file or the backup, under a name that nobody can foresee.
  result_t CreateDraft(const wstring_t& path, filesystem::File* file, wstring_t* draft) const;
  // Those that a writer left who died. Only for the holder of the lock.
  void DeleteDrafts(const wstring_t& path) const;

  result_t GetLastWriteTime(const wstring_t& path, std::uint64_t* time) const;
  // Replaces an existing file.
  result_t Rename(const wstring_t& from, const wstring_t& to) const;
  result_t Delete(const wstring_t& path) const;
  void Flush() const { (void)folder_.Flush(); }

 private:
  platform::Folder folder_;
};

}  // namespace oxu
