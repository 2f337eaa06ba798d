// The kernel's tables of links, addresses and routes (rtnetlink), for the sources of this folder.
//
// A socket belongs to the network namespace of the thread that opens it.
#pragma once

#include <cstdint>
#include <cstring>
#include <functional>
#include <optional>
#include <span>

#include "platform/errors/error.h"

namespace oxu::platform {

using RouteBytes = std::span<const std::uint8_t>;

// What the bytes begin with; none when they are too few.
template <class T>
std::optional<T> ReadAs(RouteBytes bytes) {
  if (bytes.size() < sizeof(T)) return std::nullopt;
  T value;
  std::memcpy(&value, bytes.data(), sizeof(T));
  return value;
}

// What follows a header of `size` bytes and its padding.
RouteBytes Behind(RouteBytes bytes, std::size_t size);

// The value of the first attribute of a type; empty when there is none.
RouteBytes FindAttribute(RouteBytes attributes, std::uint16_t type);

class RouteSocket {
 public:
  RouteSocket() = default;
  RouteSocket(const RouteSocket&) = delete;
  RouteSocket& operator=(const RouteSocket&) = delete;
  ~RouteSocket();

  // Once. `groups` (RTMGRP_...) are the changes that the kernel is to tell of.
  Error Open(std::uint32_t groups = 0);

  // Hands over the body of each entry of a table (RTM_GET...). kBusy when the table changed
  // meanwhile, so that entries may be missing or have come twice.
  Error Dump(std::uint16_t table, const std::function<void(RouteBytes)>& visit);

  // Drops what has arrived, without waiting.
  void Drain();

  int descriptor() const { return descriptor_; }

 private:
  int descriptor_ = -1;
};

}  // namespace oxu::platform
