// One end of a TLS connection between two memory buffers, with certificates or a pre-shared key.
#pragma once

#include <mutex>
#include <optional>
#include <string>

#include "network_services/secure_transport/checks.h"
#include "network_services/secure_transport/tls/library.h"
#include "oxu/runtime/object/object.h"

namespace oxu::secure_transport {

// The constructors raise CheckFailedException.
class SecureSession : public ObjectBase, public Implements<ISecureSession> {
 public:
  // A server's end. Only one with pre-shared keys has a callback.
  SecureSession(IServiceLocator* locator, SSL_CTX* context, bool verify_peer,
                IPresharedKeyCallback* callback);
  SecureSession(IServiceLocator* locator, const TlsClientSettings& settings);
  SecureSession(IServiceLocator* locator, const TlsPskClientSettings& settings);

  result_t PutNetworkData(byte_range_t networkIn) override;
  result_t GetNetworkData(range_t<>* networkOut) override;
  result_t DoHandshake() override;
  result_t Encrypt(range_t<> data) override;
  result_t Decrypt(range_t<>* data) override;
  result_t Shutdown() override;
  result_t SetClientInfo(RecordRef info) override;

 private:
  // What the peer has to show in the handshake.
  enum class Proof { kNone, kCertificate, kPresharedKey };

  void Open(SSL_CTX* context);
  result_t JudgePeer();
  bool HasInput() const;
  // The code for what a call of OpenSSL has just returned.
  result_t FailureOf(int returned);

  // OpenSSL's questions for the key.
  static int OnUseSession(SSL* ssl, const EVP_MD* digest, const unsigned char** identity,
                          std::size_t* identity_size, SSL_SESSION** session);
  static int OnFindSession(SSL* ssl, const unsigned char* identity, std::size_t identity_size,
                           SSL_SESSION** session);
  result_t UseSession(const EVP_MD* digest, openssl::SslSessionPtr* session);
  result_t FindSession(byte_range_t identity, openssl::SslSessionPtr* session);

  const CryptoSslModuleRef library_;
  const Proof proof_;
  const ObjectPtr<IPresharedKeyCallback> callback_;
  const TlsPskClientSettings client_security_;
  std::string suite_names_;
  TcpClientInfo client_info_;

  std::recursive_mutex mutex_;
  openssl::SslPtr ssl_;
  BIO* input_ = nullptr;  // both belong to ssl_
  BIO* output_ = nullptr;
  secure_bytes_t identity_;            // a client's, while OpenSSL needs it
  std::optional<result_t> handshake_;  // how it has ended
  result_t end_of_input_ = sOk;        // why nothing more can be read
};

}  // namespace oxu::secure_transport
