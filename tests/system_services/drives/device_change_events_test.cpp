/*
 * Feeds device messages through a socket pair, in place of the kernel's socket, and counts the
 * calls that reach a subscribed sink.
 */
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>

#include <gtest/gtest.h>
#include <oxu/host/device_change_events.h>

#include "support/wait_for.h"

namespace oxu::host {
namespace {

using namespace std::string_view_literals;

TEST(DeviceChangeEvents, AreThoseOfBlockDevicesThatComeAndGo) {
  struct Counter : Implements<IDeviceChangeEventsSink> {
    result_t OnDeviceChange() override { return ++calls, sOk; }
    std::atomic<int> calls{0};
  };
  int ends[2];
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_DGRAM, 0, ends), 0);
  const auto events = MakeObject<DeviceChangeEvents>(Descriptor(ends[0]));
  const auto counter = MakeObject<Counter>();
  ASSERT_EQ(events->Subscribe(counter.get()), sOk);

  for (const std::string_view event :
       {"add@/sda\0SUBSYSTEM=block\0"sv, "change@/sda\0SUBSYSTEM=block\0"sv,
        "add@/eth0\0SUBSYSTEM=net\0"sv, "remove@/sda\0SUBSYSTEM=block\0"sv, "last"sv}) {
    ASSERT_GT(send(ends[1], event.data(), event.size(), 0), 0);
  }
  // Peeking fails once the queue is empty. As "last" is taken after the four real messages, these
  // have been handled by then, and the count of 2, for block add and remove, is final.
  WaitFor([&] { return recv(ends[0], nullptr, 0, MSG_PEEK | MSG_DONTWAIT) < 0; });
  EXPECT_EQ(events->Unsubscribe(counter.get()), sOk);
  EXPECT_EQ(events->Unsubscribe(counter.get()), eNotFound);
  EXPECT_EQ(counter->calls, 2);
  // The other end was handed to the Descriptor.
  close(ends[1]);
}

}  // namespace
}  // namespace oxu::host
