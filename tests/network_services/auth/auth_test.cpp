#include <unistd.h>

#include <functional>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <oxu/runtime/get_interface.h>
#include <oxu/runtime/text/base64.h>

#include "network_services/auth/authenticator.h"
#include "network_services/auth/http_auth_provider.h"
#include "oxu/runtime/crypto/memory_cryptor.h"
#include "support/kerberos/acceptor.h"
#include "support/kerberos/kerberos_realm.h"
#include "support/test_services.h"

namespace network_services {
namespace {

namespace platform = oxu::platform;
using platform::SecurityPackage;
using testing::HasSubstr;

std::string Failure(auto call) {
  try {
    call();
    return "none";
  } catch (const oxu::Exception& error) {
    return oxu::text::ToUtf8(error.GetDescription()).c_str();
  }
}

class AuthTest : public testing::Test {
 protected:
  AuthTest() { services_.locator->Set(oxu::ObjectPtr<oxu::IMemoryCryptor>(cryptor_)); }

  ImpersonationHelper Helper(std::uint32_t strategy = 0) const {
    return {services_.locator.get(), tracer_, strategy};
  }
  TwoStepAuthenticatorHelper Exchange(const char16_t* user, const char16_t* password,
                                      bool negotiate) const {
    return {tracer_, {user, oxu::secure_wstring_t(password)}, negotiate, Helper()};
  }
  bool LogsOn(const char16_t* user, const char16_t* password, bool negotiate) const {
    Acceptor server(negotiate ? SecurityPackage::kNegotiate : SecurityPackage::kNtlm);
    TwoStepAuthenticatorHelper client = Exchange(user, password, negotiate);
    const std::string response =
        client.SecondStep(server.Take(client.FirstStep("HTTP", "localhost")));
    if (!response.empty()) server.Take(response);
    return server.status() == platform::kSecurityOk;
  }
  oxu::bytes_t Encrypted(const char16_t* text) const {
    return cryptor_->EncryptWideString(oxu::secure_wstring_t(text));
  }

  oxu::TestServices services_;
  oxu::ITracer* const tracer_ = services_.tracer.get();
  const oxu::ObjectPtr<oxu::MemoryCryptor> cryptor_ = oxu::MakeObject<oxu::MemoryCryptor>(nullptr);
};

TEST_F(AuthTest, TakesCredentialsFromWhereTheyRest) {
  ProxyAuthentication auth;
  auth.encryptedUserName = Encrypted(u"");
  EXPECT_FALSE(HasCredentials(cryptor_.get(), auth));
  auth.encryptedUserName = Encrypted(u"secret user");
  auth.encryptedPassword = Encrypted(u"secret");
  EXPECT_TRUE(HasCredentials(cryptor_.get(), auth));
  EXPECT_FALSE(HasCredentials(nullptr, auth));

  auth.userName = u"plain user";
  auth.password = Password(u"plain");
  EXPECT_EQ(GetPlaintextAuth(tracer_, cryptor_.get(), auth).userName, u"secret user");
  EXPECT_EQ(GetPlaintextAuth(tracer_, cryptor_.get(), auth).password, u"secret");
  EXPECT_EQ(GetPlaintextAuth(tracer_, nullptr, auth).password, u"plain");
  auth.encryptedUserName.clear();
  EXPECT_EQ(GetPlaintextAuth(tracer_, cryptor_.get(), auth).userName, u"plain user");

  const oxu::bytes_t narrow = cryptor_->EncryptString(oxu::secure_string_t("Jürgen"));
  EXPECT_EQ(GetPlaintextAuth(tracer_, cryptor_.get(), narrow, narrow).password, u"Jürgen");
}

// With the key of another process the blocks become other bytes.
TEST_F(AuthTest, SaysThatCredentialsCannotBeOpened) {
  ProxyAuthentication auth;
  auth.encryptedUserName = Encrypted(u"user");
  auth.encryptedUserName[0] ^= 1;
  const oxu::bytes_t& foreign = auth.encryptedUserName;
  const std::function<void()> uses[] = {
      [&] { HasCredentials(cryptor_.get(), auth); },
      [&] { GetPlaintextAuth(tracer_, cryptor_.get(), auth); },
      [&] { GetPlaintextAuth(tracer_, cryptor_.get(), foreign, foreign); },
  };
  for (const auto& use : uses) {
    try {
      use();
      ADD_FAILURE();
    } catch (const oxu::exception& error) {
      EXPECT_EQ(error.GetResultCode(), oxu::ePasswordInvalid);
    }
  }
}

TEST_F(AuthTest, FindsTheChallenge) {
  const http_client::HttpHeaderItem headers[] = {{"WWW-Authenticate", "NTLM server"},
                                                 {"Proxy-Authenticate", "NTLMabc"},
                                                 {"proxy-authenticate", "NTLM abc"},
                                                 {"Proxy-Authenticate", "Negotiate def"}};
  EXPECT_EQ(GetAuthChallengeToken(headers, "Proxy-Authenticate", false), "abc");
  EXPECT_EQ(GetAuthChallengeToken(headers, "Proxy-Authenticate", true), "def");
  EXPECT_EQ(GetAuthChallengeToken(headers, "WWW-Authenticate", true), "");
}

TEST_F(AuthTest, LogsOnWithNtlm) {
  const NtlmUsers users("TEST:alice:pw\n");
  for (const bool negotiate : {false, true}) {
    EXPECT_TRUE(LogsOn(u"TEST\\alice", u"pw", negotiate));
    EXPECT_FALSE(LogsOn(u"TEST\\alice", u"wrong", negotiate));
  }
  EXPECT_TRUE(LogsOn(u"alice", u"pw", false));
}

TEST_F(AuthTest, LogsOnWithKerberos) {
  const KerberosRealm realm;
  EXPECT_THAT(Failure([&] { Exchange(u"", u"", true).FirstStep("HTTP", "localhost"); }),
              HasSubstr("with result: SECURITY_STATUS: 0x8009030e"));
  EXPECT_TRUE(LogsOn(u"alice", u"pw", true));
  EXPECT_TRUE(LogsOn(u"oxu.test\\alice", u"pw", true));
  realm.LogOn();
  EXPECT_TRUE(LogsOn(u"", u"", true));

  // The tickets of the process are not those of a user whom it acts for.
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act for another user";
  ASSERT_EQ(platform::ImpersonateUser({54321, 54321, {}}), platform::kNoError);
  const std::string failure =
      Failure([&] { Exchange(u"", u"", true).FirstStep("HTTP", "localhost"); });
  ASSERT_EQ(platform::RevertToProcess(), platform::kNoError);
  EXPECT_THAT(failure, HasSubstr("with result: SECURITY_STATUS: 0x8009030e"));
}

TEST_F(AuthTest, RefusesStepsOutOfOrderAndBadChallenges) {
  EXPECT_EQ(Failure([&] { Exchange(u"", u"", false); }),
            "Can't make NTLM creds with result: SECURITY_STATUS: 0x8009030e");
  TwoStepAuthenticatorHelper client = Exchange(u"alice", u"pw", false);
  EXPECT_THAT(Failure([&] { client.SecondStep("AAAA"); }), HasSubstr("First step should be"));
  EXPECT_THAT(client.FirstStep("", ""), testing::StartsWith("TlRMTVNTUAAB"));
  EXPECT_THAT(Failure([&] { client.FirstStep("", ""); }), HasSubstr("already called"));
  EXPECT_THROW(client.SecondStep("*AAA"), oxu::text::bad_base64_character_exception);
  EXPECT_THAT(Failure([&] { client.SecondStep("AAAA"); }), HasSubstr("Can't do second step"));
}

// Both of the host's ways to impersonate; it writes down what it is asked.
struct Impersonator
    : oxu::Implements<IUserImpersonator, ITokenProvider, IUserToken, IImpersonationReverter> {
  oxu::result_t Impersonate() override {
    calls += "I";
    return impersonated;
  }
  oxu::result_t Revert() override {
    calls += "R";
    return reverted;
  }
  oxu::result_t GetUserToken(IUserToken** token) override { return Give(token); }
  oxu::result_t GetReverter(IImpersonationReverter** reverter) override { return Give(reverter); }
  oxu::result_t Reserved4() override { return oxu::eNotImplemented; }
  oxu::result_t Reserved5() override { return oxu::eNotImplemented; }

  template <class T>
  oxu::result_t Give(T** out) {
    calls += "g";
    *out = oxu::ObjectPtr<T>(this).relinquish();
    return oxu::sOk;
  }

  std::string calls;
  oxu::result_t impersonated = oxu::sOk;
  oxu::result_t reverted = oxu::sOk;
};

TEST_F(AuthTest, ImpersonatesThroughTheHost) {
  const auto host = oxu::MakeObject<Impersonator>();
  services_.locator->Set(oxu::ObjectPtr<ITokenProvider>(host));
  Exchange(u"alice", u"pw", false);
  EXPECT_EQ(std::exchange(host->calls, ""), "ggIR");

  services_.locator->Set(oxu::ObjectPtr<IUserImpersonator>(host));
  EXPECT_THROW(Exchange(u"", u"", false), oxu::CheckFailedException);
  EXPECT_EQ(std::exchange(host->calls, ""), "IR");

  host->reverted = oxu::eAccessDenied;
  EXPECT_DEATH(Exchange(u"alice", u"pw", false), "");
  host->impersonated = oxu::eAccessDenied;
  EXPECT_THROW(Exchange(u"alice", u"pw", false), oxu::CheckResultFailedException);
  EXPECT_EQ(host->calls, "I");
}

TEST_F(AuthTest, CarriesTheCallersIdentityToAnotherThread) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act for another user";
  const platform::UserIdentity caller{54321, 54321, {}};
  const platform::UserIdentity former{54322, 54322, {}};
  ASSERT_EQ(platform::ImpersonateUser(caller), platform::kNoError);
  const ImpersonationHelper helper = Helper(ImpersonationHelper::kCaptureCaller);
  ASSERT_EQ(platform::RevertToProcess(), platform::kNoError);
  std::thread([&] {
    ASSERT_EQ(platform::ImpersonateUser(former), platform::kNoError);
    {
      const ScopedImpersonator scope(helper);
      EXPECT_EQ(platform::ImpersonatedUser(), caller);
    }
    EXPECT_EQ(platform::ImpersonatedUser(), former);
  }).join();
}

TEST_F(AuthTest, TheProviderRunsAnExchange) {
  const NtlmUsers users("TEST:alice:pw\n");
  const auto object =
      oxu::ObjectPtr<oxu::IObject>::Adopt(CreateHttpAuthProvider({services_.locator.get()}));
  const auto provider = oxu::QueryInterfaceOrThrow<IHttpAuthProvider>(object.get());
  oxu::ObjectPtr<IHttpAuthenticator> client;
  ASSERT_EQ(provider->CreateAuthenticator(u"TEST\\alice", Encrypted(u"pw"), false, "HTTP", "proxy",
                                          client.Ref()),
            oxu::sOk);
  Acceptor server(SecurityPackage::kNtlm);
  oxu::string_t token;
  ASSERT_EQ(client->GetInitialToken(&token), oxu::sOk);
  ASSERT_EQ(client->ProcessChallenge(server.Take(token.c_str()), &token), oxu::sOk);
  server.Take(token.c_str());
  EXPECT_EQ(server.status(), platform::kSecurityOk);
  EXPECT_TRUE(oxu::Failed(client->ProcessChallenge("", &token)));
}

}  // namespace
}  // namespace network_services
