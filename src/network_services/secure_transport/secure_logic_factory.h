// CLSID_SecureLogicFactory.
#pragma once

#include <oxu/network_services/secure_transport/secure_logic.h>

#include "openssl/module_ref.h"
#include "oxu/runtime/object/object.h"

namespace oxu::secure_transport {

// Makes server logic, client sessions and settings hashers, and gives each new object away through
// `out`. It keeps no settings, so one call does not affect the next.
class SecureLogicFactory
    : public ObjectBase,
      public Implements<remoting::ISecureLogicFactory, remoting::ISecureSettingsHasherFactory> {
 public:
  // Raises eNotReady when the TLS library can't be initialised.
  explicit SecureLogicFactory(IServiceLocator* locator);

  result_t CreateServerLogic(remoting::RecordRef settings,
                             remoting::IServerSecureLogic** out) override;
  result_t CreateClientSession(remoting::RecordRef settings,
                               remoting::ISecureSession** out) override;

  result_t CreateSettingsHasher(remoting::ISecureSettingsHasher** out) override;

 private:
  // Members are built before the constructor's body runs, so this is already held when
  // OPENSSL_init_ssl is called there.
  const CryptoSslModuleRef library_;
};

}  // namespace oxu::secure_transport
