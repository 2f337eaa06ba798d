// The 16 bytes by which categories and wireless records name an adapter or a network.
#pragma once

#include <algorithm>

#include <oxu/runtime/value/guid.h>

namespace network_services {

// Ids come in two layouts: in the order of their text, like every guid_t, and in "memory layout",
// with the bytes of the first three fields reversed. This turns either into the other.
constexpr oxu::guid_t SwapIdLayout(oxu::guid_t id) {
  std::reverse(id.bytes.begin(), id.bytes.begin() + 4);
  std::swap(id.bytes[4], id.bytes[5]);
  std::swap(id.bytes[6], id.bytes[7]);
  return id;
}

}  // namespace network_services
