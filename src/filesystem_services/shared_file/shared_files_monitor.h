// Tells subscribers of changed shared files. A write ends with the deletion of its lock file, so
// that is what the monitor listens for, in every folder that has a subscribed file.
#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <utility>
#include <vector>

#include <oxu/filesystem_services/shared_file.h>
#include <oxu/threading/thread_pool.h>

#include "oxu/runtime/object/object.h"
#include "platform/files/removal_watcher.h"
#include "platform/threads/critical_section.h"
#include "platform/threads/event.h"

namespace oxu {

struct ISharedFilesMonitor : Interface<0x28E04A59> {
  virtual result_t Subscribe(ISharedFileAccessor* accessor, ISharedFileSubscriber* subscriber) = 0;
  virtual result_t Unsibscribe(ISharedFileAccessor* accessor,
                               ISharedFileSubscriber* subscriber) = 0;
};

class SharedFilesMonitor : public ObjectBase, public Implements<ISharedFilesMonitor, IRunnable> {
 public:
  explicit SharedFilesMonitor(IServiceLocator* locator);

  result_t Subscribe(ISharedFileAccessor* accessor, ISharedFileSubscriber* subscriber) override;
  result_t Unsibscribe(ISharedFileAccessor* accessor, ISharedFileSubscriber* subscriber) override;

  // The loop, which calls the subscribers.
  result_t Run(void* context) override;

  // Ends the loop, waits for it, and ends all subscriptions. Not for the loop's own thread.
  void Stop();

 private:
  using Notice = platform::RemovalWatcher::Notice;
  static constexpr int kNoWatch = platform::RemovalWatcher::kNoWatch;

  struct Subscription {
    ObjectPtr<ISharedFileAccessor> accessor;
    ObjectPtr<ISharedFileSubscriber> subscriber;
  };
  using Subscriptions =
      std::map<std::pair<ISharedFileAccessor*, ISharedFileSubscriber*>, Subscription>;

  struct Directory {
    int watch() const { return watches.back(); }

    platform::RemovalWatcher::Watches watches{kNoWatch};
    std::map<wstring_t, Subscriptions> files;  // by the names of their lock files
  };

  void Listen();
  // Where a path leads to another folder than before, its subscribers are told: any file may have
  // changed. Those that are watched are only looked at after a move, for the server of a network
  // folder may be dead. Answers whether all are.
  bool RenewWatches(bool is_moved);
  void Dispatch(const Notice& notice);
  // Answers whom to tell.
  std::vector<Subscription> TakeIn(const Notice& notice);
  void TraceWatched(const wstring_t& directory) const;

  platform::RemovalWatcher watcher_;
  std::atomic<bool> stopping_{false};
  platform::Event wake_{platform::Event::kAutoReset};
  std::mutex running_;  // held by the loop

  platform::CriticalSection section_;
  std::map<wstring_t, Directory> directories_;
};

}  // namespace oxu
