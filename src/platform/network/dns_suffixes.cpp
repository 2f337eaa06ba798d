#include "platform/network/dns_suffixes.h"

#include <resolv.h>

namespace oxu::platform {
namespace {

// The first domain that the C library would search.
std::string FirstSearchDomain() {
  struct __res_state state {};
  if (res_ninit(&state) != 0) return {};
  const std::string domain = state.dnsrch[0] ? state.dnsrch[0] : "";
  res_nclose(&state);
  return domain == "." ? std::string() : domain;
}

}  // namespace

DnsSuffixes::DnsSuffixes() {
  const auto answer = SystemBus().Call(
      {"org.freedesktop.resolve1", "/org/freedesktop/resolve1", "org.freedesktop.DBus.Properties"},
      "Get", {"org.freedesktop.resolve1.Manager", "Domains"});
  if (answer && !answer->parts.empty()) {
    domains_ = answer->parts[0];
  } else {
    machine_ = FirstSearchDomain();
  }
}

std::string DnsSuffixes::Of(const Adapter& adapter) const {
  // The number of the interface, the domain, and whether it only says whom to ask for its names.
  for (const BusValue& domain : domains_.parts) {
    if (domain.parts.size() == 3 && domain.parts[0].number == adapter.index &&
        domain.parts[2].number == 0) {
      return domain.parts[1].text;
    }
  }
  return adapter.ipv4.has_default_route || adapter.ipv6.has_default_route ? machine_
                                                                          : std::string();
}

}  // namespace oxu::platform
