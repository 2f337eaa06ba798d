// Memory for keys.
#pragma once

#include <cstddef>

#include "platform/errors/error.h"

namespace oxu::platform {

// One page that the system doesn't write to a core file, nor swap out unless the process may lock
// no more memory. It is wiped when it dies.
class SecretPage {
 public:
  static constexpr std::size_t kSize = 4096;

  SecretPage() = default;
  SecretPage(const SecretPage&) = delete;
  SecretPage& operator=(const SecretPage&) = delete;
  ~SecretPage();

  // Once. The page is zeroed. Fails when there is no memory.
  Error Allocate();

  void* data() const { return data_; }

 private:
  void* data_ = nullptr;
};

}  // namespace oxu::platform
