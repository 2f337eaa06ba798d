// The DNS servers that the system is set up with.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "platform/errors/error.h"

namespace oxu::platform {

inline constexpr std::u16string_view kResolverConfiguration = u"/etc/resolv.conf";

// The IPv4 addresses of the file's "nameserver" lines, in their order and in network byte order.
// Where it names none at all, or is missing, this machine's own server is meant.
Error ReadNameServers(std::u16string_view path, std::vector<std::uint32_t>* addresses);

}  // namespace oxu::platform
