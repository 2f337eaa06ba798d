// Folders in which other users may be at work.
#pragma once

#include <string>
#include <string_view>

#include "platform/errors/error.h"
#include "platform/files/file.h"

namespace oxu::platform {

// A folder whose files are opened, renamed and deleted through one descriptor: what is put in its
// place later, or on the way to it, leads nowhere.
//
// Names are those of the folder's own files; kInvalidName for any that leads out of it.
class Folder {
 public:
  enum class Links {
    kFollow,
    // kAccessDenied when a link stands anywhere on the path. Files are opened with kOptionNoLinks.
    kRefuse,
  };

  // An empty path is the current folder. kPathNotFound when there is no such folder. The former one
  // is closed after the call, also when it fails.
  Error Open(std::u16string_view path, Links links);

  bool is_open() const { return folder_.is_open(); }
  int descriptor() const { return folder_.descriptor(); }

  // As File::Open, but waits for no lease that somebody has on the file: kSharingViolation.
  Error OpenFile(std::u16string_view name, std::uint32_t access, std::uint32_t disposition,
                 std::uint32_t options, File* file) const;

  // Makes a file, open for reading and writing, whose name begins with `prefix` and can't be
  // foreseen. It can be read by its owner only.
  Error CreateFile(std::u16string_view prefix, File* file, std::u16string* name) const;

  Error GetInformation(std::u16string_view name, FileInformation* information) const;

  // As the functions of the same names in file.h.
  Error RenameFile(std::u16string_view from, std::u16string_view to, Existing existing) const;
  Error DeleteFile(std::u16string_view name) const;

  // Returns when the names have reached the device.
  Error Flush() const;

 private:
  File folder_;
  bool refuses_links_ = false;
};

}  // namespace oxu::platform
