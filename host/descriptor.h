// Owns a file descriptor.
#pragma once

#include <unistd.h>

#include <cerrno>
#include <system_error>
#include <utility>

#include <oxu/runtime/exception.h>

namespace oxu::host {

class Descriptor {
 public:
  // Takes what a system call answered; raises oxu::exception for its failure.
  explicit Descriptor(int number) : number_(number) {
    if (number < 0) {
      throw ResultCodeException(std::generic_category().message(errno).c_str(), ePlatform);
    }
  }
  Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
  ~Descriptor() {
    if (number_ >= 0) close(number_);
  }

  int get() const { return number_; }

 private:
  int number_;
};

}  // namespace oxu::host
