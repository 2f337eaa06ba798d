// What asynchronous work is given to run on: one thread, so that no two of its steps ever overlap.
#pragma once

#include <memory>

namespace boost::asio {
class io_context;
}
namespace pplx {
struct scheduler_interface;
}

namespace oxu {

// Held as std::shared_ptr by whoever has a socket or a timer on it.
class IIoContextProvider {
 public:
  // It keeps the thread alive.
  virtual std::shared_ptr<pplx::scheduler_interface> GetScheduler() = 0;
  virtual boost::asio::io_context& GetIoContext() = 0;
  // It doesn't: once the thread has ended, it runs at once what it is given.
  virtual std::shared_ptr<pplx::scheduler_interface> GetWeakScheduler() = 0;
  virtual bool IsOwnThread() const = 0;

 protected:
  ~IIoContextProvider() = default;
};

// The weak scheduler of the I/O thread that calls; null on any other thread.
std::shared_ptr<pplx::scheduler_interface> CurrentIoScheduler();

}  // namespace oxu
