/*
 * Guards secrets in two layers. In memory, a secret gets its length in front and zeroes behind,
 * and is encrypted with the key of the process; text takes the same path with its terminator. For
 * storage, Protect decrypts such a block and seals it with a key from keys_, while Unprotect opens
 * a blob and encrypts the result for the process again, so its callers receive a block and not the
 * plain secret. Entropy is passed as such a block too.
 */
#include "oxu/runtime/crypto/memory_cryptor.h"

#include <openssl/crypto.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <utility>

#include <oxu/runtime/exception.h>

#include "oxu/runtime/crypto/key_files.h"
#include "oxu/runtime/crypto/process_cipher.h"
#include "oxu/runtime/crypto/stored_secret.h"
#include "oxu/runtime/file/data_folder.h"
#include "oxu/runtime/file/path.h"
#include "oxu/runtime/object/object.h"
#include "platform/files/secret_file.h"
#include "platform/memory/random.h"

namespace oxu {
namespace {

// In front of the secret in a protected block.
using Length = std::uint32_t;

// A source offered by the locator wins over the key files. A folder that can't be found stays
// empty instead of failing here, so the constructor succeeds and only requests for that scope's
// key fail.
ObjectPtr<IKeySource> FindKeys(IServiceLocator* locator) {
  ObjectPtr<IKeySource> keys;
  if (locator && Succeeded(GetInterface(locator, keys))) return keys;
  std::u16string user_data;
  wstring_t user_folder;
  if (!platform::UserDataFolder(&user_data)) {
    user_folder = user_data;
    filesystem::AppendPath(user_folder, u"oxu");
  }
  wstring_t machine_folder;
  if (!locator || Failed(GetDataFolder(locator, &machine_folder))) machine_folder.clear();
  return Object<KeyFiles>::New(std::move(user_folder), std::move(machine_folder));
}

// The size is in bytes and includes the terminator: three characters of two bytes each give (3 +
// 1) * 2 = 8 bytes.
template <class Text>
byte_range_t BytesWithTerminator(const Text& text) {
  const auto* bytes = reinterpret_cast<const std::uint8_t*>(text.c_str());
  return {bytes, bytes + (text.size() + 1) * sizeof *text.c_str()};
}

// Undoes BytesWithTerminator. One zero at the end is dropped if it is there; bytes that don't fill
// a whole character are ignored.
template <class Text>
Text ToText(const secure_bytes_t& bytes) {
  Text text;
  const std::size_t unit = sizeof *text.c_str();
  const std::size_t size = bytes.size() / unit;
  if (size == 0) return text;
  std::memcpy(text.prepare(size), bytes.data(), size * unit);
  if (text[size - 1] == 0) text.set_size(size - 1);
  return text;
}

// In a time that tells nothing of where they differ.
bool SameBytes(byte_range_t a, byte_range_t b) {
  // The sizes must agree before the contents are compared, because CRYPTO_memcmp reads a.size()
  // bytes from both.
  return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

[[noreturn]] void ThrowStorageFailure(string_view_t message, result_t result,
                                      SourcePosition at = SourcePosition::Here()) {
  exception error(message, OsError{platform::kGeneralFailure}, at);
  error.SetResult(result);
  throw error;
}

}  // namespace

MemoryCryptor::MemoryCryptor(IServiceLocator* locator) : keys_(FindKeys(locator)) {
  (void)GetInterface(locator, tracer_);
}

bytes_t MemoryCryptor::EncryptBytes(byte_range_t plain) {
  const std::size_t used = sizeof(Length) + plain.size();
  // Unsigned wrap-around gives the distance to the next multiple of 16. Five plain bytes use 4 + 5
  // = 9, so 7 are added; twelve use 16, so none are. An empty secret still fills one block.
  const std::size_t unused = (0 - used) % kProcessCipherBlock;
  const auto length = static_cast<Length>(plain.size());
  const auto* length_bytes = reinterpret_cast<const std::uint8_t*>(&length);
  bytes_t block(types::Capacity{used + unused});
  block.append(length_bytes, length_bytes + sizeof length);
  block.append(plain.begin(), plain.end());
  block.append_zeroed(unused);
  if (const platform::Error error = EncryptForProcess(block)) {
    // After a failure the block may still hold the plain secret, so it is wiped before the
    // exception releases it.
    platform::SecureWipe(block.data(), block.size());
    throw exception("Error encrypting memory", OsError{error});
  }
  return block;
}

bytes_t MemoryCryptor::EncryptString(const secure_string_t& plain) {
  return EncryptBytes(BytesWithTerminator(plain));
}

bytes_t MemoryCryptor::EncryptWideString(const secure_wstring_t& plain) {
  return EncryptBytes(BytesWithTerminator(plain));
}

secure_bytes_t MemoryCryptor::DecryptBytes(byte_range_t block) {
  secure_bytes_t plain(block.begin(), block.end());
  // EncryptBytes never makes an empty block, but accepting one here lets callers leave out the
  // entropy.
  if (plain.empty()) return plain;
  if (const platform::Error error = DecryptForProcess(plain)) {
    throw exception("Error decrypting memory", OsError{error});
  }
  Length length;
  std::memcpy(&length, plain.data(), sizeof length);
  // The subtraction can't wrap: a block that isn't empty has passed DecryptForProcess, which
  // refuses sizes that aren't multiples of 16. The cipher doesn't notice a changed block, so the
  // length can't be relied on before this test.
  if (length > plain.size() - sizeof length) {
    throw exception("Wrong plaintext size");
  }
  std::memmove(plain.data(), plain.data() + sizeof length, length);
  // The move leaves the secret's last bytes behind. With a length of 5 the text moves from bytes 4
  // to 8 down to 0 to 4, and bytes 5 to 8 still hold its end until they are cleared here.
  std::memset(plain.data() + length, 0, sizeof length);
  plain.resize(length);
  return plain;
}

secure_string_t MemoryCryptor::DecryptString(byte_range_t block) {
  return ToText<secure_string_t>(DecryptBytes(block));
}

secure_wstring_t MemoryCryptor::DecryptWideString(byte_range_t block) {
  return ToText<secure_wstring_t>(DecryptBytes(block));
}

bool MemoryCryptor::Equals(byte_range_t block, byte_range_t other) {
  // Equal blocks need no decryption. Different ones may still hold the same secret: an empty block
  // and one made from no bytes both decrypt to nothing.
  if (SameBytes(block, other)) return true;
  return SameBytes(DecryptBytes(block), DecryptBytes(other));
}

result_t MemoryCryptor::EncryptInto(byte_range_t plain, bytes_t* block) {
  *block = EncryptBytes(plain);
  return sOk;
}

result_t MemoryCryptor::DecryptInto(byte_range_t block, secure_bytes_t* plain) {
  *plain = DecryptBytes(block);
  return sOk;
}

result_t MemoryCryptor::TryEncrypt(byte_range_t plain, bytes_t* block) {
  return Guarded(tracer_, "TryEncrypt", [&] { return EncryptInto(plain, block); });
}

result_t MemoryCryptor::TryDecrypt(byte_range_t block, secure_bytes_t* plain) {
  return Guarded(tracer_, "TryDecrypt", [&] { return DecryptInto(block, plain); });
}

result_t MemoryCryptor::TryEquals(byte_range_t block, byte_range_t other) {
  // Both answers are success codes, so a caller must compare with sOk and not merely test for
  // failure.
  return Guarded(tracer_, "TryEquals", [&] { return Equals(block, other) ? sOk : sFalse; });
}

bytes_t MemoryCryptor::ProtectData(byte_range_t block) {
  return Protect(IKeySource::kUser, {}, block);
}

bytes_t MemoryCryptor::UnprotectData(byte_range_t blob) {
  return Unprotect(IKeySource::kUser, {}, blob);
}

bytes_t MemoryCryptor::ProtectDataWithEntropy(byte_range_t entropy, byte_range_t block) {
  return Protect(IKeySource::kMachine, entropy, block);
}

bytes_t MemoryCryptor::UnprotectDataWithEntropy(byte_range_t entropy, byte_range_t blob) {
  return Unprotect(IKeySource::kMachine, entropy, blob);
}

bytes_t MemoryCryptor::Protect(IKeySource::Scope scope, byte_range_t entropy, byte_range_t block) {
  bytes_t blob;
  if (block.empty()) return blob;
  // The decrypted entropy and secret live only in temporaries, which are gone when this statement
  // ends.
  const result_t result =
      SealSecret(*keys_, scope, DecryptBytes(entropy), DecryptBytes(block), &blob);
  if (Failed(result)) ThrowStorageFailure("CryptProtectData failure", result);
  return blob;
}

bytes_t MemoryCryptor::Unprotect(IKeySource::Scope scope, byte_range_t entropy, byte_range_t blob) {
  if (blob.empty()) return {};
  secure_bytes_t plain;
  const result_t result = OpenSecret(*keys_, scope, DecryptBytes(entropy), blob, &plain);
  if (Failed(result)) ThrowStorageFailure("CryptUnprotectData failure", result);
  return EncryptBytes(plain);
}

}  // namespace oxu
