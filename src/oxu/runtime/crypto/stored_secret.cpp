/*
 * Turns a secret into a blob that can be stored, and back. SealSecret fills a header with a new
 * salt, derives a key and nonce from it, and encrypts; OpenSecret checks the header, derives the
 * same values from the stored salt, and decrypts. Derive and RunCipher serve both directions, so a
 * change to either affects blobs that already exist. Results reach the caller's output only after
 * every step has succeeded.
 */
#include "oxu/runtime/crypto/stored_secret.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include <openssl/core_names.h>
#include <openssl/params.h>

#include "oxu/runtime/crypto/openssl_handle.h"
#include "platform/memory/random.h"

namespace oxu {
namespace {

// A blob is this header, the encrypted text, and the tag of both. All of AES-256-GCM's key and
// nonce come from the scope's key, the salt and the entropy, so that no two blobs share them.
struct Header {
  // The header is copied into the blob as it lies in memory. All members are bytes, so there is no
  // padding: 4 + 1 + 1 + 32 = 38. Another order or size would make stored blobs unreadable.
  char magic[4];
  std::uint8_t version;
  std::uint8_t scope;
  std::uint8_t salt[32];
};
constexpr char kMagic[4] = {'O', 'X', 'U', 'S'};
constexpr std::uint8_t kVersion = 1;
constexpr std::size_t kTagSize = 16;
// 38 + 16 = 54 bytes, so a secret of 10 bytes makes a blob of 64.
constexpr std::size_t kOverhead = sizeof(Header) + kTagSize;

// RunCipher lays this over the 44 derived bytes, so its layout is part of the format as well.
struct KeyAndNonce {
  std::uint8_t key[32];
  std::uint8_t nonce[12];
};

// HKDF-SHA-256. The secret input is the scope's key, whose size is fixed, and then the entropy.
result_t Derive(IKeySource& keys, const Header& header, byte_range_t entropy,
                secure_bytes_t* derived) {
  secure_bytes_t secret(IKeySource::kKeySize);
  if (const result_t result = keys.GetKey(header.scope, secret.data()); result != sOk) {
    // A success code other than sOk becomes a failure here. Callers test only with Failed and
    // would otherwise go on without a derived key.
    return Failed(result) ? result : eInvalidResult;
  }
  secret.append(entropy.begin(), entropy.end());

  char digest[] = "SHA256";
  // This text goes into the derivation without its terminator. Changing it changes every derived
  // key, and stored blobs would no longer open.
  char info[] = "oxu stored secret";
  OSSL_PARAM parameters[] = {
      OSSL_PARAM_construct_utf8_string(OSSL_KDF_PARAM_DIGEST, digest, 0),
      OSSL_PARAM_construct_octet_string(OSSL_KDF_PARAM_KEY, secret.data(), secret.size()),
      OSSL_PARAM_construct_octet_string(OSSL_KDF_PARAM_SALT, const_cast<std::uint8_t*>(header.salt),
                                        sizeof header.salt),
      OSSL_PARAM_construct_octet_string(OSSL_KDF_PARAM_INFO, info, sizeof info - 1),
      OSSL_PARAM_construct_end(),
  };
  derived->resize(sizeof(KeyAndNonce));
  const KdfHandle function(EVP_KDF_fetch(nullptr, "HKDF", nullptr));
  const KdfContextHandle context(EVP_KDF_CTX_new(function.get()));
  const bool done =
      context && EVP_KDF_derive(context.get(), derived->data(), derived->size(), parameters) > 0;
  return done ? sOk : eUnspecified;
}

// Encrypts or decrypts `size` bytes and makes or checks the tag.
bool RunCipher(bool encrypts, const secure_bytes_t& derived, const Header& header,
               const std::uint8_t* input, std::size_t size, std::uint8_t* output,
               std::uint8_t* tag) {
  const auto& secret = *reinterpret_cast<const KeyAndNonce*>(derived.data());
  const CipherContextHandle context(EVP_CIPHER_CTX_new());
  const auto control = [&](int command) {
    return EVP_CIPHER_CTX_ctrl(context.get(), command, kTagSize, tag);
  };
  int done = 0;
  // The order matters. The expected tag is set before the final call, which checks it when
  // decrypting; a new tag exists only after the final call when encrypting. The update without an
  // output covers the header with the tag but leaves it readable.
  return context &&
         EVP_CipherInit_ex(context.get(), EVP_aes_256_gcm(), nullptr, secret.key, secret.nonce,
                           encrypts) &&
         (encrypts || control(EVP_CTRL_AEAD_SET_TAG)) &&
         EVP_CipherUpdate(context.get(), nullptr, &done,
                          reinterpret_cast<const std::uint8_t*>(&header), sizeof header) &&
         EVP_CipherUpdate(context.get(), output, &done, input, static_cast<int>(size)) &&
         EVP_CipherFinal_ex(context.get(), output + done, &done) &&
         (!encrypts || control(EVP_CTRL_AEAD_GET_TAG));
}

constexpr std::size_t kLargestText = std::numeric_limits<int>::max();

}  // namespace

result_t SealSecret(IKeySource& keys, std::uint32_t scope, byte_range_t entropy, byte_range_t plain,
                    bytes_t* blob) {
  const OpensslErrorScope errors;
  if (plain.size() > kLargestText) return eInvalidSize;
  Header header{{}, kVersion, static_cast<std::uint8_t>(scope), {}};
  std::copy_n(kMagic, sizeof kMagic, header.magic);
  // The salt must be in place before Derive, which reads it from the header.
  platform::RandomBytes(header.salt, sizeof header.salt);

  secure_bytes_t derived;
  if (const result_t result = Derive(keys, header, entropy, &derived); Failed(result)) {
    return result;
  }
  bytes_t sealed(kOverhead + plain.size());
  std::uint8_t* const text = sealed.data() + sizeof header;
  std::memcpy(sealed.data(), &header, sizeof header);
  if (!RunCipher(true, derived, header, plain.data(), plain.size(), text, text + plain.size())) {
    return eUnspecified;
  }
  *blob = std::move(sealed);
  return sOk;
}

result_t OpenSecret(IKeySource& keys, std::uint32_t scope, byte_range_t entropy, byte_range_t blob,
                    secure_bytes_t* plain) {
  const OpensslErrorScope errors;
  // The first test keeps the subtraction in the second from wrapping. Exactly 54 bytes is valid: a
  // sealed empty secret.
  if (blob.size() < kOverhead || blob.size() - kOverhead > kLargestText) return eInvalidSize;
  Header header;
  std::memcpy(&header, blob.data(), sizeof header);
  // These tests come before the key source is asked, and each gives its own result.
  if (!std::equal(kMagic, std::end(kMagic), header.magic)) return eInvalidSignature;
  if (header.version != kVersion) return eInvalidVersion;
  if (header.scope != scope) return eInvalidType;

  secure_bytes_t derived;
  if (const result_t result = Derive(keys, header, entropy, &derived); Failed(result)) {
    return result;
  }
  const std::size_t size = blob.size() - kOverhead;
  const std::uint8_t* const text = blob.data() + sizeof header;
  std::uint8_t tag[kTagSize];
  std::copy_n(text + size, kTagSize, tag);
  secure_bytes_t opened(size);
  // The decrypted bytes are written before the tag is checked, so they stay in `opened` until that
  // succeeds. Wrong entropy, another key and a changed blob all give this same result.
  if (!RunCipher(false, derived, header, text, size, opened.data(), tag)) return eInvalidSignature;
  *plain = std::move(opened);
  return sOk;
}

}  // namespace oxu
