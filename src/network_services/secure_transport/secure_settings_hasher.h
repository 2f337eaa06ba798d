// HMAC-SHA-256 over the fields of settings, under a random key of its own.
#pragma once

#include <oxu/network_services/secure_transport/secure_logic.h>

#include "openssl/module_ref.h"
#include "oxu/runtime/object/object.h"

namespace oxu::secure_transport {

class SecureSettingsHasher : public ObjectBase, public Implements<remoting::ISecureSettingsHasher> {
 public:
  explicit SecureSettingsHasher(IServiceLocator* locator);

  remoting::settings_digest_t Hash(remoting::RecordRef settings) override;

 private:
  const CryptoSslModuleRef library_;
  const ObjectPtr<IMemoryCryptor> cryptor_;
  const bytes_t encrypted_key_;
};

}  // namespace oxu::secure_transport
