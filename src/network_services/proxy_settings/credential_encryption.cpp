#include "network_services/proxy_settings/credential_encryption.h"

#include "network_services/auth/credentials.h"

namespace network_services {

using namespace oxu;

void EncryptCredentials(IMemoryCryptor* cryptor, ProxyAuthentication& auth) {
  if (!cryptor) return;
  // A new user comes with his password, also an empty one; a new password may come alone.
  if (!auth.userName.empty()) {
    auth.encryptedUserName = cryptor->EncryptWideString(secure_wstring_t(auth.userName));
  }
  if (!auth.userName.empty() || !auth.password.empty()) {
    auth.encryptedPassword = cryptor->EncryptWideString(secure_wstring_t(auth.password));
  }
  auth.userName.clear();
  auth.password = Password();
}

ProxyAuthentication DecryptCredentials(IMemoryCryptor& cryptor, ProxyAuthentication auth) {
  EncryptCredentials(&cryptor, auth);
  const PlaintextAuth opened = GetPlaintextAuth(nullptr, &cryptor, auth);
  ProxyAuthentication plain;
  plain.authType = auth.authType;
  plain.userName = opened.userName;
  plain.password = opened.password;
  return plain;
}

}  // namespace network_services
