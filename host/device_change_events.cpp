#include <linux/netlink.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <string_view>

#include <oxu/host/device_change_events.h>
#include <oxu/runtime/exception.h>

namespace oxu::host {
namespace {

int OpenUeventSocket() {
  constexpr unsigned kFromKernel = 1;
  const sockaddr_nl address{AF_NETLINK, 0, 0, kFromKernel};
  const int opened = socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC, NETLINK_KOBJECT_UEVENT);
  if (opened < 0) return opened;
  if (bind(opened, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) return opened;
  close(opened);
  return -1;
}

// An event is "action@path" and then variables, each with a NUL. "change" is left out: looking at a
// disk may cause one.
bool IsBlockDeviceEvent(std::string_view event) {
  using namespace std::string_view_literals;
  return (event.starts_with("add@") || event.starts_with("remove@")) &&
         event.find("\0SUBSYSTEM=block\0"sv) != event.npos;
}

}  // namespace

DeviceChangeEvents::Descriptor::Descriptor(int opened) : number(opened) {
  if (opened < 0) ThrowIfFailed(ePlatform);
}

DeviceChangeEvents::Descriptor::~Descriptor() { close(number); }

DeviceChangeEvents::DeviceChangeEvents() : DeviceChangeEvents(OpenUeventSocket()) {}

DeviceChangeEvents::DeviceChangeEvents(int socket)
    : socket_(socket), stop_(eventfd(0, EFD_CLOEXEC)), listener_([this] { Listen(); }) {}

DeviceChangeEvents::~DeviceChangeEvents() {
  eventfd_write(stop_.number, 1);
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
    pollfd awaited[] = {{stop_.number, POLLIN, 0}, {socket_.number, POLLIN, 0}};
    if (poll(awaited, std::size(awaited), -1) < 0) continue;
    if (awaited[0].revents) return;

    char event[8192];
    const ssize_t size = recv(socket_.number, event, sizeof event, MSG_DONTWAIT);
    // Where events were lost, any of them may have been one.
    if (size < 0 ? errno != ENOBUFS : !IsBlockDeviceEvent({event, event + size})) continue;
    const std::lock_guard lock(mutex_);
    for (const auto& sink : std::vector(sinks_)) sink->OnDeviceChange();
  }
}

}  // namespace oxu::host
