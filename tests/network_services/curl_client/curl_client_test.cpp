#include <gtest/gtest.h>

#include <oxu/runtime/implements.h>

#include "network_services/curl_client/engine/curl_url.h"
#include "network_services/curl_client/request_arguments.h"
#include "network_services/curl_client/request_callback.h"
#include "network_services/curl_client/transfer/revocation_check.h"
#include "network_services/http/result_codes.h"

namespace network_services::http_client {
namespace {

using namespace oxu;

TEST(Callbacks, HearTheCodesThatTheirFormKnows) {
  struct Listener
      : Implements<IHttpRequestCallbackA, IHttpRequestCallbackB, IHttpRequestCallbackC> {
    result_t RequestCompleted(result_t result, const HttpResponseView*) override { return result; }
  };
  const auto listener = MakeObject<Listener>();
  const auto heard = [](auto* callback, result_t result) {
    return WrapCallback(nullptr, callback)->OnCompleted(nullptr, result, {}, {}, {}, {});
  };
  const struct {
    result_t c, b, a;
  } kCases[] = {
      {eUnexpectedNetworkError, eUnexpected, eUnexpected},
      {eCertificateRevocationRequestLimitExceeded, eInvalidPeerCertificate,
       eInvalidPeerCertificate},
      {eServerCertificateHasExpired, eServerCertificateHasExpired, eInvalidPeerCertificate},
      {eCertificateUntrustedByOscpStappling, eCertificateUntrustedByOscpStappling,
       eInvalidPeerCertificate},
      {eServerCertificateIsRevoked, eServerCertificateIsRevoked, eServerCertificateIsRevoked},
      {eTimeout, eTimeout, eTimeout}};
  for (const auto& [c, b, a] : kCases) {
    EXPECT_EQ(heard(static_cast<IHttpRequestCallbackC*>(listener.get()), c), c);
    EXPECT_EQ(heard(static_cast<IHttpRequestCallbackB*>(listener.get()), c), b);
    EXPECT_EQ(heard(static_cast<IHttpRequestCallbackA*>(listener.get()), c), a);
  }
}

TEST(Credentials, PutTheDomainBeforeTheUser) {
  const PlainCredentials ntlm =
      ToCredentials(HttpProxyNtlmAuthorization{{}, u"me", u"HOME", u"pä"});
  EXPECT_EQ(ntlm.type, kProxyAuthNtlm);
  EXPECT_EQ(ntlm.userName, "HOME\\me");
  EXPECT_STREQ(ntlm.password.c_str(), "pä");
  EXPECT_TRUE(ToCredentials(HttpNegotiateAuthorization{{}, u"", u"", u"pw"}).password.empty());
}

TEST(CurlUrl, NamesTheHostThatPeopleSee) {
  const std::pair<const char*, const char*> cases[] = {
      {"http://B\u00DCCHER.Test/", "xn--bcher-kva.test"},
      {"http://ev\u200Cil.test/", "xn--evil-176a.test"},
      {"http://\uFF1127.1/", "127.0.0.1"},
      {"http://HOME%5Cme:pw@a.test/\\@b.test", "a.test"},
      {"http://a.test?\\@b.test", "a.test"},
  };
  for (const auto& [text, host] : cases) EXPECT_EQ(CurlUrl::Parse(text).host, host);
  EXPECT_EQ(CurlUrl::Parse("http://a+%5C:%25@B\u00DCcher.Test:81/\u00FC?+\\#%20").text,
            "http://a+%5C:%25@xn--bcher-kva.test:81/\u00FC?+\\#%20");
  for (const char* text : {"http://a.test\\@b.test/", "http:/a.test:\\@b.test/", "http://\xFC/"}) {
    EXPECT_THROW(CurlUrl::Parse(text), ResultCodeException) << text;
  }
}

TEST(RevocationCheck, TellsTheTransferAlsoWhenMemoryIsShort) {
  int calls = 0;
  const auto check = MakeObject<AsyncRevocationProxyCallback>(RequestLog(nullptr, nullptr), [&] {
    if (++calls < 3) throw std::bad_alloc();
  });
  check->CertificateChecked(certificate_revocation_checker::CertificateStatus::kGood);
  EXPECT_EQ(check->verdict(), sOk);
  EXPECT_EQ(calls, 3);
}

}  // namespace
}  // namespace network_services::http_client
