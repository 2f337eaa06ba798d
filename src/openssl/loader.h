// Loads the library through which OpenSSL is bound, and binds its functions.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include <oxu/runtime/text/basic_string.h>

#include "openssl/entry.h"
#include "platform/process/shared_library.h"

namespace oxu {

// The library is "crypto_ssl_1_1.so" in the home folder, or in the folder that the file
// "crypto_ssl.config" there names: two bytes that are skipped, then UTF-16 in which %NAME% stands
// for a variable of the process. All operations may be called on any thread.
class CryptoSslLoader {
 public:
  // The one that CryptoSslModuleRef and the bound functions use. Its home is the module's folder.
  static CryptoSslLoader& Instance();

  explicit CryptoSslLoader(wstring_t home = {}) : home_(std::move(home)) {}

  // Counts a user; the first one loads the library. A failure raises std::runtime_error and counts
  // nothing. The library must lead to the OpenSSL that libcurl and asio call, for objects pass
  // between them and us.
  void Acquire();

  // The last user empties the bound entries and unloads the library. Without users, nothing.
  void Release() noexcept;

  // Fills the entry and answers its address, or null.
  void* Resolve(openssl::Entry& entry) noexcept;

  // Raises std::runtime_error for a configuration that leads to no file.
  wstring_t GetModulePath();

 private:
  static constexpr std::size_t kLastErrorLength = 579;

  void LoadModule();
  wstring_t GetHome();
  bool ReadConfigPath(const wstring_t& home, wstring_t* path);
  [[noreturn]] void Fail(std::string_view text);
  void SetLastErrorText(std::initializer_list<std::string_view> pieces) noexcept;

  const wstring_t home_;

  platform::SharedLibrary library_;
  std::uint32_t references_ = 0;
  openssl::Entry* bound_ = nullptr;
  // The beginning of the latest failure's message, for whoever inspects the process.
  char last_error_[kLastErrorLength + 1] = {};
};

}  // namespace oxu
