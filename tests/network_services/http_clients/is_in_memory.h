// Looking for what a secret has left behind in this process.
#pragma once

#include <fcntl.h>
#include <string.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>
#include <fstream>
#include <string>
#include <string_view>
#include <vector>

// Whether the text is anywhere in writable memory. Given as a literal, it isn't there itself.
inline bool IsInMemory(std::string_view text) {
  constexpr std::size_t kLargest = 1 << 28;  // more is only reserved, for sanitizers
  const int memory = open("/proc/self/mem", O_RDONLY | O_CLOEXEC);
  std::ifstream maps("/proc/self/maps");
  std::vector<char> copy;
  bool found = false;
  for (std::string line; !found && std::getline(maps, line);) {
    char* end = nullptr;
    const std::uintptr_t first = std::strtoull(line.c_str(), &end, 16);
    const std::size_t size = std::strtoull(end + 1, &end, 16) - first;
    if (!std::string_view(end).starts_with(" rw") || size > kLargest) continue;
    copy.resize(size);
    const ssize_t read = pread(memory, copy.data(), size, static_cast<off_t>(first));
    found = read > 0 && memmem(copy.data(), read, text.data(), text.size());
    explicit_bzero(copy.data(), size);
  }
  close(memory);
  return found;
}
