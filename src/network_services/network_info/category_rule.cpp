#include "network_services/network_info/category_rule.h"

#include "platform/key_tree/key_tree.h"
#include "platform/network/network_capabilities.h"

namespace network_services {

using namespace oxu;
using namespace oxu::platform;

namespace {

// sOk for a home, sFalse for another place.
result_t IsNetworkHome(TracerRef tracer, const guid_t& id) {
  if (!network_capabilities.home_groups) return sOk;
  Key key;
  Error error =
      Key(KeyRoot::kLocalMachine)
          .Open(u"SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\HomeGroup\\NetworkLocations",
                kKeyQueryValue, &key);
  if (error) return error == kFileNotFound ? sOk : Win32ErrorToResult(error);
  Trace(tracer, kTraceInfo)
      << "IsNetworkHome: registry path ..\\HomeGroup\\NetworkLocations founded";

  error = key.Open(u"Home", kKeyQueryValue, &key);
  if (error) return Win32ErrorToResult(error);
  KeyValue value;
  error = key.GetValue(text::ToWide(string_t("{").append(FormatGuid(id)).append("}")), &value);
  return error == kFileNotFound ? sFalse : Win32ErrorToResult(error);
}

const char* NameOf(NetworkTrust trust) {
  switch (trust) {
    case NetworkTrust::kPublic:
      return "NLM_NETWORK_CATEGORY_PUBLIC";
    case NetworkTrust::kPrivate:
      return "NLM_NETWORK_CATEGORY_PRIVATE";
    case NetworkTrust::kDomainAuthenticated:
      return "NLM_NETWORK_CATEGORY_DOMAIN_AUTHENTICATED";
    default:
      return "UNKNOWN_NLM_CATEGORY";
  }
}

}  // namespace

result_t GetCategory(TracerRef tracer, const Network& network, NetworkCategory* category) {
  Trace(tracer, kTraceInfo) << "GetCategory: nlmNetworkCategory = "
                            << static_cast<std::uint32_t>(network.category) << " ("
                            << NameOf(network.category) << ")";
  if (network.category != NetworkTrust::kPrivate) {
    *category = network.category == NetworkTrust::kPublic ? NetworkCategory::kPublic
                : network.category == NetworkTrust::kDomainAuthenticated
                    ? NetworkCategory::kWork
                    : NetworkCategory::kUnknown;
    return sOk;
  }
  const result_t home = IsNetworkHome(tracer, network.id);
  if (Failed(home)) {
    Trace(tracer, kTraceError) << "Cannot get network category: " << home;
    return home;
  }
  *category = home == sOk ? NetworkCategory::kPrivate : NetworkCategory::kWork;
  return sOk;
}

NetworkTrust ToNetworkTrust(NetworkCategory category) {
  switch (category) {
    case NetworkCategory::kPublic:
      return NetworkTrust::kPublic;
    case NetworkCategory::kPrivate:
      return NetworkTrust::kPrivate;
    case NetworkCategory::kWork:
      return NetworkTrust::kDomainAuthenticated;
    default:
      return NetworkTrust::kUnknown;
  }
}

TraceStream& operator<<(TraceStream& line, NetworkCategory category) {
  constexpr const char* kNames[] = {"Unknown", "Public", "Private", "Work"};
  const auto number = static_cast<std::uint32_t>(category);
  return line << number << '(' << (number < std::size(kNames) ? kNames[number] : "") << ')';
}

}  // namespace network_services
