#pragma once

#include <atomic>

namespace oxu {

class CryptoSslLoader;

namespace openssl {

// Where the address of one function is kept from its first call until the library is unloaded.
class Entry {
 public:
  constexpr explicit Entry(const char* name) : name_(name) {}

  // Null when the function can't be bound; the next call tries again.
  void* Address() noexcept {
    void* const address = address_.load(std::memory_order_acquire);
    return address ? address : Bind();
  }

  bool IsBound() const { return address_.load() != nullptr; }

 private:
  friend class oxu::CryptoSslLoader;

  void* Bind() noexcept;

  const char* name_;
  std::atomic<void*> address_ = nullptr;
  Entry* next_bound_ = nullptr;
};

}  // namespace openssl
}  // namespace oxu
