// The keys of stored secrets, when the host has no better place for them.
#pragma once

#include <oxu/runtime/crypto.h>
#include <oxu/runtime/implements.h>
#include <oxu/runtime/text/basic_string.h>

namespace oxu {

// Each scope has a file in its own folder. A missing one is made, with a random key; a file that
// others could have read or changed is refused.
class KeyFiles : public Implements<IKeySource> {
 public:
  static constexpr char16_t kFileName[] = u"oxu_secrets.key";

  // A scope whose folder is empty has no keys: ePathNotFound.
  KeyFiles(wstring_t user_folder, wstring_t machine_folder);

  result_t GetKey(std::uint32_t scope, std::uint8_t* key) override;

 private:
  const wstring_t user_folder_;
  const wstring_t machine_folder_;
};

}  // namespace oxu
