/*
 * Supplies the objects for RSA with PKCS#1 padding on top of OpenSSL keys. A KeyImporter parses
 * key data and wraps the handle in a CryptoKey together with a KeyRecord that describes it. A
 * CipherFactory takes such a key and makes a Cipher, which reaches the handle through
 * IKeyRecordAccess and processes a single block in Final. Each object holds what it depends on
 * through an ObjectPtr, so a cipher can outlast the caller's use of the key.
 */
#include "oxu/runtime/crypto/crypto_provider.h"

#include <algorithm>
#include <utility>

#include "oxu/runtime/crypto/rsa_key.h"

namespace oxu {
namespace {

// The new object stays in the ObjectPtr until creation has succeeded; relinquish then hands it to
// the caller. On failure `out` isn't written.
template <class T, class I, class... Arguments>
result_t Create(IServiceLocator* locator, I** out, Arguments&&... arguments) {
  ObjectPtr<T> object;
  const result_t result =
      Object<T>::CreateInstance(locator, object, std::forward<Arguments>(arguments)...);
  if (Succeeded(result)) *out = object.relinquish();
  return result;
}

// The record carries plain pointers to the provider and the key, while provider_ and key_ own
// them. Keep the three together: the record is of use only as long as this object lives.
class CryptoKey : public ObjectBase, public Implements<ICryptoKey, IKeyRecordAccess> {
 public:
  CryptoKey(IServiceLocator* locator, const KeyRecord& record, KeyHandle key)
      : ObjectBase(locator), provider_(record.provider), key_(std::move(key)), record_(record) {}

  result_t GetAlgorithm(std::uint32_t* algorithm) override {
    *algorithm = record_.algorithm;
    return sOk;
  }
  result_t GetKind(std::uint32_t* kind) override {
    *kind = record_.kind;
    return sOk;
  }
  result_t GetKeySizeBits(std::uint32_t* bits) override {
    *bits = record_.size_bits;
    return sOk;
  }

  const KeyRecord* GetKeyRecord() override { return &record_; }

 private:
  const ObjectPtr<ICryptoProvider> provider_;
  const KeyHandle key_;
  const KeyRecord record_;
};

class KeyImporter : public ObjectBase, public Implements<IKeyImporter> {
 public:
  KeyImporter(IServiceLocator* locator, ICryptoProvider* provider, std::uint32_t key_algorithm)
      : ObjectBase(locator), provider_(provider), key_algorithm_(key_algorithm) {}

  result_t ImportKey(byte_range_t data, std::uint32_t format, std::uint32_t kind,
                     ICryptoKey** key) override {
    if (kind != kPrivateKey && kind != kPublicKey) return eNotSupported;
    // A blob format must match the kind of key, so a public blob can't be asked for as a private
    // key. PEM and DER go with both.
    const std::uint32_t blob = kind == kPrivateKey ? kKeyPrivateBlob : kKeyPublicBlob;
    if (format != kKeyPem && format != kKeyDer && format != blob) return eInvalidArgument;

    KeyHandle imported;
    const auto known_kind = static_cast<KeyKind>(kind);
    const result_t result = ImportRsaKey(tracer(), data, format, known_kind, &imported);
    if (Failed(result)) return result;
    const auto size_bits = static_cast<std::uint32_t>(EVP_PKEY_get_bits(imported.get()));
    // Filled before the handle is moved away, since get() on a moved one would no longer give the
    // key. The algorithm is the number the importer was made with, not one read from the data.
    const KeyRecord record{provider_.get(), format,         kind,
                           key_algorithm_,  imported.get(), size_bits};
    return Create<CryptoKey>(GetServiceLocator(), key, record, std::move(imported));
  }

 private:
  const ObjectPtr<ICryptoProvider> provider_;
  const std::uint32_t key_algorithm_;
};

class Cipher : public ObjectBase, public Implements<ICipher> {
 public:
  // Any operation other than kEncrypt counts as kDecrypt.
  Cipher(IServiceLocator* locator, std::uint32_t operation, ObjectPtr<IKeyRecordAccess> key)
      : ObjectBase(locator),
        operation_(operation == kEncrypt ? kEncrypt : kDecrypt),
        key_(std::move(key)) {}

  // There is no streaming: the whole input belongs in Final. The output is cleared even though the
  // call fails.
  result_t Update(byte_range_t, bool keep_output, bytes_t* output) override {
    if (!keep_output) output->clear();
    return eNotSupported;
  }

  result_t Final(byte_range_t input, bool keep_output, bytes_t* output) override {
    return Guarded(tracer(), "Cipher::Final", [&] {
      // The block is computed apart and the output cleared only afterwards, so input that lies in
      // the output buffer is still intact while it is read. On failure nothing is appended.
      secure_bytes_t block;
      const result_t result = Process(input, &block);
      if (!keep_output) output->clear();
      if (Succeeded(result)) output->append(block.begin(), block.end());
      return result;
    });
  }

  result_t GetMaxInputSize(std::uint32_t* size) override {
    *size = MaxInputSize();
    return sOk;
  }

 private:
  static constexpr std::uint32_t kPadding = 11;  // bytes of a block that PKCS#1 needs for itself

  // A key of 2048 bits has blocks of 256 bytes and takes 256 to decrypt but 245 to encrypt. The
  // maximum keeps the unsigned subtraction from wrapping for blocks below 11 bytes, which gives 0.
  std::uint32_t MaxInputSize() const {
    const std::uint32_t block_size = (key_->GetKeyRecord()->size_bits + 7) / 8;
    return operation_ == kDecrypt ? block_size : std::max(block_size, kPadding) - kPadding;
  }

  result_t Process(byte_range_t input, secure_bytes_t* output) const {
    if (input.size() > MaxInputSize()) return eMoreThan;
    auto* const key = static_cast<EVP_PKEY*>(key_->GetKeyRecord()->handle);
    return ProcessRsaBlock(tracer(), key, operation_, input, output);
  }

  const CipherOperation operation_;
  const ObjectPtr<IKeyRecordAccess> key_;
};

class CipherFactory : public ObjectBase, public Implements<ICipherFactory> {
 public:
  CipherFactory(IServiceLocator* locator, std::int32_t algorithm, std::int32_t mode,
                std::int32_t padding)
      : ObjectBase(locator),
        supported_(algorithm == kAlgorithmRsa && mode == 0 && padding == kPaddingPkcs1) {}

  // An unsupported combination shows up only here, as eNotImplemented, and after the checks of the
  // key. The key must offer IKeyRecordAccess, as ICryptoKey by itself doesn't lead to the handle.
  result_t CreateCipher(std::uint32_t operation, ICryptoKey* key, ICipher** cipher) override {
    if (!key) return eInvalidArgument;
    ObjectPtr<IKeyRecordAccess> access;
    if (const result_t result = oxu::QueryInterface(key, access); Failed(result)) return result;
    if (!supported_) return eNotImplemented;
    return Create<Cipher>(GetServiceLocator(), cipher, operation, std::move(access));
  }

 private:
  const bool supported_;
};

}  // namespace

result_t CryptoProvider::CreateCipherFactory(std::int32_t algorithm, std::int32_t mode,
                                             std::int32_t padding, ICipherFactory** factory) {
  return Create<CipherFactory>(GetServiceLocator(), factory, algorithm, mode, padding);
}

// The provider passes itself along, and the importer puts it into the record of each key it makes.
result_t CryptoProvider::CreateKeyImporter(std::uint32_t key_algorithm, IKeyImporter** importer) {
  return Create<KeyImporter>(GetServiceLocator(), importer, this, key_algorithm);
}

}  // namespace oxu
