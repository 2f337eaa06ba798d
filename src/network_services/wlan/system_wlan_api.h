// The IWlanApi of the machine's own wireless devices.
#pragma once

#include <oxu/network_services/network_info/wlan_api.h>
#include <oxu/runtime/services.h>

#include "oxu/runtime/object/object.h"
#include "platform/network/wireless_devices.h"

namespace network_services {

class SystemWlanApi : public oxu::Implements<wlan_api::IWlanApi> {
 public:
  explicit SystemWlanApi(oxu::platform::WirelessDevices devices = {})
      : devices_(std::move(devices)) {}

  std::uint32_t GetFunctions() override { return wlan_api::kAllFunctions; }
  std::uint32_t WlanOpenHandle(std::uint32_t version, std::uint32_t* negotiated_version,
                               wlan_api::Handle* handle) override;
  std::uint32_t WlanCloseHandle(wlan_api::Handle handle) override;
  std::uint32_t WlanRegisterNotification(wlan_api::Handle handle, std::uint32_t sources,
                                         wlan_api::NotificationCallback callback,
                                         void* context) override;
  std::uint32_t WlanEnumInterfaces(wlan_api::Handle handle,
                                   oxu::vector_t<wlan_api::InterfaceInfo>* out) override;
  std::uint32_t WlanGetAvailableNetworkList(
      wlan_api::Handle handle, const oxu::guid_t& adapter,
      oxu::vector_t<wlan_api::AvailableNetwork>* out) override;
  std::uint32_t WlanQueryInterface(wlan_api::Handle handle, const oxu::guid_t& adapter,
                                   wlan_api::Connection* out) override;
  std::uint32_t WlanGetNetworkBssList(wlan_api::Handle handle, const oxu::guid_t& adapter,
                                      const oxu::string_t* ssid, wlan_api::BssType type,
                                      bool security_enabled,
                                      oxu::vector_t<wlan_api::BssEntry>* out) override;
  std::uint32_t WlanGetInterfaceCapability(wlan_api::Handle handle, const oxu::guid_t& adapter,
                                           oxu::vector_t<wlan_api::Phy>* out) override;
  std::uint32_t WlanScan(wlan_api::Handle handle, const oxu::guid_t& adapter) override;

 private:
  const oxu::platform::WirelessDevices devices_;
};

oxu::IObject* CreateSystemWlanApi(const oxu::ConstructionContext& context);

}  // namespace network_services
