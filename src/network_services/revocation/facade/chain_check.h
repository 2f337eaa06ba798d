// One check of a chain: what its certificates' sources are asked with, and what the host hears. The
// facades walk over the chain in ways of their own.
#pragma once

#include "network_services/revocation/status/source.h"
#include "network_services/revocation/x509/error_reports.h"

namespace network_services::certificate_revocation_checker {

class ChainCheck {
 public:
  struct Parameters {
    const Asker& asker;
    string_view_t url;
    DerChain chain;
    oxu::byte_range_t stapled;
    CheckPolicy policy;
    datetime_t time;
  };

 protected:
  enum class Source { kOcsp, kCrl };

  // Raises for a chain that can't be read.
  ChainCheck(const Parameters& parameters, ObjectPtr<ITracer> tracer,
             CheckedChain::FirstUrls first_urls)
      : tracer_(std::move(tracer)),
        url_(parameters.url),
        policy_(parameters.policy),
        errors_(parameters.asker.locator, tracer_, url_),
        chain_(
            std::make_shared<CheckedChain>(tracer_.get(), parameters.chain, policy_, first_urls)),
        helpers_(parameters.asker.locator, tracer_.get(), parameters.asker.cache),
        asker_(parameters.asker),
        time_(parameters.time) {}

  Known CheckStaple(oxu::byte_range_t stapled) const {
    return helpers_.CheckOcspStapplingStatus(stapled, chain_->certificates(), chain_->store(),
                                             time_);
  }
  // None when the cache won't do. It spares most checks a task.
  std::optional<Known> Look(Source source, std::size_t index, const string_t& url) {
    const auto make_query = source == Source::kOcsp ? MakeOcspQuery : MakeCrlQuery;
    query_ = make_query(helpers_, url, {chain_, index, time_}, asker_.settings.proxySettings);
    const std::optional<Known> known = query_->Look();
    return known && known->fresh_for > 0 ? known : std::nullopt;
  }
  // The source that was looked at.
  Task<Answer> Ask() { return asker_.Ask(std::move(query_)); }
  const UrlList& urls(Source source, std::size_t index) const {
    return source == Source::kOcsp ? chain_->ocsp_urls(index) : chain_->crl_urls(index);
  }
  // The verdict rests on this too.
  void Count(const Known& known) {
    if (known.status == CertificateStatus::kUnknown) return;
    fresh_for_ = std::min(fresh_for_, known.fresh_for);
  }

  const ObjectPtr<ITracer> tracer_;
  const string_t url_;
  const CheckPolicy policy_;
  ErrorReports errors_;
  const std::shared_ptr<const CheckedChain> chain_;
  duration_t fresh_for_ = platform::kForever;

 private:
  const CertRevokeHelpers helpers_;
  const Asker asker_;
  const datetime_t time_;
  std::shared_ptr<StatusQuery> query_;
};

}  // namespace network_services::certificate_revocation_checker
