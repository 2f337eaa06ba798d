// A system error number in a trace line: 0x5(Access denied).
#pragma once

#include <cstdint>

#include "oxu/runtime/trace/trace_stream.h"

namespace network_services {

struct SystemErrorText {
  std::uint32_t number;
};

inline oxu::TraceStream& operator<<(oxu::TraceStream& line, SystemErrorText error) {
  return line << "0x" << oxu::Hex(error.number, 0) << '('
              << oxu::ResultCodeToText(oxu::Win32ErrorToResult(error.number)) << ')';
}

}  // namespace network_services
