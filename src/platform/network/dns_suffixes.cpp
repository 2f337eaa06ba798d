#include "platform/network/dns_suffixes.h"

#include <resolv.h>

namespace oxu::platform {
namespace {

constexpr std::uint32_t kWholeMachine = 0;  // in place of the number of an interface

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
  if (answer && !answer->parts.empty()) domains_ = answer->parts[0];
  machine_ = answer ? Find(kWholeMachine) : FirstSearchDomain();
}

std::string DnsSuffixes::Find(std::uint32_t interface) const {
  // The number of the interface, the domain, and whether it only says whom to ask for its names.
  for (const BusValue& domain : domains_.parts) {
    if (domain.parts.size() == 3 && domain.parts[0].number == interface &&
        domain.parts[2].number == 0) {
      return domain.parts[1].text;
    }
  }
  return {};
}

std::string DnsSuffixes::Of(const Adapter& adapter) const {
  const std::string own = Find(adapter.index);
  const bool leads_out = adapter.ipv4.has_default_route || adapter.ipv6.has_default_route;
  return own.empty() && leads_out ? machine_ : own;
}

}  // namespace oxu::platform
