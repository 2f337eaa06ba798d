// A chain to judge made-up bytes for, and genuine bytes to make them from.
//
// The keys are new in each run, so no corpus could hold what passes its signature. An input that
// begins with an odd byte therefore stands for changes of a genuine sample, each as two bytes of
// position and the byte to put there. After an even byte stand the bytes themselves.
#pragma once

#include <cstdlib>

#include "network_services/revocation/x509/checked_chain.h"
#include "support/revocation/status_answers.h"

namespace network_services::certificate_revocation_checker {

struct Authority {
  Verification verification() const { return chain.VerificationOf(2, TestTime()); }

  const TestCertificate issuer = TestCertificate::Root().IssueCa("Issuer");
  const TestCertificate leaf = issuer.Issue({.crl_urls = {"http://crl.test/1"}});
  CheckedChain chain{nullptr, TestChain(leaf).der(), kRevocationFull,
                     CheckedChain::FirstUrls::kRead};
};

inline std::string MakeInput(const std::uint8_t* data, std::size_t size, std::string sample) {
  if (size == 0) return {};
  if (data[0] % 2 == 0) return {data + 1, data + size};
  for (std::size_t at = 1; at + 3 <= size; at += 3) {
    sample[(data[at] << 8 | data[at + 1]) % sample.size()] = static_cast<char>(data[at + 2]);
  }
  return sample;
}

}  // namespace network_services::certificate_revocation_checker
