#include <gtest/gtest.h>

#include "platform/network/network_changes.h"
#include "support/network_namespace.h"

namespace oxu::platform {
namespace {

TEST(RouteChanges, AreThoseOfDefaultRoutes) {
  const NetworkNamespace network;
  if (!network.entered()) GTEST_SKIP() << "No right to make a network namespace";
  network.AddLink("a0");
  NetworkChanges changes;
  ASSERT_EQ(changes.Open(NetworkChanges::kRoutes), kNoError);

  // The kernel has told of a change when the command returns.
  const std::pair<const char*, bool> cases[] = {
      {"route add 203.0.113.0/24 dev a0", false},   {"route del 203.0.113.0/24 dev a0", false},
      {"-6 route add 2001:db8::/64 dev a0", false}, {"route add default dev a0", true},
      {"-6 route add default dev a0", true},        {"route del default dev a0", true}};
  for (const auto& [command, heard] : cases) {
    network.Ip(command);
    EXPECT_EQ(changes.signal()->Wait(0), heard) << command;
    changes.Reset();
  }
}

}  // namespace
}  // namespace oxu::platform
