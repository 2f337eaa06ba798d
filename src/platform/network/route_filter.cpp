/*
 * Attaches a classic BPF program to a netlink socket, so that the kernel decides for each message
 * whether to queue it. Added and removed routes pass by their prefix length, new addresses by
 * comparing two of their times, and messages of other types, such as removed addresses, pass as
 * they are.
 */
#include "platform/network/route_filter.h"

#include <arpa/inet.h>
#include <linux/filter.h>
#include <linux/rtnetlink.h>
#include <sys/socket.h>

#include <cstddef>
#include <cstdint>
#include <iterator>

namespace oxu::platform {

void HearOfDefaultRoutesOnly(int descriptor, bool renewals) {
  constexpr std::uint32_t kType = offsetof(nlmsghdr, nlmsg_type);
  constexpr std::uint32_t kPrefixLength = NLMSG_HDRLEN + offsetof(rtmsg, rtm_dst_len);
  constexpr std::uint32_t kAddressAttributes = NLMSG_HDRLEN + sizeof(ifaddrmsg);
  constexpr std::uint32_t kMade = NLA_HDRLEN + offsetof(ifa_cacheinfo, cstamp);
  constexpr std::uint32_t kLastGivenTime = NLA_HDRLEN + offsetof(ifa_cacheinfo, tstamp);
  // A load from this offset is a search: the accumulator holds where to start, X the attribute's
  // type, and the offset found comes back in the accumulator. It then moves to X for the two loads
  // relative to it.
  constexpr auto kFindAttribute = static_cast<std::uint32_t>(SKF_AD_OFF + SKF_AD_NLATTR);
  constexpr std::uint32_t kKeep = 0xFFFFFFFF, kDrop = 0;
  // Jumps count from the instruction after them. The address test has index 3, so 11 leads to 15,
  // which keeps, and 2 to 6, where the times begin. A new instruction in between changes these
  // counts.
  const std::uint8_t to_times_or_keep = renewals ? 11 : 2;  // how many lines on
  // Filters read numbers in network byte order, and these are in the machine's.
  sock_filter program[] = {
      BPF_STMT(BPF_LD | BPF_H | BPF_ABS, kType),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, htons(RTM_NEWROUTE), 2, 0),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, htons(RTM_DELROUTE), 1, 0),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, htons(RTM_NEWADDR), to_times_or_keep, 11),
      BPF_STMT(BPF_LD | BPF_B | BPF_ABS, kPrefixLength),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, 0, 9, 10),
      // The times of an address: a new one was last given more when it was made.
      BPF_STMT(BPF_LD | BPF_IMM, kAddressAttributes),
      BPF_STMT(BPF_LDX | BPF_IMM, IFA_CACHEINFO),
      BPF_STMT(BPF_LD | BPF_B | BPF_ABS, kFindAttribute),
      BPF_STMT(BPF_MISC | BPF_TAX, 0),
      BPF_STMT(BPF_LD | BPF_W | BPF_IND, kMade),
      BPF_STMT(BPF_ST, 0),
      BPF_STMT(BPF_LD | BPF_W | BPF_IND, kLastGivenTime),
      BPF_STMT(BPF_LDX | BPF_MEM, 0),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_X, 0, 0, 1),
      BPF_STMT(BPF_RET | BPF_K, kKeep),
      BPF_STMT(BPF_RET | BPF_K, kDrop),
  };
  const sock_fprog filter{std::size(program), program};
  setsockopt(descriptor, SOL_SOCKET, SO_ATTACH_FILTER, &filter, sizeof filter);
}

}  // namespace oxu::platform
