// Whatever lets a later connection skip the checks of a server, a TLS session or a pooled
// connection, is kept under a digest of the policy that it passed.
//
//   PolicyDigest digest;
//   digest << settings.digest << revocation_policy << custom_sni << handler_id;
//   const std::string text = digest.Finish();
#pragma once

#include <concepts>
#include <cstdint>
#include <string>

#include <oxu/runtime/crypto.h>
#include <oxu/runtime/text/string_view.h>

namespace network_services {

// Different sequences of values give different digests, also where their bytes run alike.
class PolicyDigest {
 public:
  PolicyDigest& operator<<(oxu::byte_range_t bytes);
  PolicyDigest& operator<<(oxu::string_view_t text);
  template <std::integral Number>
  PolicyDigest& operator<<(Number number) {
    AddNumber(static_cast<std::uint64_t>(number));
    return *this;
  }

  // 32 hexadecimal digits. Needs a living CryptoSslModuleRef; raises CheckFailedException.
  std::string Finish() const;

 private:
  void AddNumber(std::uint64_t number);

  std::string input_;
};

// Stands in a digest for code of the caller that has a say in the verdict, such as a certificate
// handler: two handlers may judge differently, and the address of one may be reused for another.
// Never 0, and never the same twice, also across processes.
std::uint64_t NewPolicyId();

}  // namespace network_services
