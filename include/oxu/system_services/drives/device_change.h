// How a host tells that devices have come or gone.
#pragma once

#include <oxu/runtime/object.h>

namespace oxu {

struct IDeviceChangeEventsSink : Interface<0x33AC66BE> {
  // From any thread; returns at once.
  virtual result_t OnDeviceChange() = 0;
};

struct IDeviceChangeEventsSubscription : Interface<0x3BC92276> {
  // The sink is kept alive while it is subscribed.
  virtual result_t Subscribe(IDeviceChangeEventsSink* sink) = 0;
  virtual result_t Unsubscribe(IDeviceChangeEventsSink* sink) = 0;
};

}  // namespace oxu
