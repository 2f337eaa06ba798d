#include "oxu/runtime/crypto/process_cipher.h"

#include <algorithm>

#include "oxu/runtime/crypto/openssl_handle.h"
#include "platform/memory/random.h"
#include "platform/memory/secret_memory.h"

namespace oxu {
namespace {

struct Key {
  std::uint8_t key[32];
  std::uint8_t iv[kProcessCipherBlock];
};

// Made on first use, and never freed: other threads may need it until the process is gone.
platform::Error GetProcessKey(const Key** key) {
  struct Holder {
    Holder() : error(page.Allocate()) {
      if (!error) platform::RandomBytes(page.data(), sizeof(Key));
    }
    platform::SecretPage page;
    const platform::Error error;
  };
  static const Holder* const holder = new Holder;
  *key = static_cast<const Key*>(holder->page.data());
  return holder->error;
}

platform::Error Process(range_t<> memory, bool encrypts) {
  const OpensslErrorScope errors;
  if (memory.size() % kProcessCipherBlock != 0) return platform::kInvalidParameter;
  const Key* key = nullptr;
  if (const platform::Error error = GetProcessKey(&key)) return error;

  const CipherContextHandle context(EVP_CIPHER_CTX_new());
  if (!context) return platform::kNotEnoughMemory;
  if (!EVP_CipherInit_ex(context.get(), EVP_aes_256_cbc(), nullptr, key->key, key->iv, encrypts) ||
      !EVP_CIPHER_CTX_set_padding(context.get(), 0)) {
    return platform::kGeneralFailure;
  }
  constexpr std::size_t kLargestStep = 1 << 30;
  while (!memory.empty()) {
    const std::size_t step = std::min(memory.size(), kLargestStep);
    int done = 0;
    if (!EVP_CipherUpdate(context.get(), memory.data(), &done, memory.data(),
                          static_cast<int>(step))) {
      return platform::kGeneralFailure;
    }
    memory.remove_prefix(step);
  }
  return platform::kNoError;
}

}  // namespace

platform::Error EncryptForProcess(range_t<> memory) { return Process(memory, true); }
platform::Error DecryptForProcess(range_t<> memory) { return Process(memory, false); }

}  // namespace oxu
