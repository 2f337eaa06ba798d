#include "network_services/network_info/network_configuration_events.h"

#include <optional>

#include "network_services/network_info/change_notificators.h"
#include "network_services/network_info/events_subscription_dispatcher.h"
#include "network_services/network_info/network_interface.h"
#include "oxu/runtime/object/object.h"

namespace network_services {

using namespace oxu;

namespace {

class NetworkConfigurationChangedEvents
    : public Implements<INetworkConfigurationEventsSubscription, INetworkConfigurationEvents,
                        INetworkAdapters>,
      public ThreadOwner {
 public:
  explicit NetworkConfigurationChangedEvents(IServiceLocator* locator)
      : tracer_(GetInterfaceOrThrow<ITracer>(locator)) {
    Trace(tracer_, kTraceInfo) << "NetworkConfigurationChangedEvents";
    const ChangeCallback check = [this] { Check(); };
    Guarded(tracer_, "failed to create vista implementation. using xp impementation",
            [&] { vista_.emplace(locator, tracer_, check); });
    if (!vista_) xp_.emplace(tracer_, check);
  }

  ~NetworkConfigurationChangedEvents() {
    Trace(tracer_, kTraceInfo) << "~NetworkConfigurationChangedEvents {";
    vista_.reset();
    xp_.reset();
    Trace(tracer_, kTraceInfo) << "~NetworkConfigurationChangedEvents }";
  }

  result_t Subscribe(INetworkConfigurationEvents* listener) override {
    return dispatcher_.Subscribe(listener);
  }
  result_t Unsubscribe(INetworkConfigurationEvents* listener) override {
    return dispatcher_.Unsubscribe(listener);
  }
  result_t UnsubscribeAndWait(INetworkConfigurationEvents* listener) override {
    return dispatcher_.UnsubscribeAndWait(listener);
  }

  result_t OnNetworkConfigurationChanged() override { return Check(); }

  result_t GetAdapters(vector_t<NetworkAdapter>* adapters) override {
    return Guarded(tracer_, nullptr, [&] { *adapters = EnumerateAdapters(); });
  }

 private:
  result_t Check() {
    return Guarded(tracer_, nullptr, [&] {
      const std::optional<std::uint32_t> number = Update();
      if (!number) return;
      Trace(tracer_, kTraceInfo) << "OnNetworkConfigurationChanged { #" << *number;
      dispatcher_.Notify([](auto& listener) { listener.OnNetworkConfigurationChanged(); });
      Trace(tracer_, kTraceInfo) << "OnNetworkConfigurationChanged } #" << *number;
    });
  }

  // The number of the configuration, when it is a new one.
  std::optional<std::uint32_t> Update() {
    const std::lock_guard lock(configuration_mutex_);
    vector_t<NetworkAdapter> adapters = EnumerateAdapters();
    if (adapters == adapters_) {
      Trace(tracer_, kTraceInfo) << "Network interface configuration was not changed";
      return std::nullopt;
    }
    adapters_ = std::move(adapters);
    ++configuration_number_;
    Trace line(tracer_, kTraceInfo);
    if (TraceStream* stream = line.stream()) {
      *stream << "New interface configuration #" << configuration_number_ << ": ";
      for (const NetworkAdapter& adapter : adapters_) *stream << "\n\t" << adapter;
    }
    return configuration_number_;
  }

  EventsSubscriptionDispatcher<INetworkConfigurationEvents> dispatcher_;
  const ObjectPtr<ITracer> tracer_;
  std::mutex configuration_mutex_;
  vector_t<NetworkAdapter> adapters_;
  std::uint32_t configuration_number_ = 0;
  std::optional<NetworkChangeNotificatorVista> vista_;
  std::optional<NetworkChangeNotificatorXp> xp_;
};

}  // namespace

IObject* CreateNetworkConfigurationChangedEvents(const ConstructionContext& context) {
  return static_cast<INetworkConfigurationEventsSubscription*>(
      Object<NetworkConfigurationChangedEvents>::New(context.locator).relinquish());
}

}  // namespace network_services
