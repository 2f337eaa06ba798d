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

void CloseOldDataFolder(const std::filesystem::path& folder) {
  struct stat status;
  if (stat(folder.c_str(), &status) != 0 || status.st_uid != geteuid()) return;
  const bool is_for_all = status.st_mode & S_ISVTX || equivalent(folder, "/");  // such as /tmp
  if (is_for_all || (status.st_mode & S_IRWXO) == 0) return;
  for (const char* const own : {"persistent_q.db", "persistent.xml", "services.kvdb"}) {
    if (exists(folder / own)) chmod(folder.c_str(), S_IRWXU);
  }
}

bool IsPrivateFolder(const std::filesystem::path& folder) {
  struct stat status;
  return stat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode) &&
         status.st_uid == geteuid() && (status.st_mode & (S_IRWXG | S_IRWXO)) == 0;
}

}  // namespace oxu::host
