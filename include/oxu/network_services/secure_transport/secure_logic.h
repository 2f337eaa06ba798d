// Where secure sessions come from.
//
//   factory->CreateServerLogic(TlsPskServerSettings{.callback = keys}, logic.Ref());
//   logic->CreateSession(session.Ref());  // for each accepted connection
#pragma once

#include <array>
#include <cstdint>

#include <oxu/network_services/secure_transport/secure_session.h>
#include <oxu/network_services/secure_transport/security_settings.h>
#include <oxu/runtime/class_id.h>

namespace oxu::remoting {

// Pre-shared keys, clients of a security package and the hasher need IMemoryCryptor.
inline constexpr FactoryClass CLSID_SecureLogicFactory{0xD7EB7D14};

// What a listener keeps. Any thread may use it, and its sessions may outlive it.
struct IServerSecureLogic : Interface<0x8147AB9F> {
  virtual result_t CreateSession(ISecureSession** out) = 0;
};

// CLSID_SecureLogicFactory. Settings that can't be used answer eExceptionWithoutResult.
struct ISecureLogicFactory : Interface<0xA7F8A299> {
  // TlsServerSettings, TlsPskServerSettings or SspiServerSettings.
  virtual result_t CreateServerLogic(RecordRef settings, IServerSecureLogic** out) = 0;
  // TlsClientSettings, TlsPskClientSettings or SspiClientSettings.
  virtual result_t CreateClientSession(RecordRef settings, ISecureSession** out) = 0;
};

using settings_digest_t = std::array<std::uint8_t, 32>;

// Fingerprints that tell nothing of the secrets in the settings, and that can be compared with
// those of the same hasher only.
struct ISecureSettingsHasher : Interface<0x8DF463B0> {
  // Of a TlsSecurity, TlsPskSecurity or SspiSecurity; all other records have one and the same.
  // Where one field ends and the next begins doesn't count. Raises exception.
  virtual settings_digest_t Hash(RecordRef settings) = 0;
};

// The same object.
struct ISecureSettingsHasherFactory : Interface<0x38198D4A> {
  virtual result_t CreateSettingsHasher(ISecureSettingsHasher** out) = 0;
};

}  // namespace oxu::remoting
