/*
 * Writes wireless records and their parts to trace lines. The small wrapper types choose the
 * format of a status, a name or an address, and the operators for whole records are put together
 * from them. Those for the API's own records stand in the wlan_api namespace, where lookup by
 * argument type finds them.
 */
#include "network_services/wlan/wlan_text.h"

#include "network_services/wlan/wlan_records.h"

namespace network_services {

using namespace oxu;

TraceStream& operator<<(TraceStream& line, WlanStatusText text) {
  // Each bit is tested by itself, so several words can follow the number, each with a space after
  // it; 0 gives "0()". The conditionals need their parentheses because << binds more tightly than
  // ?:.
  return line << text.status << '(' << (text.status & kWlanDisconnected ? "Disconnected " : "")
              << (text.status & kWlanConnected ? "Connected " : "")
              << (text.status & kWlanRoamingFlag ? "RoamingFlag " : "") << ')';
}

TraceStream& operator<<(TraceStream& line, SsidText text) {
  // Unsigned, so that an octet such as 0xE9 stays 233 for the comparison and for Hex; a signed
  // char would make it negative.
  for (const unsigned char octet : text.ssid) {
    if (octet < 0x20 || octet > 0x7E) {
      line << "\\x" << Hex(octet, 2);
    } else {
      // A backslash is doubled to keep the text unambiguous: the octet 0x07 gives \x07, while a
      // name that really contains those four characters gives \\x07.
      line << (octet == '\\' ? "\\" : "") << static_cast<char>(octet);
    }
  }
  return line;
}

TraceStream& operator<<(TraceStream& line, const BssidText& text) {
  const char* separator = "";
  // The exchange yields the empty string once and a colon from then on, so 0x02 and 0x10 become
  // 02:10 with no colon at either end.
  for (const std::uint8_t byte : text.bssid) line << std::exchange(separator, ":") << Hex(byte, 2);
  return line;
}

TraceStream& operator<<(TraceStream& line, const WlanNetwork& network) {
  // Goes through SsidOf, which keeps to the octets that count and to the field's size.
  return line << "{ adapterId " << network.adapterId << ";  connectionStatus "
              << WlanStatusText{network.connectionStatus} << " ssid '" << SsidText{SsidOf(network)}
              << "'} ";
}

TraceStream& operator<<(TraceStream& line, const vector_t<WlanNetwork>& networks) {
  line << '[';
  // An empty list gives "[]".
  for (const WlanNetwork& network : networks) line << network << ' ';
  return line << ']';
}

namespace wlan_api {

TraceStream& operator<<(TraceStream& line, const AvailableNetwork& network) {
  // The unary plus turns an enumeration into an integer, so its number is written and a value
  // without a name still shows.
  return line << "WLAN_AVAILABLE_NETWORK: profile:" << network.profileName
              << ", ssid:" << SsidText{network.ssid} << ", bsstype:" << +network.bssType
              << ", bssid count:" << network.bssidCount << ", auth:" << +network.authentication
              << ", cipher:" << +network.cipher << ", flags:" << network.flags;
}

TraceStream& operator<<(TraceStream& line, const Notification& notification) {
  // The position is the code: 0 is "start", 10 "connection_complete" and 21 "disconnected". An
  // entry put in or left out would shift all the names after it.
  constexpr const char* kCodeNames[] = {"start",
                                        "autoconf_enabled",
                                        "autoconf_disabled",
                                        "background_scan_enabled",
                                        "background_scan_disabled",
                                        "bss_type_change",
                                        "power_setting_change",
                                        "scan_complete",
                                        "scan_fail",
                                        "connection_start",
                                        "connection_complete",
                                        "connection_attempt_fail",
                                        "filter_list_change",
                                        "interface_arrival",
                                        "interface_removal",
                                        "profile_change",
                                        "profile_name_change",
                                        "profiles_exhausted",
                                        "network_not_available",
                                        "network_available",
                                        "disconnecting",
                                        "disconnected",
                                        "adhoc_network_state_change"};
  line << "WLAN_NOTIFICATION_DATA: source:" << notification.source << ", code:" << notification.code
       << '(';
  // The last name belongs to code 22. Larger codes leave the parentheses empty, and the number
  // before them still tells which it was.
  if (notification.code < std::size(kCodeNames)) {
    line << "wlan_notification_acm_" << kCodeNames[notification.code];
  }
  return line << "), iface:" << notification.adapter << ", size:" << notification.size;
}

}  // namespace wlan_api
}  // namespace network_services
