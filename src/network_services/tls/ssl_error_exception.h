#pragma once

#include "network_services/socket/boost_error.h"

namespace network_services {

// An error of a TLS stream. One of the category "asio.ssl" is described in OpenSSL's words, while
// a CryptoSslModuleRef lives.
class SslErrorException : public BoostErrorCodeException {
 public:
  explicit SslErrorException(const boost::system::error_code& error, oxu::ErrorMessage message = {},
                             std::optional<oxu::result_t> result = {},
                             oxu::SourcePosition at = oxu::SourcePosition::Here())
      : BoostErrorCodeException(error, std::move(message), result, at) {}

  oxu::wstring_t GetDescription() const override;
};

}  // namespace network_services
