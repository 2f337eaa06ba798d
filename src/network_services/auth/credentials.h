// User names and passwords, from the forms in which they rest.
#pragma once

#include <string_view>

#include <oxu/network_services/proxy/proxy_settings.h>
#include <oxu/runtime/crypto.h>

#include "oxu/runtime/trace/trace_stream.h"

namespace network_services {

struct PlaintextAuth {
  oxu::wstring_t userName;  // "DOMAIN\user", a bare name, or empty for the current user
  oxu::secure_wstring_t password;
};

// From the encrypted fields when there is a cryptor, else from the plain ones. Raises what the
// cryptor raises.
PlaintextAuth GetPlaintextAuth(oxu::TracerRef tracer, oxu::IMemoryCryptor* cryptor,
                               const ProxyAuthentication& auth);

// Of a request, whose two are encrypted UTF-8. Raises eNotSupported without a cryptor.
PlaintextAuth GetPlaintextAuth(oxu::TracerRef tracer, oxu::IMemoryCryptor* cryptor,
                               oxu::byte_range_t encrypted_user_name,
                               oxu::byte_range_t encrypted_password);

// Whether it names a user. The cryptor may be null.
bool HasCredentials(oxu::IMemoryCryptor* cryptor, const ProxyAuthentication& auth);

// Whether both name the same user with the same password, or none.
bool HaveSameCredentials(oxu::IMemoryCryptor* cryptor, const ProxyAuthentication& a,
                         const ProxyAuthentication& b);

// Of a ProxyAuthType; empty for another value.
constexpr std::string_view AuthTypeName(std::uint32_t type) {
  constexpr std::string_view kNames[] = {"Any", "Basic", "Ntlm", "Negotiate"};
  return type < std::size(kNames) ? kNames[type] : "";
}

}  // namespace network_services
