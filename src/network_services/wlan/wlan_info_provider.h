// The machine's wireless state, as the host's IWlanApi has it.
#pragma once

#include <map>
#include <mutex>
#include <optional>

#include "network_services/wlan/access_point_cache.h"
#include "network_services/wlan/wlan_client.h"
#include "oxu/runtime/object/object.h"
#include "oxu/runtime/sync/teardown.h"

namespace network_services {

class WlanInfoProvider : public oxu::ObjectBase,
                         public oxu::Implements<IWlanInfoProvider, IWlanAccessPointsProvider,
                                                IWlanAdaptersInfo, IWlanInfoWorkService>,
                         public oxu::ThreadOwner {
 public:
  explicit WlanInfoProvider(oxu::IServiceLocator* locator);
  ~WlanInfoProvider();

  oxu::result_t GetAvailableNetworks(std::uint32_t status_mask,
                                     oxu::vector_t<WlanNetwork>* networks) override;
  oxu::result_t GetAvailableAccessPoints(oxu::vector_t<WlanNetwork>* access_points) override;
  oxu::result_t GetWlanAdapters(oxu::vector_t<WlanAdapter>* adapters) override;
  oxu::result_t GetAccessPointsAvailableForAdapter(
      const oxu::guid_t& adapter_id, oxu::vector_t<WlanAccessPoint>* access_points) override;
  oxu::result_t GetAccessPointsAvailableForAdapterWithIes(
      const oxu::guid_t& adapter_id, oxu::vector_t<WlanAccessPointWithIes>* access_points) override;
  oxu::result_t Reserved() override { return oxu::eNotImplemented; }

 private:
  // Opens the service and registers for its notifications, as far as that is still to do.
  bool MakeReady();

  // An interface operation: runs `operation(client)` with a handle of its own, if the service is
  // there.
  template <class Operation>
  oxu::result_t WhenReady(Operation operation);

  oxu::result_t ListNetworks(const WlanClient& client, std::uint32_t status_mask,
                             oxu::vector_t<WlanNetwork>* networks) const;
  template <class Record>
  oxu::result_t ListAccessPoints(const oxu::guid_t& adapter, oxu::vector_t<Record>* access_points);

  static void NotificationCallback(const wlan_api::Notification& notification, void* context);
  void OnWlanNotification(const wlan_api::Notification& notification) const;
  void OnConnected(const wlan_api::Notification& notification, bool roaming) const;
  void OnDisconnected(const wlan_api::Notification& notification) const;

  const oxu::ObjectPtr<IWlanEvents> events_;
  oxu::ObjectPtr<wlan_api::IWlanApi> api_;

  std::mutex open_mutex_;
  std::optional<WlanClient> listening_;  // stays from before the first notification to the end

  std::mutex cache_mutex_;
  std::map<decltype(oxu::guid_t::bytes), AccessPointCache> caches_;
};

}  // namespace network_services
