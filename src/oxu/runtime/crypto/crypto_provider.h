// The objects of the RSA component; <oxu/runtime/crypto.h> says how they belong together.
#pragma once

#include <oxu/runtime/crypto.h>

#include "oxu/runtime/object/object.h"

namespace oxu {

class CryptoProvider : public ObjectBase, public Implements<ICryptoProvider> {
 public:
  explicit CryptoProvider(IServiceLocator* locator) : ObjectBase(locator) {}

  result_t CreateCipherFactory(std::int32_t algorithm, std::int32_t mode, std::int32_t padding,
                               ICipherFactory** factory) override;
  result_t CreateKeyImporter(std::uint32_t key_algorithm, IKeyImporter** importer) override;
};

}  // namespace oxu
