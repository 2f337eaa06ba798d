// The errors of asio's sockets as result codes and exceptions.
#pragma once

#include <cstdint>
#include <optional>

#include <boost/system/error_code.hpp>

#include <oxu/runtime/exception.h>

namespace network_services {

// The error in the one numbering that traces and statistics know, whatever its category: 10061 for
// a refused connection, 995 for a cancelled operation, 2 for the end of a stream.
std::uint32_t SocketErrorNumber(const boost::system::error_code& error);

// eUnexpectedNetworkError for a connection that is lost or refused, eCancelled, eTimeout,
// eInsufficientResources, or else eUnexpected.
oxu::result_t ErrorCodeToResult(const boost::system::error_code& error);

class BoostErrorCodeException : public oxu::ResultCodeException {
 public:
  // Without a result it has the one of ErrorCodeToResult.
  explicit BoostErrorCodeException(const boost::system::error_code& error,
                                   oxu::ErrorMessage message = {},
                                   std::optional<oxu::result_t> result = {},
                                   oxu::SourcePosition at = oxu::SourcePosition::Here());

  const boost::system::error_code& error_code() const { return error_; }

  // The message, the error's number and the result.
  oxu::wstring_t GetShortDescription() const;
  // The same with the error's own words.
  oxu::wstring_t GetDescription() const override;

 private:
  boost::system::error_code error_;
};

// Whether the error's value is a code of OpenSSL.
bool IsSslCategoryError(const boost::system::error_code& error);
inline bool IsSslCategoryError(const BoostErrorCodeException& exception) {
  return IsSslCategoryError(exception.error_code());
}

}  // namespace network_services
