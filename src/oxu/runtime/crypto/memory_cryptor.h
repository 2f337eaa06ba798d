// The module's own service for secrets; <oxu/runtime/crypto.h> says what it promises.
#pragma once

#include <oxu/runtime/crypto.h>
#include <oxu/runtime/implements.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/tracer.h>

namespace oxu {

class MemoryCryptor : public Implements<IMemoryCryptor, IMemoryCryptorResults, IUserDataProtector,
                                        IMachineDataProtector> {
 public:
  // Takes its IKeySource from the locator, or the folders of the key files; then it lets the
  // locator go, in which it may become a service itself. The locator may be null.
  explicit MemoryCryptor(IServiceLocator* locator);

  bytes_t EncryptBytes(byte_range_t plain) override;
  bytes_t EncryptString(const secure_string_t& plain) override;
  bytes_t EncryptWideString(const secure_wstring_t& plain) override;
  secure_bytes_t DecryptBytes(byte_range_t block) override;
  secure_string_t DecryptString(byte_range_t block) override;
  secure_wstring_t DecryptWideString(byte_range_t block) override;
  bool Equals(byte_range_t block, byte_range_t other) override;
  result_t EncryptInto(byte_range_t plain, bytes_t* block) override;
  result_t DecryptInto(byte_range_t block, secure_bytes_t* plain) override;

  result_t TryEncrypt(byte_range_t plain, bytes_t* block) override;
  result_t TryDecrypt(byte_range_t block, secure_bytes_t* plain) override;
  result_t TryEquals(byte_range_t block, byte_range_t other) override;

  bytes_t ProtectData(byte_range_t block) override;
  bytes_t UnprotectData(byte_range_t blob) override;

  bytes_t ProtectDataWithEntropy(byte_range_t entropy, byte_range_t block) override;
  bytes_t UnprotectDataWithEntropy(byte_range_t entropy, byte_range_t blob) override;

 private:
  bytes_t Protect(IKeySource::Scope scope, byte_range_t entropy, byte_range_t block);
  bytes_t Unprotect(IKeySource::Scope scope, byte_range_t entropy, byte_range_t blob);

  ObjectPtr<IKeySource> keys_;
  ObjectPtr<ITracer> tracer_;  // may be null
};

}  // namespace oxu
