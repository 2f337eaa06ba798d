// The machine's wireless adapters and what they hear, as the kernel knows it (nl80211). Anyone may
// ask; only StartScan takes the right to administer the network.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "platform/network/netlink_socket.h"
#include "platform/threads/waitable.h"

namespace oxu::platform {

struct WirelessInterface {
  std::uint32_t index = 0;
  std::string name;  // "wlan0"
  bool off = false;
  bool ad_hoc = false;
};

// One frequency band that an adapter works in, with the amendments to IEEE 802.11 that it knows
// there.
struct WirelessBand {
  enum Frequency { k2_4GHz, k5GHz, k60GHz, k6GHz } frequency = k2_4GHz;
  bool n = false, ac = false, ax = false, be = false;
};

// A network's presence on one channel: an access point's, or that of an ad hoc network.
struct WirelessBss {
  std::array<std::uint8_t, 6> id = {};
  std::uint32_t frequency = 0;  // kHz
  std::int32_t signal = 0;      // dBm
  bool connected = false;
  bool ad_hoc = false;
  bool needs_key = false;
  std::vector<std::uint8_t> elements;  // its information elements
};

struct WirelessLink {
  bool authorized = false;    // to carry data: where a key is needed, it has been found to be right
  std::uint32_t rx_rate = 0;  // kbit/s
  std::uint32_t tx_rate = 0;
};

struct WirelessEvent {
  // kReloaded: the kernel has loaded its wireless code anew. Nothing more is heard: listen again.
  enum Kind { kConnected, kRoamed, kDisconnected, kScanned, kScanFailed, kReloaded } kind;
  std::uint32_t interface = 0;
  std::uint32_t status = 0;  // of a connection: 0, or why there is none
  std::uint32_t size = 0;    // of the kernel's message
};

// What is heard from then on, on one thread.
class WirelessEvents {
 public:
  // Signalled while there are events to read.
  Waitable& signal() { return *signal_; }
  // Appends them. Fails once when some were lost.
  Error Read(std::vector<WirelessEvent>* events);

 private:
  friend class WirelessDevices;

  NetlinkSocket socket_;
  std::optional<Descriptor> signal_;
};

// All operations may be called on any thread, several at a time. kFileNotFound: the kernel has no
// wireless devices, or not this one.
class WirelessDevices {
 public:
  // Connects a socket to the kernel's generic netlink.
  using Connect = std::function<Error(std::span<const std::uint32_t> groups, NetlinkSocket*)>;

  WirelessDevices();
  // With a kernel of the caller's own.
  explicit WirelessDevices(Connect connect) : connect_(std::move(connect)) {}

  Error Find() const;                          // whether the kernel has any
  Error Listen(WirelessEvents* events) const;  // from now on, also instead of before

  // Those that can join a network.
  Error GetInterfaces(std::vector<WirelessInterface>* interfaces) const;
  Error GetBands(std::uint32_t interface, std::vector<WirelessBand>* bands) const;
  // What was heard in the last half minute or so.
  Error GetBssList(std::uint32_t interface, std::vector<WirelessBss>* list) const;
  Error GetLink(std::uint32_t interface, const WirelessBss& peer, WirelessLink* link) const;

  // For any network. kBusy while a scan is running.
  Error StartScan(std::uint32_t interface) const;

 private:
  struct Family;

  Error Open(NetlinkSocket* socket, Family* family) const;
  Error Request(std::uint8_t command, std::uint16_t flags, NetlinkAttributes attributes,
                const NetlinkVisitor& visit) const;

  const Connect connect_;
};

}  // namespace oxu::platform
