#include <oxu/host/private_folder.h>

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>

namespace oxu::host {

void MakePrivateFolder(const std::filesystem::path& folder) {
  if (is_directory(folder)) return;
  if (folder.has_relative_path()) MakePrivateFolder(folder.parent_path());
  if (mkdir(folder.c_str(), S_IRWXU) != 0 && !is_directory(folder)) {
    throw std::system_error(errno, std::generic_category(), folder);
  }
}

bool IsPrivateFolder(const std::filesystem::path& folder) {
  struct stat status;
  return stat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode) &&
         status.st_uid == geteuid() && (status.st_mode & (S_IRWXG | S_IRWXO)) == 0;
}

}  // namespace oxu::host
