// SHA-256 and MD5 of streams, by OpenSSL.
#pragma once

#include <oxu/filesystem_services/hash_calculator.h>

#include "openssl/module_ref.h"
#include "oxu/runtime/object/object.h"

namespace oxu {

// Keeps nothing of a calculation in the object: buffer and digests belong to the call. The stream
// is the shared part, as its position is moved.
class HashCalculator : public ObjectBase, public Implements<IHashCalculator, IHashCalculator2> {
 public:
  explicit HashCalculator(IServiceLocator* locator) : ObjectBase(locator) {}

  result_t CalculateSha256(IIO* input, Sha256Digest* sha256) override {
    return Calculate(input, sha256, nullptr);
  }
  result_t Calculate(IIO* input, Sha256Digest* sha256, Md5Digest* md5) override;

 private:
  // Held for as long as the object lives, since Calculate calls into OpenSSL.
  const CryptoSslModuleRef library_;
};

}  // namespace oxu
