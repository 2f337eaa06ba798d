// What the kernel tells of links, addresses, routes and wireless devices. The first byte chooses
// what is asked; the rest is the body of the answer.
#include <linux/genetlink.h>
#include <linux/netlink.h>
#include <sys/socket.h>

#include <cstdlib>

#include "network_services/wlan/bss_facts.h"
#include "platform/network/adapters.h"

using namespace oxu::platform;

namespace {

// The far ends of the sockets, on which everything was sent before anybody asked.
std::vector<NetlinkSocket> kernel;

// Sends header and body as one datagram to the socket that was connected last, so Connect must
// come first. The length counts the header too: its 16 bytes and a body of 20 make 36. Header
// fields that aren't set here stay zero.
void Send(std::uint16_t type, NetlinkBytes body) {
  nlmsghdr header{};
  header.nlmsg_len = sizeof header + body.size();
  header.nlmsg_type = type;
  const NetlinkBytes start = BytesOf(header);
  std::vector<std::uint8_t> datagram(start.begin(), start.end());
  datagram.insert(datagram.end(), body.begin(), body.end());
  send(kernel.back().descriptor(), datagram.data(), datagram.size(), 0);
}

// A netlink dump ends with NLMSG_DONE; without it the reader would go on waiting for more.
void SendAnswer(NetlinkBytes body) {
  Send(NLMSG_MIN_TYPE, body);
  Send(NLMSG_DONE, BytesOf(0));
}

// SOCK_SEQPACKET keeps the bounds of each message, as a netlink socket does. One end goes to the
// list, where Send finds it, and the other to the caller.
NetlinkSocket Connect() {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0) std::abort();
  kernel.emplace_back(ends[1]);
  return NetlinkSocket(ends[0]);
}

void ReadWireless(unsigned operation, NetlinkBytes answer) {
  const WirelessDevices devices([&](auto groups, NetlinkSocket* socket) {
    // Laid out as on the wire: the attribute's length of 8 is its own 4 bytes of header and the 4
    // of the id.
    constexpr struct {
      genlmsghdr header;
      nlattr attribute;
      std::uint32_t id;
    } kFamily{{}, {8, CTRL_ATTR_FAMILY_ID}, NLMSG_MIN_TYPE};
    *socket = Connect();
    // Without groups the family is looked up first. The id it gets is NLMSG_MIN_TYPE, the type
    // that SendAnswer puts on the answer after it.
    if (groups.empty()) SendAnswer(BytesOf(kFamily));
    SendAnswer(answer);
    return kNoError;
  });
  std::vector<WirelessInterface> interfaces;
  std::vector<WirelessBand> bands;
  std::vector<WirelessBss> list;
  std::vector<WirelessEvent> events;
  WirelessLink link;
  WirelessEvents source;
  Error error = kNoError;
  if (operation == 0) error = devices.GetInterfaces(&interfaces);
  if (operation == 1) error = devices.GetBands(1, &bands);
  if (operation == 2) error = devices.GetBssList(1, &list);
  if (operation == 3) error = devices.GetLink(1, {}, &link);
  if (operation == 4 && !devices.Listen(&source)) error = source.Read(&events);
  // Even a malformed body must not end in an error, only in fewer results.
  if (error || bands.size() > 4) std::abort();
  for (const WirelessBss& bss : list) {
    network_services::ProtectionOf(bss);
    if (network_services::ToBssEntry(bss).linkQuality > 100) std::abort();
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size == 0) return 0;
  // Otherwise the far ends of earlier inputs would pile up.
  kernel.clear();
  const NetlinkBytes answer(data + 1, size - 1);
  // 0 to 4 ask for something wireless and 5 for the adapters, so a first byte of 11 reads
  // adapters.
  const unsigned operation = data[0] % 6;
  if (operation < 5) {
    ReadWireless(operation, answer);
    return 0;
  }
  NetlinkSocket socket = Connect();
  // All three answers wait on the one socket before ReadAdapters asks its first question.
  for (int table = 0; table < 3; ++table) SendAnswer(answer);
  std::vector<Adapter> adapters;
  if (ReadAdapters(socket, &adapters)) std::abort();
  return 0;
}
