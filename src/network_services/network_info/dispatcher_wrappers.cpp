#include "network_services/network_info/dispatcher_wrappers.h"

#include <oxu/network_services/network_info/network_category.h>
#include <oxu/network_services/network_info/wlan.h>

#include "network_services/network_info/events_subscription_dispatcher.h"
#include "oxu/runtime/object/object.h"

namespace network_services {

using namespace oxu;

namespace {

template <class Events, class Subscription>
class DispatcherWrapper : public Implements<Events, Subscription> {
 public:
  result_t Subscribe(Events* listener) override { return dispatcher_.Subscribe(listener); }
  result_t Unsubscribe(Events* listener) override { return dispatcher_.Unsubscribe(listener); }

 protected:
  DispatcherWrapper(IServiceLocator* locator, const char* name)
      : tracer_(GetInterfaceOrThrow<ITracer>(locator)), name_(name) {
    Trace(tracer_, kTraceDebug) << name_ << ' ' << static_cast<const void*>(this);
  }
  ~DispatcherWrapper() {
    Trace(tracer_, kTraceDebug) << '~' << name_ << ' ' << static_cast<const void*>(this);
  }

  template <class Event>
  result_t Notify(result_t (Events::*operation)(const Event&), const Event& event) {
    dispatcher_.Notify([&](Events& listener) { (listener.*operation)(event); });
    return sOk;
  }

 private:
  const ObjectPtr<ITracer> tracer_;
  const char* const name_;
  EventsSubscriptionDispatcher<Events> dispatcher_;
};

class NetworkCategoryEventsSubscriptionDispatcherWrapper
    : public DispatcherWrapper<INetworkCategoryEvents, INetworkCategoryEventsSubscription> {
 public:
  explicit NetworkCategoryEventsSubscriptionDispatcherWrapper(IServiceLocator* locator)
      : DispatcherWrapper(locator, "NetworkCategoryEventsSubscriptionDispatcherWrapper") {}

  result_t OnNetworkCategoryChanged(const NetworkCategoryChange& change) override {
    return Notify(&INetworkCategoryEvents::OnNetworkCategoryChanged, change);
  }
};

class WlanEventsSubscriptionDispatcherWrapper
    : public DispatcherWrapper<IWlanEvents, IWlanEventsSubscription> {
 public:
  explicit WlanEventsSubscriptionDispatcherWrapper(IServiceLocator* locator)
      : DispatcherWrapper(locator, "WlanEventsSubscriptionDispatcherWrapper") {}

  result_t OnWlanEvent(const WlanNetwork& network) override {
    return Notify(&IWlanEvents::OnWlanEvent, network);
  }
};

}  // namespace

IObject* CreateNetworkCategoryEventsDispatcher(const ConstructionContext& context) {
  return static_cast<INetworkCategoryEvents*>(
      Object<NetworkCategoryEventsSubscriptionDispatcherWrapper>::New(context.locator)
          .relinquish());
}

IObject* CreateWlanEventsDispatcher(const ConstructionContext& context) {
  return static_cast<IWlanEvents*>(
      Object<WlanEventsSubscriptionDispatcherWrapper>::New(context.locator).relinquish());
}

}  // namespace network_services
