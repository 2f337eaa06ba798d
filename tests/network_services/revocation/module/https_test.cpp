// HTTPS requests of both stacks to servers that are revoked, or not.
#include <oxu/host/trust_service.h>

#include "pki.h"
#include "support/revocation/checking_client.h"

namespace network_services::certificate_revocation_checker {
namespace {

using namespace http_client;

// The parameter: whether it is the module's own stack.
class RevokedServer : public PkiFixture, public testing::WithParamInterface<bool> {
 protected:
  // A client is new at each call while the host stays, so whatever one request leaves to the next
  // in these tests is not held by a single client object.
  CheckingClient MakeClient(bool check_revocation = true) const {
    return {
        *host_,
        GetParam() ? CLSID_HttpClientFactoryPplImpl : CLSID_AdvancedHttpClientFactoryForUpdaterOld,
        own_root_, check_revocation};
  }

  // Serves one file behind the leaf and returns the HTTP status, or a negative result when the
  // client gives up. After a failure an unchecked client has to get 200, which shows that the
  // server works and that only the check stood in the way.
  result_t Get(const TestCertificate& leaf, const std::string& staple = {}) const {
    const Nginx nginx({.certificates = leaf.ChainPem(), .key = leaf.KeyPem(), .staple = staple});
    nginx.Serve("file", "content");
    const result_t outcome = MakeClient().Get(nginx.HttpsUrl("/file"));
    // The session of a client that checks nothing is no way in.
    if (Failed(outcome)) {
      EXPECT_EQ(MakeClient(false).Get(nginx.HttpsUrl("/file?unchecked")), 200);
      EXPECT_LT(MakeClient().Get(nginx.HttpsUrl("/file")), 0);
      // On libcurl the check holds back the answer, on the module's own stack the request too.
      if (GetParam()) {
        // Three requests were tried by now, and the one that is counted is the unchecked one.
        EXPECT_EQ(nginx.Requests(1).size(), 1u);
      }
    }
    return outcome;
  }

  // The clients then don't know the root, and no server sends it.
  void LeaveTrustToTheHost() {
    // MakeClient reads this member at each call, so a test has to call this before its first Get.
    own_root_.reset();
    host_->Provide(host::MakeTrustService(root_.WriteFiles(data_.path(), "root").chain));
  }

  std::optional<TestCertificate> own_root_ = root_;
};

// The lambda replaces the default suffixes 0 and 1, as in IsRefusedByCrl/Curl.
INSTANTIATE_TEST_SUITE_P(, RevokedServer, testing::Bool(),
                         [](const auto& info) { return info.param ? "Asio" : "Curl"; });

TEST_P(RevokedServer, IsRefusedByOcsp) {
  const TestCertificate good = Issue({"/good"}), revoked = Issue({"/revoked"});
  Reply("/good", OcspReply(MakeOcspAnswer(good)));
  Reply("/revoked", OcspReply(MakeOcspAnswer(revoked, {.status = OcspOptions::kRevoked})));
  EXPECT_EQ(Get(good), 200);
  EXPECT_EQ(Get(revoked), eInvalidPeerCertificate);
  // Get checks the revoked leaf twice, yet its responder is asked once: the second refusal rests
  // on what the host has kept.
  EXPECT_EQ(Asked(), "/good/revoked");
}

TEST_P(RevokedServer, IsRefusedByCrl) {
  const TestCertificate good = Issue({}, {"/crl"}), revoked = Issue({}, {"/crl"});
  Reply("/crl", CrlReply(MakeCrl(issuer_, {.revoked = {revoked}})));
  EXPECT_EQ(Get(good), 200);
  EXPECT_EQ(Get(revoked), eInvalidPeerCertificate);
  // One download serves three checks, one of the good leaf and two of the revoked one.
  EXPECT_EQ(Asked(), "/crl");
}

TEST_P(RevokedServer, IsRefusedByItsStaple) {
  host_->flags().Set("HttpClient.CertificateVerificationPolicy", "Stapling");
  const TestCertificate leaf = Issue({"/o"});
  EXPECT_EQ(Get(leaf, MakeOcspAnswer(leaf)), 200);
  EXPECT_EQ(Get(leaf, MakeOcspAnswer(leaf, {.status = OcspOptions::kRevoked})),
            eInvalidPeerCertificate);
  EXPECT_EQ(Get(leaf, MakeOcspAnswer(leaf, {.next_update = -30min})),
            eOcspStapplingResponseHasExpired);
  EXPECT_EQ(Get(leaf), eInvalidPeerCertificate);
  // The leaf names a responder, but even the request without a staple doesn't fall back to it.
  EXPECT_EQ(Asked(), "");
}

TEST_P(RevokedServer, IsRefusedRightBelowARootOfTheTrustService) {
  LeaveTrustToTheHost();
  const CertificateOptions options{.crl_urls = {server_.Url("/crl")}};
  const TestCertificate revoked = root_.Issue(options);
  const TestCertificate revoked_ca = root_.IssueCa("Revoked", options);
  // The root signs this list, as it is the direct issuer of every certificate that names it.
  Reply("/crl", CrlReply(MakeCrl(root_, {.revoked = {revoked, revoked_ca}})));
  EXPECT_EQ(Get(root_.Issue(options)), 200);
  EXPECT_EQ(Get(root_.IssueCa("Good", options).Issue()), 200);
  EXPECT_EQ(Get(revoked), eInvalidPeerCertificate);
  EXPECT_EQ(Get(revoked_ca.Issue()), eInvalidPeerCertificate);
}

// The server has no reply for this path and sends 404, and a status that can't be learned ends the
// request like a bad one.
TEST_P(RevokedServer, IsRefusedWhenNobodyAnswers) { EXPECT_LT(Get(Issue({"/lost"})), 0); }

}  // namespace
}  // namespace network_services::certificate_revocation_checker
