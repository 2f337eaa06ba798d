/*
 * Asks the kernel about wireless adapters by generic netlink and turns its answers into plain
 * structs. The queries go through Request, which connects a socket for the one call, looks up the
 * current number of the nl80211 family and hands the answers' attributes to a visitor.
 * WirelessDevices keeps only the way to connect, so calls share no socket or family number. Listen
 * looks up the event groups in the same way, then leaves a second socket with WirelessEvents,
 * whose Read turns messages into events through AddEvent.
 */
#include "platform/network/wireless_devices.h"

#include <net/if.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

// After the C library's, whose definitions these then leave out.
#include <linux/genetlink.h>
#include <linux/netlink.h>
#include <linux/nl80211.h>

#include <algorithm>
#include <map>
#include <string_view>

namespace oxu::platform {

// What the kernel has numbered when the wireless subsystem was loaded.
struct WirelessDevices::Family {
  // Stays 0 when no answer names it, which Open reports as kFileNotFound.
  std::uint16_t id = 0;
  // The numbers of the event groups by name, as needed to join them.
  std::map<std::string, std::uint32_t, std::less<>> groups;
};

namespace {

Error ConnectToKernel(std::span<const std::uint32_t> groups, NetlinkSocket* socket) {
  // Without wireless devices, the kernel would load its code for them only to answer.
  if (access("/sys/class/ieee80211", F_OK) != 0) return kFileNotFound;
  return socket->Open(NETLINK_GENERIC, groups);
}

// Lays out the generic header, here with version 1, and then each attribute as header, value and
// zeros up to a multiple of 4. An attribute's length leaves out the padding: a 6-byte hardware
// address has the length 4 + 6 = 10 and takes up 12 bytes. One without a value, such as a flag, is
// only a header.
std::vector<std::uint8_t> GenericMessage(std::uint8_t command, NetlinkAttributes attributes) {
  std::vector<std::uint8_t> message;
  const auto append = [&](NetlinkBytes part) {
    message.insert(message.end(), part.begin(), part.end());
  };
  append(BytesOf(genlmsghdr{command, 1, 0}));
  for (const auto& [type, value] : attributes) {
    append(BytesOf(nlattr{static_cast<std::uint16_t>(sizeof(nlattr) + value.size()), type}));
    append(value);
    message.resize(NLMSG_ALIGN(message.size()));
  }
  return message;
}

NetlinkBytes AttributesOf(NetlinkBytes message) { return Behind(message, sizeof(genlmsghdr)); }

// Ends at the first zero; without one, the whole value is the text, and an absent attribute gives
// an empty one.
std::string TextOf(NetlinkBytes value) { return {value.begin(), std::ranges::find(value, 0)}; }

// An absent attribute reads as 0, just like a real 0. Where the two differ, as for the power in
// SignalOf, the code asks ReadAs itself.
template <class T>
T NumberOf(NetlinkBytes attributes, std::uint16_t type) {
  return ReadAs<T>(FindAttribute(attributes, type)).value_or(0);
}

// Interface flags can be asked for through any kind of socket, so an unconnected local one will
// do. If the question fails, the interface counts as on.
bool IsOff(const std::string& name) {
  const NetlinkSocket any(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  ifreq request{};
  // Leaves the last of the 16 bytes zero, so that the longest name, of 15 characters, is still
  // terminated.
  name.copy(request.ifr_name, IFNAMSIZ - 1);
  return ioctl(any.descriptor(), SIOCGIFFLAGS, &request) == 0 && !(request.ifr_flags & IFF_UP);
}

// The kernel spreads an adapter's bands over several messages, one channel after the other.
void AddBand(std::uint16_t number, NetlinkBytes attributes, std::vector<WirelessBand>& bands) {
  constexpr std::pair<std::uint16_t, WirelessBand::Frequency> kFrequencies[] = {
      {NL80211_BAND_2GHZ, WirelessBand::k2_4GHz},
      {NL80211_BAND_5GHZ, WirelessBand::k5GHz},
      {NL80211_BAND_60GHZ, WirelessBand::k60GHz},
      {NL80211_BAND_6GHZ, WirelessBand::k6GHz}};
  const auto known = std::ranges::find(kFrequencies, number, [](auto& row) { return row.first; });
  // A band that WirelessBand has no name for is left out.
  if (known == std::end(kFrequencies)) return;
  // A later message about the same band finds the entry that the first one made, so each frequency
  // is listed once.
  auto band = std::ranges::find(bands, known->second, &WirelessBand::frequency);
  if (band == bands.end()) band = bands.insert(band, {known->second});

  // Flags are only ever added: a message that carries just a channel lacks these attributes and
  // mustn't undo what another has told.
  band->n |= !FindAttribute(attributes, NL80211_BAND_ATTR_HT_MCS_SET).empty();
  band->ac |= !FindAttribute(attributes, NL80211_BAND_ATTR_VHT_MCS_SET).empty();
  // These two capabilities are told per group of interface modes, and one group that has them is
  // enough.
  ForEachAttribute(FindAttribute(attributes, NL80211_BAND_ATTR_IFTYPE_DATA),
                   [&](std::uint16_t, NetlinkBytes mode) {
                     band->ax |= !FindAttribute(mode, NL80211_BAND_IFTYPE_ATTR_HE_CAP_PHY).empty();
                     band->be |= !FindAttribute(mode, NL80211_BAND_IFTYPE_ATTR_EHT_CAP_PHY).empty();
                   });
}

// Most drivers tell a power, a few a number from 0 to 100.
std::int32_t SignalOf(NetlinkBytes bss) {
  // Told in hundredths of a dBm: -5650 becomes -56, as the division rounds toward zero.
  if (const auto power = ReadAs<std::int32_t>(FindAttribute(bss, NL80211_BSS_SIGNAL_MBM))) {
    return *power / 100;
  }
  // Spreads 0 to 100 over -100 to -50 dBm: 70 gives 35 - 100 = -65. With neither attribute the
  // result is -100, the weakest.
  return NumberOf<std::uint8_t>(bss, NL80211_BSS_SIGNAL_UNSPEC) / 2 - 100;
}

WirelessBss ReadBss(NetlinkBytes attributes) {
  constexpr std::uint16_t kIbss = 0x2;
  constexpr std::uint16_t kPrivacy = 0x10;
  const auto capability = NumberOf<std::uint16_t>(attributes, NL80211_BSS_CAPABILITY);
  // Stays optional, since the status 0 has a meaning of its own, authenticated but not associated.
  // An entry without a status equals neither of the two states that count as connected.
  const auto status = ReadAs<std::uint32_t>(FindAttribute(attributes, NL80211_BSS_STATUS));
  const NetlinkBytes elements = FindAttribute(attributes, NL80211_BSS_INFORMATION_ELEMENTS);
  WirelessBss bss;
  bss.id = ReadAs<decltype(bss.id)>(FindAttribute(attributes, NL80211_BSS_BSSID))
               .value_or(decltype(bss.id)());
  // The kernel tells MHz and, apart from them, an offset in kHz: 5180 without an offset gives
  // 5180000.
  bss.frequency = NumberOf<std::uint32_t>(attributes, NL80211_BSS_FREQUENCY) * 1000 +
                  NumberOf<std::uint32_t>(attributes, NL80211_BSS_FREQUENCY_OFFSET);
  bss.signal = SignalOf(attributes);
  bss.connected =
      status == NL80211_BSS_STATUS_ASSOCIATED || status == NL80211_BSS_STATUS_IBSS_JOINED;
  bss.ad_hoc = capability & kIbss;
  bss.needs_key = capability & kPrivacy;
  bss.elements.assign(elements.begin(), elements.end());
  return bss;
}

std::uint32_t RateOf(NetlinkBytes station, std::uint16_t direction) {
  const NetlinkBytes rate = FindAttribute(station, direction);
  const auto wide = ReadAs<std::uint32_t>(FindAttribute(rate, NL80211_RATE_INFO_BITRATE32));
  return wide.value_or(NumberOf<std::uint16_t>(rate, NL80211_RATE_INFO_BITRATE)) * 100;
}

// Where the kernel doesn't tell, it has nothing to check.
bool IsAuthorized(NetlinkBytes station) {
  constexpr std::uint32_t kAuthorized = 1 << NL80211_STA_FLAG_AUTHORIZED;
  const NetlinkBytes flags = FindAttribute(station, NL80211_STA_INFO_STA_FLAGS);
  const auto update = ReadAs<nl80211_sta_flag_update>(flags);
  // The mask says which flags the kernel speaks of, and only then does the set count. The flag has
  // number 1 and so the bit 2: a mask of 2 with a set of 0 is a no, while a mask of 0 is a yes
  // whatever the set holds.
  return !update || !(update->mask & kAuthorized) || (update->set & kAuthorized);
}

void AddEvent(NetlinkBytes message, std::vector<WirelessEvent>& events) {
  constexpr std::pair<std::uint8_t, WirelessEvent::Kind> kKinds[] = {
      {NL80211_CMD_CONNECT, WirelessEvent::kConnected},
      {NL80211_CMD_ROAM, WirelessEvent::kRoamed},
      {NL80211_CMD_DISCONNECT, WirelessEvent::kDisconnected},
      {NL80211_CMD_NEW_SCAN_RESULTS, WirelessEvent::kScanned},
      {NL80211_CMD_SCAN_ABORTED, WirelessEvent::kScanFailed}};
  const auto header = ReadAs<genlmsghdr>(message);
  if (!header) return;
  const NetlinkBytes attributes = AttributesOf(message);
  // Messages of two families arrive here, each with its own command numbers, and 1 is a command in
  // both. The family's name settles that this one comes from the controller and is about nl80211.
  if (header->cmd == CTRL_CMD_NEWFAMILY &&
      TextOf(FindAttribute(attributes, CTRL_ATTR_FAMILY_NAME)) == NL80211_GENL_NAME) {
    events.push_back({WirelessEvent::kReloaded});
  }
  const auto known = std::ranges::find(kKinds, header->cmd, [](auto& row) { return row.first; });
  if (known == std::end(kKinds)) return;
  // A refused connection arrives as NL80211_CMD_CONNECT too, so kConnected means success only with
  // the status 0. Absent numbers are 0.
  events.push_back({known->second, NumberOf<std::uint32_t>(attributes, NL80211_ATTR_IFINDEX),
                    NumberOf<std::uint16_t>(attributes, NL80211_ATTR_STATUS_CODE),
                    static_cast<std::uint32_t>(message.size())});
}

}  // namespace

WirelessDevices::WirelessDevices() : connect_(ConnectToKernel) {}

Error WirelessDevices::Open(NetlinkSocket* socket, Family* family) const {
  if (const Error error = connect_({}, socket)) return error;
  const auto request =
      GenericMessage(CTRL_CMD_GETFAMILY, {{CTRL_ATTR_FAMILY_NAME, BytesOf(NL80211_GENL_NAME)}});
  // The controller is the family with a fixed number, so it can be asked for the numbers of
  // others.
  const Error error = socket->Request(GENL_ID_CTRL, 0, request, [&](NetlinkBytes answer) {
    const NetlinkBytes attributes = AttributesOf(answer);
    family->id = NumberOf<std::uint16_t>(attributes, CTRL_ATTR_FAMILY_ID);
    // Each entry of this list holds attributes itself, a group's name and its number.
    ForEachAttribute(FindAttribute(attributes, CTRL_ATTR_MCAST_GROUPS),
                     [&](std::uint16_t, NetlinkBytes group) {
                       family->groups[TextOf(FindAttribute(group, CTRL_ATTR_MCAST_GRP_NAME))] =
                           NumberOf<std::uint32_t>(group, CTRL_ATTR_MCAST_GRP_ID);
                     });
  });
  return error ? error : family->id == 0 ? kFileNotFound : kNoError;
}

// The family is looked up for every request, because its number may differ once the wireless code
// has been loaded anew. The visitor gets the attributes without the generic header.
Error WirelessDevices::Request(std::uint8_t command, std::uint16_t flags,
                               NetlinkAttributes attributes, const NetlinkVisitor& visit) const {
  NetlinkSocket socket;
  Family family;
  if (const Error error = Open(&socket, &family)) return error;
  return socket.Request(family.id, flags, GenericMessage(command, attributes),
                        [&](NetlinkBytes answer) { visit(AttributesOf(answer)); });
}

Error WirelessDevices::Find() const {
  NetlinkSocket socket;
  Family family;
  return Open(&socket, &family);
}

Error WirelessDevices::Listen(WirelessEvents* events) const {
  NetlinkSocket socket;
  Family family;
  if (const Error error = Open(&socket, &family)) return error;
  constexpr std::uint32_t kLoadedFamilies = GENL_ID_CTRL;  // the one group that has a fixed number
  // Groups are given when connecting, so their numbers must be known first, which takes the socket
  // above.
  const std::uint32_t groups[] = {family.groups[NL80211_MULTICAST_GROUP_MLME],
                                  family.groups[NL80211_MULTICAST_GROUP_SCAN], kLoadedFamilies};
  NetlinkSocket hearing;
  if (const Error error = connect_(groups, &hearing)) return error;
  // Only reached when all has succeeded, so a failed Listen leaves earlier listening as it was.
  // The descriptor is read before the move, after which `hearing` needn't hold it.
  events->signal_.emplace(hearing.descriptor());
  events->socket_ = std::move(hearing);
  return kNoError;
}

Error WirelessEvents::Read(std::vector<WirelessEvent>* events) {
  // Messages of no known kind add nothing, so a successful read may leave the list unchanged.
  return socket_.ReadChanges([&](NetlinkBytes message) { AddEvent(message, *events); });
}

Error WirelessDevices::GetInterfaces(std::vector<WirelessInterface>* interfaces) const {
  return ReadUnchanged([&] {
    // Cleared inside the function, so that a further run replaces the entries instead of doubling
    // them.
    interfaces->clear();
    return Request(NL80211_CMD_GET_INTERFACE, NLM_F_DUMP, {}, [&](NetlinkBytes attributes) {
      const auto mode = NumberOf<std::uint32_t>(attributes, NL80211_ATTR_IFTYPE);
      const std::string name = TextOf(FindAttribute(attributes, NL80211_ATTR_IFNAME));
      // Leaves out access points, monitors and other modes, and wireless devices that have no
      // network interface and so no name.
      if (name.empty() || (mode != NL80211_IFTYPE_STATION && mode != NL80211_IFTYPE_ADHOC)) return;
      interfaces->push_back({NumberOf<std::uint32_t>(attributes, NL80211_ATTR_IFINDEX), name,
                             IsOff(name), mode == NL80211_IFTYPE_ADHOC});
    });
  });
}

Error WirelessDevices::GetBands(std::uint32_t interface, std::vector<WirelessBand>* bands) const {
  return ReadUnchanged([&] {
    bands->clear();
    // The second attribute is a flag, which counts by being there. It lets the kernel split the
    // description of an adapter, whose parts AddBand puts together again.
    return Request(
        NL80211_CMD_GET_WIPHY, NLM_F_DUMP,
        {{NL80211_ATTR_IFINDEX, BytesOf(interface)}, {NL80211_ATTR_SPLIT_WIPHY_DUMP, {}}},
        [&](NetlinkBytes attributes) {
          // Within the list, an attribute's type is the number of the band.
          ForEachAttribute(
              FindAttribute(attributes, NL80211_ATTR_WIPHY_BANDS),
              [&](std::uint16_t number, NetlinkBytes band) { AddBand(number, band, *bands); });
        });
  });
}

Error WirelessDevices::GetBssList(std::uint32_t interface, std::vector<WirelessBss>* list) const {
  return ReadUnchanged([&] {
    list->clear();
    return Request(NL80211_CMD_GET_SCAN, NLM_F_DUMP, {{NL80211_ATTR_IFINDEX, BytesOf(interface)}},
                   [&](NetlinkBytes attributes) {
                     const NetlinkBytes bss = FindAttribute(attributes, NL80211_ATTR_BSS);
                     if (!bss.empty()) list->push_back(ReadBss(bss));
                   });
  });
}

Error WirelessDevices::GetLink(std::uint32_t interface, const WirelessBss& peer,
                               WirelessLink* link) const {
  // Without the dump flag, this asks for the one station with the peer's address. `link` is only
  // written when an answer is visited.
  return Request(NL80211_CMD_GET_STATION, 0,
                 {{NL80211_ATTR_IFINDEX, BytesOf(interface)}, {NL80211_ATTR_MAC, BytesOf(peer.id)}},
                 [&](NetlinkBytes attributes) {
                   const NetlinkBytes station = FindAttribute(attributes, NL80211_ATTR_STA_INFO);
                   *link = {IsAuthorized(station), RateOf(station, NL80211_STA_INFO_RX_BITRATE),
                            RateOf(station, NL80211_STA_INFO_TX_BITRATE)};
                 });
}

// Returns once the kernel has accepted the scan. Its end is heard as kScanned or kScanFailed, and
// GetBssList then has what was found.
Error WirelessDevices::StartScan(std::uint32_t interface) const {
  // One name to ask for, which is empty: whoever hears it answers.
  const nlattr any_network{sizeof any_network, 1};
  return Request(
      NL80211_CMD_TRIGGER_SCAN, 0,
      {{NL80211_ATTR_IFINDEX, BytesOf(interface)}, {NL80211_ATTR_SCAN_SSIDS, BytesOf(any_network)}},
      [](NetlinkBytes) {});
}

}  // namespace oxu::platform
