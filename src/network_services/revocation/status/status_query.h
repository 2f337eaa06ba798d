// Asking one source for the status of one certificate, with any HTTP client:
//
//   if (const auto status = query.AnswerWithoutDownload()) return *status;
//   ...                                                   // its turn; then that again
//   const Download download = query.PrepareDownload();
//   ...                                                   // the transfer
//   status 200: query.Accept(freshness)      304 or a failure: query.cached(), query.Confirm(...)
//
// One thread at a time uses a query. Its certificates must outlive it.
#pragma once

#include <span>

#include <oxu/network_services/http/http_request.h>

#include "network_services/revocation/status/cert_revoke_helpers.h"

namespace network_services::certificate_revocation_checker {

class StatusQuery {
 public:
  struct Download {
    http_client::RequestType type;
    http_client::HttpHeaders headers;
    ObjectPtr<IIO> body;    // null for none
    ObjectPtr<IIO> answer;  // refuses more than an answer may take
    // In milliseconds. A source that is silent or slow must not hold up those that wait for it.
    std::uint32_t longest_silence;
    std::uint32_t longest_time;
  };

  virtual ~StatusQuery() = default;

  const CertRevokeHelpers& helpers() const { return helpers_; }
  const string_t& url() const { return url_; }
  datetime_t time() const { return verification_.time; }
  virtual std::string_view kind() const = 0;  // "OCSP" or "CRL"
  // The same for all that fetch the same list by the same way, which a DownloadTurn is taken for.
  // Empty when the answer is about one certificate only.
  virtual std::string list_key() const { return {}; }

  // The cached status, when that is fresh or the source may not be asked again yet. Raises when it
  // may not and nothing is cached, and for a URL that is not of HTTP. A check that has waited for
  // another's download gives the result of that, which is then raised if it is a failure.
  std::optional<CertificateStatus> AnswerWithoutDownload(result_t awaited = sOk);
  // The cached status, also one that is due for an update.
  std::optional<CertificateStatus> AnswerFromCache() { return FindInCache(&cached_info_); }
  // What the cache had, to fall back on.
  std::optional<CertificateStatus> cached() const { return cached_; }

  Download PrepareDownload();

  // Parameters after ";" don't count.
  bool IsExpectedContentType(string_view_t content_type, HeaderDialect dialect) const;
  // Verifies what was downloaded and caches it. Raises what is wrong with it.
  virtual AcceptedStatus Accept(const Freshness& freshness) = 0;
  // Lets the cached answer count as new; without `max_age` it keeps its own.
  virtual result_t Confirm(optional_t<std::uint32_t> max_age) const = 0;
  // Holds back the next request, if a download that ended with `result` is a reason to.
  void RecordRequest(result_t result) const;

 protected:
  StatusQuery(CertRevokeHelpers helpers, string_view_t url, X509* certificate,
              const Verification& verification, const optional_t<ProxySettings>& proxy);

  ITracer* tracer() const { return helpers_.tracer(); }

  const CertRevokeHelpers helpers_;
  const string_t url_;
  const string_t source_;  // the URL with the way there: what fails by one may be found by another
  X509* const certificate_;
  const Verification verification_;

 private:
  virtual std::optional<CertificateStatus> FindInCache(StatusInfo* info) = 0;
  virtual bool MayRequest() const = 0;
  virtual void UpdateRequestInfo() const = 0;
  virtual Download MakeDownload() = 0;
  virtual std::span<const std::string_view> content_types() const = 0;

  std::optional<CertificateStatus> cached_;
  StatusInfo cached_info_;
};

// With the proxy that the caller has chosen for the download, if any. The first raises
// eNotSupported without an issuer.
std::unique_ptr<StatusQuery> MakeOcspQuery(CertRevokeHelpers helpers, string_view_t url,
                                           X509* certificate, X509* issuer,
                                           const Verification& verification,
                                           const optional_t<ProxySettings>& proxy = {});
std::unique_ptr<StatusQuery> MakeCrlQuery(CertRevokeHelpers helpers, string_view_t url,
                                          X509* certificate, const Verification& verification,
                                          const optional_t<ProxySettings>& proxy = {});

}  // namespace network_services::certificate_revocation_checker
