#include "network_services/proxy_settings/user_proxy_settings.h"

#include <algorithm>
#include <charconv>
#include <optional>
#include <string>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/text/parse_decimal.h>
#include <oxu/runtime/text/secure_string.h>

#include "network_services/proxy_settings/no_proxy.h"
#include "network_services/url/url.h"
#include "platform/process/environment.h"

namespace network_services {

using namespace oxu;

namespace {

constexpr std::uint16_t kDefaultProxyPort = 1080;

struct Variable {
  std::string name;
  std::string value;
};

// Empty for one that isn't set.
std::string ReadVariable(std::string_view name) {
  const auto value = platform::EnvironmentVariable(text::ToWideLossy(name));
  return value ? std::string(text::ToUtf8Lossy(*value)) : std::string();
}

// In lower case, or else in upper case.
std::optional<Variable> FindVariable(std::string name) {
  std::ranges::transform(name, name.begin(), text::ToLowerAscii);
  std::string value = ReadVariable(name);
  // A web server sets HTTP_PROXY to what its client sends as "Proxy".
  if (value.empty() && name != "http_proxy") {
    std::ranges::transform(name, name.begin(), text::ToUpperAscii);
    value = ReadVariable(name);
  }
  if (value.empty()) return {};
  return Variable{std::move(name), std::move(value)};
}

// Nothing for text that has no host.
std::optional<network::UrlParts> Split(string_view_t url) {
  try {
    const network::UrlParts parts = network::ParseUrl(url);
    if (!parts.host.empty()) return parts;
  } catch (const network::UrlSyntaxError&) {
  }
  return {};
}

bool HasControlCharacter(std::string_view text) {
  return std::ranges::any_of(text, [](unsigned char byte) { return byte < ' ' || byte == 0x7F; });
}

// A percent sign without two hexadecimal digits stands for itself. Nothing for a result that could
// break out of a header or is no UTF-8.
std::optional<Password> DecodeCredential(std::string_view encoded) {
  secure_string_t decoded;
  while (!encoded.empty()) {
    unsigned char byte = 0;
    const bool escape = encoded.size() >= 3 && encoded[0] == '%' &&
                        std::from_chars(&encoded[1], &encoded[2] + 1, byte, 16).ptr > &encoded[2];
    const char character = escape ? static_cast<char>(byte) : encoded[0];
    decoded.append(&character, 1);
    encoded.remove_prefix(escape ? 3 : 1);
  }
  secure_wstring_t wide;
  if (HasControlCharacter(decoded) ||
      Failed(text::ConvertEx<text::Utf8CharConverter, text::Utf16CharConverter>(decoded, wide))) {
    return {};
  }
  return Password(wide);
}

ProxySettings ParseProxy(const Variable& variable) {
  const auto refuse = [&variable](result_t result, const char* why) {
    ThrowCheckResultFailedWithMessage(result, "The proxy in " + variable.name + " " + why);
  };

  std::string url =
      variable.value.find("://") == std::string::npos ? "http://" + variable.value : variable.value;
  // A "@" of the password would cut it in two, and a part of it would go out as the user's name.
  if (std::ranges::count(url, '@') > 1) refuse(eInvalidArgument, "has more than one \"@\"");
  // A password without a user logs nobody on, but the proxy may not ask.
  const std::size_t authority = url.find("://") + 3;
  const std::size_t sign = url.find('@');
  if (url.substr(authority).starts_with(':') && sign < url.find_first_of("/?#", authority)) {
    url.erase(authority, sign + 1 - authority);
  }
  const std::optional<network::UrlParts> parts = Split(url);
  if (!parts || HasControlCharacter(url) || parts->host.contains(' ')) {
    refuse(eInvalidArgument, "is no URL");
  }
  if (!text::EqualsIgnoreCaseAscii(parts->scheme, "http")) {
    refuse(eNotSupported, "is no HTTP proxy");
  }
  const std::uint16_t port = parts->port.empty()
                                 ? kDefaultProxyPort
                                 : text::ParseDecimal<std::uint16_t>(parts->port).value;
  if (port == 0) refuse(eInvalidArgument, "has no valid port");
  const std::optional<Password> user = DecodeCredential(parts->login);
  const std::optional<Password> password = DecodeCredential(parts->password);
  if (!user || !password) refuse(eInvalidArgument, "has no valid credentials");

  ProxySettings proxy;
  proxy.proxyHost = text::ToWide(parts->host);
  proxy.proxyPort = port;
  proxy.proxyAuth.userName = *user;
  proxy.proxyAuth.password = *password;
  return proxy;
}

}  // namespace

ProxyList FindUserProxies(wstring_view_t url) {
  const string_t narrow = text::ToUtf8Lossy(url);
  const std::optional<network::UrlParts> target = Split(narrow);
  if (!target) ThrowCheckResultFailedWithMessage(eInvalidArgument, "The URL has no host");

  const std::optional<Variable> exceptions = FindVariable("no_proxy");
  if (exceptions && MatchesNoProxy(exceptions->value, target->host)) return {};

  const std::string scheme(target->scheme.empty() ? "http" : target->scheme);
  std::optional<Variable> variable = FindVariable(scheme + "_proxy");
  if (!variable) variable = FindVariable("all_proxy");
  if (!variable) return {};
  return {ParseProxy(*variable)};
}

}  // namespace network_services
