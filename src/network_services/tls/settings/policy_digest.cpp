/*
 * Gathers the values streamed in as one string of bytes and hashes it in a single go at the end,
 * so the same values in another order give another digest.
 */
#include "network_services/tls/settings/policy_digest.h"

#include <atomic>
#include <random>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/text/hex_text.h>

#include "openssl/binding.h"

namespace network_services {

PolicyDigest& PolicyDigest::operator<<(oxu::byte_range_t bytes) {
  // The length goes first: "ab" then "c" becomes 2ab1c, and "a" then "bc" becomes 1a2bc.
  AddNumber(bytes.size());
  input_.append(bytes.begin(), bytes.end());
  return *this;
}

PolicyDigest& PolicyDigest::operator<<(oxu::string_view_t text) {
  AddNumber(text.size());
  input_.append(text.begin(), text.end());
  return *this;
}

void PolicyDigest::AddNumber(std::uint64_t number) {
  input_.append(reinterpret_cast<const char*>(&number), sizeof number);
}

std::string PolicyDigest::Finish() const {
  constexpr std::size_t kKeptBytes = 16;
  std::uint8_t digest[EVP_MAX_MD_SIZE];
  if (EVP_Digest(input_.data(), input_.size(), digest, nullptr, EVP_sha256(), nullptr) != 1) {
    oxu::ThrowCheckFailed();
  }
  return oxu::text::BytesToHex(digest, kKeptBytes).c_str();
}

// A host's own session cache may outlive the process, so the count begins at random.
std::uint64_t NewPolicyId() {
  static std::atomic<std::uint64_t> last = [] {
    std::random_device random;
    // Starting in the lower half leaves 2^63 steps before the count could wrap to 0.
    return std::uniform_int_distribution<std::uint64_t>(0, INT64_MAX)(random);
  }();
  return ++last;
}

}  // namespace network_services
