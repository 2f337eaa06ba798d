#include "oxu/services/handle_monitor/handle_monitor.h"

#include <algorithm>
#include <array>
#include <exception>
#include <new>
#include <stdexcept>
#include <utility>

#include <oxu/runtime/exception.h>

#include "oxu/runtime/object/object.h"
#include "oxu/runtime/trace/boundary.h"
#include "oxu/serialization/registry_storage/key_holder.h"

namespace oxu {
namespace {

constexpr std::size_t kMostHandles = 63;

}  // namespace

// Held while its callback runs, which may remove it.
struct HandleMonitor::Entry {
  Entry(const WaitHandle& waited, std::function<void()> called)
      : handle(waited), callback(std::move(called)) {}

  platform::Waitable* thing() { return handle.object ? handle.object.get() : &descriptor; }

  const WaitHandle handle;
  platform::Descriptor descriptor{handle.descriptor};
  const std::function<void()> callback;
};

struct HandleMonitor::Task {
  const std::function<void()>& operation;
  std::exception_ptr error = nullptr;
  platform::Event done{platform::Event::kAutoReset};
};

HandleMonitor::HandleMonitor() : thread_([this] { Loop(); }) {}

HandleMonitor::~HandleMonitor() {
  stop_ = true;
  wake_.Set();
  thread_.Join();
}

HandleRegistration HandleMonitor::AddHandle(const WaitHandle& handle,
                                            std::function<void()> callback) {
  const auto entry = std::make_shared<Entry>(handle, std::move(callback));
  if (!handle.object && !entry->descriptor.IsOpen()) ThrowCheckResultFailed(eInvalidHandle);
  RunOnThread([&] {
    CheckForRoom();
    entries_.push_back(entry);
  });
  return {ObjectPtr<IHandleMonitor>(this), handle};
}

result_t HandleMonitor::RemoveHandle(const WaitHandle& handle) {
  RunOnThread([&] { Remove(handle); });
  return sOk;
}

KeyWatch HandleMonitor::WatchKey(IStorage* key, bool watch_subtree, std::uint32_t changes,
                                 std::function<void()> callback) {
  ObjectPtr<IKeyHolder> holder;
  if (!key || Failed(oxu::QueryInterface(key, holder))) {
    ThrowCheckResultFailed(eInvalidHandle);
  }
  WaitHandle event;
  RunOnThread([&] {
    CheckForRoom();
    const platform::Error error = holder->key().Watch(watch_subtree, changes, &event.object);
    if (error) ThrowCheckResultFailed(Win32ErrorToResult(error));
    entries_.push_back(std::make_shared<Entry>(event, std::move(callback)));
  });
  return {ObjectPtr<IRegistryChangeMonitor>(this), event};
}

bool HandleMonitor::CloseWatch(const WaitHandle& event) {
  bool is_removed = false;
  RunOnThread([&] { is_removed = Remove(event); });
  return is_removed;
}

void HandleMonitor::RunOnThread(const std::function<void()>& operation) {
  // A callback can't wait for its own thread.
  if (thread_.id() == platform::CurrentThreadId()) return operation();
  Task task{operation};
  {
    const std::lock_guard guard(tasks_mutex_);
    tasks_.push_back(&task);
  }
  wake_.Set();
  task.done.Wait();
  if (task.error) std::rethrow_exception(std::move(task.error));
}

void HandleMonitor::Loop() {
  while (!stop_) {
    std::size_t which = 0;
    if (!WaitForSignal(&which)) continue;
    if (which == 0) {
      RunTasks();
      continue;
    }
    const std::shared_ptr<Entry> entry = entries_[which - 1];
    if (!entry->handle.object && !entry->descriptor.IsOpen()) {
      Remove(entry->handle);  // its owner has forgotten it, and it would be signalled for ever
      continue;
    }
    (void)Guarded([&] { entry->callback(); });
  }
  // What the callbacks own may still remove its handles, which only this thread can do.
  const auto left = std::exchange(entries_, {});
}

// 0 is the event that tasks come with; the entries follow.
bool HandleMonitor::WaitForSignal(std::size_t* which) {
  std::array<platform::Waitable*, 1 + kMostHandles> things = {&wake_};
  std::transform(entries_.begin(), entries_.end(), things.begin() + 1,
                 [](const auto& entry) { return entry->thing(); });
  const auto all = std::span(things).first(1 + entries_.size());
  constexpr std::uint32_t kLook = 0;
  try {
    if (platform::WaitForAny(all, which) == platform::kNoError) return true;
    if (platform::WaitForAny(all, which, kLook) == platform::kNoError) return true;
  } catch (const std::bad_alloc&) {
  }
  // The system lacks what it takes to wait for all, which are looked at now and then.
  constexpr std::uint32_t kPause = 20;
  *which = 0;
  return wake_.Wait(kPause);
}

void HandleMonitor::RunTasks() {
  for (;;) {
    Task* task;
    {
      const std::lock_guard guard(tasks_mutex_);
      if (tasks_.empty()) return;
      task = tasks_.front();
      tasks_.pop_front();
    }
    try {
      task->operation();
    } catch (...) {
      task->error = std::current_exception();
    }
    task->done.Set();  // and it is gone
  }
}

void HandleMonitor::CheckForRoom() const {
  if (entries_.size() == kMostHandles) throw std::runtime_error("No slot for handle");
}

bool HandleMonitor::Remove(const WaitHandle& handle) {
  const auto found = std::find_if(entries_.begin(), entries_.end(),
                                  [&](const auto& entry) { return entry->handle == handle; });
  if (found == entries_.end()) return false;
  const std::shared_ptr<Entry> removed = std::move(*found);  // what its callback owns may come back
  entries_.erase(found);
  return true;
}

IObject* CreateHandleMonitor(const ConstructionContext&) {
  return static_cast<IHandleMonitor*>(Object<HandleMonitor>::New().relinquish());
}

}  // namespace oxu
