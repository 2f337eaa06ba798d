// Moving the credentials of a proxy between their plain and their encrypted fields.
#pragma once

#include <oxu/network_services/proxy/proxy_settings.h>
#include <oxu/runtime/crypto.h>

namespace network_services {

// What stands in the plain fields takes the place of the encrypted ones, and is gone from there.
// Without a cryptor nothing changes.
void EncryptCredentials(oxu::IMemoryCryptor* cryptor, ProxyAuthentication& auth);

// The same credentials in the plain fields alone. Raises ePasswordInvalid when another process has
// encrypted them.
ProxyAuthentication DecryptCredentials(oxu::IMemoryCryptor& cryptor, ProxyAuthentication auth);

}  // namespace network_services
