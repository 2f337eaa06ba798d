#pragma once

#include <string>

#include <oxu/runtime/crypto.h>
#include <oxu/runtime/exception.h>

namespace network_services {

// The result code of what a call raises; sOk for nothing.
oxu::result_t Raised(auto call) {
  try {
    call();
    return oxu::sOk;
  } catch (const oxu::exception& error) {
    return error.GetResultCode();
  }
}

inline oxu::byte_range_t BytesOf(const std::string& text) {
  const auto* const bytes = reinterpret_cast<const std::uint8_t*>(text.data());
  return {bytes, bytes + text.size()};
}

}  // namespace network_services
