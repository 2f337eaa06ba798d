// The services that TLS connections look for in the service locator. All are optional.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/crypto.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/value/datetime.h>
#include <oxu/runtime/value/range.h>

namespace network_services {

// A clock that certificates are judged by in place of the system's.
struct ITrustedTimeProvider : oxu::Interface<0x9C74FD57> {
  // After a failure the system's clock is used.
  virtual oxu::result_t GetTrustedTime(oxu::datetime_t* time) = 0;
};

// The sources that a revocation check may use.
enum RevocationPolicy : std::uint32_t {
  kRevocationNone = 0,
  kRevocationOcsp = 1,
  kRevocationOcspStapling = 2,
  kRevocationCrl = 4,
  kRevocationFull = 7,
};

// Narrows what the feature "HttpClient.CertificateVerificationPolicy" allows.
struct ICertificateVerificationPolicy : oxu::Interface<0x528C461E> {
  // Bits of RevocationPolicy.
  virtual oxu::result_t GetCertificateVerificationPolicy(std::uint32_t* policy) = 0;
};

// Keeps one serialised TLS session for each host and port. Any thread may call it. The clients add
// a digest of their trust policy to the host text, so that none resumes a session that it would
// have refused.
struct ISslSessionCache : oxu::Interface<0x7604C479> {
  // A lifetime of 0, and one above the cache's longest, mean that longest. A full cache first drops
  // the session that would expire first.
  virtual oxu::result_t StoreSession(oxu::range_t<const char*> host, std::uint16_t port,
                                     const oxu::duration_t* lifetime,
                                     oxu::byte_range_t session) = 0;
  // eNotFound when there is none, or it has expired.
  virtual oxu::result_t GetSession(oxu::range_t<const char*> host, std::uint16_t port,
                                   oxu::bytes_t* session) = 0;
};

struct SslSessionCacheSettings {
  std::uint32_t maxEntries = 1000;  // with 0 nothing is kept
  oxu::duration_t sessionCacheMaxTimeout = 86'400'000;
};

struct ISslSessionCacheConstruct : oxu::Interface<0x53DC2EC2> {
  // Optional, and may be repeated: it holds for what is stored afterwards.
  virtual oxu::result_t Construct(const SslSessionCacheSettings& settings) = 0;
};

inline constexpr oxu::FactoryClass CLSID_SslSessionCache{0x0C2AD33A};

}  // namespace network_services
