/*
 * Reads RSA keys and applies them to single blocks. ImportRsaKey first unwraps PEM if it must,
 * then lets the format and the kind choose a parser, and accepts the result only if it is an RSA
 * key. ProcessRsaBlock encrypts or decrypts with such a key. Both open an OpensslErrorScope first,
 * and TraceFailure has to run inside it, while OpenSSL's errors are still there to be read.
 */
#include "oxu/runtime/crypto/rsa_key.h"

#include <limits>
#include <utility>

#include <openssl/pem.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

namespace oxu {
namespace {

// The error numbers of the system's cryptography.
enum CryptoError : std::uint32_t {
  kInvalidData = 13,
  kBadData = 0x80090005,
  kBadAlgorithm = 0x80090008,
  kNoMemory = 0x8009000E,
};

constexpr result_t ToResult(CryptoError error) {
  switch (error) {
    case kBadAlgorithm:
      return eNotSupported;
    case kNoMemory:
      return eOutOfMemory;
    default:
      return Win32ErrorToResult(error);
  }
}

// Answers the result for what OpenSSL has just refused.
result_t TraceFailure(TracerRef tracer, const char* text, CryptoError error) {
  // Lack of memory overrides the caller's error, so that it isn't mistaken for bad data.
  if (ERR_GET_REASON(ERR_peek_last_error()) == ERR_R_MALLOC_FAILURE) error = kNoMemory;
  Trace(tracer, kTraceError) << "tesk_crypt\t" << text
                             << "system result code: " << static_cast<std::uint32_t>(error);
  return ToResult(error);
}

struct PemData {
  PemData() = default;
  PemData(const PemData&) = delete;
  PemData& operator=(const PemData&) = delete;
  ~PemData() {
    OPENSSL_free(name);
    OPENSSL_free(header);
    // The decoded data may be a private key, so it is cleared as well as freed. If nothing was
    // read, the pointers are null, which these functions accept.
    OPENSSL_clear_free(data, static_cast<std::size_t>(size));
  }

  char* name = nullptr;
  char* header = nullptr;
  unsigned char* data = nullptr;
  long size = 0;
};

}  // namespace

result_t ImportRsaKey(TracerRef tracer, byte_range_t data, std::uint32_t format, KeyKind kind,
                      KeyHandle* key) {
  const OpensslErrorScope errors;
  const bool is_private = kind == kPrivateKey;
  // The size is later passed as an int to the BIO and as a long to the parsers; this bound fits
  // both.
  if (data.size() > std::numeric_limits<int>::max()) return eInvalidArgument;

  // Declared outside the branch because `data` points into its buffer until the key has been
  // parsed.
  PemData pem;
  if (format == kKeyPem) {
    const BioHandle text(BIO_new_mem_buf(data.data(), static_cast<int>(data.size())));
    if (!text || !PEM_read_bio(text.get(), &pem.name, &pem.header, &pem.data, &pem.size)) {
      return TraceFailure(tracer, "Unable to convert pem key (length), ", kInvalidData);
    }
    data = {pem.data, pem.data + pem.size};
  }

  const std::uint8_t* next = data.data();
  const auto size = static_cast<long>(data.size());
  const char* failure = "Unable to create key, ";
  KeyHandle imported;
  // For the blobs the format alone decides between public and private. The kind counts only in the
  // last two branches, which also take the unwrapped PEM.
  if (format == kKeyPublicBlob) {
    imported.reset(b2i_PublicKey(&next, size));
  } else if (format == kKeyPrivateBlob) {
    imported.reset(b2i_PrivateKey(&next, size));
  } else if (is_private) {
    failure = "Unable to convert der private key (length), ";
    imported.reset(d2i_PrivateKey(EVP_PKEY_RSA, nullptr, &next, size));
  } else {
    failure = "Unable to convert der public key (length), ";
    imported.reset(d2i_PUBKEY(nullptr, &next, size));
  }
  if (!imported) return TraceFailure(tracer, failure, kBadData);
  // d2i_PUBKEY accepts keys of other algorithms too, so the type is tested before *key is changed.
  if (!EVP_PKEY_is_a(imported.get(), "RSA")) {
    return TraceFailure(tracer, "Unable to create key, ", kBadAlgorithm);
  }
  *key = std::move(imported);
  return sOk;
}

result_t ProcessRsaBlock(TracerRef tracer, EVP_PKEY* key, CipherOperation operation,
                         byte_range_t input, secure_bytes_t* output) {
  const OpensslErrorScope errors;
  const bool encrypts = operation == kEncrypt;
  const auto initialise = encrypts ? EVP_PKEY_encrypt_init : EVP_PKEY_decrypt_init;
  const auto process = encrypts ? EVP_PKEY_encrypt : EVP_PKEY_decrypt;

  const KeyContextHandle context(EVP_PKEY_CTX_new(key, nullptr));
  // On the way in this is the room in the output, on the way out the bytes written. A key of 2048
  // bits gives 256 bytes of room; decrypting a message of 5 bytes sets it to 5, and the last
  // resize cuts the rest.
  std::size_t size = static_cast<std::size_t>(EVP_PKEY_get_size(key));
  output->resize(size);
  if (!context || initialise(context.get()) <= 0 ||
      EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PADDING) <= 0 ||
      process(context.get(), output->data(), &size, input.data(), input.size()) <= 0) {
    return TraceFailure(tracer, "Unable to encrypt, ", kBadData);
  }
  output->resize(size);
  return sOk;
}

}  // namespace oxu
