/*
 * Turns a settings record into the object that serves it: a session for clients, and for servers a
 * logic object that makes sessions on request. The type of the record picks the branch, and a
 * record that fits no branch fails a Require. What a server's sessions have in common, the TLS
 * context or the package and callback, lives in the logic object and is handed to each session by
 * CreateSession. The constructors and HandOut may raise, so the factory's methods and
 * CreateSession run them inside Guarded, which answers with a result_t.
 */
#include "network_services/secure_transport/secure_logic_factory.h"

#include "network_services/secure_transport/secure_settings_hasher.h"
#include "network_services/secure_transport/sspi/sspi_secure_session.h"
#include "network_services/secure_transport/tls/contexts.h"
#include "network_services/secure_transport/tls/secure_session.h"

namespace oxu::secure_transport {
namespace {

// Stores a new T(locator, arguments...) in `out`.
template <class T, class Interface, class... Arguments>
result_t HandOut(IServiceLocator* locator, Interface** out, const Arguments&... arguments) {
  // Raises for a null `out` before anything is built.
  Require(out != nullptr);
  ObjectPtr<T> object;
  // `out` is written whatever the result, so after a failure it holds what `object` held then, not
  // the caller's old value.
  const result_t result = Object<T>::CreateInstance(locator, object, arguments...);
  *out = object.relinquish();
  return result;
}

// Serves both kinds of TLS server. Certificate settings set verify_peer_ and leave callback_ null;
// pre-shared key settings set callback_ and leave verify_peer_ false.
class TlsServerLogic : public ObjectBase, public Implements<IServerSecureLogic> {
 public:
  TlsServerLogic(IServiceLocator* locator, const TlsServerSettings& settings)
      : ObjectBase(locator),
        context_(MakeServerContext(settings)),
        verify_peer_(settings.verifyPeer) {}
  // tracer() can be used here because the ObjectBase is complete before the members are
  // initialised.
  TlsServerLogic(IServiceLocator* locator, const TlsPskServerSettings& settings)
      : ObjectBase(locator),
        context_(MakePskServerContext(tracer(), settings)),
        callback_(settings.callback) {}

  result_t CreateSession(ISecureSession** out) override {
    return Guarded(tracer(), nullptr, [&] {
      return HandOut<SecureSession>(GetServiceLocator(), out, context_.get(), verify_peer_,
                                    callback_.get());
    });
  }

 private:
  // Declared ahead of context_, so it is built before the SSL_CTX and released after it.
  const CryptoSslModuleRef library_;
  const openssl::SslContextPtr context_;
  const ObjectPtr<IPresharedKeyCallback> callback_;
  const bool verify_peer_ = false;
};

// Keeps the package and the callback, and puts new settings together for every session.
// Credentials are acquired by the session's constructor, so a package without them fails in
// CreateSession, not in CreateServerLogic.
class SspiServerLogic : public ObjectBase, public Implements<IServerSecureLogic> {
 public:
  SspiServerLogic(IServiceLocator* locator, const SspiServerSettings& settings)
      : ObjectBase(locator), package_(settings.package), callback_(settings.callback) {}

  result_t CreateSession(ISecureSession** out) override {
    return Guarded(tracer(), nullptr, [&] {
      return HandOut<SspiSecureSession>(GetServiceLocator(), out,
                                        SspiServerSettings{package_, callback_.get()});
    });
  }

 private:
  const sspi_package package_;
  const ObjectPtr<ISspiConnectionCallback> callback_;
};

}  // namespace

SecureLogicFactory::SecureLogicFactory(IServiceLocator* locator) : ObjectBase(locator) {
  // OPENSSL_init_ssl answers 1 on success and may be called repeatedly, so each factory can call
  // it.
  if (OPENSSL_init_ssl(0, nullptr) != 1) ThrowCheckResultFailed(eNotReady);
}

result_t SecureLogicFactory::CreateServerLogic(RecordRef settings, IServerSecureLogic** out) {
  IServiceLocator* const locator = GetServiceLocator();
  return Guarded(tracer(), nullptr, [&] {
    if (const auto* tls = settings.get_if<TlsServerSettings>()) {
      return HandOut<TlsServerLogic>(locator, out, *tls);
    }
    if (const auto* psk = settings.get_if<TlsPskServerSettings>()) {
      return HandOut<TlsServerLogic>(locator, out, *psk);
    }
    const auto* sspi = settings.get_if<SspiServerSettings>();
    // The last type that is left: any other record raises here.
    Require(sspi != nullptr);
    return HandOut<SspiServerLogic>(locator, out, *sspi);
  });
}

// Nothing is shared between client sessions, so they are made straight from the settings without a
// logic object in between.
result_t SecureLogicFactory::CreateClientSession(RecordRef settings, ISecureSession** out) {
  IServiceLocator* const locator = GetServiceLocator();
  return Guarded(tracer(), nullptr, [&] {
    if (const auto* tls = settings.get_if<TlsClientSettings>()) {
      return HandOut<SecureSession>(locator, out, *tls);
    }
    if (const auto* psk = settings.get_if<TlsPskClientSettings>()) {
      return HandOut<SecureSession>(locator, out, *psk);
    }
    const auto* sspi = settings.get_if<SspiClientSettings>();
    Require(sspi != nullptr);
    return HandOut<SspiSecureSession>(locator, out, *sspi);
  });
}

result_t SecureLogicFactory::CreateSettingsHasher(ISecureSettingsHasher** out) {
  return Guarded(tracer(), nullptr,
                 [&] { return HandOut<SecureSettingsHasher>(GetServiceLocator(), out); });
}

}  // namespace oxu::secure_transport
