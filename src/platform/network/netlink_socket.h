// Asking the kernel about its networks over netlink: links, addresses and routes (rtnetlink), and
// wireless devices (nl80211). For the sources of this folder.
//
// A socket belongs to the network namespace of the thread that opens it.
#pragma once

#include <cstdint>
#include <cstring>
#include <functional>
#include <initializer_list>
#include <optional>
#include <span>
#include <utility>

#include "platform/errors/error.h"
#include "platform/threads/thread.h"

namespace oxu::platform {

using NetlinkBytes = std::span<const std::uint8_t>;

// What the bytes begin with; none when they are too few.
template <class T>
std::optional<T> ReadAs(NetlinkBytes bytes) {
  if (bytes.size() < sizeof(T)) return std::nullopt;
  T value;
  std::memcpy(&value, bytes.data(), sizeof(T));
  return value;
}

template <class T>
NetlinkBytes BytesOf(const T& value) {
  return {reinterpret_cast<const std::uint8_t*>(&value), sizeof value};
}

// What follows a header of `size` bytes and its padding.
NetlinkBytes Behind(NetlinkBytes bytes, std::size_t size);

using NetlinkAttributes = std::initializer_list<std::pair<std::uint16_t, NetlinkBytes>>;
using NetlinkVisitor = std::function<void(NetlinkBytes)>;

void ForEachAttribute(NetlinkBytes attributes,
                      const std::function<void(std::uint16_t type, NetlinkBytes value)>& visit);

// The value of the first attribute of a type; empty when there is none.
NetlinkBytes FindAttribute(NetlinkBytes attributes, std::uint16_t type);

class NetlinkSocket {
 public:
  NetlinkSocket() = default;
  // Takes over a socket whose far end answers like the kernel.
  explicit NetlinkSocket(int descriptor) : descriptor_(descriptor) {}
  NetlinkSocket(NetlinkSocket&& other) noexcept
      : descriptor_(std::exchange(other.descriptor_, -1)) {}
  NetlinkSocket& operator=(NetlinkSocket&& other) noexcept {
    std::swap(descriptor_, other.descriptor_);
    return *this;
  }
  ~NetlinkSocket();

  // Once. The groups are the changes that the kernel is to tell of.
  Error Open(int protocol, std::span<const std::uint32_t> groups = {});

  // Sends a request and hands over the body of each message that answers it. For a whole table
  // (NLM_F_DUMP in `flags`), kBusy says that it changed meanwhile, so that entries may be missing
  // or have come twice.
  Error Request(std::uint16_t type, std::uint16_t flags, NetlinkBytes body,
                const NetlinkVisitor& visit);

  // Hands over what the kernel has told of changes, without waiting for more. Fails once when some
  // of it was lost.
  Error ReadChanges(const NetlinkVisitor& visit);
  // Drops it.
  void Drain();

  int descriptor() const { return descriptor_; }

 private:
  int descriptor_ = -1;
};

// Repeats a reading that answers kBusy, for two seconds: the kernel itself goes on changing many new
// addresses for a while.
template <class Reading>
Error ReadUnchanged(Reading read) {
  constexpr std::uint32_t kLongestPause = 1024;
  Error error = read();
  for (std::uint32_t pause = 1; error == kBusy && pause <= kLongestPause; pause *= 2) {
    SleepFor(pause);
    error = read();
  }
  return error;
}

}  // namespace oxu::platform
