// What a test's certificate authority says about its certificates: OCSP answers and CRLs, in DER.
#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <vector>

#include <oxu/runtime/value/datetime.h>
#include <oxu/runtime/value/range.h>

#include "support/ca/test_ca.h"

namespace oxu {

// Times are counted from a whole second at which the program began, so that limits can be hit.
datetime_t TestTime(std::chrono::seconds offset = {});

struct OcspOptions {
  enum Status { kGood, kRevoked, kUnknown } status = kGood;
  std::chrono::seconds this_update = -std::chrono::hours(1);  // also the time of a revocation
  std::optional<std::chrono::seconds> next_update = std::chrono::hours(24);
  std::optional<TestCertificate> signer = {};  // in place of the issuer; it is sent along
  std::optional<Status> second_status = {};    // a second entry for the certificate
  bool odd = false;                            // has a critical extension that nobody knows
};

std::string MakeOcspAnswer(const TestCertificate& certificate, const OcspOptions& options = {});

struct CrlOptions {
  std::vector<TestCertificate> revoked = {};
  std::size_t further_entries = 0;
  std::chrono::seconds this_update = -std::chrono::hours(1);
  std::optional<std::chrono::seconds> next_update = std::chrono::hours(24);
  std::optional<TestCertificate> signer = {};  // whose key signs in place of the issuer's
  std::string scope = {};  // the issuing distribution point, as OpenSSL's configuration writes it
  bool delta = false;
  bool odd = false;  // has a critical extension that nobody knows
  bool odd_entry = false;
  bool pss = false;  // signed with RSA-PSS
};

std::string MakeCrl(const TestCertificate& issuer, const CrlOptions& options = {});

inline byte_range_t BytesOf(std::string_view text) {
  const auto* const first = reinterpret_cast<const std::uint8_t*>(text.data());
  return {first, first + text.size()};
}

// From the root down to a certificate, as revocation checks take it.
class TestChain {
 public:
  explicit TestChain(const TestCertificate& last);
  TestChain(const TestChain&) = delete;

  range_t<const byte_range_t*> der() const { return ranges_; }

 private:
  std::vector<std::vector<std::uint8_t>> certificates_;
  std::vector<byte_range_t> ranges_;
};

}  // namespace oxu
