/*
 * Runs TLS over two memory buffers, so the caller does all network transfer: PutNetworkData fills
 * one, GetNetworkData drains the other. DoHandshake is repeated with new input for as long as it
 * answers sMoreDataNeeded; its final result is kept and governs Encrypt and Decrypt. A handshake
 * that OpenSSL calls finished still has to pass JudgePeer, by the kind of proof the constructor
 * chose. Methods that touch the connection lock mutex_, and Encrypt and Decrypt call DoHandshake
 * under that lock, so it must be recursive.
 */
#include "network_services/secure_transport/tls/secure_session.h"

#include <algorithm>
#include <climits>

#include "network_services/secure_transport/tls/contexts.h"

namespace oxu::secure_transport {
namespace {

// As much of a size as one call of OpenSSL takes.
int Portion(std::size_t size) { return static_cast<int>(std::min<std::size_t>(size, INT_MAX)); }

}  // namespace

// Peer verification takes precedence: with both it and a callback, the proof is a certificate. The
// find callback is installed in each case; without a host callback FindSession fails, so a client
// that offers a key is turned away.
SecureSession::SecureSession(IServiceLocator* locator, SSL_CTX* context, bool verify_peer,
                             IPresharedKeyCallback* callback)
    : ObjectBase(locator),
      proof_(verify_peer ? Proof::kCertificate
             : callback  ? Proof::kPresharedKey
                         : Proof::kNone),
      callback_(callback) {
  Open(context);
  SSL_set_accept_state(ssl_.get());
  SSL_set_psk_find_session_callback(ssl_.get(), OnFindSession);
  Trace(tracer(), kTraceDebug) << "Secure session: created server TLS/TLS PSK session"
                               << (verify_peer ? " with peer verification" : "");
}

SecureSession::SecureSession(IServiceLocator* locator, const TlsClientSettings& settings)
    : ObjectBase(locator), proof_(Proof::kCertificate) {
  Open(MakeClientContext(settings).get());
  SSL_set_connect_state(ssl_.get());
  Trace(tracer(), kTraceDebug) << "Secure session: created client TLS session, cipher suite "
                               << settings.ciphers;
}

SecureSession::SecureSession(IServiceLocator* locator, const TlsPskClientSettings& settings)
    : ObjectBase(locator), proof_(Proof::kPresharedKey), client_security_(settings) {
  // Raises if the suite isn't available, so no session comes into being without one. It also fills
  // suite_names_, which the traces use.
  Open(MakePskClientContext(tracer(), settings.cipherSuite, &suite_names_).get());
  SSL_set_connect_state(ssl_.get());
  SSL_set_psk_use_session_callback(ssl_.get(), OnUseSession);
  Trace(tracer(), kTraceDebug)
      << "Secure session: created client TLS PSK session, allowed cipher suites " << suite_names_;
}

// The connection takes its own reference to the context.
void SecureSession::Open(SSL_CTX* context) {
  ssl_.reset(SSL_new(context));
  openssl::BioPtr input(BIO_new(BIO_s_mem()));
  openssl::BioPtr output(BIO_new(BIO_s_mem()));
  // Checked while the smart pointers still own both buffers, so a failure frees them. SSL_set_bio
  // then takes them over, and input_ and output_ are plain pointers that live as long as ssl_.
  Require(ssl_ && input && output);
  input_ = input.release();
  output_ = output.release();
  SSL_set_bio(ssl_.get(), input_, output_);
  // Slot 0 is where OnUseSession and OnFindSession find their object. It holds a bare address, so
  // the object must not move.
  Require(SSL_set_ex_data(ssl_.get(), 0, this) == 1);
}

result_t SecureSession::PutNetworkData(byte_range_t networkIn) {
  const std::lock_guard lock(mutex_);
  // One call takes at most INT_MAX bytes: 3,000,000,000 go in as 2,147,483,647 and then
  // 852,516,353. If a later portion fails, the earlier ones stay in the buffer.
  while (!networkIn.empty()) {
    const int size = Portion(networkIn.size());
    if (BIO_write(input_, networkIn.data(), size) != size) {
      ERR_clear_error();
      return Refuse(tracer(), "static_cast<size_t>(sslRes) == networkIn.size()", eOutOfMemory);
    }
    networkIn.remove_prefix(size);
  }
  return sOk;
}

result_t SecureSession::GetNetworkData(range_t<>* networkOut) {
  const std::lock_guard lock(mutex_);
  // An empty buffer answers with a negative count, which becomes an empty range and sOk. What
  // doesn't fit stays for the next call, so the caller repeats until nothing comes.
  const int count = BIO_read(output_, networkOut->data(), Portion(networkOut->size()));
  *networkOut = networkOut->first(std::max(count, 0));
  return sOk;
}

result_t SecureSession::DoHandshake() {
  const std::lock_guard lock(mutex_);
  if (handshake_) return *handshake_;
  // SSL_get_error also looks at the thread's error queue, so an old entry left there would distort
  // the result.
  ERR_clear_error();
  const int returned = SSL_do_handshake(ssl_.get());
  const result_t result = returned == 1 ? JudgePeer() : FailureOf(returned);
  // Only this result is not kept, because the handshake can go on. Any other is final, a refusal
  // by JudgePeer included, and later calls repeat it without asking OpenSSL.
  if (result == sMoreDataNeeded) return result;
  identity_ = {};
  handshake_ = result;
  return result;
}

// To OpenSSL a client's handshake is a success with any server at all.
result_t SecureSession::JudgePeer() {
  if (proof_ == Proof::kNone) return sOk;
  // A server that doesn't know the key can pass over it and show some certificate.
  if (proof_ == Proof::kPresharedKey)
    return SSL_session_reused(ssl_.get()) ? sOk : ePeerNotVerified;

  Trace(tracer(), kTraceDebug) << "Secure session: handshake finished with cipher "
                               << SSL_CIPHER_get_name(SSL_get_current_cipher(ssl_.get()))
                               << ", security level " << SSL_get_security_level(ssl_.get());
  const openssl::X509Ptr peer(SSL_get1_peer_certificate(ssl_.get()));
  // The verify result is X509_V_OK also when the peer has shown no certificate, so its presence
  // has to be tested as well.
  return peer && SSL_get_verify_result(ssl_.get()) == X509_V_OK ? sOk : ePeerNotVerified;
}

// Writing and reading would finish a handshake by themselves, and skip the judgement of the peer.
result_t SecureSession::Encrypt(range_t<> data) {
  const std::lock_guard lock(mutex_);
  result_t result = DoHandshake();
  // An unfinished or failed handshake skips the loop, and its result is returned with nothing
  // written. A second round comes only for data above INT_MAX, since partial writes aren't
  // enabled.
  for (range_t<> rest = data; result == sOk;) {
    ERR_clear_error();
    const int count = SSL_write(ssl_.get(), rest.data(), Portion(rest.size()));
    if (count < 1) {
      result = FailureOf(count);
      break;
    }
    rest.remove_prefix(count);
    if (rest.empty()) {
      Trace(tracer(), kTraceDebug) << "Secure session: written " << data.size() << " bytes to BIO";
      return sOk;
    }
  }
  Trace(tracer(), kTraceDebug) << "Secure session: got error " << ResultCodeWithText{result}
                               << " while writing to BIO";
  return result;
}

result_t SecureSession::Decrypt(range_t<>* data) {
  const std::lock_guard lock(mutex_);
  // An earlier failure is answered before anything is read: first that of the handshake, then the
  // one a former call stored in end_of_input_.
  result_t result = Failed(handshake_.value_or(sOk)) ? *handshake_ : end_of_input_;
  if (result == sOk && HasInput()) result = DoHandshake();

  std::size_t filled = 0;
  // Gathers as many records as fit. With two records of 100 bytes and half of a third, the third
  // read wants more data, and the caller gets 200 bytes and sOk. Without any input the answer is
  // sOk with an empty range.
  while (result == sOk && filled < data->size() && HasInput()) {
    ERR_clear_error();
    const int count = SSL_read(ssl_.get(), data->data() + filled, Portion(data->size() - filled));
    if (count > 0) {
      filled += count;
    } else if (Failed(result = FailureOf(count))) {
      end_of_input_ = result;  // the data before it goes first
    }
  }

  if (filled != 0) {
    Trace(tracer(), kTraceDebug) << "Secure session: read " << filled << " bytes from BIO";
  } else if (result != sOk) {
    Trace(tracer(), kTraceDebug) << "Secure session: got error " << ResultCodeWithText{result}
                                 << " while reading from BIO";
    *data = {};
    return result;
  }
  *data = data->first(filled);
  return sOk;
}

result_t SecureSession::Shutdown() {
  const std::lock_guard lock(mutex_);
  ERR_clear_error();
  const int returned = SSL_shutdown(ssl_.get());
  // Zero means that our closing alert is written but the peer's hasn't come. The caller still has
  // to fetch the alert with GetNetworkData, and may call again after new input.
  return returned > 0 ? sOk : returned == 0 ? sMoreDataNeeded : FailureOf(returned);
}

result_t SecureSession::SetClientInfo(RecordRef info) {
  return CopyClientInfo(tracer(), info, &client_info_);
}

// What a record held beyond the caller's buffer is in neither BIO.
bool SecureSession::HasInput() const {
  // After reading 60 bytes of a 100-byte record, input_ may be empty while SSL_pending reports the
  // other 40.
  return BIO_pending(input_) > 0 || SSL_pending(ssl_.get()) > 0;
}

result_t SecureSession::FailureOf(int returned) {
  // Must directly follow the failed call and precede the clearing, because it reads the error
  // queue.
  const int error = SSL_get_error(ssl_.get(), returned);
  ERR_clear_error();
  switch (error) {
    case SSL_ERROR_SSL:
      return eTlsFailure;
    case SSL_ERROR_WANT_READ:
      return sMoreDataNeeded;
    // A memory buffer grows as needed, so waiting to write isn't a normal state here.
    case SSL_ERROR_WANT_WRITE:
      return eUnexpected;
    case SSL_ERROR_ZERO_RETURN:
      return eSessionClosed;
  }
  return eUnspecified;
}

}  // namespace oxu::secure_transport
