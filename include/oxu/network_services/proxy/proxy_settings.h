// Which proxy a request goes through, and who it is there.
#pragma once

#include <string.h>

#include <cstdint>
#include <utility>

#include <oxu/runtime/value/record.h>

namespace network_services {

// A wide text that overwrites its characters with zeros when it gives them up.
class Password : public oxu::wstring_t {
 public:
  Password() = default;
  template <oxu::TextOf<char16_t> Text>
  Password(const Text& text) : oxu::wstring_t(oxu::wstring_view_t(text)) {}
  Password(const Password&) = default;  // also in place of a move, which would leave characters
  ~Password() { Wipe(); }

  Password& operator=(const Password& other) {
    if (this == &other) return *this;
    Wipe();
    oxu::wstring_t::operator=(other);
    return *this;
  }

 private:
  void Wipe() {
    if (!empty()) explicit_bzero(data(), size() * sizeof(char16_t));
  }
};

}  // namespace network_services

template <>
struct oxu::record::TypeCodeOf<network_services::Password> : TypeCodeOf<wstring_t> {};

namespace network_services {

enum ProxyAuthType : std::uint32_t {
  kProxyAuthAny = 0,  // whatever the proxy asks for, but Digest
  kProxyAuthBasic = 1,
  kProxyAuthNtlm = 2,
  kProxyAuthNegotiate = 3,
};

inline constexpr std::uint32_t kProxyTypeServer = 1;

// The plain fields are read, unless the host has an IMemoryCryptor and the encrypted name is set:
// then it must open the encrypted ones, which hold wide texts. That of the module can't when
// another process has encrypted them, and requests fail with ePasswordInvalid: both processes need
// one IMemoryCryptor of the host's own.
struct ProxyAuthentication {
  std::uint32_t authType = kProxyAuthAny;
  oxu::wstring_t userName;
  Password password;
  oxu::vector_t<std::uint8_t> encryptedUserName;
  oxu::vector_t<std::uint8_t> encryptedPassword;

  bool operator==(const ProxyAuthentication&) const = default;
};
OXU_RECORD(ProxyAuthentication, 0xAC3837DB, authType, userName, password, encryptedUserName,
           encryptedPassword);

// The default stands for the direct connection.
struct ProxySettings {
  oxu::wstring_t proxyHost;  // an IPv6 address stands in brackets
  std::uint16_t proxyPort = 0;
  ProxyAuthentication proxyAuth;
  std::uint32_t proxyType = kProxyTypeServer;

  bool operator==(const ProxySettings&) const = default;
};
OXU_RECORD(ProxySettings, 0x5EE7E474, proxyHost, proxyPort, proxyAuth, proxyType);

// The proxies to try, in order; empty for a direct connection.
using ProxyList = oxu::vector_t<ProxySettings>;

struct ProxySettingsProviderSettings {};
OXU_RECORD(ProxySettingsProviderSettings, 0x9B81245B);

// How an attempt ended, besides sOk.
inline constexpr oxu::result_t eProxyAccessDenied = static_cast<oxu::result_t>(0xA02A0001u);
inline constexpr oxu::result_t eProxyUnreachable = static_cast<oxu::result_t>(0xA02A0002u);

}  // namespace network_services
