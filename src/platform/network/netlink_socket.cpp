/*
 * Exchanges netlink messages with the kernel and takes them apart. Receive fetches a whole
 * datagram, ForEachMessage splits it into messages, and visitors split their bodies further with
 * Behind and the attribute functions. Request reads until the kernel has given a closing status,
 * ReadChanges until nothing more is waiting. The spans that visitors get point into a buffer that
 * the next datagram overwrites, so they must copy what they keep.
 */
#include "platform/network/netlink_socket.h"

#include <linux/netlink.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <vector>

#include "platform/errors/native_error.h"

namespace oxu::platform {
namespace {

// The next datagram of the kernel, however long. Privileged processes can send to the socket too.
Error Receive(int descriptor, int flags, std::vector<std::uint8_t>* datagram) {
  // A port id of 0 is the kernel's. A datagram from any other port is dropped, and the loop takes
  // the next.
  sockaddr_nl sender{};
  do {
    // Peeking with MSG_TRUNC tells the full length and leaves the datagram in the queue, so that
    // the buffer can grow before it is really taken.
    const ssize_t size = RetryInterrupted(
        [&] { return recv(descriptor, nullptr, 0, flags | MSG_PEEK | MSG_TRUNC); });
    if (size < 0) return TranslateErrno(errno);
    // The kernel makes the following ones as long as the room that it is offered.
    datagram->resize(std::max<std::size_t>(size, 32768));
    socklen_t length = sizeof sender;
    const ssize_t received = RetryInterrupted([&] {
      return recvfrom(descriptor, datagram->data(), datagram->size(), flags,
                      reinterpret_cast<sockaddr*>(&sender), &length);
    });
    if (received < 0) return TranslateErrno(errno);
    // A socket taken over by descriptor may answer 0 once its far end is closed. Taken for a
    // datagram, that would keep Request waiting for a status forever.
    if (received == 0) return kInvalidData;
    datagram->resize(received);
  } while (sender.nl_pid != 0);
  return kNoError;
}

// Hands over each message of a datagram until one returns false.
Error ForEachMessage(NetlinkBytes rest,
                     const std::function<bool(const nlmsghdr&, NetlinkBytes body)>& visit) {
  while (const auto header = ReadAs<nlmsghdr>(rest)) {
    // The length includes the header's 16 bytes. A smaller one, such as 0, might never move the
    // loop on.
    if (header->nlmsg_len < sizeof(nlmsghdr) || header->nlmsg_len > rest.size()) {
      return kInvalidData;
    }
    if (!visit(*header, Behind(rest.first(header->nlmsg_len), sizeof(nlmsghdr)))) break;
    rest = Behind(rest, header->nlmsg_len);
  }
  return kNoError;
}

}  // namespace

// Rounds up to a multiple of 4, but not past the end, since the last item may lack its padding: a
// size of 9 skips 12 bytes, or all 9 when there are no more.
NetlinkBytes Behind(NetlinkBytes bytes, std::size_t size) {
  return bytes.subspan(std::min<std::size_t>(NLMSG_ALIGN(size), bytes.size()));
}

// Ends quietly at a malformed attribute, where ForEachMessage reports an error; those before it
// have been visited by then.
void ForEachAttribute(NetlinkBytes attributes,
                      const std::function<void(std::uint16_t, NetlinkBytes)>& visit) {
  while (const auto header = ReadAs<nlattr>(attributes)) {
    if (header->nla_len < sizeof(nlattr) || header->nla_len > attributes.size()) break;
    // The two high bits are flags, for nesting and byte order: 0x8009 is type 9.
    visit(header->nla_type & NLA_TYPE_MASK,
          Behind(attributes.first(header->nla_len), sizeof(nlattr)));
    attributes = Behind(attributes, header->nla_len);
  }
}

// Searching nothing finds nothing, so calls can be nested without checks between them. A value of
// no length can't be told from a missing attribute.
NetlinkBytes FindAttribute(NetlinkBytes attributes, std::uint16_t type) {
  std::optional<NetlinkBytes> found;
  ForEachAttribute(attributes, [&](std::uint16_t candidate, NetlinkBytes value) {
    if (candidate == type && !found) found = value;
  });
  return found.value_or(NetlinkBytes());
}

NetlinkSocket::~NetlinkSocket() {
  if (descriptor_ >= 0) close(descriptor_);
}

// After a failure the descriptor may remain open until the destructor closes it. Binding with a
// port id of 0 lets the kernel choose one.
Error NetlinkSocket::Open(int protocol, std::span<const std::uint32_t> groups) {
  descriptor_ = socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, protocol);
  if (descriptor_ < 0) return TranslateErrno(errno);
  sockaddr_nl own{};
  own.nl_family = AF_NETLINK;
  if (bind(descriptor_, reinterpret_cast<const sockaddr*>(&own), sizeof own) != 0) {
    return TranslateErrno(errno);
  }
  for (const std::uint32_t group : groups) {
    if (setsockopt(descriptor_, SOL_NETLINK, NETLINK_ADD_MEMBERSHIP, &group, sizeof group) != 0) {
      return TranslateErrno(errno);
    }
  }
  return kNoError;
}

Error NetlinkSocket::Request(std::uint16_t type, std::uint16_t flags, NetlinkBytes body,
                             const NetlinkVisitor& visit) {
  nlmsghdr header{};
  header.nlmsg_len = sizeof header + body.size();
  header.nlmsg_type = type;
  // With NLM_F_ACK a request that isn't a dump also ends with a status, which the loop below waits
  // for.
  header.nlmsg_flags = NLM_F_REQUEST | NLM_F_ACK | flags;
  std::vector<std::uint8_t> datagram(header.nlmsg_len);
  std::ranges::copy(body, std::ranges::copy(BytesOf(header), datagram.begin()).out);
  if (RetryInterrupted([&] { return send(descriptor_, datagram.data(), datagram.size(), 0); }) <
      0) {
    return TranslateErrno(errno);
  }

  bool changed = false;
  std::optional<int> status;
  while (!status) {
    if (const Error error = Receive(descriptor_, 0, &datagram)) return error;
    const Error error = ForEachMessage(datagram, [&](const nlmsghdr& message, NetlinkBytes answer) {
      // Only noted: the dump is still read to its end, or the rest would be taken for the answer
      // to the next request.
      changed |= (message.nlmsg_flags & NLM_F_DUMP_INTR) != 0;
      if (message.nlmsg_type == NLMSG_DONE || message.nlmsg_type == NLMSG_ERROR) {
        // Both kinds begin with an int: 0 for success, else a negated errno, which ends the loop.
        status = ReadAs<int>(answer).value_or(0);
      } else if (message.nlmsg_type >= NLMSG_MIN_TYPE) {
        // Lower types are netlink's own control messages, such as NLMSG_NOOP.
        visit(answer);
      }
      return !status;
    });
    if (error) return error;
  }
  // An error goes before kBusy, so that ReadUnchanged doesn't repeat a request that was refused.
  return *status < 0 ? TranslateErrno(-*status) : changed ? kBusy : kNoError;
}

Error NetlinkSocket::ReadChanges(const NetlinkVisitor& visit) {
  std::vector<std::uint8_t> datagram;
  for (;;) {
    const Error error = Receive(descriptor_, MSG_DONTWAIT, &datagram);
    if (error == kSharingViolation) return kNoError;  // there is no more
    if (error) return error;
    const Error malformed = ForEachMessage(datagram, [&](const nlmsghdr&, NetlinkBytes change) {
      visit(change);
      return true;
    });
    if (malformed) return malformed;
  }
}

void NetlinkSocket::Drain() {
  // Bounded, so that a flood doesn't keep the caller here. ENOBUFS only says that some were lost.
  for (int count = 0; count < 4096; ++count) {
    // Reading with no room discards the whole datagram, however long it is.
    if (recv(descriptor_, nullptr, 0, MSG_DONTWAIT) < 0 && errno != ENOBUFS) return;
  }
}

}  // namespace oxu::platform
