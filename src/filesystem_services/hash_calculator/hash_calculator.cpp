/*
 * Computes SHA-256 and MD5 of a stream in a single pass. Calculate rewinds the stream, sets up a
 * Digest for each output that was asked for, feeds every chunk to all of them and finishes them at
 * the end of the stream. A failed read returns before any Finish, so the outputs aren't written.
 */
#include "filesystem_services/hash_calculator/hash_calculator.h"

#include <memory>
#include <vector>

#include "openssl/handles.h"

namespace oxu {
namespace {

constexpr std::uint32_t kBufferSize = 1 << 20;

class Digest {
 public:
  // `out` is kept as a bare pointer and has to stay valid until Finish writes to it.
  Digest(const EVP_MD* algorithm, std::uint8_t* out)
      : context_(openssl::EVP_MD_CTX_new()), out_(out) {
    if (!context_) throw std::bad_alloc();
    if (openssl::EVP_DigestInit_ex(context_.get(), algorithm, nullptr) != 1) {
      // OpenSSL can refuse an algorithm, as it may MD5 in FIPS mode.
      ThrowCheckResultFailed(eNotSupported);
    }
  }

  void Add(const void* bytes, std::size_t size) {
    if (openssl::EVP_DigestUpdate(context_.get(), bytes, size) != 1) ThrowCheckFailed();
  }
  void Finish() {
    if (openssl::EVP_DigestFinal_ex(context_.get(), out_, nullptr) != 1) ThrowCheckFailed();
  }

 private:
  openssl::DigestContextPtr context_;
  std::uint8_t* out_;
};

}  // namespace

result_t HashCalculator::Calculate(IIO* input, Sha256Digest* sha256, Md5Digest* md5) {
  if (!input) return eInvalidArgument;
  return Guarded([&] {
    const auto buffer = std::make_unique_for_overwrite<std::uint8_t[]>(kBufferSize);
    result_t result = input->Seek(kSeekBegin, 0, nullptr);
    if (Failed(result)) return result;

    // Declared before the digests, so that it outlives them.
    const openssl::ErrorScope errors;
    std::vector<Digest> digests;
    if (sha256) digests.emplace_back(openssl::EVP_sha256(), sha256->data());
    if (md5) digests.emplace_back(openssl::EVP_md5(), md5->data());

    for (;;) {
      std::uint32_t read = 0;
      if (Failed(result = input->Read(buffer.get(), kBufferSize, &read))) return result;
      // A short read is no end; a read of zero bytes is.
      if (read == 0) break;
      for (Digest& digest : digests) digest.Add(buffer.get(), read);
    }
    for (Digest& digest : digests) digest.Finish();
    return result;
  });
}

}  // namespace oxu
