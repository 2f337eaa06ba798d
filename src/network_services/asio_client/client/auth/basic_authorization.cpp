#include "network_services/asio_client/client/auth/basic_authorization.h"

#include <oxu/runtime/exception.h>
#include <oxu/runtime/text/base64.h>
#include <oxu/runtime/text/text_convert.h>

namespace network_casablanca {

using namespace oxu;

secure_string_t MakeBasicAuthorization(TracerRef tracer,
                                       const network_services::PlaintextAuth& credentials) {
  if (credentials.userName.contains(u':')) {
    Trace(tracer, kTraceError) << "Username cannot contain : symbol for basic auth!";
    ThrowCheckResultFailed(eInvalidArgument);
  }
  if (credentials.userName.empty() || credentials.password.empty()) return {};

  secure_wstring_t pair(credentials.userName);
  pair.append(u":").append(credentials.password);
  secure_string_t bytes;
  ThrowIfFailed(text::ConvertEx<text::Utf16CharConverter, text::Utf8CharConverter>(pair, bytes));

  secure_string_t value("Basic ");
  text::Base64Encode(bytes.data(), bytes.size(), value);
  return value;
}

}  // namespace network_casablanca
