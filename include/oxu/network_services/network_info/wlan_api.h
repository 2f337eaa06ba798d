// Where the WLAN provider learns of the radio: a service that the host supplies. The module has one
// for the devices of the kernel it runs on, which the kit supplies unless the host has its own.
//
// Operations answer system error numbers, not result codes: 0 for success, 5 when access is denied.
// They are called on any thread, several at a time. Adapter ids are in the order of their text.
#pragma once

#include <array>
#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/guid.h>
#include <oxu/runtime/value/vector.h>

namespace network_services::wlan_api {

// Asks the kernel. Reading works for every user; WlanScan takes the right to administer the network.
// Handles belong to the network namespace of the thread that uses them.
inline constexpr oxu::DirectClass CLSID_SystemWlanApi{0x3D6A90B7};

using Handle = void*;
using Bssid = std::array<std::uint8_t, 6>;

enum Function : std::uint32_t {
  kOpenHandle = 0x01,  // with WlanCloseHandle
  kRegisterNotification = 0x02,
  kEnumInterfaces = 0x04,
  kGetAvailableNetworkList = 0x08,
  kQueryInterface = 0x10,
  kGetNetworkBssList = 0x20,
  kGetInterfaceCapability = 0x40,
  kScan = 0x80,
  kAllFunctions = 0xFF,
};

enum Authentication : std::uint32_t {
  kOpen = 1,
  kSharedKey = 2,
  kWpa = 3,
  kWpaPsk = 4,
  kRsna = 6,
  kRsnaPsk = 7,
  kWpa3 = 8,
  kWpa3Sae = 9,
  kOwe = 10,
};

enum Cipher : std::uint32_t {
  kNoCipher = 0,
  kWep40 = 1,
  kTkip = 2,
  kCcmp = 4,
  kWep104 = 5,
  kWep = 0x101,
};

enum BssType : std::uint32_t { kInfrastructure = 1, kIndependent = 2, kAnyBss = 3 };

// 802.11a, b, g, n, ac, ad, ax and be.
enum Phy : std::uint32_t { kUnknownPhy = 0, kOfdm = 4, kHrDsss, kErp, kHt, kVht, kDmg, kHe, kEht };

struct InterfaceInfo {
  oxu::guid_t id;
  oxu::wstring_t description;
  std::uint32_t state = 0;  // one less than its WlanAdapterState
};

// Of an SSID, here and below, the first 32 octets count.
struct AvailableNetwork {
  static constexpr std::uint32_t kConnected = 1;

  oxu::wstring_t profileName = {};
  oxu::string_t ssid = {};
  BssType bssType = kInfrastructure;
  std::uint32_t bssidCount = 0;
  std::uint32_t signalQuality = 0;  // 0 to 100
  bool securityEnabled = false;
  Authentication authentication = kOpen;
  Cipher cipher = kNoCipher;
  std::uint32_t flags = 0;
};

struct Connection {
  oxu::wstring_t profileName = {};
  oxu::string_t ssid = {};
  BssType bssType = kInfrastructure;
  Bssid bssid = {};
  std::uint32_t signalQuality = 0;
  std::uint32_t rxRate = 0;  // kbit/s
  std::uint32_t txRate = 0;
  Authentication authentication = kOpen;
  Cipher cipher = kNoCipher;
};

struct BssEntry {
  oxu::string_t ssid = {};
  Bssid bssid = {};
  Phy phy = kUnknownPhy;
  std::int32_t rssi = 0;  // dBm
  std::uint32_t linkQuality = 0;
  std::uint32_t frequency = 0;              // kHz
  oxu::vector_t<std::uint16_t> rates = {};  // ascending, in 500 kbit/s; bit 15 marks a basic rate
  oxu::vector_t<std::uint8_t> elements = {};
};

struct Notification {
  static constexpr std::uint32_t kAllSources = 0xFFFF;
  static constexpr std::uint32_t kAutoConfiguration = 8;  // a source, with these codes:
  static constexpr std::uint32_t kScanComplete = 7;
  static constexpr std::uint32_t kScanFailed = 8;
  static constexpr std::uint32_t kConnectionComplete = 10;
  static constexpr std::uint32_t kDisconnected = 21;
  static constexpr std::uint32_t kMediaSpecific = 16;  // another, with this one:
  static constexpr std::uint32_t kRoamingEnd = 6;

  std::uint32_t source = 0;
  std::uint32_t code = 0;
  oxu::guid_t adapter = {};
  oxu::string_t ssid = {};
  std::uint32_t reason = 0;  // 0 for success
  std::uint32_t size = 0;    // of the system's own data, for the trace
};
using NotificationCallback = void (*)(const Notification& notification, void* context);

struct IWlanApi : oxu::Interface<0x7D20C6A4> {
  // The operations that it has, as Function bits. No other one is called.
  virtual std::uint32_t GetFunctions() = 0;

  virtual std::uint32_t WlanOpenHandle(std::uint32_t version, std::uint32_t* negotiated_version,
                                       Handle* handle) = 0;
  virtual std::uint32_t WlanCloseHandle(Handle handle) = 0;

  // A null callback ends the registration, and returns when no call of the former one is running.
  virtual std::uint32_t WlanRegisterNotification(Handle handle, std::uint32_t sources,
                                                 NotificationCallback callback, void* context) = 0;

  // These must fail for a null handle, which they are given when none could be opened.
  virtual std::uint32_t WlanEnumInterfaces(Handle handle, oxu::vector_t<InterfaceInfo>* out) = 0;
  virtual std::uint32_t WlanGetAvailableNetworkList(Handle handle, const oxu::guid_t& adapter,
                                                    oxu::vector_t<AvailableNetwork>* out) = 0;
  // Fails while the adapter isn't connected.
  virtual std::uint32_t WlanQueryInterface(Handle handle, const oxu::guid_t& adapter,
                                           Connection* out) = 0;
  // The result of the last scan: for one network, or with a null `ssid` for all.
  virtual std::uint32_t WlanGetNetworkBssList(Handle handle, const oxu::guid_t& adapter,
                                              const oxu::string_t* ssid, BssType type,
                                              bool security_enabled,
                                              oxu::vector_t<BssEntry>* out) = 0;
  virtual std::uint32_t WlanGetInterfaceCapability(Handle handle, const oxu::guid_t& adapter,
                                                   oxu::vector_t<Phy>* out) = 0;
  // Only starts one. A scan that is running already counts as started.
  virtual std::uint32_t WlanScan(Handle handle, const oxu::guid_t& adapter) = 0;
};

}  // namespace network_services::wlan_api
