/*
 * Makes folders and files for the effective user alone, and takes rights from files which that
 * user already owns.
 */
#include <oxu/host/private_folder.h>

#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <string>
#include <system_error>

namespace oxu::host {
namespace {

namespace fs = std::filesystem;

// From a file of the process's user and what is kept beside it.
void TakeRights(const fs::path& file, fs::perms rights) {
  for (const char* const part : {"", "-wal", "-shm", ".bak"}) {
    const fs::path each = file.native() + part;
    struct stat status;
    std::error_code ignored;
    // Neither lstat nor nofollow goes through a symbolic link, so the rights of its target stay as
    // they are.
    if (lstat(each.c_str(), &status) == 0 && status.st_uid == geteuid()) {
      permissions(each, rights, fs::perm_options::remove | fs::perm_options::nofollow, ignored);
    }
  }
}

// Of the process's user, who alone has any of these rights.
bool IsOwn(const fs::path& path, mode_t rights) {
  struct stat status;
  // With 022 as `rights`, a folder of mode 0755 passes and one of 0775 doesn't, as 020 remains.
  return stat(path.c_str(), &status) == 0 && status.st_uid == geteuid() &&
         (status.st_mode & rights & (S_IRWXG | S_IRWXO)) == 0;
}

}  // namespace

void MakePrivateFolder(const std::filesystem::path& folder) {
  if (is_directory(folder)) return;
  if (folder.has_relative_path()) MakePrivateFolder(folder.parent_path());
  if (mkdir(folder.c_str(), S_IRWXU) == 0) return;
  // Kept before is_directory can change errno. Another process may have made the folder meanwhile,
  // which is no failure.
  const int failure = errno;
  if (!is_directory(folder)) throw std::system_error(failure, std::generic_category(), folder);
}

void CloseOldFiles(const std::filesystem::path& data_folder) {
  const std::string done = "user.oxu.closed." + std::to_string(geteuid());
  // Setting the mark and testing for it are one step. Only EEXIST skips the work: where attributes
  // can't be set, it is done on each call.
  if (setxattr(data_folder.c_str(), done.c_str(), "", 0, XATTR_CREATE) != 0 && errno == EEXIST) {
    return;
  }
  for (const char* const name : {"persistent_q.db", "persistent.xml", "services.kvdb"}) {
    TakeRights(data_folder / name, fs::perms::others_all);
  }
}

bool MakePrivateFile(const std::filesystem::path& file) {
  if (!IsOwn(file.parent_path(), S_IWGRP | S_IWOTH)) return false;
  // Fails when the file exists; the result isn't needed, as IsOwn judges below whatever is there.
  mknod(file.c_str(), S_IFREG | S_IRUSR | S_IWUSR, 0);
  TakeRights(file, fs::perms::group_all | fs::perms::others_all);
  return IsOwn(file, S_IRWXG | S_IRWXO);
}

}  // namespace oxu::host
