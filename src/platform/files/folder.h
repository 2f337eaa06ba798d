// Folders in which other users may be at work.
#pragma once

#include <functional>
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

  // Makes a file with this content, or puts one in the place of the old one: the name has either at
  // every moment, and after a crash of the system too. Only its owner can read it until
  // `give_rights` has it, before anything is written.
  Error ReplaceFile(std::u16string_view name, std::string_view content,
                    const std::function<Error(File&)>& give_rights) const;

  Error GetInformation(std::u16string_view name, FileInformation* information) const;

  // As the functions of the same names in file.h.
  Error RenameFile(std::u16string_view from, std::u16string_view to, Existing existing) const;
  Error DeleteFile(std::u16string_view name) const;

 private:
  File folder_;
  bool refuses_links_ = false;
};

}  // namespace oxu::platform
