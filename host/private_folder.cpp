#include <oxu/host/private_folder.h>

#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <string>
#include <system_error>

namespace oxu::host {

void MakePrivateFolder(const std::filesystem::path& folder) {
  if (is_directory(folder)) return;
  if (folder.has_relative_path()) MakePrivateFolder(folder.parent_path());
  if (mkdir(folder.c_str(), S_IRWXU) == 0) return;
  const int failure = errno;
  if (!is_directory(folder)) throw std::system_error(failure, std::generic_category(), folder);
}

void CloseOldFiles(const std::filesystem::path& data_folder) {
  namespace fs = std::filesystem;
  const std::string done = "user.oxu.closed." + std::to_string(geteuid());
  if (setxattr(data_folder.c_str(), done.c_str(), "", 0, XATTR_CREATE) != 0 && errno == EEXIST) {
    return;
  }
  for (const std::string name : {"persistent_q.db", "persistent.xml", "services.kvdb"}) {
    for (const char* const part : {"", "-wal", "-shm", ".bak"}) {
      const fs::path file = data_folder / (name + part);
      struct stat status;
      std::error_code ignored;
      if (lstat(file.c_str(), &status) == 0 && status.st_uid == geteuid()) {
        permissions(file, fs::perms::others_all, fs::perm_options::remove | fs::perm_options::nofollow,
                    ignored);
      }
    }
  }
}

bool IsPrivateFolder(const std::filesystem::path& folder) {
  struct stat status;
  return stat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode) &&
         status.st_uid == geteuid() && (status.st_mode & (S_IRWXG | S_IRWXO)) == 0;
}

}  // namespace oxu::host
