// One named thread for the asynchronous work of a component: asio runs its handlers there, and the
// task library its continuations. So no two steps of that work ever overlap.
//
//   const auto pool = CreateIoContextThreadPool(locator, u"dns");
//   boost::asio::steady_timer timer(pool->GetIoContext());
//   Task<Answer> answer = RunOn(*pool, [=] { return Resolve(name); });     // task.h
//
// To wait for a task on the pool's own thread is to wait for ever.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <utility>  // asio needs it and leaves it out

#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>

#include <oxu/runtime/services.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/tracer.h>

#include "oxu/runtime/sync/thread.h"
#include "oxu/threading/io_context/io_context_provider.h"

namespace oxu {

class IoContextThreadPool final : public IIoContextProvider,
                                  public std::enable_shared_from_this<IoContextThreadPool> {
 public:
  // Use CreateIoContextThreadPool.
  IoContextThreadPool(ObjectPtr<ITracer> tracer, wstring_view_t name);
  // Waits until there is nothing left to run: close sockets and timers before, or call Stop.
  ~IoContextThreadPool();

  std::shared_ptr<pplx::scheduler_interface> GetScheduler() override;
  boost::asio::io_context& GetIoContext() override { return context_; }
  std::shared_ptr<pplx::scheduler_interface> GetWeakScheduler() override;
  bool IsOwnThread() const override;

  // Has the thread end without waiting for sockets and timers; returns at once, on any thread.
  // Operations awaited with kAwait end with operation_aborted, and tasks go on to their end; plain
  // asio handlers are dropped. Start nothing afterwards.
  void Stop() { context_.stop(); }

 private:
  class Queue;

  struct Context : boost::asio::io_context {
    using io_context::io_context;
    using io_context::shutdown;
  };

  void Run();

  const ObjectPtr<ITracer> tracer_;
  const wstring_t name_;
  Context context_{1};  // one thread runs it
  std::optional<boost::asio::executor_work_guard<boost::asio::io_context::executor_type>> work_{
      context_.get_executor()};
  const std::shared_ptr<Queue> queue_;
  std::mutex mutex_;
  std::weak_ptr<pplx::scheduler_interface> scheduler_;
  Thread thread_;
};

// The last reference may go anywhere, also on the pool's thread. Raises an exception when the
// locator has no tracer or the system no thread.
std::shared_ptr<IoContextThreadPool> CreateIoContextThreadPool(IServiceLocator* locator,
                                                               wstring_view_t name);

}  // namespace oxu
