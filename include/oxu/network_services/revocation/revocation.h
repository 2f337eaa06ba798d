// Whether the certificates of a server have been revoked: by the OCSP answer that it has stapled,
// by the OCSP responders and by the CRLs that they name.
//
// The HTTP clients ask the checkers of their locator. A chain is given from its trust anchor down
// to the server's certificate, and must have been verified: its certificates are trusted to sign.
// The first one is never checked.
#pragma once

#include <cstdint>

#include <oxu/network_services/http/http_client.h>
#include <oxu/network_services/proxy/proxy_settings.h>
#include <oxu/network_services/tls/tls_services.h>
#include <oxu/runtime/class_id.h>
#include <oxu/runtime/value/datetime.h>
#include <oxu/runtime/value/optional.h>
#include <oxu/runtime/value/range.h>
#include <oxu/threading/thread_pool.h>

namespace network_services::certificate_revocation_checker {

// Both need ICertRevokeCache and what the HTTP client that they download with needs: the one on
// libcurl, and the module's own. They use IHttpsErrorSink and INetworkStatus when the host has
// them, the first also ITrustedTimeProvider. Their last release cancels their checks and waits for
// them.
inline constexpr oxu::FactoryClass CLSID_CertRevokeFacade{0x9980C789};
inline constexpr oxu::FactoryClass CLSID_AsyncCertRevokeFacade{0x75E7EF2F};
// Either of them, as suits the IHttpClientFactory of the locator, which it needs.
inline constexpr oxu::FactoryClass CLSID_CertRevokeFacadeSelector{0x9B0A591C};

using Der = oxu::byte_range_t;  // which hosts use
using DerChain = oxu::range_t<const oxu::byte_range_t*>;

enum class CertificateStatus : std::uint32_t { kGood = 0, kRevoked = 1, kUnknown = 2 };

// The sources that a check may use: bits of RevocationPolicy.
using CheckPolicy = std::uint32_t;

// How the downloads of a check are made. CLSID_AsyncCertRevokeFacade reads the proxy alone.
struct RevocationRequestSettings {
  oxu::ObjectPtr<http_client::ICustomDnsResolver> dnsResolver;
  bool useDnsClientForProxy = false;
  bool disableFallbackToSystemDnsResolver = false;
  std::uint32_t impersonationStrategy = 0;  // 0 or 1
  oxu::optional_t<ProxySettings> proxySettings;
};

// One of the two is called, once, without a lock and on any thread: maybe before the check's start
// has returned. It may release the checker; it must not wait for a check.
struct IRevocationCheckCallback : oxu::Interface<0xE79832EC> {
  virtual oxu::result_t CertificateChecked(CertificateStatus status) = 0;
  virtual oxu::result_t CheckFailed(oxu::result_t result) = 0;
};

// A running check. The waits return once the callback has; WaitFor answers sFalse when the time is
// up. After Cancel the callback hears eCancelled, unless the outcome was known; a download that has
// begun goes on, for others need it too.
using IAsyncRequest = oxu::ITaskHandle;

// When these answer a failure, nothing was started and the callback is never called. No argument
// needs to outlive the call; `request` may be null. A check has no time limit of its own, but gives
// each responder 10 seconds and each CRL 60.
struct ICertificatesRevocationChecker : oxu::Interface<0xFB248FA5> {
  // With all sources, at the current time.
  virtual oxu::result_t CheckCertificatesRevocation(DerChain chain,
                                                    IRevocationCheckCallback* callback,
                                                    IAsyncRequest** request) = 0;
  virtual oxu::result_t CheckCertificatesRevocation(DerChain chain, oxu::byte_range_t stapled,
                                                    CheckPolicy policy, oxu::datetime_t time,
                                                    IRevocationCheckCallback* callback,
                                                    IAsyncRequest** request) = 0;
};

struct ICertificatesRevocationChecker2 : oxu::Interface<0x17D3BA4A> {
  // `settings` may be null. With a `url`, the host's IHttpsErrorSink hears what went wrong.
  virtual oxu::result_t CheckCertificatesRevocation(const RevocationRequestSettings* settings,
                                                    oxu::string_view_t url, DerChain chain,
                                                    oxu::byte_range_t stapled, CheckPolicy policy,
                                                    oxu::datetime_t time,
                                                    IRevocationCheckCallback* callback,
                                                    IAsyncRequest** request) = 0;
};

// What CLSID_AsyncCertRevokeFacade offers the module's own HTTP stack. A host only passes it on.
inline constexpr oxu::iid_t kAsyncCertificatesRevocationCheckerId = 0x628993F2;

}  // namespace network_services::certificate_revocation_checker
