// RSA with the caller's keys, and secrets that are encrypted wherever they rest.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/text/secure_string.h>
#include <oxu/runtime/value/range.h>
#include <oxu/runtime/value/vector.h>

namespace oxu {

inline constexpr FactoryClass CLSID_CryptoProvider{0x7A9F68A5};
// Needs no service; finds the data folder through IDataFolder or IEnvironment.
inline constexpr FactoryClass CLSID_MemoryCryptor{0xCD270E61};

using bytes_t = vector_t<std::uint8_t>;

// RSA (CLSID_CryptoProvider). A provider makes importers, which read keys, and cipher factories,
// which make ciphers for them:
//
//   provider->CreateKeyImporter(kAlgorithmRsa, importer.Ref());
//   importer->ImportKey(pem, kKeyPem, kPublicKey, key.Ref());
//   provider->CreateCipherFactory(kAlgorithmRsa, 0, kPaddingPkcs1, factory.Ref());
//   factory->CreateCipher(kEncrypt, key.get(), cipher.Ref());
//   cipher->Final(secret, false, &encrypted);

enum : std::int32_t { kAlgorithmRsa = 1, kPaddingPkcs1 = 3 };

enum KeyFormat : std::uint32_t {
  kKeyPem = 1,
  kKeyDer = 2,  // public: SubjectPublicKeyInfo; private: PKCS#1 or PKCS#8
  kKeyPublicBlob = 3,
  kKeyPrivateBlob = 4,
};

enum KeyKind : std::uint32_t { kPrivateKey = 2, kPublicKey = 3 };

enum CipherOperation : std::uint32_t { kEncrypt = 1, kDecrypt = 2 };

struct ICryptoKey : Interface<0x6C95F514> {
  virtual result_t GetAlgorithm(std::uint32_t* algorithm) = 0;  // as given to CreateKeyImporter
  virtual result_t GetKind(std::uint32_t* kind) = 0;
  virtual result_t GetKeySizeBits(std::uint32_t* bits) = 0;
};

struct ICryptoProvider;

// Lives as long as its key.
struct KeyRecord {
  ICryptoProvider* provider;
  std::uint32_t format;
  std::uint32_t kind;
  std::uint32_t algorithm;
  void* handle;  // means something to the provider's ciphers alone
  std::uint32_t size_bits;
};

// The second interface of a key, through which ciphers get at it.
struct IKeyRecordAccess : Interface<0x2D5B4846> {
  virtual const KeyRecord* GetKeyRecord() = 0;
};

struct IKeyImporter : Interface<0x8A53F7C9> {
  // eInvalidArgument for a format that the kind of key doesn't have.
  virtual result_t ImportKey(byte_range_t data, std::uint32_t format, std::uint32_t kind,
                             ICryptoKey** key) = 0;
};

// Works on one block, which Final gets whole. Blocks are big-endian. The output is appended when
// `keep_output` is set, else it replaces what was there; a failure appends nothing.
struct ICipher : Interface<0xB92E956D> {
  // eNotSupported, always.
  virtual result_t Update(byte_range_t input, bool keep_output, bytes_t* output) = 0;
  // eMoreThan for an input of more than GetMaxInputSize bytes.
  virtual result_t Final(byte_range_t input, bool keep_output, bytes_t* output) = 0;
  virtual result_t GetMaxInputSize(std::uint32_t* size) = 0;
};

struct ICipherFactory : Interface<0x8DCA1DC5> {
  // eNotImplemented for anything but RSA with PKCS#1 padding.
  virtual result_t CreateCipher(std::uint32_t operation, ICryptoKey* key, ICipher** cipher) = 0;
};

struct ICryptoProvider : Interface<0xC44E6673> {
  virtual result_t CreateCipherFactory(std::int32_t algorithm, std::int32_t mode,
                                       std::int32_t padding, ICipherFactory** factory) = 0;
  virtual result_t CreateKeyImporter(std::uint32_t key_algorithm, IKeyImporter** importer) = 0;
};

// Secrets (CLSID_MemoryCryptor).
//
// In memory a secret is a protected block: encrypted with a key that only this process has, and
// worth nothing after its end. An empty vector stands for an empty secret. To be stored, a block
// is turned into a blob, which opens again later: for the same user, or on the same machine.
//
// Failures raise exception, save where an operation answers a result.

struct IMemoryCryptor : Interface<0x009EAFAB> {
  virtual bytes_t EncryptBytes(byte_range_t plain) = 0;
  virtual bytes_t EncryptString(const secure_string_t& plain) = 0;
  virtual bytes_t EncryptWideString(const secure_wstring_t& plain) = 0;
  virtual secure_bytes_t DecryptBytes(byte_range_t block) = 0;
  virtual secure_string_t DecryptString(byte_range_t block) = 0;
  virtual secure_wstring_t DecryptWideString(byte_range_t block) = 0;
  // Whether both hold the same secret.
  virtual bool Equals(byte_range_t block, byte_range_t other) = 0;
  // These answer sOk or raise, and replace what `out` held.
  virtual result_t EncryptInto(byte_range_t plain, bytes_t* block) = 0;
  virtual result_t DecryptInto(byte_range_t block, secure_bytes_t* plain) = 0;
};

// The same for callers that want results.
struct IMemoryCryptorResults : Interface<0x5BD15AC2> {
  virtual result_t TryEncrypt(byte_range_t plain, bytes_t* block) = 0;
  virtual result_t TryDecrypt(byte_range_t block, secure_bytes_t* plain) = 0;
  // sFalse when they differ.
  virtual result_t TryEquals(byte_range_t block, byte_range_t other) = 0;
};

struct IUserDataProtector : Interface<0xFED059E5> {
  virtual bytes_t ProtectData(byte_range_t block) = 0;
  virtual bytes_t UnprotectData(byte_range_t blob) = 0;
};

// The entropy is a second secret, itself a protected block, without which the blob doesn't open.
struct IMachineDataProtector : Interface<0xE51D2422> {
  virtual bytes_t ProtectDataWithEntropy(byte_range_t entropy, byte_range_t block) = 0;
  virtual bytes_t UnprotectDataWithEntropy(byte_range_t entropy, byte_range_t blob) = 0;
};

// Where the keys of stored secrets come from. A host that has a better place for them offers this
// service to the cryptor. Without it they are files that only their owner can read: the user's in
// the user's data folder, the machine's in the host's.
struct IKeySource : Interface<0x3C6A8E17> {
  enum Scope : std::uint32_t { kUser = 0, kMachine = 4 };
  static constexpr std::size_t kKeySize = 32;

  // Writes a key of kKeySize bytes: random ones, and for one scope the same ones for ever, since
  // all that was stored is lost without them. Called on any thread.
  virtual result_t GetKey(std::uint32_t scope, std::uint8_t* key) = 0;
};

}  // namespace oxu
