// Wireless adapters, networks and access points.
//
// The provider learns of them from the host's IWlanApi (wlan_api.h). Without one, or while that
// can't be opened, every operation answers sOk and leaves its output as it was.
#pragma once

#include <cstdint>

#include <oxu/network_services/network_info/adapter_id.h>
#include <oxu/runtime/class_id.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/value/range.h>
#include <oxu/runtime/value/record.h>

namespace network_services {

// One class, for the main process and for a work service. Needs IWlanEvents, which it tells of
// connections.
inline constexpr oxu::FactoryClass CLSID_WlanInfoProvider{0xE9117943};
inline constexpr oxu::FactoryClass CLSID_WlanInfoWorkService{0xFE1BBCE7};

// The provider's four interfaces, wherever it lives. Needs IWlanInfoWorkService with the provider's
// class id as the key, and asks for it again when a work service is lost.
inline constexpr oxu::DirectClass CLSID_WlanInfoProviderProxy{0xEA9DF730};

// Passes what its IWlanEvents is told on to those who have subscribed with its
// IWlanEventsSubscription.
inline constexpr oxu::DirectClass CLSID_WlanEventsDispatcher{0xCD1CBBD3};

inline constexpr oxu::DirectClass CLSID_WiFiBeaconParser{0xBCEB4377};

enum WlanConnectionStatus : std::uint32_t {
  kWlanDisconnected = 1,
  kWlanConnected = 2,
  kWlanRoamingFlag = 0x10000,
};

enum class WlanAuthentication : std::int32_t {
  kUnknown = -1,
  kOpen,
  kSharedKey,
  kWpa,
  kWpaPsk,
  kRsna,
  kRsnaPsk,
  kOther,
  kWpa3,
  kWpa3Sae,
};

enum class WlanCipher : std::int32_t {
  kUnknown = -1,
  kNone,
  kWep40,
  kTkip,
  kCcmp,
  kWep104,
  kWep,
  kOther,
};

enum class WlanBssType : std::uint32_t { kOther, kInfrastructure, kIndependent, kAny };

enum class WlanAdapterState : std::uint32_t {
  kUnknown,
  kNotReady,
  kConnected,
  kAdHocNetworkFormed,
  kDisconnecting,
  kDisconnected,
  kAssociating,
  kDiscovering,
  kAuthenticating,
};

enum class WlanBand : std::uint32_t { k2_4GHz = 1, k5GHz, k6GHz, k60GHz };

// By the letters of the amendments to IEEE 802.11.
enum class WlanPhyType : std::uint8_t { kOther, kA, kB, kG, kN, kAc, kAd, kAx, kBe };

enum class WlanChannelWidth : std::uint8_t { k20MHz, k40MHz, k80MHz, k160MHz, k80Plus80MHz };

// 802.11v, k and r.
enum class WlanRoamingStandard : std::uint8_t { kBssTransition, kNeighborReport, kFastTransition };

// Each record is followed by the name that peers know it by.

struct WlanNetwork {
  std::uint32_t connectionStatus = 0;  // WlanConnectionStatus
  std::uint32_t ssidLength = 0;
  std::uint8_t ssid[32] = {};
  std::uint32_t bssidLength = 0;  // 6, or 0 when it isn't known
  std::uint8_t bssid[6] = {};
  WlanAuthentication authentication = WlanAuthentication::kUnknown;
  WlanCipher cipher = WlanCipher::kUnknown;
  oxu::guid_t adapterId;            // in memory layout
  std::uint32_t signalQuality = 0;  // 0 to 100
  WlanBssType bssType = WlanBssType::kOther;
  oxu::wstring_t profileName;
};
using WlanStatus = WlanNetwork;
OXU_RECORD(WlanStatus, 0xBD7D86F6, connectionStatus, ssidLength, ssid, bssidLength, bssid,
           authentication, cipher, adapterId, signalQuality, bssType, profileName);

struct WlanAdapter {
  oxu::guid_t id;  // in the order of its text
  oxu::string_t description;
  WlanAdapterState state = WlanAdapterState::kUnknown;
  oxu::vector_t<WlanBand> bands;  // ascending
};
using WlanAdapterInfo = WlanAdapter;
OXU_RECORD(WlanAdapterInfo, 0x2B4D7A01, id, description, state, bands);

struct WlanAccessPoint {
  std::uint32_t connected = 0;  // 1 when the adapter is connected to it
  oxu::string_t ssid;           // octets, not necessarily text
  std::uint8_t bssid[6] = {};
  WlanAuthentication authentication = WlanAuthentication::kUnknown;
  WlanPhyType phyType = WlanPhyType::kOther;
  std::uint32_t frequency = 0;    // kHz
  std::int32_t rssi = 0;          // dBm
  std::uint32_t linkQuality = 0;  // 0 to 100
  oxu::optional_t<std::uint16_t> currentChannel;
  oxu::optional_t<std::uint16_t> primaryChannel;
  WlanChannelWidth bandwidth = WlanChannelWidth::k20MHz;
  double linkMinSpeed = 0;  // Mbit/s
  double linkMaxSpeed = 0;
  std::uint32_t rxRate = 0;  // kbit/s, while connected
  std::uint32_t txRate = 0;
  oxu::vector_t<WlanRoamingStandard> roamingStandards;
  oxu::optional_t<std::uint8_t> spatialStreams;
  std::uint8_t htOperationFlag5 = 0;  // bit 6 of the HT Operation element's byte 5
  std::uint8_t htOperationFlag4 = 0;  // bit 0 of its byte 4
};
using WiFiAccessPointInfo = WlanAccessPoint;
OXU_RECORD(WiFiAccessPointInfo, 0x4B43B16E, connected, ssid, bssid, authentication, phyType,
           frequency, rssi, linkQuality, currentChannel, primaryChannel, bandwidth, linkMinSpeed,
           linkMaxSpeed, rxRate, txRate, roamingStandards, spatialStreams, htOperationFlag5,
           htOperationFlag4);

struct WlanAccessPointWithIes {
  WlanAccessPoint accessPoint;
  oxu::vector_t<std::uint8_t> ies;  // its information elements, once after each change
  std::uint32_t reserved = 0;
};
using WiFiAccessPointInfoWithBeaconFrame = WlanAccessPointWithIes;
OXU_RECORD(WiFiAccessPointInfoWithBeaconFrame, 0xBE0F8638, accessPoint, ies, reserved);

struct IWlanInfoProvider : oxu::Interface<0x36EE6FAD> {
  // Appends one record for each SSID whose status has a bit of the mask. eProhibited when the
  // system denies the list.
  virtual oxu::result_t GetAvailableNetworks(std::uint32_t status_mask,
                                             oxu::vector_t<WlanNetwork>* networks) = 0;
};

struct IWlanAccessPointsProvider : oxu::Interface<0xF23B23BA> {
  // Merges into the list one record for each pair of BSSID and SSID.
  virtual oxu::result_t GetAvailableAccessPoints(oxu::vector_t<WlanNetwork>* access_points) = 0;
};

struct IWlanAdaptersInfo : oxu::Interface<0x425C9033> {
  virtual oxu::result_t GetWlanAdapters(oxu::vector_t<WlanAdapter>* adapters) = 0;

  // What the adapter with this WlanAdapter::id has seen in the last 10 s, by BSSID. Both start a
  // scan for the next call, and answer eNotReady and an empty list when they can't.
  virtual oxu::result_t GetAccessPointsAvailableForAdapter(
      const oxu::guid_t& adapter_id, oxu::vector_t<WlanAccessPoint>* access_points) = 0;
  virtual oxu::result_t GetAccessPointsAvailableForAdapterWithIes(
      const oxu::guid_t& adapter_id, oxu::vector_t<WlanAccessPointWithIes>* access_points) = 0;
};

// What a provider is looked up by.
struct IWlanInfoWorkService : oxu::Interface<0x4E9DCAEA> {
  virtual oxu::result_t Reserved() = 0;  // eNotImplemented
};

struct IWlanEvents : oxu::Interface<0x685437F9> {
  // A connection has begun, ended or moved to another access point. On a thread of the IWlanApi;
  // the result is ignored.
  virtual oxu::result_t OnWlanEvent(const WlanNetwork& network) = 0;
};

struct IWlanEventsSubscription : oxu::Interface<0x34C630BF> {
  // Keeps a reference. Who subscribes twice is called twice.
  virtual oxu::result_t Subscribe(IWlanEvents* listener) = 0;
  // sFalse when the listener is being called: it is released when that call returns. eNotFound for
  // one that isn't subscribed.
  virtual oxu::result_t Unsubscribe(IWlanEvents* listener) = 0;
};

struct IWiFiBeaconParser : oxu::Interface<0x71845EBF> {
  // Fills in the radio's details from a beacon or a probe response, or from its information
  // elements alone; the SSID and the lowest speed only where there are none yet. The input's last
  // byte is never read.
  //
  // eInvalidArgument for too short an input, eNotSupported for another protocol version; eNotFound
  // or eNumericOverflow when the SSID is needed and is missing or cut off.
  virtual oxu::result_t ParseBeaconFrame(oxu::byte_range_t input, bool is_full_frame,
                                         WlanAccessPoint* access_point) = 0;
};

}  // namespace network_services
