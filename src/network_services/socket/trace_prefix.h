// What tells the trace lines of one request, socket or connection from those of the others.
#pragma once

#include <cstdint>

#include <oxu/runtime/text/format.h>

namespace network_services {

// "tcp 0x7f3a10", and "0x7f3a10" without a name.
inline oxu::string_t MakeObjectTracePrefix(oxu::string_view_t name, std::uintptr_t value) {
  oxu::string_t prefix(name);
  if (!name.empty()) prefix.append(" ");
  oxu::StringFormatter(prefix, {.showbase = true}).WriteUnsigned(value, 16);
  return prefix;
}

inline oxu::string_t MakeObjectTracePrefix(oxu::string_view_t name, const void* object) {
  return MakeObjectTracePrefix(name, reinterpret_cast<std::uintptr_t>(object));
}

}  // namespace network_services
