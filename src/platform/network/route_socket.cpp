/*
 * Exchanges netlink messages with the kernel and walks through their padded, nested parts. After a
 * successful Open, Dump sends one request and takes datagrams from Receive until a closing
 * message, handing on the bodies between. Behind and FindAttribute narrow a view of the same bytes
 * without copying, so a visitor must copy what it wants to keep.
 */
#include "platform/network/route_socket.h"

#include <linux/rtnetlink.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <vector>

#include "platform/errors/native_error.h"

namespace oxu::platform {
namespace {

// The next datagram of the kernel, however long. Privileged processes can send to the socket too.
Error Receive(int descriptor, std::vector<std::uint8_t>* datagram) {
  sockaddr_nl sender{};
  // The kernel's port ID is 0; a datagram from another sender is passed over and the next one
  // awaited.
  do {
    // Peeking into no room leaves the datagram queued, and MSG_TRUNC makes the result its full
    // length.
    const ssize_t size =
        RetryInterrupted([&] { return recv(descriptor, nullptr, 0, MSG_PEEK | MSG_TRUNC); });
    if (size < 0) return TranslateErrno(errno);
    // The kernel makes the following ones as long as the room that it is offered.
    datagram->resize(std::max<std::size_t>(size, 32768));
    socklen_t length = sizeof sender;
    const ssize_t received = RetryInterrupted([&] {
      return recvfrom(descriptor, datagram->data(), datagram->size(), 0,
                      reinterpret_cast<sockaddr*>(&sender), &length);
    });
    if (received < 0) return TranslateErrno(errno);
    datagram->resize(received);
  } while (sender.nl_pid != 0);
  return kNoError;
}

}  // namespace

RouteBytes Behind(RouteBytes bytes, std::size_t size) {
  // The last part may lack its padding: a size of 7 rounds up to 8, and in a view of 7 bytes the
  // minimum then gives an empty rest instead of a start beyond the end.
  return bytes.subspan(std::min<std::size_t>(NLMSG_ALIGN(size), bytes.size()));
}

RouteBytes FindAttribute(RouteBytes attributes, std::uint16_t type) {
  while (const auto header = ReadAs<rtattr>(attributes)) {
    // A length below the header's own could keep the loop in place, and one beyond the end would
    // lead outside the view.
    if (header->rta_len < sizeof(rtattr) || header->rta_len > attributes.size()) break;
    // The upper bits of the type are flags for nesting and byte order.
    if ((header->rta_type & NLA_TYPE_MASK) == type) {
      return Behind(attributes.first(header->rta_len), sizeof(rtattr));
    }
    attributes = Behind(attributes, header->rta_len);
  }
  return {};
}

RouteSocket::~RouteSocket() {
  if (descriptor_ >= 0) close(descriptor_);
}

Error RouteSocket::Open(std::uint32_t groups) {
  descriptor_ = socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_ROUTE);
  if (descriptor_ < 0) return TranslateErrno(errno);
  sockaddr_nl own{};
  own.nl_family = AF_NETLINK;
  own.nl_groups = groups;
  // After a failure the descriptor stays set, and the destructor closes it.
  if (bind(descriptor_, reinterpret_cast<const sockaddr*>(&own), sizeof own) != 0) {
    return TranslateErrno(errno);
  }
  return kNoError;
}

Error RouteSocket::Dump(std::uint16_t table, const std::function<void(RouteBytes)>& visit) {
  struct {
    nlmsghdr header;
    ifinfomsg everything;  // the longest of the filters, all of which pass everything when zero
  } request{};
  request.header.nlmsg_len = sizeof request;
  request.header.nlmsg_type = table;
  request.header.nlmsg_flags = NLM_F_REQUEST | NLM_F_DUMP;
  if (RetryInterrupted([&] { return send(descriptor_, &request, sizeof request, 0); }) < 0) {
    return TranslateErrno(errno);
  }

  bool interrupted = false;
  std::vector<std::uint8_t> datagram;
  for (;;) {
    if (const Error error = Receive(descriptor_, &datagram)) return error;
    RouteBytes rest = datagram;
    while (const auto header = ReadAs<nlmsghdr>(rest)) {
      if (header->nlmsg_len < sizeof(nlmsghdr) || header->nlmsg_len > rest.size()) {
        return kInvalidData;
      }
      const RouteBytes body = Behind(rest.first(header->nlmsg_len), sizeof(nlmsghdr));
      // Any part of the dump may carry the flag, so it is collected until the end.
      interrupted |= (header->nlmsg_flags & NLM_F_DUMP_INTR) != 0;
      if (header->nlmsg_type == NLMSG_DONE || header->nlmsg_type == NLMSG_ERROR) {
        // Both closing messages begin with a number that is negative for an error: -13 is EACCES.
        // Such an error goes before kBusy.
        const int status = ReadAs<int>(body).value_or(0);
        return status < 0 ? TranslateErrno(-status) : interrupted ? kBusy : kNoError;
      }
      if (header->nlmsg_type >= NLMSG_MIN_TYPE) visit(body);
      rest = Behind(rest, header->nlmsg_len);
    }
  }
}

void RouteSocket::Drain() {
  // Bounded, so that a flood doesn't keep the caller here. ENOBUFS only says that some were lost.
  for (int count = 0; count < 4096; ++count) {
    // Receiving into no room still takes the whole datagram off the queue.
    if (recv(descriptor_, nullptr, 0, MSG_DONTWAIT) < 0 && errno != ENOBUFS) return;
  }
}

}  // namespace oxu::platform
