// The heart of all pools: tasks that wait, and workers that run them.
//
// The engine has no threads of its own. A worker is a runnable that a thread provider runs on one
// of its threads, for as long as there is work for it. One lock guards all counts and lists; it is
// never held while a task runs or dies, while a thread is started or while one sleeps.
//
// No task is left behind because a worker, before it sleeps or ends, looks at the queue with the
// lock held. So a task may be queued only when there is a worker who has yet to do so, or when the
// start of one is under way and its failure will be told to the task's owner. Nor does one
// wait for a busy worker needlessly: who begins a task fetches the next worker for those behind it.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <list>
#include <mutex>
#include <optional>

#include <boost/container/static_vector.hpp>

#include <oxu/runtime/services.h>
#include <oxu/runtime/telemetry_client.h>
#include <oxu/runtime/tracer.h>
#include <oxu/threading/thread_pool.h>

#include "oxu/threading/thread_pool/task_queue.h"
#include "platform/threads/event.h"

namespace oxu {

class ThreadPoolEngine {
 public:
  // More threads or tasks than that are refused everywhere.
  static constexpr std::uint32_t kMost = 0x1000000;

  struct Limits {
    // None when a host may not ask for that. A queue of 0xFFFFFFFF is as long as one can be.
    static std::optional<Limits> For(std::uint32_t minimum_threads, std::uint32_t maximum_threads,
                                     std::uint32_t queue_length, duration_t idle_timeout);

    std::uint32_t minimum_threads = 0;  // those above it end after idle_timeout without work
    std::uint32_t maximum_threads = 0;
    std::uint32_t maximum_tasks = 0xFFFFFFFF;  // queued and running
    duration_t idle_timeout = 0;
    // Whether threads that are too many, because the maximum was lowered, end after their task.
    bool ends_surplus = false;
  };

  enum class Demand {
    kQueue,      // waits in the queue when all threads are busy
    kUnique,     // the same, but only when the task is neither queued nor running
    kOwnThread,  // never waits for the end of another task
  };

  ThreadPoolEngine() = default;
  ThreadPoolEngine(const ThreadPoolEngine&) = delete;
  ThreadPoolEngine& operator=(const ThreadPoolEngine&) = delete;
  // Stops; never on one of its own threads (sync/teardown.h).
  ~ThreadPoolEngine() { Stop(); }

  // Once, before anything else. Takes the tracer and, when there is one, the telemetry client from
  // `locator`. `contexts` may be null.
  void Init(IServiceLocator* locator, ObjectPtr<IThreadProvider> provider, const Limits& limits,
            ThreadContextMaker* contexts = nullptr);

  // Has idle workers end that are too many now, if the limits say so, or starts those that queued
  // tasks may have now.
  void SetLimits(const Limits& limits);

  // Starts that many workers. The first one starts the next and so on: the caller pays for one.
  // With `wait`, returns when they have begun, and eInsufficientResources when one could not.
  result_t StartWorkers(std::uint32_t count, bool wait);

  // Raises std::bad_alloc, and has then done nothing.
  result_t Submit(PoolTask task, Demand demand, std::int32_t priority = 0);

  // These know a task by its address. They raise std::bad_alloc.
  result_t WaitForTask(const IRunnable* task);
  result_t CancelTask(const IRunnable* task);
  TaskState GetTaskState(const IRunnable* task);

  // Returns once there has been nothing left to do.
  result_t WaitForAllTasks();
  // Those that are running go on.
  void CancelQueuedTasks();

  // Refuses new tasks, and returns when the queued ones have run and all workers are gone.
  result_t Stop();

 private:
  class OwnThreadScope;
  class ThreadStarter;
  using Lock = std::unique_lock<std::mutex>;

  struct Worker {
    std::uint32_t thread = 0;  // its id
    PoolTask task;
    std::atomic<const IRunnable*> running{nullptr};     // the task's identity until it has run
    std::atomic<bool> found{false};                     // while it searches: a task has come
    bool in_burst = false;                              // tasks came faster than workers woke up
    bool slept_long = false;                            // so to search for a task would be in vain
    bool idle = false;                                  // whether it is in the list of idle ones
    platform::Event wake{platform::Event::kAutoReset};  // with a task, or without one to end
  };
  using Workers = std::list<Worker>;

  // These need the lock. Those that are handed it may let go of it for a while.
  Worker* FindRunning(const IRunnable* task);
  void CountChain(std::uint32_t count);
  void GiveUpChain();
  void OnThreadStartFailed(Lock& lock);
  bool AwaitTask(Workers::iterator self, void* context, Lock& lock);
  bool TakeQueued(Worker& worker);
  static bool Assign(Worker& worker, PoolTask&& task);
  void Search(Worker& self, Lock& lock);
  void CallSearcher();
  void PassOnAndUnlock(Lock& lock);
  void FinishTask(Worker& self, Lock& lock);
  void LeaveIdle(Workers::iterator worker);
  void Dismiss(std::size_t count);
  void CancelQueue(Lock& lock);
  void NotifyIfQuiet();

  // These are called without the lock.
  result_t StartWorker(PoolTask task = {});
  void StartNextOfChain();
  void RunWorker(Workers& own);
  void RunTask(Worker& self, void* context);
  void LoseWorker(Workers::iterator self, Workers& own);

  ObjectPtr<ITracer> tracer_;
  ObjectPtr<ITelemetryClient> telemetry_;
  ObjectPtr<IThreadProvider> provider_;
  ThreadContextMaker* contexts_ = nullptr;

  // Guards all that follows. Whenever it is free,
  //   tasks_ = those in queue_, those that busy workers have, and those just being cancelled;
  //   threads_ = starting_ + busy_ + idle_, less those in busy_ that were woken to end;
  //   chained_ <= starting_ <= threads_, and searchers_ + called_ + waking_ <= busy_.
  std::mutex mutex_;
  std::size_t tasks_ = 0;  // queued and running
  TaskQueue queue_;
  Limits limits_;
  bool stopping_ = false;
  Workers busy_;
  Workers idle_;              // the last one that has come is the first to go
  std::uint32_t called_ = 0;  // busy ones that were told of a task in their search, and will look
  std::uint32_t waking_ = 0;  // busy ones that were given a task in their sleep, and aren't up yet
  boost::container::static_vector<Worker*, 4> searchers_;  // busy ones that look out for a task

  std::uint32_t threads_ = 0;     // workers, from the moment they are wanted until they have to end
  std::uint32_t starting_ = 0;    // those that have yet to begin
  std::uint32_t unanswered_ = 0;  // starts that the provider may still refuse
  std::uint32_t chained_ = 0;     // starts that are left to the next worker that begins
  std::uint32_t starters_ = 0;    // runnables that the provider still has
  std::uint32_t failed_starts_ = 0;
  std::uint64_t times_quiet_ = 0;    // how often there was nothing left to do
  std::condition_variable changed_;  // these counts have
};

}  // namespace oxu
