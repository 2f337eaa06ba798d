// The register of the database files that the module has open.
//
// The system lets an open file be deleted or replaced. Its connections would go on in a file
// without a name, and new ones would join them through the shared cache: all that they write would
// be lost. So whoever deletes or replaces a database asks here first.
#pragma once

#include <signal.h>

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string_view>

#include "platform/files/file_identity.h"
#include "platform/process/forks.h"
#include "platform/threads/critical_section.h"

namespace oxu::sqlite_loader {

// What the connections to one file have in common. The file is open as long as one holds this.
struct OpenFile {
  // The signal of a fault inside SQLite, or 0. Such a fault leaves mutexes locked that these
  // connections share, so none of them calls SQLite again. Nor do the copies that a forked process
  // has of its parent's: there SQLite has been loaded anew, and they would fault.
  int Fault() const {
    return process == platform::Generation() ? fault.load(std::memory_order_relaxed) : SIGSEGV;
  }

  std::atomic<int> fault{0};
  const std::uint32_t process = platform::Generation();
  // Connections that have been told of the end of a lock and have not tried again yet.
  std::atomic<int> woken{0};
  // Held by a connection until it holds the file, see Connection::OpenAndHold.
  std::mutex opening;
};

// Locked while a file is created and entered, and while one is deleted or replaced.
class OpenFiles : public platform::CriticalSection {
 public:
  static OpenFiles& Instance();

  // Null when the file is not open.
  std::shared_ptr<OpenFile> Find(std::u16string_view path);
  // A path that leads to no file gets an entry of its own.
  std::shared_ptr<OpenFile> Enter(std::u16string_view path);
  // The file counts as open until the process ends; its connection is never closed.
  void Abandon(std::shared_ptr<OpenFile> file, const void* connection);

 private:
  std::map<platform::FileIdentity, std::weak_ptr<OpenFile>> files_;
  std::map<const void*, std::shared_ptr<OpenFile>> abandoned_;
};

}  // namespace oxu::sqlite_loader
