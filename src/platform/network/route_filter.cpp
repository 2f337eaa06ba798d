#include "platform/network/route_filter.h"

#include <arpa/inet.h>
#include <linux/filter.h>
#include <linux/rtnetlink.h>
#include <sys/socket.h>

#include <cstddef>
#include <cstdint>
#include <iterator>

namespace oxu::platform {

void HearOfDefaultRoutesOnly(int descriptor) {
  constexpr std::uint32_t kType = offsetof(nlmsghdr, nlmsg_type);
  constexpr std::uint32_t kPrefixLength = NLMSG_HDRLEN + offsetof(rtmsg, rtm_dst_len);
  constexpr std::uint32_t kKeep = 0xFFFFFFFF, kDrop = 0;
  // Filters read numbers in network byte order, and these are in the machine's.
  sock_filter program[] = {
      BPF_STMT(BPF_LD | BPF_H | BPF_ABS, kType),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, htons(RTM_NEWROUTE), 1, 0),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, htons(RTM_DELROUTE), 0, 2),
      BPF_STMT(BPF_LD | BPF_B | BPF_ABS, kPrefixLength),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, 0, 0, 1),
      BPF_STMT(BPF_RET | BPF_K, kKeep),
      BPF_STMT(BPF_RET | BPF_K, kDrop),
  };
  const sock_fprog filter{std::size(program), program};
  setsockopt(descriptor, SOL_SOCKET, SO_ATTACH_FILTER, &filter, sizeof filter);
}

}  // namespace oxu::platform
