// The hosts that are reached without a proxy.
#pragma once

#include <string_view>

namespace network_services {

// The list is "*" for all hosts, or entries with commas or blanks between them. A name stands for
// itself and all below it, in any case; an address for itself, or with "/bits" for its network.
// An IPv6 host has its brackets.
bool MatchesNoProxy(std::string_view list, std::string_view host);

}  // namespace network_services
