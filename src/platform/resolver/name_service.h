// Names and addresses as the system resolves them: by its hosts file, DNS and whatever else it is
// set up with. Both calls block until it has answered or given up; neither can be cancelled.
#pragma once

#include <string>
#include <vector>

#include <oxu/runtime/value/ip_address.h>

#include "platform/errors/error.h"

namespace oxu::platform {

inline constexpr Error kNameTryAgain{11002};    // no server has answered
inline constexpr Error kNameNoRecovery{11003};  // none will
inline constexpr Error kNameNoData{11004};      // the answer is that there is nothing

// Appends the addresses of one family, as texts; a link-local one has its scope: "fe80::1%2".
Error LookUpAddresses(const std::string& name, IpFamily family,
                      std::vector<std::string>* addresses);

// Appends the address's name, and then its aliases.
Error LookUpNames(const ip_t& address, std::vector<std::string>* names);

}  // namespace oxu::platform
