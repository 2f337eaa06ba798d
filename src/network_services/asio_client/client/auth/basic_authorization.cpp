#include "network_services/asio_client/client/auth/basic_authorization.h"

#include <string_view>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/text/ascii.h>
#include <oxu/runtime/text/base64.h>
#include <oxu/runtime/text/text_convert.h>

namespace network_casablanca {

using namespace oxu;

namespace {

secure_string_t Encode(const secure_string_t& pair) {
  secure_string_t value("Basic ");
  text::Base64Encode(pair.data(), pair.size(), value);
  return value;
}

void AppendUnescaped(secure_string_t& text, std::string_view part) {
  for (std::size_t at = 0; at < part.size(); ++at) {
    const auto digit = [&](std::size_t index) {
      return index < part.size() ? oxu::text::HexDigitValue(part[index]) : -1;
    };
    const int high = digit(at + 1), low = digit(at + 2);
    const bool is_escape = part[at] == '%' && high >= 0 && low >= 0;
    const char ch = is_escape ? static_cast<char>(high << 4 | low) : part[at];
    text.append(string_view_t(&ch, 1));
    if (is_escape) at += 2;
  }
}

}  // namespace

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
  return Encode(bytes);
}

secure_string_t MakeBasicAuthorization(const network::UrlParts& address) {
  if (address.login.empty()) return {};
  secure_string_t pair;
  AppendUnescaped(pair, address.login);
  pair.append(":");
  AppendUnescaped(pair, address.password);
  return Encode(pair);
}

}  // namespace network_casablanca
