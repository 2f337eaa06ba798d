// A chain to judge made-up bytes for, and genuine bytes to make them from.
//
// The keys are new in each run, so no corpus could hold what passes its signature. An input that
// begins with an odd byte therefore stands for a change of a genuine sample: two bytes of position,
// and the bytes to put there.
#pragma once

#include <cstdlib>

#include "network_services/revocation/x509/checked_chain.h"
#include "support/revocation/status_answers.h"

namespace network_services::certificate_revocation_checker {

struct Authority {
  Authority() {
    chain.MarkChecked(0);
    chain.MarkChecked(1);
  }

  Verification verification() const { return {chain.store(), chain.checked(), TestTime()}; }

  const TestCertificate issuer = TestCertificate::Root().IssueCa("Issuer");
  const TestCertificate leaf = issuer.Issue({.crl_urls = {"http://crl.test/1"}});
  CheckedChain chain{nullptr, TestChain(leaf).der(), kRevocationFull,
                     CheckedChain::FirstUrls::kRead};
};

inline std::string MakeInput(const std::uint8_t* data, std::size_t size, std::string sample) {
  if (size < 3 || data[0] % 2 == 0) return {data, data + size};
  const std::size_t position = (data[1] << 8 | data[2]) % sample.size();
  const std::string change(data + 3, data + size);
  return sample.replace(position, change.size(), change);
}

}  // namespace network_services::certificate_revocation_checker
