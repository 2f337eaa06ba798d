// Whether the machine is connected, and telling of changes.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/value/record.h>

namespace network_services {

// Answers the interfaces of this file, INetworkCategoryProvider and INetworkCategorySetter. Needs
// INetworkCategoryEvents, which it tells of categories.
inline constexpr oxu::DirectClass CLSID_NetworkInfoProvider{0x618FA0F7};

// Local: an adapter other than loopback is up and has an address. Internet: it has a default route
// too, unless NetworkManager checks where that leads and has found something else there, such as a
// log-in page. The module itself sends nothing to find out.
enum NetworkStatusFlags : std::uint32_t { kConnectedLocal = 1, kConnectedInternet = 2 };

struct NetworkStatus {
  std::uint32_t status = 0;  // NetworkStatusFlags; none of them without any network
};
OXU_RECORD(NetworkStatus, 0x183B3B15, status);

struct INetworkStatus : oxu::Interface<0xF36907D8> {
  // Waits for 30 s at most.
  virtual oxu::result_t GetNetworkStatus(NetworkStatus* status) = 0;
};

struct INetworkStatusWithTimeout : oxu::Interface<0x922E8DEC> {
  // eNotReady when the status isn't known within the time.
  virtual oxu::result_t GetNetworkStatus(NetworkStatus* status, std::uint32_t timeout_ms) = 0;
};

struct INetworkStatusEvents : oxu::Interface<0x721159E6> {
  // On a thread of the provider, which holds no lock and ignores the result.
  virtual oxu::result_t OnNetworkStatusChanged(const NetworkStatus& status) = 0;
};

struct INetworkInfoProvider : oxu::Interface<0x73077B81> {
  // Keeps a reference. Who subscribes twice is called twice.
  virtual oxu::result_t Subscribe(INetworkStatusEvents* subscriber) = 0;
  // eNotFound for one that isn't subscribed. A notification under way may still arrive.
  virtual oxu::result_t Unsubscribe(INetworkStatusEvents* subscriber) = 0;
};

}  // namespace network_services
