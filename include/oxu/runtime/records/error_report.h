// An error as a component reports it to its host, in the shape of an oxu::exception, and an event
// with its context. The module only knows their form; hosts fill and send them.
#pragma once

#include <cstdint>

#include <oxu/runtime/value/record.h>

namespace oxu::error_report {

struct ComponentId {
  string_t name;
  string_t version;
};
OXU_RECORD(ComponentId, 0xBEF53F3B, name, version);

struct Property {
  std::uint32_t semanticCode = 0;
  string_t name;
  types::variant_t value;
};
OXU_RECORD(Property, 0x1C75E492, semanticCode, name, value);

struct SourceLocation {
  string_t file;
  std::uint32_t line = 0;
};
OXU_RECORD(SourceLocation, 0x1E8927A6, file, line);

struct LoadedModule {
  string_t name;
  string_t id;  // of the build
  std::uint64_t loadedAddress = 0;
  std::uint64_t imageSize = 0;
};
OXU_RECORD(LoadedModule, 0x917526CD, name, id, loadedAddress, imageSize);

struct CallStack {
  vector_t<std::uint64_t> stackFrames;  // return addresses
  vector_t<LoadedModule> loadedModules;
  std::uint64_t pid = 0;
};
OXU_RECORD(CallStack, 0x3DE0E0C0, stackFrames, loadedModules, pid);

struct Error {
  ComponentId componentId;
  std::uint32_t severity = 0;
  string_t what;
  SourceLocation sourceLocation;
  CallStack callStack;
  vector_t<Property> properties;
};
OXU_RECORD(Error, 0x2E45E966, componentId, severity, what, sourceLocation, callStack, properties);

struct Event {
  string_t name;
  vector_t<Property> context;
};
OXU_RECORD(Event, 0x48365FB0, name, context);

}  // namespace oxu::error_report
