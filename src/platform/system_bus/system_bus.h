// Asking the machine's services over its system bus (D-Bus).
//
// libsystemd does it, which is loaded on first use. Where it is missing, or there is no bus,
// nothing can be asked. No service is started by being asked.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "platform/threads/waitable.h"

struct sd_bus;

namespace oxu::platform {

// What a service answers. A variant is the value in it; numbers of more than 32 bits are left out.
struct BusValue {
  std::string text;             // also of an object's path
  std::uint32_t number = 0;     // also of a truth value
  std::vector<BusValue> parts;  // of an array or a record; a dictionary's are pairs

  // What a dictionary has under a key; an empty value when there is nothing.
  const BusValue& operator[](std::string_view key) const;

  // Of one of its pairs; both are empty when it is none.
  const std::string& key() const;
  const BusValue& value() const;
};

struct BusObject {
  const char* service;
  const char* path;
  const char* interface;
};

// For one thread at a time.
class SystemBus {
 public:
  // Connects. All that follows does nothing when that fails, or when the bus keeps it waiting for
  // two seconds. A service that does so is asked no more.
  SystemBus();

  bool connected() const { return bus_ != nullptr; }
  // False when it is the bus's or the service's fault that what the service knows is missing.
  bool Answers(const char* service) const { return bus_ && !silent_.contains(service); }

  // The values that an operation answers, as parts; none when it fails.
  std::optional<BusValue> Call(const BusObject& object, const char* operation,
                               std::initializer_list<const char*> arguments = {});

  // The messages that match a rule are told by `signal` from then on.
  void Watch(const char* rule);
  // Signalled while there may be some; null when not connected.
  Waitable* signal() { return signal_ ? &*signal_ : nullptr; }
  // Whether there were any. Also true once when the connection has ended.
  bool TakeSignals();

 private:
  struct Close {
    void operator()(sd_bus* bus) const;
  };

  void Disconnect();

  std::unique_ptr<sd_bus, Close> bus_;
  std::optional<Descriptor> signal_;
  bool signalled_ = false;
  std::set<std::string, std::less<>> silent_;  // services
};

}  // namespace oxu::platform
