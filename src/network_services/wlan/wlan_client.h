// One open handle of the host's IWlanApi, and what can be asked with it. Every failure is traced
// here, also that of a function which the host doesn't have.
#pragma once

#include <optional>

#include <oxu/network_services/network_info/wlan.h>
#include <oxu/network_services/network_info/wlan_api.h>

#include "network_services/wlan/access_point_cache.h"
#include "oxu/runtime/trace/trace_stream.h"

namespace network_services {

class WlanClient {
 public:
  static constexpr std::uint32_t kApiVersion = 2;

  // `api` has WlanOpenHandle. When that fails, so will all that is asked.
  WlanClient(oxu::TracerRef tracer, wlan_api::IWlanApi& api);
  WlanClient(const WlanClient&) = delete;
  ~WlanClient();

  bool opened() const { return opened_; }
  std::uint32_t version() const { return version_; }

  // Does nothing once it has succeeded.
  void Register(wlan_api::NotificationCallback callback, void* context);
  // Before the client dies. Waits for a call that is running.
  void Unregister();

  // These are empty after a failure.
  oxu::vector_t<wlan_api::InterfaceInfo> GetAdapters() const;
  oxu::vector_t<WlanBand> GetBands(const oxu::guid_t& adapter) const;
  oxu::vector_t<wlan_api::BssEntry> GetAccessPoints(
      const oxu::guid_t& adapter, const wlan_api::AvailableNetwork& network) const;
  std::optional<WlanNetwork> GetConnectedNetwork(const oxu::guid_t& adapter,
                                                 const oxu::string_t& ssid) const;
  AdapterSurroundings GetSurroundings(const oxu::guid_t& adapter) const;

  // eProhibited when access is denied.
  oxu::result_t GetNetworks(const wlan_api::InterfaceInfo& adapter,
                            oxu::vector_t<wlan_api::AvailableNetwork>* networks) const;

  // Adds the result of the last scan to the cache, and starts the next. eNotReady when either
  // fails; sFalse when the host can't scan at all.
  oxu::result_t Scan(const oxu::guid_t& adapter, AccessPointCache::Time now,
                     AccessPointCache& cache) const;

 private:
  bool Has(std::uint32_t functions, const char* name) const;
  bool GetBssList(const oxu::guid_t& adapter, const oxu::string_t* ssid, wlan_api::BssType type,
                  bool security_enabled, oxu::vector_t<wlan_api::BssEntry>* entries) const;

  const oxu::TracerRef tracer_;
  wlan_api::IWlanApi& api_;
  wlan_api::Handle handle_ = nullptr;
  std::uint32_t version_ = 0;
  bool opened_ = false;
  bool registered_ = false;
};

}  // namespace network_services
