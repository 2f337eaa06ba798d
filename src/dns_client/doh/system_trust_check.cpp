#include "dns_client/doh/system_trust_check.h"

#include "network_services/tls/certificates/checks.h"
#include "network_services/tls/certificates/parse.h"
#include "oxu/runtime/sync/thread.h"
#include "oxu/runtime/trace/boundary.h"
#include "oxu/threading/io_context/timeout.h"

namespace dns_client {

using namespace oxu;
using network_services::ChainStatus;
using revocation::CertificateStatus;
using revocation::Known;

namespace {

constexpr char kTrustTag[] = "doh\t";

// Where DNS is blocked the responders may well be out of reach, and a lookup has few seconds in
// all. The downloads go on after the wait, and fill the cache for later connections.
constexpr std::uint64_t kRevocationWait = 1000;

bool IsMustStaple(TracerRef tracer, byte_range_t certificate) {
  return network_services::IsMustStapleCertificate(
      tracer, network_services::ParseDerCertificate(tracer, certificate).get());
}

}  // namespace

ObjectPtr<revocation::AsyncCertRevokeFacade> DohRevocationSource::GetChecker() {
  const std::lock_guard guard(mutex_);
  if (checker_) return checker_;
  Guarded(tracer_, kTrustTag, [&] {
    network_casablanca::HttpClientSettings settings;
    settings.dnsResolverSelector =
        network_casablanca::DnsResolverSelector::kUseOnlySystemDnsResolver;
    checker_ = Object<revocation::AsyncCertRevokeFacade>::New(locator_.get(), settings);
  });
  return checker_;
}

Task<Known> SystemTrustCheck::CheckCertificatesRevocation(
    string_view_t, revocation::DerChain chain, byte_range_t stapled, revocation::CheckPolicy,
    datetime_t time, const optional_t<network_services::ProxySettings>&, std::uint64_t,
    const CancellationToken& caller, ITracer*) {
  const ObjectPtr<SystemTrustCheck> self(this);
  const CancellationToken stop = caller;
  Evidence evidence{{}, bytes_t(stapled.begin(), stapled.end()), time};
  for (const byte_range_t der : chain) {
    evidence.sent.emplace(evidence.sent.begin(), der.begin(), der.end());
  }
  // The arguments are not used beyond this line.
  co_return co_await IsCertificateTrustedByWindowsStorage(evidence, stop);
}

Step<Known> SystemTrustCheck::IsCertificateTrustedByWindowsStorage(const Evidence& evidence,
                                                                   const CancellationToken& stop) {
  duration_t fresh_for = platform::kForever;
  ChainStatus status = co_await CheckChain(evidence.sent);
  if (stop.IsStopRequested()) ThrowCheckResultFailed(eCancelled);
  if (status.trusted() && checker_) {
    const std::vector<byte_range_t> chain(status.chain.begin(), status.chain.end());
    if (!evidence.stapled.empty()) status.error = co_await CheckStaple(chain, evidence);
    if (status.trusted()) {
      status.error = co_await CheckOnline(chain, evidence.time, stop, fresh_for);
    }
    if (status.error == network_services::kRevocationOffline) {
      Trace(tracer_, kTraceDebug) << "Checking revocation through cache only";
      status.error = co_await CheckInCache(chain, evidence.time);
    }
  }
  Trace(tracer_, kTraceInfo) << "IsCertificateTrustedByWindowsStorage: "
                             << (status.checked ? "verified" : "not verified") << " err 0x"
                             << Hex(status.error, 0) << " - "
                             << network_services::CertificateErrorName(status.error);
  co_return Known{status.trusted() ? CertificateStatus::kGood : CertificateStatus::kUnknown,
                  fresh_for};
}

// On a thread of its own, since it reads and parses all of the system's CAs.
Step<ChainStatus> SystemTrustCheck::CheckChain(const Certificates& sent) {
  const std::vector<byte_range_t> certificates(sent.begin(), sent.end());
  const Completion<ChainStatus> checked;
  const Thread thread([this, &certificates, checked] {
    try {
      checked.Set(network_services::CheckChainBySystemPolicy(tracer_, url_, certificates));
    } catch (...) {
      checked.Fail(std::current_exception());
    }
  });
  co_return co_await checked.GetTask();
}

// By itself, or a server could keep its responders from being asked by stapling nonsense. A genuine
// answer goes to the cache, and spares the download.
Step<SystemTrustCheck::Status> SystemTrustCheck::CheckStaple(revocation::DerChain chain,
                                                             const Evidence& evidence) {
  const Task<Known> check = checker_->CheckCertificatesRevocation(
      url_, chain, evidence.stapled, network_services::kRevocationOcspStapling, evidence.time, {},
      kRevocationWait, {}, nullptr);
  try {
    const Known known = co_await check;
    if (known.status == CertificateStatus::kRevoked)
      co_return network_services::kCertificateRevoked;
  } catch (const std::exception&) {
    TraceCurrentException(tracer_, kTrustTag);
    if (IsMustStaple(tracer_, evidence.sent.front()))
      co_return network_services::kNoRevocationCheck;
  }
  co_return network_services::kCertificateOk;
}

// An answer that can't be used is as good as none: whoever can forge one can withhold one.
Step<SystemTrustCheck::Status> SystemTrustCheck::CheckOnline(revocation::DerChain chain,
                                                             datetime_t time,
                                                             const CancellationToken& stop,
                                                             duration_t& fresh_for) {
  fresh_for = 0;
  const Task<Known> check = checker_->CheckCertificatesRevocation(
      url_, chain, {}, network_services::kRevocationFull, time, {}, kRevocationWait, {}, nullptr);
  const CancellationSource wait(stop);
  const Task<Known> answer = RunWithTimeout(UntilStopped(check, wait.GetToken()), wait,
                                            kRevocationWait, tracer_, {}, *io_);
  try {
    const Known known = co_await answer;
    fresh_for = known.fresh_for;
    if (known.status == CertificateStatus::kGood) co_return network_services::kCertificateOk;
    if (known.status == CertificateStatus::kRevoked)
      co_return network_services::kCertificateRevoked;
    co_return network_services::kNoRevocationCheck;
  } catch (const std::exception&) {
    if (stop.IsStopRequested()) throw;
    TraceCurrentException(tracer_, kTrustTag);
  }
  co_return network_services::kRevocationOffline;
}

Step<SystemTrustCheck::Status> SystemTrustCheck::CheckInCache(revocation::DerChain chain,
                                                              datetime_t time) {
  const Known known = co_await checker_->CheckInCache(chain, time);
  if (known.status == CertificateStatus::kRevoked) co_return network_services::kCertificateRevoked;
  co_return network_services::kCertificateOk;
}

}  // namespace dns_client
