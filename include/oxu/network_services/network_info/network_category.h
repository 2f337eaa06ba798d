// How far the networks that the machine is connected to are trusted.
//
// Each connected adapter is a network, which has the name of its interface: "eth0". What the host
// says of it holds. Else its zone in firewalld or NetworkManager decides: "home", "internal" and
// "trusted" are private, "work" is work, and all others are public, as are networks without one.
#pragma once

#include <cstdint>

#include <oxu/network_services/network_info/adapter_id.h>
#include <oxu/runtime/class_id.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/value/record.h>

namespace network_services {

// Passes what its INetworkCategoryEvents is told on to those who have subscribed with its
// INetworkCategoryEventsSubscription.
inline constexpr oxu::DirectClass CLSID_NetworkCategoryEventsDispatcher{0x665A8512};

enum class NetworkCategory : std::uint32_t { kUnknown = 0, kPublic = 1, kPrivate = 2, kWork = 3 };

struct NetworkCategoryChange {
  oxu::guid_t adapterId;  // both in memory layout
  oxu::guid_t networkId;
  NetworkCategory category = NetworkCategory::kUnknown;
};
using NetworkCategoryStatus = NetworkCategoryChange;  // as peers know it
OXU_RECORD(NetworkCategoryStatus, 0xC22DB0CD, adapterId, networkId, category);

struct INetworkCategoryProvider : oxu::Interface<0x23A10E5A> {
  // eNotFound, with kUnknown, when no connected network has exactly this name.
  virtual oxu::result_t GetNetworkCategory(const oxu::wstring_t& name,
                                           NetworkCategory* category) = 0;
  // The id is in memory layout. eNotFound for an adapter that is in no network.
  virtual oxu::result_t GetNetworkCategoryByAdapterId(const oxu::guid_t& adapter_id,
                                                      NetworkCategory* category) = 0;
};

struct INetworkCategorySetter : oxu::Interface<0x5C1F7A62> {
  // Holds while the provider lives, also for a network that is connected only later.
  virtual oxu::result_t SetNetworkCategory(const oxu::wstring_t& name,
                                           NetworkCategory category) = 0;
};

struct INetworkCategoryEvents : oxu::Interface<0xAC638BDD> {
  // When a network's category or reach has changed, so possibly with the category that it had. On a
  // thread of the provider, which holds no lock and ignores the result.
  virtual oxu::result_t OnNetworkCategoryChanged(const NetworkCategoryChange& change) = 0;
};

struct INetworkCategoryEventsSubscription : oxu::Interface<0x1564F779> {
  // Keeps a reference. Who subscribes twice is called twice.
  virtual oxu::result_t Subscribe(INetworkCategoryEvents* listener) = 0;
  // sFalse when the listener is being called: it is released when that call returns. eNotFound for
  // one that isn't subscribed.
  virtual oxu::result_t Unsubscribe(INetworkCategoryEvents* listener) = 0;
};

}  // namespace network_services
