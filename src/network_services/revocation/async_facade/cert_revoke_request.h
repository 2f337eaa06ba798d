// One check of a chain on the module's own HTTP stack: the stapled answer first, then for each
// certificate its OCSP responders and, when these don't know it, its CRLs.
#pragma once

#include "network_services/asio_client/client/http_client.h"
#include "network_services/revocation/status/status_query.h"
#include "network_services/revocation/x509/checked_chain.h"
#include "network_services/revocation/x509/error_reports.h"
#include "oxu/runtime/sync/cancellation.h"
#include "platform/threads/event.h"

namespace network_services::certificate_revocation_checker {

class CertRevokeRequest : public std::enable_shared_from_this<CertRevokeRequest> {
 public:
  // What the checks of a facade share. It lasts until each of them has ended.
  struct Owner {
    IServiceLocator* locator;
    ICertRevokeCache* cache;
    network_casablanca::HttpClient& client;
    IIoContextProvider& io;
    PendingRequests<std::shared_ptr<CertRevokeRequest>>& pending;
  };
  struct Parameters {
    string_view_t url;
    DerChain chain;
    oxu::byte_range_t stapled;
    CheckPolicy policy;
    datetime_t time;
    const optional_t<ProxySettings>& proxy;
    const CancellationToken& stop;
    ITracer* tracer;
    bool cache_only = false;  // what the cache doesn't know is unknown
  };

  // Verifies the stapled answer at once, but keeps what is wrong with it for the task. Raises for a
  // chain that can't be read, and when a staple is the only source and is missing.
  CertRevokeRequest(const Owner& owner, const Parameters& parameters);
  ~CertRevokeRequest();

  // The request is among the owner's pending ones until it has ended. The task ends with its
  // caller's stop; a download that has begun goes on, for others want its answer too.
  Task<CertificateStatus> Start();

  // Will deadlock on the I/O thread.
  void CancelAndWait();

 private:
  enum class Source { kOcsp, kCrl };

  void RequireNoStaple() const;
  void CheckStaple(oxu::byte_range_t stapled, CheckPolicy policy);

  Step<> Run();
  Step<> Walk();
  bool SwitchToNextCertificate();
  // Asks the current certificate's sources of one kind until one knows it.
  Step<> AskAll(Source source);
  Step<CertificateStatus> Ask(Source source);
  Step<network_casablanca::HttpResponse> Download(const StatusQuery& query,
                                                  const StatusQuery::Download& download);
  CertificateStatus Answered(StatusQuery& query,
                             const network_casablanca::HttpResponseMessage& response) const;
  void AllDone(result_t error);

  const Owner owner_;
  const ObjectPtr<ITracer> tracer_;
  const CertRevokeHelpers helpers_;
  const string_t url_;
  const datetime_t time_;
  const optional_t<ProxySettings> proxy_;
  const bool cache_only_;
  const CancellationToken caller_;
  const CancellationSource stop_;  // the owner's
  const Completion<CertificateStatus> answer_;
  platform::Event ended_{platform::Event::kManualReset};

  CheckedChain chain_;
  ErrorReports errors_;
  bool stapled_ = false;
  std::exception_ptr staple_error_;

  std::size_t current_ = 0;                                 // certificate
  CertificateStatus status_ = CertificateStatus::kUnknown;  // as the last source gave it
  string_view_t pki_url_;
  ip_endpoint_t pki_endpoint_;
};

}  // namespace network_services::certificate_revocation_checker
