/*
 * Binds libsystemd's functions at run time and turns the bus's messages into trees of BusValue.
 * The constructor opens the connection and waits until it is ready. Call then sends one request
 * and has ReadParts and Read, which call each other, unpack the answer. Watch registers a callback
 * that sets `signalled_`; TakeSignals lets the library run it and hands the flag on. After
 * Disconnect, these calls find `bus_` null and do nothing.
 */
#include "platform/system_bus/system_bus.h"

#include <systemd/sd-bus.h>

#include <algorithm>

#include "platform/process/process_wide.h"
#include "platform/process/shared_library.h"
#include "platform/threads/signals_blocked.h"

namespace oxu::platform {
namespace {

// Expanded twice, to declare the pointers and to bind them, so a function is added here alone. One
// that the library lacks makes `is_complete` false for all.
#define OXU_SYSTEM_BUS_FUNCTIONS(FUNCTION) \
  FUNCTION(sd_bus_open_system)             \
  FUNCTION(sd_bus_set_method_call_timeout) \
  FUNCTION(sd_bus_is_ready)                \
  FUNCTION(sd_bus_wait)                    \
  FUNCTION(sd_bus_close_unref)             \
  FUNCTION(sd_bus_get_fd)                  \
  FUNCTION(sd_bus_call)                    \
  FUNCTION(sd_bus_add_match)               \
  FUNCTION(sd_bus_process)                 \
  FUNCTION(sd_bus_message_new_method_call) \
  FUNCTION(sd_bus_message_set_auto_start)  \
  FUNCTION(sd_bus_message_append_basic)    \
  FUNCTION(sd_bus_message_peek_type)       \
  FUNCTION(sd_bus_message_read_basic)      \
  FUNCTION(sd_bus_message_enter_container) \
  FUNCTION(sd_bus_message_exit_container)  \
  FUNCTION(sd_bus_message_unref)

struct Library {
  Library() {
    if (file.Open(u"libsystemd.so.0")) return;
    is_complete = true;
#define OXU_BIND_FUNCTION(name)                                   \
  name = reinterpret_cast<decltype(&::name)>(file.Symbol(#name)); \
  is_complete &= name != nullptr;
    OXU_SYSTEM_BUS_FUNCTIONS(OXU_BIND_FUNCTION)
#undef OXU_BIND_FUNCTION
  }

// Each pointer bears its function's name and takes its type from the header; `::` reaches past the
// member to the function.
#define OXU_DECLARE_FUNCTION(name) decltype(&::name) name = nullptr;
  OXU_SYSTEM_BUS_FUNCTIONS(OXU_DECLARE_FUNCTION)
#undef OXU_DECLARE_FUNCTION

  SharedLibrary file;
  bool is_complete = false;  // false when it is missing, or too old
};

const Library& Bus() { return ProcessWide<Library>(); }

struct ReleaseMessage {
  void operator()(sd_bus_message* message) const { Bus().sd_bus_message_unref(message); }
};
using Message = std::unique_ptr<sd_bus_message, ReleaseMessage>;

// Limits a method call, and each single wait in BecomesReady rather than their sum.
constexpr std::uint64_t kPatience = 2'000'000;  // microseconds

// The library's own calls would wait a minute and a half for a bus that doesn't introduce itself.
bool BecomesReady(sd_bus* bus) {
  int ready = 0;
  while ((ready = Bus().sd_bus_is_ready(bus)) == 0) {
    const int progress = Bus().sd_bus_process(bus, nullptr);
    // Progress leads straight to another look at the state; only without any does it wait. A wait
    // that answers 0 has run out of time.
    if (progress < 0 || (progress == 0 && Bus().sd_bus_wait(bus, kPatience) <= 0)) return false;
  }
  return ready > 0;
}

// Lives as long as the process, so that lookups can return references and be chained through keys
// that are missing.
const BusValue& Nothing() {
  static const BusValue nothing;
  return nothing;
}

bool Read(sd_bus_message* message, BusValue* value);

// All that is left of the message or of the container that it is in. The bus limits how deep
// containers may lie in each other.
bool ReadParts(sd_bus_message* message, std::vector<BusValue>* parts) {
  char type = 0;
  int more = 0;
  while ((more = Bus().sd_bus_message_peek_type(message, &type, nullptr)) > 0) {
    // The pointer to the new element stays valid, since Read adds only to that element's own
    // parts.
    if (!Read(message, &parts->emplace_back())) return false;
  }
  return more == 0;
}

bool Read(sd_bus_message* message, BusValue* value) {
  char type = 0;
  const char* contents = nullptr;
  if (Bus().sd_bus_message_peek_type(message, &type, &contents) <= 0) return false;
  // Only containers have contents; a basic type leaves this null.
  if (contents) {
    if (Bus().sd_bus_message_enter_container(message, type, contents) <= 0) return false;
    // A variant adds no level: a pair of "Name" and a variant holding 5 becomes parts[0].text
    // "Name" and parts[1].number 5.
    const bool read =
        type == SD_BUS_TYPE_VARIANT ? Read(message, value) : ReadParts(message, &value->parts);
    return read && Bus().sd_bus_message_exit_container(message) > 0;
  }

  // The library writes as many bytes as the type has. `wide` makes room for the types of 64 bits,
  // which are read to get past them but match no case below.
  union {
    const char* text;
    std::uint8_t byte;
    std::uint16_t half;
    std::uint32_t word;
    std::uint64_t wide;
  } basic{};
  if (Bus().sd_bus_message_read_basic(message, type, &basic) <= 0) return false;
  switch (type) {
    case SD_BUS_TYPE_STRING:
    case SD_BUS_TYPE_OBJECT_PATH:
    case SD_BUS_TYPE_SIGNATURE:
      // Copied, because the text belongs to the message and goes with it.
      value->text = basic.text;
      break;
    case SD_BUS_TYPE_BYTE:
      value->number = basic.byte;
      break;
    case SD_BUS_TYPE_INT16:
    case SD_BUS_TYPE_UINT16:
      // The bits are taken without a sign: an INT16 of -1 becomes 65535.
      value->number = basic.half;
      break;
    case SD_BUS_TYPE_BOOLEAN:
    case SD_BUS_TYPE_INT32:
    case SD_BUS_TYPE_UINT32:
      value->number = basic.word;
      break;
  }
  return true;
}

}  // namespace

const BusValue& BusValue::operator[](std::string_view key) const {
  const auto found = std::ranges::find(parts, key, &BusValue::key);
  return found == parts.end() ? Nothing() : found->value();
}

const std::string& BusValue::key() const { return (parts.size() == 2 ? parts[0] : Nothing()).text; }

const BusValue& BusValue::value() const { return parts.size() == 2 ? parts[1] : Nothing(); }

void SystemBus::Close::operator()(sd_bus* bus) const { Bus().sd_bus_close_unref(bus); }

// The library takes a signal that comes while it waits for a failure, here and in all calls.
SystemBus::SystemBus() {
  const SignalsBlocked uninterrupted;
  sd_bus* bus = nullptr;
  // Completeness comes first: without it the pointers may be null.
  if (!Bus().is_complete || Bus().sd_bus_open_system(&bus) < 0) return;
  bus_.reset(bus);
  Bus().sd_bus_set_method_call_timeout(bus, kPatience);
  if (BecomesReady(bus)) {
    signal_.emplace(Bus().sd_bus_get_fd(bus));
  } else {
    Disconnect();
  }
}

std::optional<BusValue> SystemBus::Call(const BusObject& object, const char* operation,
                                        std::initializer_list<const char*> arguments) {
  if (!Answers(object.service)) return std::nullopt;
  sd_bus_message* made = nullptr;
  if (Bus().sd_bus_message_new_method_call(bus_.get(), &made, object.service, object.path,
                                           object.interface, operation) < 0) {
    return std::nullopt;
  }
  const Message request(made);
  // Otherwise the bus might start a service that isn't running in order to deliver the call.
  Bus().sd_bus_message_set_auto_start(made, false);
  for (const char* argument : arguments) {
    Bus().sd_bus_message_append_basic(made, SD_BUS_TYPE_STRING, argument);
  }

  const SignalsBlocked uninterrupted;
  sd_bus_message* received = nullptr;
  // A timeout of 0 means the one set in the constructor.
  const int result = Bus().sd_bus_call(bus_.get(), made, 0, nullptr, &received);
  const Message answer(received);
  // An error that the service itself returns counts as an answer: this call yields nothing, but
  // the service may be asked again.
  const bool answered = result != -ETIMEDOUT && Bus().sd_bus_is_ready(bus_.get()) > 0;
  if (!answered) silent_.insert(object.service);
  BusValue values;
  if (result < 0 || !ReadParts(received, &values.parts)) return std::nullopt;
  return values;
}

void SystemBus::Watch(const char* rule) {
  if (!bus_) return;
  const auto note = [](sd_bus_message*, void* signalled, sd_bus_error*) {
    *static_cast<bool*>(signalled) = true;
    return 0;
  };
  const SignalsBlocked uninterrupted;
  // With no slot asked for, the match lasts as long as the connection. It keeps the address of
  // `signalled_`, so this object must not move meanwhile.
  const int result = Bus().sd_bus_add_match(bus_.get(), nullptr, rule, note, &signalled_);
  if (result == -ETIMEDOUT) Disconnect();
}

bool SystemBus::TakeSignals() {
  if (!bus_) return false;
  int more = 0;
  // One call handles at most one message, so it repeats until nothing is left; the callbacks run
  // in here.
  while ((more = Bus().sd_bus_process(bus_.get(), nullptr)) > 0) {
  }
  if (more < 0) {
    Disconnect();
    return true;
  }
  return std::exchange(signalled_, false);
}

void SystemBus::Disconnect() {
  // Goes before the bus, which owns the descriptor and closes it. Pointers that signal() gave are
  // invalid from here on.
  signal_.reset();
  bus_.reset();
}

}  // namespace oxu::platform
