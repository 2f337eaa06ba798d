// The domain in which the names of an adapter's network are looked up.
#pragma once

#include <string>

#include "platform/network/adapters.h"
#include "platform/system_bus/system_bus.h"

namespace oxu::platform {

// As they are when it is made: those that systemd-resolved has for each adapter. Where it doesn't
// run, the resolver's configuration has one for the machine, which counts for the adapters that
// have a default route.
class DnsSuffixes {
 public:
  DnsSuffixes();

  // Empty when there is none.
  std::string Of(const Adapter& adapter) const;

 private:
  std::string Find(std::uint32_t interface) const;

  BusValue domains_;
  std::string machine_;
};

}  // namespace oxu::platform
