/*
 * Listens to the kernel's uevent socket on a thread of its own and calls each subscribed sink when
 * a block device is added or removed. Listen waits for the socket and for stop_, an eventfd that
 * the destructor signals before it joins the thread. mutex_ guards the sinks and is held during
 * the calls.
 */
#include <linux/netlink.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <string_view>
#include <utility>

#include <oxu/host/device_change_events.h>
#include <oxu/runtime/exception.h>

namespace oxu::host {
namespace {

Descriptor OpenUeventSocket() {
  constexpr unsigned kFromKernel = 1;
  const sockaddr_nl address{AF_NETLINK, 0, 0, kFromKernel};
  Descriptor opened(socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC, NETLINK_KOBJECT_UEVENT));
  if (bind(opened.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) {
    ThrowIfFailed(ePlatform);
  }
  return opened;
}

// An event is "action@path" and then variables, each with a NUL. "change" is left out: looking at a
// disk may cause one.
bool IsBlockDeviceEvent(std::string_view event) {
  using namespace std::string_view_literals;
  // "add@/devices/x" passes if one of its variables is exactly SUBSYSTEM=block; the NULs on both
  // sides rule out longer names and values.
  return (event.starts_with("add@") || event.starts_with("remove@")) &&
         event.find("\0SUBSYSTEM=block\0"sv) != event.npos;
}

}  // namespace

DeviceChangeEvents::DeviceChangeEvents() : DeviceChangeEvents(OpenUeventSocket()) {}

// listener_ is declared last, so the thread starts when all that it uses exists.
DeviceChangeEvents::DeviceChangeEvents(Descriptor socket)
    : socket_(std::move(socket)), stop_(eventfd(0, EFD_CLOEXEC)), listener_([this] { Listen(); }) {}

DeviceChangeEvents::~DeviceChangeEvents() {
  eventfd_write(stop_.get(), 1);
  listener_.join();
}

result_t DeviceChangeEvents::Subscribe(IDeviceChangeEventsSink* sink) {
  if (!sink) return eInvalidArgument;
  const std::lock_guard lock(mutex_);
  sinks_.emplace_back(sink);
  return sOk;
}

result_t DeviceChangeEvents::Unsubscribe(IDeviceChangeEventsSink* sink) {
  const std::lock_guard lock(mutex_);
  const auto found = std::ranges::find(sinks_, sink, &ObjectPtr<IDeviceChangeEventsSink>::get);
  if (found == sinks_.end()) return eNotFound;
  sinks_.erase(found);
  return sOk;
}

void DeviceChangeEvents::Listen() {
  for (;;) {
    pollfd awaited[] = {{stop_.get(), POLLIN, 0}, {socket_.get(), POLLIN, 0}};
    // An interrupted wait is simply begun again.
    if (poll(awaited, std::size(awaited), -1) < 0) continue;
    if (awaited[0].revents) return;

    char event[8192];
    const ssize_t size = recv(socket_.get(), event, sizeof event, MSG_DONTWAIT);
    // Where events were lost, any of them may have been one.
    if (size < 0 ? errno != ENOBUFS : !IsBlockDeviceEvent({event, event + size})) continue;
    const std::lock_guard lock(mutex_);
    // Goes over a copy, since a sink may subscribe or unsubscribe during its call: the recursive
    // mutex lets this thread in again.
    for (const auto& sink : std::vector(sinks_)) sink->OnDeviceChange();
  }
}

}  // namespace oxu::host
