/*
 * Computes a keyed digest of a settings record. The key is random and made in the constructor, so
 * digests can be compared only when they come from the same hasher object. Hash picks the fields
 * by the record's type and feeds them in a fixed order to a FieldMac, which wraps the OpenSSL
 * context for one digest. The MAC key is kept encrypted between calls, and pre-shared keys and
 * SSPI logons are decrypted just for the feeding. Failures raise.
 */
#include "network_services/secure_transport/secure_settings_hasher.h"

#include <bit>

#include <openssl/core_names.h>

#include "network_services/secure_transport/checks.h"
#include "network_services/secure_transport/tls/library.h"

namespace oxu::secure_transport {
namespace {

// Feed hashes a number's bytes straight from memory: 0x0102 goes in as 02 01 here, but would be 01
// 02 on a big-endian machine.
static_assert(std::endian::native == std::endian::little, "numbers and texts are fed as they lie");

// ERR_get_error also removes the entry from the thread's error queue, so it must be called once
// per failure.
exception LibraryError(string_view_t message = "OpenSSL error",
                       SourcePosition at = SourcePosition::Here()) {
  exception error(message, at);
  error.SetProperty("OpenSSL error code", static_cast<std::uint32_t>(ERR_get_error()));
  return error;
}

// RAND_bytes can answer 0 or -1 on failure, hence the comparison with 1.
bytes_t MakeEncryptedKey(IMemoryCryptor& cryptor) {
  secure_bytes_t key(32);
  if (RAND_bytes(key.data(), static_cast<int>(key.size())) != 1) throw LibraryError();
  return cryptor.EncryptBytes(key);
}

class FieldMac {
 public:
  explicit FieldMac(const secure_bytes_t& key) {
    const openssl::Handle<EVP_MAC, EVP_MAC_free> hmac(EVP_MAC_fetch(nullptr, "HMAC", nullptr));
    // The context takes its own reference to the algorithm, so `hmac` may go at the end of the
    // constructor. A failed fetch leaves context_ null, and one Require covers both calls.
    if (hmac) context_.reset(EVP_MAC_CTX_new(hmac.get()));
    Require(context_ != nullptr);
    // OSSL_PARAM takes a pointer to non-const, hence an array; its length of 6 leaves out the
    // terminator.
    char digest[] = "SHA256";
    const OSSL_PARAM parameters[] = {
        OSSL_PARAM_utf8_string(OSSL_MAC_PARAM_DIGEST, digest, sizeof digest - 1), OSSL_PARAM_END};
    if (!EVP_MAC_init(context_.get(), key.data(), key.size(), parameters)) throw LibraryError();
  }

  template <std::integral Number>
  void Feed(const char* field, Number number) {
    FeedBytes(field, &number, sizeof number);
  }
  template <class Elements>
  void FeedAll(const char* field, const Elements& elements) {
    // The size is in bytes: a text of 3 UTF-16 units feeds 6.
    FeedBytes(field, elements.data(), elements.size() * sizeof *elements.data());
  }

  settings_digest_t Finish() {
    settings_digest_t digest;
    std::size_t size = 0;
    // Fails when the digest type has less room than the 32 bytes of SHA-256. A finished context
    // takes no more fields, so each digest needs a new FieldMac.
    if (!EVP_MAC_final(context_.get(), digest.data(), &size, digest.size())) throw LibraryError();
    return digest;
  }

 private:
  void FeedBytes(const char* field, const void* bytes, std::size_t size) {
    // Empty fields stop here, so their data pointer, which may be null, does not reach OpenSSL.
    if (size == 0 ||
        EVP_MAC_update(context_.get(), static_cast<const std::uint8_t*>(bytes), size)) {
      return;
    }
    exception error = LibraryError("OpenSSL error while field hashing");
    error.SetProperty("Field name", string_t(field));
    throw error;
  }

  openssl::Handle<EVP_MAC_CTX, EVP_MAC_CTX_free> context_;
};

}  // namespace

// encrypted_key_ is made with cryptor_, which must therefore stay declared before it.
SecureSettingsHasher::SecureSettingsHasher(IServiceLocator* locator)
    : ObjectBase(locator),
      cryptor_(GetInterfaceOrThrow<IMemoryCryptor>(locator)),
      encrypted_key_(MakeEncryptedKey(*cryptor_)) {}

settings_digest_t SecureSettingsHasher::Hash(RecordRef settings) {
  if (settings.serid == 0) return {};
  FieldMac mac(cryptor_->DecryptBytes(encrypted_key_));
  if (const auto* tls = settings.get_if<TlsSecurity>()) {
    mac.Feed("maxChainDepth", tls->maxChainDepth);
    mac.Feed("ciphers", tls->ciphers);
    for (const bytes_t& root : tls->rootCertificates) mac.FeedAll("rootCertificates", root);
    for (const bytes_t& link : tls->certificateChain) mac.FeedAll("certificateChain", link);
    mac.FeedAll("privateKey", tls->privateKey);
  } else if (const auto* psk = settings.get_if<TlsPskSecurity>()) {
    // Both bytes make one number: 0x13 and 0x01 give 0x1301.
    mac.Feed("cipherSuite",
             static_cast<std::uint16_t>(psk->cipherSuite.high << 8 | psk->cipherSuite.low));
    // The decrypted temporary lives until FeedAll returns, so no plain copy outlasts the
    // statement.
    mac.FeedAll("identify", cryptor_->DecryptBytes(psk->identify));
    mac.FeedAll("key", cryptor_->DecryptBytes(psk->key));
  } else if (const auto* sspi = settings.get_if<SspiSecurity>()) {
    mac.Feed("package", static_cast<std::uint8_t>(sspi->package));
    mac.FeedAll("targetName", sspi->targetName);
    if (sspi->credentials) {
      mac.FeedAll("userName", cryptor_->DecryptWideString(sspi->credentials->userName));
      mac.FeedAll("password", cryptor_->DecryptWideString(sspi->credentials->password));
    }
  }
  return mac.Finish();
}

}  // namespace oxu::secure_transport
