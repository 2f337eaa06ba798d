// One check of a chain: the stapled answer first, then for each certificate its OCSP responders
// and, when none answers, its CRLs.
//
// The walk has no thread. It runs until a download has been started, and goes on in the thread that
// brings the outcome; so only one thread at a time has it, and its state needs no lock.
#pragma once

#include <atomic>
#include <mutex>
#include <optional>

#include "network_services/revocation/contract/status_requester.h"
#include "network_services/revocation/facade/check_state.h"
#include "network_services/revocation/x509/checked_chain.h"
#include "network_services/revocation/x509/error_reports.h"
#include "oxu/runtime/object/object.h"
#include "oxu/runtime/sync/pending_requests.h"
#include "platform/threads/event.h"

namespace network_services::certificate_revocation_checker {

class RequestContext : public Implements<IAsyncRequest, http_client::IExtendedRequestInfoCallback,
                                         IRevocationRequestCallback> {
 public:
  using Registry = PendingRequests<ObjectPtr<RequestContext>>;

  struct Parameters {
    IServiceLocator* locator;
    ITracer* tracer;  // the facade's, with its tags
    ICertRevokeCache* cache;
    ICertStatusRequester* requester;
    std::shared_ptr<Registry> registry;
    RevocationRequestSettings settings;
    string_view_t url;
    DerChain chain;
    CheckPolicy policy;
    datetime_t time;
    IRevocationCheckCallback* callback;
  };

  explicit RequestContext(const Parameters& parameters);
  ~RequestContext();

  // Enters the registry, which it leaves when the check has ended, and takes the first steps.
  void Start(oxu::byte_range_t stapled);
  // Cancels the check with its download, and waits for their end.
  void Close();

  result_t Wait() override;
  result_t WaitFor(duration_t milliseconds) override;
  // Tells the caller at once. A download that has begun goes on: others want its answer too.
  result_t Cancel() override;

  result_t OnExtendedRequestInfo(const http_client::ConnectionInfo* connection) override;
  void OnRevokationRequestCompleted(CertificateStatus status) override;
  void OnRevokationRequestFailed(result_t result) override;

 private:
  // Of one step.
  struct Outcome {
    result_t result;
    CertificateStatus status = CertificateStatus::kUnknown;
  };

  void Deliver(Outcome outcome);
  void Run(std::optional<Outcome> outcome);
  // The result of the whole check; none when a download will bring the walk back.
  std::optional<result_t> Walk(std::optional<Outcome> outcome);

  bool HasStep() const;
  // Gives the outcome when that came during the start. Raises when nothing could be started.
  std::optional<Outcome> StartStep();
  result_t AskRequester(IAsyncRequest** download);
  void Record(Outcome outcome);

  // These move the state on, and answer whether there is more to do.
  bool Advance();
  bool AdvanceAfterFailure();
  bool AdvanceAfterSuccess();
  void SwitchTo(std::uint32_t certificate);

  void Finish(result_t result);
  // The first time counts: the caller may have cancelled.
  void Answer(result_t result);
  // The check has ended with both, the walk and the callback, in whatever order.
  void EndPart();

  const UrlList& ocsp_urls() const { return chain_.ocsp_urls(state_.m_currentCertId); }
  const UrlList& crl_urls() const { return chain_.crl_urls(state_.m_currentCertId); }

  const ObjectPtr<ITracer> facade_tracer_;
  const ObjectPtr<ITracer> tracer_;  // with this object's address
  const ObjectPtr<ITracer> untagged_tracer_;
  const ObjectPtr<ICertRevokeCache> cache_;
  const std::shared_ptr<Registry> registry_;
  const RevocationRequestSettings settings_;
  const string_t url_;
  const CheckPolicy policy_;
  const datetime_t time_;
  platform::Event answered_{platform::Event::kManualReset};
  platform::Event ended_{platform::Event::kManualReset};
  std::atomic<int> parts_left_{2};

  // The walk's.
  ObjectPtr<ICertStatusRequester> requester_;
  ErrorReports errors_;
  CheckedChain chain_;
  CheckState state_;
  oxu::byte_range_t stapled_;  // the caller's, during Start
  bool stapling_checked_ = false;

  // Shared with the downloads and with Cancel. Nothing is called with the lock held.
  std::mutex mutex_;
  ObjectPtr<IRevocationCheckCallback> callback_;  // until it is called
  enum class Phase { kIdle, kStarting, kDownloading } phase_ = Phase::kIdle;
  std::optional<Outcome> early_outcome_;
  ObjectPtr<IAsyncRequest> download_;
  bool stop_ = false;
  string_t pki_host_;
  ip_endpoint_t pki_endpoint_;
};

}  // namespace network_services::certificate_revocation_checker
