// Tells a sink of a network's category whenever that or the network's reach has changed.
#pragma once

#include <oxu/network_services/network_info/network_category.h>

#include "oxu/runtime/trace/trace_stream.h"
#include "platform/network/network_list.h"

namespace network_services {

class NetworkCategoryListener {
 public:
  using Network = oxu::platform::Network;

  // The networks that there are at first aren't told of.
  NetworkCategoryListener(oxu::TracerRef tracer, INetworkCategoryEvents& sink,
                          std::vector<Network> networks);
  NetworkCategoryListener(const NetworkCategoryListener&) = delete;
  ~NetworkCategoryListener();

  void Update(std::vector<Network> networks);

 private:
  // These answer whether the change is one to tell of.
  bool NetworkConnectivityChanged(const Network& network) const;
  bool NetworkPropertyChanged(const Network& before, const Network& network) const;

  void CategoryChangedNotification(const Network& network, const oxu::guid_t& adapter) const;

  const oxu::TracerRef tracer_;
  INetworkCategoryEvents& sink_;
  std::vector<Network> networks_;
};

}  // namespace network_services
