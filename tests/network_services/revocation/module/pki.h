// A host, and an authority whose responders and CRLs are on loopback.
#pragma once

#include <map>
#include <mutex>

#include <gtest/gtest.h>

#include <oxu/host/host.h>
#include <oxu/network_services/http/http_errors.h>
#include <oxu/network_services/network_info/network_status.h>
#include <oxu/network_services/proxy/proxy_settings_provider.h>

#include "support/collecting_tracer.h"
#include "support/revocation/check_outcome.h"
#include "support/revocation/status_answers.h"
#include "support/servers/nginx.h"
#include "support/servers/scripted_server.h"
#include "support/wait_for.h"

namespace network_services::certificate_revocation_checker {

using namespace oxu;
using namespace std::chrono_literals;

inline std::string OcspReply(std::string_view answer, const std::string& headers = {}) {
  return HttpAnswer(200, answer, "Content-Type: application/ocsp-response\r\n" + headers);
}
inline std::string CrlReply(std::string_view list) {
  return HttpAnswer(200, list, "Content-Type: application/pkix-crl\r\n");
}

class PkiFixture : public testing::Test {
 protected:
  PkiFixture() { Restart(); }
  // A request on libcurl can outlive its host, and holds files in the data folder open.
  ~PkiFixture() override {
    const host::Module module;
    host_.reset();
    WaitFor([&] { return module.CanUnload(); });
    if (!HasFailure()) return;
    for (const auto& line : tracer_->lines()) {
      if (line.level <= kTraceError) std::cerr << line.text << "\n";
    }
  }

  // Another run of the host, with the data of the last.
  void Restart() {
    host_.reset();
    host_.emplace(host::HostOptions{.data_folder = data_.path(), .tracer = tracer_});
    host_->Provide(ObjectPtr<IHttpsErrorSink>(errors_));
    // Whatever the variables of the process say, no request leaves this machine.
    host_->Withhold(IProxySettingsProvider::Id);
    host_->Withhold(proxy_settings_provider::IProxySettingsProvider::Id);
    // On a machine with nothing but loopback, a failed request would hold no other back.
    host_->Withhold(INetworkStatus::Id);
  }

  // What the authority's server sends for a path; an empty text keeps it silent.
  void Reply(const std::string& path, std::string reply) {
    const std::lock_guard lock(mutex_);
    replies_[path] = std::move(reply);
  }

  // Each path stands for its URL at the authority's server.
  TestCertificate Issue(std::vector<std::string> ocsp, std::vector<std::string> crls = {}) const {
    for (auto* urls : {&ocsp, &crls}) {
      for (std::string& url : *urls) url = url.starts_with('/') ? server_.Url(url) : url;
    }
    return issuer_.Issue({.ocsp_urls = ocsp, .crl_urls = crls});
  }

  // The paths that were asked for since the last call.
  std::string Asked() {
    std::string paths;
    const auto requests = server_.Requests();
    for (; seen_ < requests.size(); ++seen_) paths += requests[seen_].target;
    return paths;
  }

  const TestCertificate root_ = TestCertificate::Root();
  const TestCertificate issuer_ = root_.IssueCa("Issuer");
  const TemporaryFolder data_;
  const ObjectPtr<CollectingTracer> tracer_ = MakeObject<CollectingTracer>();
  const ObjectPtr<RevocationErrors> errors_ = MakeObject<RevocationErrors>();

  std::mutex mutex_;
  std::map<std::string, std::string> replies_;
  std::size_t seen_ = 0;
  ScriptedServer server_{AnswerRequests([this](const ScriptedServer::Request& request) {
    const std::lock_guard lock(mutex_);
    return replies_.contains(request.target) ? replies_[request.target] : HttpAnswer(404);
  })};
  std::optional<host::Host> host_;
};

}  // namespace network_services::certificate_revocation_checker
