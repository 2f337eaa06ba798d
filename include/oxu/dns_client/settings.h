// The settings of the DNS client, and the records of its statistics.
#pragma once

#include <cstdint>

#include <oxu/runtime/value/record.h>

namespace dns_client {

// A server for times when the system's own give false answers or none.
struct DnsServerInfo {
  oxu::string_t dnsAddress;  // an "https://" URL, or an IPv4 address with or without a port
  std::uint32_t dnsServerType = 0;
  oxu::vector_t<oxu::string_t> localeFilter;
  oxu::vector_t<oxu::string_t> geoRegionFilter;

  bool operator==(const DnsServerInfo&) const = default;
};
OXU_RECORD(DnsServerInfo, 0xB6F1D1CC, dnsAddress, dnsServerType, localeFilter, geoRegionFilter);

struct DnsRecord {
  oxu::string_t hostName;
  oxu::vector_t<oxu::string_t> ipList;

  bool operator==(const DnsRecord&) const = default;
};
OXU_RECORD(DnsRecord, 0x706AFA77, hostName, ipList);

enum IpUsageFlags : std::uint8_t { kUseIpv4 = 1, kUseIpv6 = 2, kUseBothFamilies = 3 };

// Which addresses of a host are handed out. Its name is compared without regard to case.
struct HostIpUsage {
  oxu::string_t host;
  std::uint8_t ipUsageFlagsInNormalMode = kUseBothFamilies;
  std::uint8_t ipUsageFlagsInBlockingMode = kUseBothFamilies;

  bool operator==(const HostIpUsage&) const = default;
};
OXU_RECORD(HostIpUsage, 0x69D34A4D, host, ipUsageFlagsInNormalMode, ipUsageFlagsInBlockingMode);

// DNS counts as blocked when the system's servers resolve `hostName` to no address of the white
// list. Filters, server types, strategies and the extended white list are only carried.
struct HostResolverConfigSettings {
  oxu::string_t version;
  oxu::vector_t<DnsServerInfo> dnsServerInfo;
  oxu::string_t hostName;
  oxu::vector_t<oxu::string_t> ipWhiteList;
  oxu::vector_t<oxu::string_t> localeFilter;
  oxu::vector_t<oxu::string_t> userGeoRegionToProcess;
  oxu::vector_t<DnsRecord> staticDnsResolveTable;
  std::uint32_t staticDnsResolveTableRecordsTtl = 60;  // seconds
  oxu::vector_t<DnsRecord> extendedWhiteList;
  oxu::vector_t<HostIpUsage> hostIpUsage;

  bool operator==(const HostResolverConfigSettings&) const = default;
};
OXU_RECORD(HostResolverConfigSettings, 0x9D18AB5F, version, dnsServerInfo, hostName, ipWhiteList,
           localeFilter, userGeoRegionToProcess, staticDnsResolveTable,
           staticDnsResolveTableRecordsTtl, extendedWhiteList, hostIpUsage);

struct ConstructParameters {
  oxu::string_t whiteListedIpForCheckBlocking;  // one more address of the white list
  oxu::optional_t<HostResolverConfigSettings> configSettings;
  std::uint32_t networkConnectionStatusUsageStrategy = 0;
  bool enableDnsBlockingCheck = true;  // it needs `configSettings` too, as does the static table
  std::uint32_t antiblockingStrategy = 0;

  bool operator==(const ConstructParameters&) const = default;
};
OXU_RECORD(ConstructParameters, 0x5B2321A3, whiteListedIpForCheckBlocking, configSettings,
           networkConnectionStatusUsageStrategy, enableDnsBlockingCheck, antiblockingStrategy);

struct DnsBlockingStatistics {
  oxu::string_t domain;
  oxu::string_t serverIp;
  std::uint32_t timeout = 0;
  std::uint8_t state = 0;
  std::uint32_t status = 0;
};
OXU_RECORD(DnsBlockingStatistics, 0xD71B9A6A, domain, serverIp, timeout, state, status);

struct DnsResolvingCounter {
  oxu::string_t domain;
  oxu::string_t ip;
  std::uint32_t number = 0;
};
OXU_RECORD(DnsResolvingCounter, 0x2AE4B663, domain, ip, number);

}  // namespace dns_client
