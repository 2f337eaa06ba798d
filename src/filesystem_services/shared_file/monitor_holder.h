// The one monitor of all accessors of a factory, and its thread.
#pragma once

#include "filesystem_services/shared_file/shared_files_monitor.h"

namespace oxu {

class MonitorHolder {
 public:
  // Starts it on first need. Null when that fails, and after Stop.
  ObjectPtr<ISharedFilesMonitor> GetMonitor(IServiceLocator* locator);

  // Waits for the thread.
  void Stop();

 private:
  platform::CriticalSection section_;
  bool stopped_ = false;
  ObjectPtr<SharedFilesMonitor> monitor_;
  ObjectPtr<IThreadProvider> thread_;
};

}  // namespace oxu
