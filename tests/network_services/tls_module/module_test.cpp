/*
 * Makes the TLS classes through a default host and checks that they work together with the
 * services the host supplies. The session cache and the authentication provider are made by class
 * id, and two more services are asked for directly. Each test builds a host of its own, so no
 * state passes between them.
 */
#include <gtest/gtest.h>

#include <oxu/host/host.h>
#include <oxu/network_services/tls/http_auth.h>
#include <oxu/network_services/tls/tls_services.h>
#include <oxu/network_services/tls/trust_service.h>

namespace network_services {
namespace {

TEST(TlsModuleTest, MakesTheSessionCache) {
  const oxu::host::Host host;
  const auto cache = host.Make<ISslSessionCache>(CLSID_SslSessionCache);
  // Construct sets the limit before the first store. With room for one entry, storing b pushes out
  // a, so a is eNotFound below while b still returns its three bytes.
  ASSERT_EQ(oxu::QueryInterfaceOrThrow<ISslSessionCacheConstruct>(cache.get())
                ->Construct({.maxEntries = 1}),
            oxu::sOk);
  const oxu::duration_t lifetime = 60'000;
  const oxu::bytes_t stored = {1, 2, 3};
  EXPECT_EQ(cache->StoreSession("a", 443, &lifetime, stored), oxu::sOk);
  EXPECT_EQ(cache->StoreSession("b", 443, &lifetime, stored), oxu::sOk);
  oxu::bytes_t session;
  EXPECT_EQ(cache->GetSession("a", 443, &session), oxu::eNotFound);
  EXPECT_EQ(cache->GetSession("b", 443, &session), oxu::sOk);
  EXPECT_EQ(session, stored);
}

TEST(TlsModuleTest, MakesTheAuthProvider) {
  const oxu::host::Host host;
  const auto provider = host.Make<IHttpAuthProvider>(CLSID_HttpAuthProvider);
  oxu::ObjectPtr<IHttpAuthenticator> authenticator;
  const oxu::bytes_t password =
      host.Get<oxu::IMemoryCryptor>()->EncryptWideString(oxu::secure_wstring_t(u"pw"));
  // The system keeps no secret with which NTLM could prove the current user.
  EXPECT_TRUE(oxu::Failed(
      provider->CreateAuthenticator(u"", password, false, "HTTP", "proxy", authenticator.Ref())));
}

TEST(TlsModuleTest, TheKitSuppliesTheServicesOfTls) {
  const oxu::host::Host host;
  EXPECT_TRUE(host.Get<ISslSessionCache>());
  EXPECT_TRUE(host.Get<crypto::zev::IZevService>());
}

}  // namespace
}  // namespace network_services
