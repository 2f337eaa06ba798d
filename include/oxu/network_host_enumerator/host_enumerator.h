// Finding the hosts of the local network. The enumerator runs in another process: this module has
// only the proxies and stubs of its interfaces, and the descriptors of its records.
#pragma once

#include <array>
#include <cstdint>

#include <oxu/runtime/object.h>
#include <oxu/runtime/value/range.h>
#include <oxu/serialization/address_records.h>

namespace network_host_enumerator {

struct IpHostInfo {
  std::uint32_t hostState = 0;
  oxu::ip_t hostAddress;
  std::uint32_t macLength = 0;  // as the peer says: it may be more than `mac` has
  std::array<std::uint8_t, 8> mac = {};
  std::uint32_t osFamily = 0;
  std::uint32_t hostType = 0;
  oxu::string_t hostName;
  oxu::string_t hostVendor;
  oxu::datetime_t lastOnlineDate;
  oxu::vector_t<std::uint8_t> dhcpOptions;
  oxu::string_t hostModel;
};
OXU_RECORD(IpHostInfo, 0x88D54D9D, hostState, hostAddress, macLength, mac, osFamily, hostType,
           hostName, hostVendor, lastOnlineDate, dhcpOptions, hostModel);

struct IpHostInfo2 : IpHostInfo {
  std::uint8_t hostAddressDetectionSource = 0;
  std::uint8_t osFamilyDetectionSource = 0;
  std::uint8_t hostTypeDetectionSource = 0;
  std::uint8_t hostNameDetectionSource = 0;
  std::uint8_t hostVendorDetectionSource = 0;
  std::uint8_t hostModelDetectionSource = 0;
  std::uint8_t macAddressDetectionSource = 0;
};
OXU_RECORD(IpHostInfo2, 0x94E384B9, hostAddressDetectionSource, osFamilyDetectionSource,
           hostTypeDetectionSource, hostNameDetectionSource, hostVendorDetectionSource,
           hostModelDetectionSource, macAddressDetectionSource);

struct HostEnumeratorSettings {
  std::uint32_t extendedHostTypeSupportFlags = 0;
};
OXU_RECORD(HostEnumeratorSettings, 0x7BA567BB, extendedHostTypeSupportFlags);

struct HostEnumeratorVersionInfo {
  std::uint64_t versionId = 0;
};
OXU_RECORD(HostEnumeratorVersionInfo, 0x47FB419D, versionId);

// Each family comes twice: for IpHostInfo, and with "Ex" for IpHostInfo2.

template <oxu::iid_t InterfaceId, class Info>
struct IEnumerationCallbackOf : oxu::Interface<InterfaceId> {
  using HostInfo = Info;
  virtual oxu::result_t OnHost(std::uint32_t event, const Info& host) = 0;
};
using IHostEnumerationCallback = IEnumerationCallbackOf<0x5A999A9E, IpHostInfo>;
using IHostEnumerationExCallback = IEnumerationCallbackOf<0x47CD6F2B, IpHostInfo2>;

template <oxu::iid_t InterfaceId>
struct IEnumerationControlOf : oxu::Interface<InterfaceId> {
  virtual oxu::result_t Wait() = 0;
  virtual oxu::result_t WaitFor(std::uint32_t milliseconds) = 0;
  virtual oxu::result_t Cancel() = 0;
  virtual oxu::result_t Reserved() = 0;
};
using IHostEnumerationControl = IEnumerationControlOf<0x275CAE35>;
using IHostEnumerationExControl = IEnumerationControlOf<0x7339EF0F>;

template <oxu::iid_t InterfaceId, class Callback, class Control>
struct IEnumeratorOf : oxu::Interface<InterfaceId> {
  virtual oxu::result_t EnumerateNetwork(const oxu::ipv4_t& address, std::uint32_t mask,
                                         std::uint32_t options, Callback* callback,
                                         Control** control) = 0;
  // The enumerator is given what the list holds.
  virtual oxu::result_t GetHosts(oxu::vector_t<typename Callback::HostInfo>* hosts) = 0;
  virtual oxu::result_t EnumerateAddresses(oxu::range_t<const oxu::ipv4_t*> addresses,
                                           std::uint32_t options, Callback* callback,
                                           Control** control) = 0;
  virtual oxu::result_t Start() = 0;
  virtual oxu::result_t Stop() = 0;
};
using IHostEnumerator =
    IEnumeratorOf<0x52BC8B9A, IHostEnumerationCallback, IHostEnumerationControl>;
using IHostEnumeratorEx =
    IEnumeratorOf<0x94E384B9, IHostEnumerationExCallback, IHostEnumerationExControl>;

template <oxu::iid_t InterfaceId, class Info>
struct IHostInfoSinkOf : oxu::Interface<InterfaceId> {
  virtual oxu::result_t OnHostInfo(const Info& host) = 0;
};
using IHostInfoSinkA = IHostInfoSinkOf<0xBDDD88D8, IpHostInfo>;
using IHostInfoSinkB = IHostInfoSinkOf<0x504B5B31, IpHostInfo>;
using IHostInfoExSink = IHostInfoSinkOf<0x690A7E3C, IpHostInfo2>;

template <oxu::iid_t InterfaceId, class Sink>
struct IHostInfoSubscriptionOf : oxu::Interface<InterfaceId> {
  virtual oxu::result_t Subscribe(Sink* sink) = 0;
  virtual oxu::result_t Unsubscribe(Sink* sink) = 0;
  virtual oxu::result_t UnsubscribeAndWait(Sink* sink) = 0;
};
using IHostInfoSubscriptionA = IHostInfoSubscriptionOf<0x3FA10BD0, IHostInfoSinkA>;
using IHostInfoSubscriptionB = IHostInfoSubscriptionOf<0x6AC06529, IHostInfoSinkB>;
using IHostInfoExSubscription = IHostInfoSubscriptionOf<0xE1621A6D, IHostInfoExSink>;

struct IHostEnumeratorVersion : oxu::Interface<0x8A291E40> {
  // Takes the caller's version and answers the enumerator's.
  virtual oxu::result_t ExchangeVersion(HostEnumeratorVersionInfo* version) = 0;
};

// What the enumerator stores.

struct IpHostInfoInternal : IpHostInfo2 {};
OXU_RECORD(IpHostInfoInternal, 0xA0B9BC03);

struct IpHostInfoCacheV1 {
  oxu::vector_t<IpHostInfo> cache;
};
OXU_RECORD(IpHostInfoCacheV1, 0xB876C23A, cache);

struct IpHostInfoCacheV2 {
  oxu::vector_t<IpHostInfoInternal> cache;
};
OXU_RECORD(IpHostInfoCacheV2, 0x6DC81F0A, cache);

struct NetworkInfoInternal {
  oxu::mac48_address_t gatewayMacAddress;
  oxu::ip_t gatewayIpAddress;
  oxu::ip_t networkMask;
  oxu::ip_t adapterAddress;
};
OXU_RECORD(NetworkInfoInternal, 0xC99F9D0D, gatewayMacAddress, gatewayIpAddress, networkMask,
           adapterAddress);

struct NetworkInfo {
  oxu::vector_t<NetworkInfoInternal> networkInfo;
};
OXU_RECORD(NetworkInfo, 0x21CCFB32, networkInfo);

}  // namespace network_host_enumerator
