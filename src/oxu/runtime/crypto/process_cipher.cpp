/*
 * Encrypts and decrypts whole blocks in place with AES-256-CBC. The key and the initialisation
 * vector are random, made together by the first call and shared by all threads afterwards. Each
 * call starts a new cipher context from them, so calls don't depend on each other's order.
 */
#include "oxu/runtime/crypto/process_cipher.h"

#include <algorithm>
#include <atomic>
#include <memory>

#include "oxu/runtime/crypto/openssl_handle.h"
#include "platform/memory/random.h"
#include "platform/memory/secret_memory.h"

namespace oxu {
namespace {

struct Key {
  std::uint8_t key[32];
  std::uint8_t iv[kProcessCipherBlock];
};

// Made by the first use, and never freed: other threads may need it until the process is gone.
platform::Error GetProcessKey(const Key** key) {
  static constinit std::atomic<platform::SecretPage*> kept{nullptr};
  platform::SecretPage* page = kept;
  if (!page) {
    auto made = std::make_unique<platform::SecretPage>();
    if (const platform::Error error = made->Allocate()) return error;
    platform::RandomBytes(made->data(), sizeof(Key));
    // If another thread was faster, the failed exchange puts its page into `page` and this
    // thread's own is freed, so everybody ends up with one key.
    if (kept.compare_exchange_strong(page, made.get())) page = made.release();
  }
  *key = static_cast<const Key*>(page->data());
  return platform::kNoError;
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
  // OpenSSL takes the length as an int. The step is a multiple of 16, and the context carries the
  // chaining on: 2.5 GiB go as 1, 1 and 0.5. Without padding, the updates write every block and no
  // final call is needed.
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
