// One thread that waits for all handles; see <oxu/services/handle_monitor.h>.
#pragma once

#include <atomic>
#include <cstddef>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include <oxu/runtime/implements.h>
#include <oxu/runtime/services.h>
#include <oxu/services/handle_monitor.h>

#include "oxu/runtime/sync/teardown.h"
#include "oxu/runtime/sync/thread.h"
#include "platform/threads/event.h"

namespace oxu {

class HandleMonitor : public ThreadOwner,
                      public Implements<IHandleMonitor, IRegistryChangeMonitor> {
 public:
  HandleMonitor();
  ~HandleMonitor();

  HandleRegistration AddHandle(const WaitHandle& handle, std::function<void()> callback) override;
  result_t RemoveHandle(const WaitHandle& handle) override;

  KeyWatch WatchKey(IStorage* key, bool watch_subtree, std::uint32_t changes,
                    std::function<void()> callback) override;
  bool CloseWatch(const WaitHandle& event) override;

 private:
  struct Entry;
  struct Task;

  // Raises what `operation` raises.
  void RunOnThread(const std::function<void()>& operation);

  // These run on the thread, to which the entries belong.
  void Loop();
  bool WaitForSignal(std::size_t* which);
  void RunTasks();
  void CheckForRoom() const;
  bool Remove(const WaitHandle& handle);

  platform::Event wake_{platform::Event::kAutoReset};
  std::atomic<bool> stop_ = false;
  std::mutex tasks_mutex_;
  std::deque<Task*> tasks_;  // of threads that wait for them
  std::vector<std::shared_ptr<Entry>> entries_;
  Thread thread_;  // uses all of the above
};

// A new monitor with one reference, which is the caller's. It needs no services. Raises
// std::bad_alloc, and ResultCodeException when the system has no thread to give.
IObject* CreateHandleMonitor(const ConstructionContext& context);

}  // namespace oxu
