// Failures of HTTP/2 streams and sessions.
#pragma once

#include <cstdint>
#include <string_view>

#include <oxu/runtime/exception.h>

namespace network_services {

// "NGHTTP2_NO_ERROR" and so on; "Unknown" for what is no error code of the protocol.
std::string_view NgHttpErrorName(std::int32_t code);

class NgHttpErrorCodeException : public oxu::ResultCodeException {
 public:
  // `error` is an error code of the protocol, one of nghttp2's own, which are negative, or 0.
  NgHttpErrorCodeException(oxu::result_t result, std::int32_t error,
                           oxu::SourcePosition at = oxu::SourcePosition::Here())
      : ResultCodeException(result, at), error_(error) {}

  std::int32_t error_code() const { return error_; }

  oxu::wstring_t GetShortDescription() const;
  oxu::wstring_t GetDescription() const override;  // also the error's name

 private:
  std::int32_t error_;
};

}  // namespace network_services
