// Whether the machine is connected, and in which category its networks are.
#pragma once

#include <atomic>

#include <oxu/network_services/network_info/network_category.h>
#include <oxu/network_services/network_info/network_status.h>

#include "oxu/runtime/object/object.h"
#include "oxu/runtime/sync/subscriber_list.h"
#include "oxu/runtime/sync/thread.h"
#include "platform/network/network_list.h"
#include "platform/threads/event.h"

namespace network_services {

class NetworkInfoProvider
    : public oxu::Implements<INetworkInfoProvider, INetworkStatus, INetworkStatusWithTimeout,
                             INetworkCategoryProvider, INetworkCategorySetter>,
      public oxu::ThreadOwner {
 public:
  // With a list that can't be watched it is made all the same, and never becomes ready.
  NetworkInfoProvider(oxu::IServiceLocator* locator,
                      std::unique_ptr<oxu::platform::NetworkList> list);
  ~NetworkInfoProvider();

  oxu::result_t Subscribe(INetworkStatusEvents* subscriber) override;
  oxu::result_t Unsubscribe(INetworkStatusEvents* subscriber) override;

  oxu::result_t GetNetworkStatus(NetworkStatus* status) override;
  oxu::result_t GetNetworkStatus(NetworkStatus* status, std::uint32_t timeout_ms) override;

  oxu::result_t GetNetworkCategory(const oxu::wstring_t& name, NetworkCategory* category) override;
  oxu::result_t GetNetworkCategoryByAdapterId(const oxu::guid_t& adapter_id,
                                              NetworkCategory* category) override;
  oxu::result_t SetNetworkCategory(const oxu::wstring_t& name, NetworkCategory category) override;

 private:
  // All events come from this thread, and so in their order.
  void WorkerThread();
  void OnConnectionChanged(std::uint32_t status);
  oxu::result_t CheckState() const;
  // Traces a failure after `failure`.
  bool ReadNetworks(std::vector<oxu::platform::Network>* networks, const char* failure) const;

  oxu::SubscriberList<INetworkStatusEvents> subscribers_;
  const oxu::ObjectPtr<oxu::ITracer> tracer_;
  const oxu::ObjectPtr<INetworkCategoryEvents> category_events_;
  const std::unique_ptr<oxu::platform::NetworkList> list_;
  std::atomic<bool> ready_{false};
  std::atomic<std::uint32_t> status_{0};
  oxu::platform::Event initialized_{oxu::platform::Event::kManualReset};  // ready, or never
  oxu::platform::Event quit_{oxu::platform::Event::kManualReset};
  oxu::Thread worker_;
};

oxu::IObject* CreateNetworkInfoProvider(const oxu::ConstructionContext& context);

}  // namespace network_services
