// What the module tells a host that gathers statistics. The host may be without this service.
#pragma once

#include <oxu/runtime/object.h>
#include <oxu/runtime/value/any.h>

namespace oxu {

struct ITelemetryClient : Interface<0xD7216191> {
  virtual result_t Reserved1() = 0;

  // A task of a thread pool raised an exception. Called on the pool's thread, from any number of
  // them at once.
  virtual void OnTaskException() = 0;

  virtual result_t Reserved3() = 0;
  virtual result_t Reserved4() = 0;
  virtual result_t Reserved5() = 0;
  virtual result_t Reserved6() = 0;
  virtual result_t Reserved7() = 0;
  virtual result_t Reserved8() = 0;

  // The record is the caller's again when the call returns.
  virtual result_t Send(anyptr_view_t record) = 0;
};

}  // namespace oxu
