// The part of SecureSession that gives OpenSSL a pre-shared key, as the secret of a made-up session
// to resume.
#include "network_services/secure_transport/tls/contexts.h"
#include "network_services/secure_transport/tls/secure_session.h"

namespace oxu::secure_transport {
namespace {

// The host's cryptor may answer its failures or raise them.
class TracedCryptor {
 public:
  explicit TracedCryptor(TracerRef tracer) : tracer_(tracer) {}

  // Has to succeed before Decrypt is called, which uses cryptor_ without a check.
  result_t Find(IServiceLocator* locator) {
    return TraceIfFailed(tracer_, GetInterface(locator, cryptor_),
                         "oxu::GetInterface(GetServiceLocator(), cryptor.Ref())");
  }

  // Guarded brings both ways of failing down to one result, which is then traced with the text of
  // `call` and the caller's position.
  result_t Decrypt(byte_range_t block, secure_bytes_t* plain, const char* call,
                   SourcePosition at = SourcePosition::Here()) {
    const result_t result =
        Guarded(tracer_, nullptr, [&] { return cryptor_->DecryptInto(block, plain); });
    return TraceIfFailed(tracer_, result, call, at);
  }

 private:
  TracerRef tracer_;
  ObjectPtr<IMemoryCryptor> cryptor_;
};

// In TLS 1.3 OpenSSL takes an external key in the form of a session: the key is its master secret,
// the cipher settles the hash, and the version has to be set explicitly. `out` is written only
// after every step has succeeded, so on failure it keeps what it had.
result_t MakeKeySession(TracerRef tracer, const secure_bytes_t& key, const SSL_CIPHER* cipher,
                        const char* set_cipher_call, openssl::SslSessionPtr* out) {
  // Everybody knows the empty key.
  if (key.empty()) return Refuse(tracer, "!key.empty()", eInvalidArgument);
  openssl::SslSessionPtr session(SSL_SESSION_new());
  if (!session) return Refuse(tracer, "session", eOutOfMemory);
  // Copies the key, so the caller's buffer can go afterwards. A key too long for the session's
  // field fails here.
  if (!SSL_SESSION_set1_master_key(session.get(), key.data(), key.size())) {
    return Refuse(tracer, "SSL_SESSION_set1_master_key(session, key.data(), key.size())",
                  eInvalidArgument);
  }
  if (!SSL_SESSION_set_cipher(session.get(), cipher)) {
    return Refuse(tracer, set_cipher_call, eInvalidState);
  }
  if (!SSL_SESSION_set_protocol_version(session.get(), TLS1_3_VERSION)) {
    return Refuse(tracer, "SSL_SESSION_set_protocol_version(session, 0x0304)", eInvalidState);
  }
  *out = std::move(session);
  return sOk;
}

}  // namespace

// OpenSSL calls this on the client while it builds a hello, inside SSL_do_handshake. Guarded keeps
// exceptions from crossing OpenSSL's C frames, and 0 ends the handshake. On success OpenSSL owns
// the session, but the identity remains ours and has to stay readable, which is why it lives in a
// member that DoHandshake empties only at the end.
int SecureSession::OnUseSession(SSL* ssl, const EVP_MD* digest, const unsigned char** identity,
                                std::size_t* identity_size, SSL_SESSION** session) {
  auto* const self = static_cast<SecureSession*>(SSL_get_ex_data(ssl, 0));
  if (!self) return 0;
  openssl::SslSessionPtr made;
  if (Failed(Guarded(self->tracer(), nullptr, [&] { return self->UseSession(digest, &made); }))) {
    return 0;
  }
  *identity = self->identity_.data();
  *identity_size = self->identity_.size();
  *session = made.release();
  return 1;
}

// The server's counterpart, called when a client offers an identity. To OpenSSL, returning 1 with
// a null session would mean an unknown identity and allow a handshake with a certificate. Here a
// failure returns 0 instead, which ends the handshake; `made` is then still null.
int SecureSession::OnFindSession(SSL* ssl, const unsigned char* identity, std::size_t identity_size,
                                 SSL_SESSION** session) {
  auto* const self = static_cast<SecureSession*>(SSL_get_ex_data(ssl, 0));
  if (!self) return 0;
  openssl::SslSessionPtr made;
  const result_t result = Guarded(self->tracer(), nullptr, [&] {
    return self->FindSession({identity, identity + identity_size}, &made);
  });
  *session = made.release();
  return Succeeded(result);
}

// There is a digest when the server has asked for a second hello.
result_t SecureSession::UseSession(const EVP_MD* digest, openssl::SslSessionPtr* session) {
  // The value {0xFF, 0xFF} becomes {0x13, 0x02}, the same mapping that FilterSuites used for the
  // context, so both settle on one suite.
  const auto [high, low] = Resolve(client_security_.cipherSuite);
  const std::uint8_t suite[] = {high, low};
  const SSL_CIPHER* const cipher = SSL_CIPHER_find(ssl_.get(), suite);
  if (!cipher) {
    Trace(tracer(), kTraceError) << FailedCheck{"cipher != nullptr"}
                                 << ", cannot find selected cipher suite " << suite_names_;
    return eNotMatched;
  }

  TracedCryptor cryptor(tracer());
  secure_bytes_t key;
  result_t result = cryptor.Find(GetServiceLocator());
  if (Failed(result)) return result;
  // Goes into the member because OpenSSL reads it after the callback has returned. The key below
  // can be a local, since the session gets its own copy. After a request for a second hello this
  // runs again and fills identity_ anew.
  result = cryptor.Decrypt(client_security_.identify, &identity_,
                           "cryptor->DecryptMemory(m_clientSecurity.identify, m_identity)");
  if (Failed(result)) return result;
  result = cryptor.Decrypt(client_security_.key, &key,
                           "cryptor->DecryptMemory(m_clientSecurity.key, key)");
  if (Failed(result)) return result;
  result =
      MakeKeySession(tracer(), key, cipher, "SSL_SESSION_set_cipher(session, cipher)", session);
  if (Failed(result)) return result;

  // One algorithm has several objects.
  if (digest &&
      EVP_MD_get_type(SSL_CIPHER_get_handshake_digest(cipher)) != EVP_MD_get_type(digest)) {
    // A key is bound to the hash of its suite: one for 0x1301 goes with SHA-256 and can't serve a
    // handshake that runs on SHA-384. The session is already made at this point, but OnUseSession
    // drops it when this fails.
    Trace(tracer(), kTraceError)
        << FailedCheck{"!md || (SSL_CIPHER_get_handshake_digest(cipher) == md)"}
        << ", digest and cipher are not compatible";
    return eInvalidSignature;
  }
  return sOk;
}

// Runs inside SSL_do_handshake, and so with mutex_ held by DoHandshake: while the host's callback
// takes its time, other threads wait in the methods that lock. The cryptor is looked up first, so
// the host isn't asked for a key that couldn't be decrypted.
result_t SecureSession::FindSession(byte_range_t identity, openssl::SslSessionPtr* session) {
  if (!callback_) {
    Trace(tracer(), kTraceError) << FailedCheck{"m_callback"} << ", TLS PSK callback is not set";
    return eInvalidState;
  }
  TracedCryptor cryptor(tracer());
  result_t result = cryptor.Find(GetServiceLocator());
  if (Failed(result)) return result;

  const SSL_CIPHER* cipher = SSL_get_current_cipher(ssl_.get());
  // A TLS 1.3 server chooses the suite before it looks at the offered keys, but during the
  // handshake that choice may be visible only as the pending cipher.
  if (!cipher) cipher = SSL_get_pending_cipher(ssl_.get());
  if (!cipher) {
    Trace(tracer(), kTraceError) << FailedCheck{"usedCipher"}
                                 << ", no cipher in incoming connection";
    return eInvalidType;
  }
  Trace(tracer(), kTraceDebug) << "Secure session: incoming connection uses "
                               << SSL_CIPHER_get_name(cipher) << " cipher";

  bytes_t encrypted_key;
  // The host gets the chosen suite along with the identity, and client_info_ as SetClientInfo left
  // it, so that has to be set before the handshake. The key comes back encrypted and is decrypted
  // only for the session below.
  result = TraceIfFailed(
      tracer(),
      callback_->RequestPresharedKey(client_info_, SuiteOf(cipher), identity, &encrypted_key),
      "m_callback->RequestPresharedKey(&m_clientInfo, "
      "oxu::remoting::iana_cipher_suite::cipher_suite{static_cast<uint8_t>(Id >> 8), "
      "static_cast<uint8_t>(Id)}, oxu::make_const_blob_range(identity, identity_len), "
      "encryptedKey)");
  if (Failed(result)) return result;
  secure_bytes_t key;
  result = cryptor.Decrypt(encrypted_key, &key, "cryptor->DecryptMemory(encryptedKey, key)");
  if (Failed(result)) return result;
  return MakeKeySession(tracer(), key, cipher, "SSL_SESSION_set_cipher(session, usedCipher)",
                        session);
}

}  // namespace oxu::secure_transport
