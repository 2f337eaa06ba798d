// The task library's default scheduler, in place of the library's own, which would start 40 threads
// that never end: not only for tasks that were given no scheduler, but as soon as any task raises
// or is cancelled. This one runs at once whatever it is given. It serves the module alone; the
// host's tasks, if it has any, keep the library's.
#include <memory>

#include <pplx/pplx.h>

namespace pplx {
namespace {

struct ImmediateScheduler final : scheduler_interface {
  void schedule(TaskProc_t function, void* parameter) override { function(parameter); }
};

}  // namespace

std::shared_ptr<scheduler_interface> get_ambient_scheduler() {
  static const auto& scheduler = *new std::shared_ptr<scheduler_interface>(new ImmediateScheduler);
  return scheduler;
}

}  // namespace pplx
