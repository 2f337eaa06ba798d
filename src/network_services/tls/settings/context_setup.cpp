/*
 * Applies TLS settings to an OpenSSL context, and a few more to a single connection. What a
 * connection can't do without raises an error when it is refused; extras such as the ALPN offer,
 * the server name, an issuer or the trusted time are left out and the connection goes on. Empty
 * lists leave what OpenSSL has. The context should be finished before a connection is made from
 * it, because SSL_new copies many of these settings.
 */
#include "network_services/tls/settings/context_setup.h"

#include <algorithm>
#include <climits>
#include <span>

#include <oxu/network_services/http/http_errors.h>
#include <oxu/runtime/exception.h>
#include <oxu/runtime/text/ascii.h>
#include <oxu/runtime/value/ip_address.h>

#include "network_services/tls/certificates/parse.h"
#include "network_services/tls/certificates/trace.h"
#include "network_services/tls/settings/cipher_names.h"
#include "openssl/cipher_list.h"
#include "oxu/runtime/time/clock.h"

namespace network_services {
namespace {

using oxu::kTraceDebug;
using oxu::kTraceError;
using oxu::kTraceInfo;
using oxu::kTraceWarning;
using oxu::Trace;
using oxu::openssl::ErrorScope;

// A version other than these three raises eNotSupported.
int ProtocolOf(std::uint8_t version) {
  switch (version) {
    case kTls10:
      return TLS1_VERSION;
    case kTls12:
      return TLS1_2_VERSION;
    case kTls13:
      return TLS1_3_VERSION;
  }
  oxu::ThrowCheckResultFailed(oxu::eNotSupported);
}

// Has to run while the failed call's error is still in OpenSSL's queue; with an empty queue the
// number is 0.
[[noreturn]] void ThrowUnusable(const char* what,
                                oxu::SourcePosition at = oxu::SourcePosition::Here()) {
  oxu::ThrowCheckResultFailedWithMessage(eInvalidPeerCertificate,
                                         what + std::to_string(ERR_peek_last_error()), at);
}

}  // namespace

void SetTlsVersion(SSL_CTX* context, std::uint8_t version) {
  const ErrorScope errors;
  SSL_CTX_set_options(context, SSL_OP_ALL | SSL_OP_LEGACY_SERVER_CONNECT | SSL_OP_NO_SSLv3);
  // This is only the lowest version. The highest is not touched, so with kTls12 the two sides may
  // still agree on TLS 1.3.
  if (SSL_CTX_set_min_proto_version(context, ProtocolOf(version)) != 1) {
    oxu::ThrowCheckFailedWithMessage("Cant set tls version " + std::to_string(version));
  }
}

void AllowTls10(SSL_CTX* context) {
  // OpenSSL can refuse TLS 1.0 at levels above 0, so the handshake gets 0 and the former level is
  // kept for certificates. A second call on the same context would read 0 here and lose it.
  const std::intptr_t level = SSL_CTX_get_security_level(context);
  SSL_CTX_set_security_level(context, 0);
  // OpenSSL would judge certificates by that level too.
  SSL_CTX_set_cert_verify_callback(
      context,
      [](X509_STORE_CTX* store, void* level) {
        // OpenSSL has put the connection's level, now 0, into these parameters before it calls
        // this, so the former one is set again just before the check. The pointer carries the
        // number itself, and nothing has to be kept alive for it.
        X509_VERIFY_PARAM_set_auth_level(X509_STORE_CTX_get0_param(store),
                                         static_cast<int>(reinterpret_cast<std::intptr_t>(level)));
        return X509_verify_cert(store);
      },
      reinterpret_cast<void*>(level));
}

void SetupClientCertificate(oxu::TracerRef tracer, SSL_CTX* context,
                            const ClientCertificateAuth& client, oxu::IMemoryCryptor& cryptor) {
  const ErrorScope errors;
  const auto* const pem = reinterpret_cast<const std::uint8_t*>(client.certificate.data());
  Certificates chain;
  ParsePemCertificates(tracer, {pem, pem + client.certificate.size()}, chain);
  // The first certificate of the text must be the client's own; those behind it are taken for its
  // issuers.
  X509* const certificate = chain.front().get();
  // Not the text, which may hold the key as well.
  Trace(tracer, kTraceInfo) << "Setup client certificate auth for "
                            << TraceCertSubject{certificate};
  // Comes before the key, so that SSL_CTX_check_private_key has a certificate to compare it with.
  if (SSL_CTX_use_certificate(context, certificate) != 1) {
    ThrowUnusable("SSL_CTX_use_certificate failed ");
  }
  // The server may know only the root. Issuers that OpenSSL finds too weak to send, it must know.
  for (const auto& issuer : std::span(chain).subspan(1)) {
    const ErrorScope refusal;
    // The context takes its own reference, so `chain` may go when the function ends.
    if (SSL_CTX_add1_chain_cert(context, issuer.get()) != 1) {
      Trace(tracer, kTraceWarning)
          << "Not sending issuer " << TraceCertSubject{issuer.get()} << ": " << TraceSslError{};
    }
  }

  const oxu::secure_string_t text = cryptor.DecryptString(client.encryptedPrivateKey);
  if (text.empty()) {
    oxu::ThrowCheckResultFailedWithMessage(eInvalidPeerCertificate, "private key is empty");
  }
  // The BIO takes its length as an int, and a negative one would make it look for a terminating
  // zero.
  if (text.size() >= INT_MAX) oxu::ThrowCheckFailed();
  // The BIO reads from `text` without copying it, so `text` must outlive it, as the order of
  // declaration ensures.
  const oxu::openssl::BioPtr bio(BIO_new_mem_buf(text.data(), static_cast<int>(text.size())));
  // Without a callback OpenSSL would ask for an encrypted key's password on the terminal. A BIO
  // that could not be made ends as a null key, and so in the same error.
  const oxu::openssl::KeyPtr key(
      bio ? PEM_read_bio_PrivateKey(bio.get(), nullptr, RefusePassword, nullptr) : nullptr);
  if (!key) ThrowUnusable(" read bio pk failed ");
  // A key of another type than the certificate's is taken without a word.
  if (SSL_CTX_use_PrivateKey(context, key.get()) != 1 || SSL_CTX_check_private_key(context) != 1) {
    ThrowUnusable("use PrivateKey failed ");
  }
  // With TLS 1.3 a server may ask for it only when it has read the request.
  SSL_CTX_set_post_handshake_auth(context, 1);
}

void AddCaCertificatesToStore(oxu::TracerRef tracer, SSL_CTX* context,
                              const TlsSettings& settings) {
  const ErrorScope errors;
  // Borrowed from the context, which goes on owning it.
  X509_STORE* const store = SSL_CTX_get_cert_store(context);
  for (std::size_t index = 0; index < settings.ca_certificates.size(); ++index) {
    X509* const certificate = settings.ca_certificates[index].get();
    // One that is there already counts as added.
    if (X509_STORE_add_cert(store, certificate) != 1) {
      const unsigned long error = ERR_peek_last_error();
      Trace(tracer, kTraceError) << " Req #" << index << ": cert import failure: " << error;
      Trace(tracer, kTraceError) << " Req fatal error " << error;
      // The first refusal ends the import, and the certificates added before it stay in the store.
      oxu::ThrowCheckResultFailed(oxu::eUnspecified);
    }
    Trace(tracer, kTraceDebug) << " Req #" << index << ": cert " << TraceCertSubject{certificate}
                               << " has been added to store";
  }
}

void SetCipherList(oxu::TracerRef tracer, SSL_CTX* context, const std::string& cipher_list) {
  // The context then keeps the suites it has.
  if (cipher_list.empty()) return;
  const ErrorScope errors;
  Trace(tracer, kTraceInfo) << "Set cypher list '" << cipher_list << "'";
  if (!oxu::openssl::SSL_CTX_set_cipher_list_orig(context, cipher_list.c_str())) {
    Trace(tracer, kTraceError) << "Failed to SSL_CTX_set_cipher_list " << TraceSslError{};
    oxu::ThrowCheckResultFailed(oxu::eNotSupported);
  }

  const std::string suites = SelectTls13CipherSuites(cipher_list);
  // OpenSSL keeps the suites of TLS 1.3 apart from the others. A list that names none leaves them
  // as they are and does not switch them off.
  if (suites.empty()) return;
  Trace(tracer, kTraceInfo) << "setting tls 1.3 SSL_CTX_set_ciphersuites " << suites;
  if (!SSL_CTX_set_ciphersuites(context, suites.c_str())) {
    Trace(tracer, kTraceError) << "Failed to SSL_CTX_set_ciphersuites " << suites << " / "
                               << TraceSslError{};
    oxu::ThrowCheckResultFailed(oxu::eNotSupported);
  }
}

void SetCurvesList(oxu::TracerRef tracer, SSL_CTX* context, const std::string& curves_list) {
  // The context then keeps its own groups.
  if (curves_list.empty()) return;
  const ErrorScope errors;
  Trace(tracer, kTraceDebug) << "Set encryption curves " << curves_list;
  if (SSL_CTX_set1_groups_list(context, curves_list.c_str()) != 1) {
    Trace(tracer, kTraceError) << "Failed to set curves list " << TraceSslError{};
    oxu::ThrowCheckResultFailed(oxu::eNotSupported);
  }
}

void SetVerificationTime(oxu::TracerRef tracer, SSL_CTX* context, oxu::datetime_t time) {
  // Ticks become whole seconds, dropping the fraction, and then move to the Unix epoch: a time of
  // exactly kUnixEpochSeconds becomes 0.
  const auto seconds = static_cast<std::time_t>(time.ticks / oxu::datetime::kSecond);
  // Certificates are then judged by this fixed time and not by the system's clock.
  X509_VERIFY_PARAM_set_time(SSL_CTX_get0_param(context),
                             seconds - oxu::datetime::kUnixEpochSeconds);
  Trace(tracer, kTraceDebug) << "Trusted time has been set to " << time;
}

// Answers the time it has set. Without a provider, or when that fails, the answer is empty and the
// context's verification time stays as it was.
std::optional<oxu::datetime_t> SetTrustedTime(oxu::TracerRef tracer, SSL_CTX* context,
                                              ITrustedTimeProvider* provider) {
  Trace(tracer, kTraceDebug) << "Current time " << oxu::datetime::Current();
  if (!provider) return std::nullopt;
  oxu::datetime_t time;
  if (const oxu::result_t result = provider->GetTrustedTime(&time); oxu::Failed(result)) {
    Trace(tracer, kTraceDebug) << "Failed to get trusted time " << oxu::ResultCodeWithText{result};
    return std::nullopt;
  }
  SetVerificationTime(tracer, context, time);
  return time;
}

void OfferHttp2(oxu::TracerRef tracer, SSL_CTX* context) {
  // Each name follows a byte with its length, 2 and 8, which makes 12 bytes in all. The escapes
  // end at the 'h', as that is no hex digit. The terminating zero is left out below, since it
  // would read as a name of length 0.
  static constexpr unsigned char kProtocols[] = "\x02h2\x08http/1.1";
  Trace(tracer, kTraceInfo) << "Trying to set ALPN h2";
  // Without the offer the server speaks HTTP/1.1, which will do.
  SSL_CTX_set_alpn_protos(context, kProtocols, sizeof kProtocols - 1);
}

bool IsHttp2Selected(const SSL* connection) {
  // Without an agreed protocol the length stays 0 and the answer is false, as it is before the
  // handshake.
  const unsigned char* name = nullptr;
  unsigned length = 0;
  SSL_get0_alpn_selected(connection, &name, &length);
  return std::string_view(reinterpret_cast<const char*>(name), length) == "h2";
}

void SetServerName(SSL* connection, oxu::string_view_t name) {
  std::string host(name.begin(), name.end());
  // The extension carries names without the final dot: "Example.COM." goes out as "example.com".
  if (host.ends_with('.')) host.pop_back();
  std::ranges::transform(host, host.begin(), oxu::text::ToLowerAscii);
  oxu::ip_t address;
  // Server names must not be IP addresses. A colon, which no host name has, is enough to rule out
  // IPv6; the parser finds the rest.
  const bool is_name =
      host.find(':') == host.npos && oxu::Failed(oxu::ParseIpAddress(host, address));
  const char* const sent = is_name ? host.c_str() : nullptr;
  // A name that can't be sent is left out; the server's certificate is judged all the same.
  const ErrorScope errors;
  // Null clears a name set earlier. OpenSSL copies the name, so `host` need not outlive the call,
  // and it refuses one that is empty or longer than 255 characters.
  SSL_set_tlsext_host_name(connection, sent);
}

// Has to come before the handshake, because the request travels in the client's first message.
void RequestOcspStatus(SSL* connection) {
  SSL_set_tlsext_status_type(connection, TLSEXT_STATUSTYPE_ocsp);
}

// A view of bytes that the connection owns: they must not be freed, nor used after it is gone.
// Without a response OpenSSL answers -1, and the range is empty.
oxu::byte_range_t GetStapledOcspResponse(SSL* connection) {
  const std::uint8_t* response = nullptr;
  const long size = SSL_get_tlsext_status_ocsp_resp(connection, &response);
  if (!response || size <= 0) return {};
  return {response, response + size};
}

}  // namespace network_services
