// Logging a user on to this machine, which only a host can do, through PAM for instance.
#pragma once

#include <cstdint>

#include <oxu/runtime/object.h>
#include <oxu/runtime/value/vector.h>

namespace oxu::remoting {

struct LogonToken {
  static constexpr std::uint32_t kImpersonation = 2;

  // It is used when its type is kImpersonation, and its level at least that.
  std::uint32_t type = 0;
  std::uint32_t level = 0;
  // The account, whose Kerberos tickets the logon has left in "/tmp/krb5cc_UID".
  std::uint32_t user = 0;
  std::uint32_t group = 0;
  vector_t<std::uint32_t> groups = {};
};

// An optional service. A client with explicit credentials tries it first; without it, or when it
// fails, the security package is given name and password.
struct IUserLogon : Interface<0x6D1B7A42> {
  // `domain` is "." for this machine, and null when `user` is of the form "user@domain".
  virtual result_t LogOn(const char16_t* user, const char16_t* domain, const char16_t* password,
                         LogonToken* token) = 0;
};

}  // namespace oxu::remoting
