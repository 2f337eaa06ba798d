// Asking one source for the status of one certificate, with any HTTP client. When to do so is the
// Asker's to say (source.h). One thread at a time uses a query.
#pragma once

#include <span>

#include <oxu/network_services/http/http_request.h>

#include "network_services/revocation/status/cert_revoke_helpers.h"
#include "network_services/revocation/x509/checked_chain.h"

namespace network_services::certificate_revocation_checker {

// A certificate, and the time that it is judged by.
struct Subject {
  std::shared_ptr<const CheckedChain> chain;
  std::size_t index;
  datetime_t time;

  X509* certificate() const { return chain->certificate(index); }
  Verification verification() const { return chain->VerificationOf(index, time); }
};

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

  ITracer* tracer() const { return helpers_.tracer(); }
  const string_t& url() const { return url_; }
  datetime_t time() const { return subject_.time; }
  virtual std::string_view kind() const = 0;  // "OCSP" or "CRL"
  // The same for all that ask the same of the same server, by the same way.
  std::string source() const;

  // What the cache has, if that is still valid.
  std::optional<Known> Look();
  // What that has found, or else what came since.
  std::optional<Known> known() const;

  // Raises for a URL that is not of HTTP.
  bool MayRequest() const;
  Download PrepareDownload();

  // Parameters after ";" don't count.
  bool IsExpectedContentType(string_view_t content_type, HeaderDialect dialect) const;
  // Verifies what was downloaded and caches it. Raises what is wrong with it.
  void Accept(const Freshness& freshness) { known_ = Verify(freshness); }
  // Lets the cached answer count as new; without `max_age` it keeps its own.
  void Confirm(optional_t<std::uint32_t> max_age);
  // Holds back the next request, unless the server had no chance.
  void RecordRequest(result_t result) const;

 protected:
  // With the proxy that the caller has chosen for the download, if any.
  StatusQuery(CertRevokeHelpers helpers, string_view_t url, Subject subject,
              const optional_t<ProxySettings>& proxy);

  const CertRevokeHelpers helpers_;
  const string_t url_;
  const Subject subject_;

 private:
  virtual vector_t<std::uint8_t> key() const = 0;  // names what is asked
  virtual std::optional<DatedStatus> FindInCache() = 0;
  virtual Download MakeDownload() = 0;
  virtual std::span<const std::string_view> content_types() const = 0;
  virtual DatedStatus Verify(const Freshness& freshness) = 0;
  virtual void StoreTime(optional_t<std::uint32_t> max_age) const = 0;

  const string_t way_;  // the URL with the proxy: what fails by one may be found by another
  std::optional<DatedStatus> known_;
};

std::shared_ptr<StatusQuery> MakeOcspQuery(CertRevokeHelpers helpers, string_view_t url,
                                           const Subject& subject,
                                           const optional_t<ProxySettings>& proxy = {});
std::shared_ptr<StatusQuery> MakeCrlQuery(CertRevokeHelpers helpers, string_view_t url,
                                          const Subject& subject,
                                          const optional_t<ProxySettings>& proxy = {});

}  // namespace network_services::certificate_revocation_checker
