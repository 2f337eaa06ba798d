// Thread pools, and the manager whose threads they use.
//
// A task is an object with a Run operation. A pool holds one reference to it from the moment it is
// added until it has run or been cancelled, and runs it once on one of its threads. What Run raises
// is caught there. A pool that is released first runs the tasks that it still has.
//
// Every operation may be called from any thread, and a pool may be released for the last time on
// any. Who would wait for itself is refused with eInvalidState: a task that waits for its own end,
// and a thread of a pool that waits for all of the pool's tasks or for its end.
//
// All threads of the module leave the process's signals to the host's own: they block them. A
// program inherits that from the thread that starts it, and SIGTERM would not end it. So a task or
// a callback that uses `system`, `popen`, `posix_spawn` or `vfork` lets the signals through
// meanwhile; `fork` does so in the child by itself:
//
//   sigset_t none, former;
//   sigemptyset(&none);
//   pthread_sigmask(SIG_SETMASK, &none, &former);
//   const int status = std::system("backup --nightly");
//   pthread_sigmask(SIG_SETMASK, &former, nullptr);
//
// With POSIX_SPAWN_SETSIGMASK and an empty mask, `posix_spawn` needs none of that.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/object.h>
#include <oxu/threading/thread_settings.h>

namespace oxu {

// A pool needs IThreadManager; both report to an ITelemetryClient, if there is one.
inline constexpr FactoryClass CLSID_ThreadPool1{0x1B494082};
inline constexpr FactoryClass CLSID_ThreadManager{0x88130F32};

struct IRunnable : Interface<0xE8305A5D> {
  // `context` is what the pool made for the thread, or null. The result is ignored.
  virtual result_t Run(void* context) = 0;
};

// Gives each thread of a pool something of its own.
struct IThreadContextGenerator : Interface<0xE738DA53> {
  // On the new thread, before its first task. A thread whose context fails runs none.
  virtual result_t CreateContext(void** context) = 0;
  // On the same thread, after its last task.
  virtual result_t DestroyContext(void* context) = 0;
};

// The same as a plain object, which must outlive its pool. Create and Destroy may raise.
struct ThreadContextMaker {
  virtual void* Create() = 0;
  virtual void Destroy(void* context) = 0;
  virtual void Idle(void* context) = 0;  // the thread has found no task

 protected:
  ~ThreadContextMaker() = default;
};

enum TaskState : std::uint32_t {
  kTaskQueued = 0,
  kTaskRunning = 1,
  kTaskAbsent = 2,
};

// A pool whose tasks have priorities. Begins without threads, and with its settings at their
// defaults. Until Init has succeeded, all other operations but GetSettings answer eNotInitialized.
struct IThreadPool1 : Interface<0x0BAD44EB> {
  // Once only, also when it fails. Both may be null.
  virtual result_t Init(const ThreadPoolParams* settings, ThreadContextMaker* context_maker) = 0;

  // TasksQueueMaxLen is the number of tasks that the pool takes at a time, running ones included.
  virtual result_t GetSettings(ThreadPoolParams* settings) = 0;
  // Ends no thread.
  virtual result_t SetSettings(const ThreadPoolParams* settings) = 0;

  // Higher priorities run first, equal ones in the order in which they came.
  // eInsufficientResources when the pool is full or can't have a single thread.
  virtual result_t AddTask(IRunnable* task, std::int32_t priority) = 0;
  // Adds nothing and answers sFalse while the task is queued or running.
  virtual result_t AddUniqueTask(IRunnable* task, std::int32_t priority) = 0;

  // Returns when the task is neither queued nor running any more.
  virtual result_t WaitForTask(IRunnable* task) = 0;
  // sFalse when it is too late: the task is running, or isn't there.
  virtual result_t CancelTask(IRunnable* task) = 0;
  // A cancelled task stays queued until a thread passes it over.
  virtual result_t GetTaskState(IRunnable* task, std::uint32_t* state) = 0;

  virtual result_t WaitForAllTasks() = 0;
  // Waits for those that are running.
  virtual result_t CancelAllTasks() = 0;
};

// Init as a component calls it.
struct IThreadPool1Construct : Interface<0x25854FBA> {
  virtual result_t Construct(const ThreadPoolParams* settings) = 0;
};

// One task that was given to a pool, which it may outlive.
struct ITaskHandle : Interface<0xEF80CE2C> {
  // Returns when the task has run or been cancelled.
  virtual result_t Wait() = 0;
  virtual result_t WaitFor(duration_t milliseconds) = 0;  // eTimeout when the time was up
  // eInvalidState when the task is running or has run.
  virtual result_t Cancel() = 0;
};

// A pool that runs its tasks in the order in which they came.
struct IThreadPool2 : Interface<0x2D0628B9> {
  // `handle` may be null. eInsufficientResources when the pool is full or can't have a single
  // thread.
  virtual result_t AddTask(IRunnable* task, ITaskHandle** handle) = 0;
  virtual result_t WaitForAllTasks() = 0;
  // Does not wait for those that are running.
  virtual result_t CancelAllTasks() = 0;
};

struct IThreadPool2Settings : Interface<0xA09F99EF> {
  // eNotSupported when minimumThreads or asyncReservation would change.
  virtual result_t SetSettings(const ThreadPoolSettings* settings) = 0;
  virtual result_t GetSettings(ThreadPoolSettings* settings) = 0;
};

// Runs what may take long: nothing waits in a queue for another one to end.
struct IThreadProvider : Interface<0x58FA01BF> {
  // eInsufficientResources, or the system's error, when there is no thread for it.
  virtual result_t Run(IRunnable* runnable) = 0;
};

// Owns the threads of all pools, and keeps those that are done for the next one who needs some.
struct IThreadManager : Interface<0x7E948C48, IThreadProvider> {
  // A provider with threads of its own, of which it keeps `threads` for as long as it lives. They
  // are started at once, and awaited unless `no_wait`.
  virtual result_t CreateThreadProvider(std::uint32_t threads, bool no_wait,
                                        IThreadProvider** provider) = 0;
};

struct IThreadPoolFactory : Interface<0xFE5341D4> {
  // `context_generator` may be null.
  virtual result_t CreateThreadPool(const ThreadPoolSettings* settings,
                                    IThreadContextGenerator* context_generator,
                                    IThreadPool2** pool) = 0;
};

struct IThreadManagerInit : Interface<0x9375D75A> {
  // Before anything else.
  virtual result_t Init(const ThreadManagerSettings* settings) = 0;
};

// A setting that other systems read. Linux has no redirection of folders, so it changes nothing.
struct IThreadManagerOptions : Interface<0x0BC03402> {
  virtual result_t GetRedirectionOption(std::uint8_t* option) = 0;
  virtual result_t SetRedirectionOption(std::uint8_t option) = 0;
};

}  // namespace oxu
