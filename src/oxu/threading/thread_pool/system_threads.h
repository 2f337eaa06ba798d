// The bottom of all pools: runs each runnable on a new thread of the system.
#pragma once

#include <condition_variable>
#include <cstddef>
#include <mutex>

#include <oxu/runtime/implements.h>
#include <oxu/threading/thread_pool.h>

#include "oxu/runtime/sync/thread.h"

namespace oxu {

class SystemThreads : public Implements<IThreadProvider> {
 public:
  ~SystemThreads() { Join(); }

  result_t Run(IRunnable* runnable) override;

  // Returns when no thread is left, not even the last instructions of one. Nobody may start one at
  // the same time.
  void Join();

 private:
  struct Running;

  void OnEnd(Thread thread);

  std::mutex mutex_;
  std::size_t running_ = 0;
  std::condition_variable ended_;
  Thread last_;  // each thread that ends awaits the one before: so this is the only one to await
};

}  // namespace oxu
