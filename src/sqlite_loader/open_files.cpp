/*
 * Files are keyed by identity rather than by path, so two paths to one file lead to the same
 * OpenFile. The map holds weak references, so an entry lapses with its last connection.
 */
#include "sqlite_loader/open_files.h"

#include <mutex>

#include "platform/process/process_wide.h"

namespace oxu::sqlite_loader {

OpenFiles& OpenFiles::Instance() { return platform::ProcessWide<OpenFiles>(); }

std::shared_ptr<OpenFile> OpenFiles::Find(std::u16string_view path) {
  platform::FileIdentity identity;
  if (platform::GetFileIdentity(path, &identity)) return nullptr;
  const std::lock_guard lock(*this);
  const auto found = files_.find(identity);
  return found == files_.end() ? nullptr : found->second.lock();
}

std::shared_ptr<OpenFile> OpenFiles::Enter(std::u16string_view path) {
  platform::FileIdentity identity;
  if (platform::GetFileIdentity(path, &identity)) return std::make_shared<OpenFile>();
  const std::lock_guard lock(*this);
  // Lapsed entries go here, or the map would grow with each new file.
  std::erase_if(files_, [](const auto& entry) { return entry.second.expired(); });
  std::weak_ptr<OpenFile>& entry = files_[identity];
  std::shared_ptr<OpenFile> file = entry.lock();
  if (!file) entry = file = std::make_shared<OpenFile>();
  return file;
}

// This strong reference keeps the weak entry in files_ alive, so Find still reports the file.
void OpenFiles::Abandon(std::shared_ptr<OpenFile> file, const void* connection) {
  const std::lock_guard lock(*this);
  abandoned_.emplace(connection, std::move(file));
}

}  // namespace oxu::sqlite_loader
