// One named thread for the asynchronous work of a component: asio runs its handlers there, and the
// task library its continuations. So no two steps of that work ever overlap.
//
//   const auto pool = CreateIoContextThreadPool(locator, u"dns");
//   boost::asio::steady_timer timer(pool->GetIoContext());
//   pplx::create_task(Resolve, pplx::task_options(pool->GetScheduler()));
//
// Always pass the scheduler: without it a task runs at once on the thread that makes it. To wait
// for a task on the pool's own thread is to wait for ever.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <utility>  // asio needs it and leaves it out

#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>

#include <pplx/pplxtasks.h>

#include <oxu/runtime/services.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/tracer.h>

#include "oxu/runtime/sync/thread.h"

namespace oxu {

// What such work is given to run on.
class IIoContextProvider {
 public:
  // It keeps the pool alive.
  virtual std::shared_ptr<pplx::scheduler_interface> GetScheduler() = 0;
  virtual boost::asio::io_context& GetIoContext() = 0;

 protected:
  ~IIoContextProvider() = default;
};

class IoContextThreadPool final : public IIoContextProvider,
                                  public std::enable_shared_from_this<IoContextThreadPool> {
 public:
  // Use CreateIoContextThreadPool.
  IoContextThreadPool(ObjectPtr<ITracer> tracer, wstring_view_t name);
  // Waits until there is nothing left to run: sockets and timers have to be closed before.
  ~IoContextThreadPool();

  std::shared_ptr<pplx::scheduler_interface> GetScheduler() override;
  boost::asio::io_context& GetIoContext() override { return context_; }

 private:
  void Run();

  const ObjectPtr<ITracer> tracer_;
  const wstring_t name_;
  boost::asio::io_context context_{1};  // one thread runs it
  std::optional<boost::asio::executor_work_guard<boost::asio::io_context::executor_type>> work_{
      context_.get_executor()};
  std::mutex mutex_;
  std::weak_ptr<pplx::scheduler_interface> scheduler_;
  Thread thread_;
};

// The last reference may go anywhere, also on the pool's thread. Raises an exception when the
// locator has no tracer or the system no thread.
std::shared_ptr<IoContextThreadPool> CreateIoContextThreadPool(IServiceLocator* locator,
                                                               wstring_view_t name);

}  // namespace oxu
