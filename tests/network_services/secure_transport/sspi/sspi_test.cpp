#include <unistd.h>

#include <fstream>
#include <functional>

#include <gssapi/gssapi.h>
#include <gssapi/gssapi_ext.h>

#include <oxu/network_services/secure_transport/user_logon.h>

#include "../session_fixture.h"
#include "platform/process/identity.h"
#include "support/kerberos/kerberos_realm.h"

namespace oxu::remoting {
namespace {

std::string Words(std::initializer_list<std::uint32_t> words) {
  return {reinterpret_cast<const char*>(words.begin()), words.size() * 4};
}

class Doorkeeper : public Implements<ISspiConnectionCallback> {
 public:
  result_t CheckConnection(ISecurityContextInfo* client) override { return check(client); }

  std::function<result_t(ISecurityContextInfo*)> check;
};

class ScriptedLogon : public Implements<IUserLogon> {
 public:
  result_t LogOn(const char16_t* user, const char16_t* domain, const char16_t*,
                 LogonToken* token) override {
    seen = text::ToUtf8(user).c_str() + std::string("|") +
           (domain ? text::ToUtf8(domain).c_str() : "null");
    std::vector<gid_t> groups(getgroups(0, nullptr));
    groups.resize(getgroups(static_cast<int>(groups.size()), groups.data()));
    *token = {2, level, geteuid(), getegid(), {groups.begin(), groups.end()}};
    return sOk;
  }

  std::uint32_t level = 1;
  std::string seen;
};

class SspiSession : public SessionTest {
 protected:
  Session ClientAs(sspi_package package, const char16_t* name, const char16_t* password = u"pw") {
    return Client(SspiClientSettings{package, u"host/localhost", User(name, password)});
  }
  Session ServerOf(sspi_package package, ISspiConnectionCallback* callback = nullptr) {
    return Server(SspiServerSettings{package, callback});
  }

  static std::string NameOf(IObject* session) {
    wstring_t user, authority;
    const auto info = QueryInterfaceOrThrow<ISecurityContextInfo>(session);
    if (Failed(info->GetUserName(&user)) || Failed(info->GetAuthorityName(&authority)))
      return "none";
    return text::ToUtf8(user).c_str() + std::string(" by ") + text::ToUtf8(authority).c_str();
  }

  // All that an established pair must do.
  void ExpectConversation(sspi_package package, const Session& client, const std::string& name) {
    const Session server = ServerOf(package);
    ASSERT_EQ(Handshake(client, server), kEstablished);
    EXPECT_EQ(NameOf(server.get()), name);
    ExpectTraffic(client, server);

    const std::string wire = Sealed(client, "a secret");
    EXPECT_EQ(wire.find("secret"), wire.npos);
    EXPECT_EQ(Open(server, wire.substr(0, 20)).end, sMoreDataNeeded);
    EXPECT_EQ(Open(server, wire.substr(20)).text, "a secret");
    EXPECT_EQ(Open(server, wire).end, eUnspecified) << "replayed";
    std::string damaged = Sealed(server, "a secret");
    damaged.back() ^= 1;
    EXPECT_EQ(Open(client, damaged).end, eUnspecified);

    for (const std::uint32_t size : {0, 15, 16}) {
      const std::string head = Words({0xBDF5A393, 0x5E6A4659, size + 16, 0, 1, size, 2});
      EXPECT_EQ(Open(client, head + std::string(size, '\1')).end, eUnspecified);
    }

    EXPECT_EQ(client->Shutdown(), sOk);
    EXPECT_EQ(Encrypt(client, "more"), eInvalidState);
  }
};

TEST_F(SspiSession, KerberosAndNegotiateWorkWithARealRealm) {
  const KerberosRealm realm;
  for (const sspi_package package : {sspi_package::Kerberos, sspi_package::Negotiate}) {
    ExpectConversation(package, ClientAs(package, u"alice"), "OXU.TEST\\alice by OXU.TEST");
  }
  EXPECT_TRUE(Traced("Secure session: user 0x44092b51"));
  EXPECT_FALSE(Traced("alice"));
  EXPECT_EQ(ClientAs(sspi_package::Kerberos, u"alice@oxu.test", u"wrong")->DoHandshake(),
            eUnspecified);
  EXPECT_TRUE(Traced("credentials are not accepted"));

  const SspiClientSettings current{sspi_package::Kerberos, u"host/localhost"};
  EXPECT_THROW(Client(current), exception);
  realm.LogOn();
  ExpectConversation(current.package, Client(current), "OXU.TEST\\alice by OXU.TEST");

  const auto logon = MakeObject<ScriptedLogon>();
  logon->level = 2;
  services_.locator->Set<IUserLogon>(logon);
  EXPECT_EQ(ClientAs(sspi_package::Kerberos, u"alice", u"not used")->DoHandshake(), sOk);
  EXPECT_TRUE(Traced(", explicit credentials via token"));
  EXPECT_FALSE(platform::ImpersonatedUser());
}

// A peer that knows nothing but the format and GSSAPI.
TEST_F(SspiSession, KerberosMessagesAreATokenAndDataOfThePlainSize) {
  const KerberosRealm realm;
  const Session client = ClientAs(sspi_package::Kerberos, u"alice");
  ASSERT_EQ(client->DoHandshake(), sOk);
  std::string hello = Output(client);
  const auto size = static_cast<std::uint32_t>(hello.size() - 28);
  ASSERT_EQ(hello.substr(0, 28), Words({0x7CF65BCA, 0x7ED04F5E, size + 16, 0, 1, size, 2}));
  OM_uint32 minor;
  gss_ctx_id_t context = GSS_C_NO_CONTEXT;
  gss_buffer_desc token{size, &hello[28]}, answer{};
  ASSERT_EQ(gss_accept_sec_context(&minor, &context, nullptr, &token, nullptr, nullptr, nullptr,
                                   &answer, nullptr, nullptr, nullptr),
            0u);

  std::string wire = Sealed(client, "hello");
  EXPECT_EQ(wire.substr(0, 28), Words({0xBDF5A393, 0x5E6A4659, 89, 0, 2, 60, 2}));
  EXPECT_EQ(wire.substr(88, 8), Words({5, 1}));
  gss_iov_buffer_desc pieces[] = {{GSS_IOV_BUFFER_TYPE_HEADER, {60, &wire[28]}},
                                  {GSS_IOV_BUFFER_TYPE_DATA, {5, &wire[96]}}};
  EXPECT_EQ(gss_unwrap_iov(&minor, context, nullptr, nullptr, pieces, 2), 0u);
  EXPECT_EQ(wire.substr(96), "hello");
  gss_delete_sec_context(&minor, &context, nullptr);
}

TEST_F(SspiSession, AnEmptyMessageIsSkipped) {
  const KerberosRealm realm;
  const Session client = ClientAs(sspi_package::Kerberos, u"alice");
  const Session server = ServerOf(sspi_package::Kerberos);
  ASSERT_EQ(Handshake(client, server), kEstablished);
  Put(server, Sealed(client, ""));
  EXPECT_EQ(Open(server, Sealed(client, "next")).text, "next");
  EXPECT_TRUE(Traced("decrypted message has no data - skip"));
}

TEST_F(SspiSession, NoEndlessMessageIsWaitedFor) {
  const NtlmUsers users("TEST:alice:pw\n");
  for (const auto& [size, result] :
       {std::pair{256u << 20, sMoreDataNeeded}, {257u << 20, eInvalidSignature}}) {
    const Session server = ServerOf(sspi_package::NTLM);
    ASSERT_EQ(Handshake(ClientAs(sspi_package::NTLM, u"TEST\\alice"), server), kEstablished);
    EXPECT_EQ(Open(server, Words({0xBDF5A393, 0x5E6A4659, size})).end, result);
    EXPECT_EQ(Open(server, "more").end, result);
  }
}

TEST_F(SspiSession, NtlmAndNegotiateWorkWithoutARealm) {
  const NtlmUsers users("TEST:alice:pw\n");
  for (const sspi_package package : {sspi_package::NTLM, sspi_package::Negotiate}) {
    if (package == sspi_package::Negotiate && !GssapiNegotiatesNtlm()) {
      GTEST_SKIP() << "This system's GSSAPI can't negotiate NTLM";
    }
    ExpectConversation(package, ClientAs(package, u"TEST\\alice"), "TEST\\alice by TEST");
    const Session server = ServerOf(package);
    EXPECT_EQ(Handshake(ClientAs(package, u"alice@TEST", u"wrong"), server).second, eUnspecified);
    EXPECT_EQ(NameOf(server.get()), "none");
    EXPECT_TRUE(Failed(Encrypt(server, "secret")));
  }
}

TEST_F(SspiSession, TheHostsLogonIsTriedFirst) {
  const NtlmUsers users("TEST:alice:pw\n");
  const auto logon = MakeObject<ScriptedLogon>();
  services_.locator->Set<IUserLogon>(logon);
  for (const auto& [name, seen] :
       {std::pair{u"TEST\\a@b", "a@b|TEST"}, {u"a@b", "a@b|null"}, {u"a", "a|."}}) {
    ClientAs(sspi_package::NTLM, name);
    EXPECT_EQ(logon->seen, seen);
  }
  EXPECT_TRUE(Traced("too low impersonation level 2#1 - authenticate in another way"));
  EXPECT_THROW(ClientAs(sspi_package::Nothing, u"a"), exception);
  services_.locator->Set(ObjectPtr<IMemoryCryptor>());
  EXPECT_THROW(Client(SspiClientSettings{sspi_package::NTLM}), exception);
}

TEST_F(SspiSession, TheCallbackDecidesWhoGetsIn) {
  const NtlmUsers users("TEST:no-such-account:pw\n");
  const auto door = MakeObject<Doorkeeper>();
  for (const result_t verdict : {sFalse, eAccessDenied}) {
    door->check = [&](ISecurityContextInfo* client) {
      EXPECT_EQ(NameOf(client), "TEST\\no-such-account by TEST");
      return verdict;
    };
    const Session client = ClientAs(sspi_package::NTLM, u"TEST\\no-such-account");
    const Session server = ServerOf(sspi_package::NTLM, door.get());
    const auto impersonation = QueryInterfaceOrThrow<ISecurityContextImpersonation>(server.get());
    EXPECT_EQ(impersonation->ImpersonateClient(), eInvalidState);
    EXPECT_EQ(impersonation->RevertImpersonation(), sOk);
    EXPECT_EQ(Handshake(client, server).second, Failed(verdict) ? verdict : sOk);
    EXPECT_EQ(Open(server, Sealed(client, "hi")).text, Failed(verdict) ? "" : "hi");
    EXPECT_EQ(NameOf(server.get()), "TEST\\no-such-account by TEST");
    EXPECT_EQ(impersonation->ImpersonateClient(), eUnspecified);
    EXPECT_EQ(QueryInterfaceOrThrow<IImpersonationProvider>(client.get())->GetImpersonation(),
              nullptr);
    EXPECT_EQ(
        QueryInterfaceOrThrow<ISecurityContextImpersonation>(client.get())->ImpersonateClient(),
        eNotSupported);
  }
}

TEST_F(SspiSession, AServerActsForAClientWithAnAccount) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act for another user";
  const NtlmUsers users("TEST:nobody:pw\n");
  const TemporaryFolder folder;
  folder.Write("private", "root's");
  std::filesystem::permissions(folder.path() / "private", std::filesystem::perms::owner_all);
  const auto readable = [&] { return std::ifstream(folder.path() / "private").is_open(); };

  const auto door = MakeObject<Doorkeeper>();
  door->check = [&](ISecurityContextInfo*) -> result_t {
    EXPECT_FALSE(readable());
    ThrowCheckResultFailed(eProhibited);
  };
  const Session server = ServerOf(sspi_package::NTLM, door.get());
  EXPECT_EQ(Handshake(ClientAs(sspi_package::NTLM, u"TEST\\nobody"), server).second, eProhibited);
  EXPECT_TRUE(readable());

  auto* const impersonation =
      QueryInterfaceOrThrow<IImpersonationProvider>(server.get())->GetImpersonation();
  EXPECT_EQ(impersonation->ImpersonateClient(), sOk);
  EXPECT_FALSE(readable());
  EXPECT_EQ(impersonation->RevertImpersonation(), sOk);
  EXPECT_TRUE(readable());
}

TEST_F(SspiSession, BrokenFramesAreRefused) {
  const NtlmUsers users("TEST:alice:pw\n");
  constexpr std::uint32_t kHandshake = 0x7CF65BCA, kData = 0xBDF5A393, kNtlm = 0xC5C886CA;
  const struct {
    std::string frame;
    result_t result;
    const char* line;
  } cases[] = {
      {std::string(11, 'x'), sMoreDataNeeded, "waiting for data, 11 of 12 bytes"},
      {Words({kHandshake, kNtlm, 100}), sMoreDataNeeded, "waiting for data, 12 of 112 bytes"},
      {Words({1, kNtlm, 0}), eInvalidSignature, "wrong SSPI message signature 1"},
      {Words({kData, kNtlm, 0}), eInvalidSignature, "wrong package for encrypted message"},
      {Words({kHandshake, 0x5E6A4659, 0}), eInvalidSignature, "encrypted handshake message"},
      {Words({kHandshake, kNtlm, ~0u}), eInvalidSignature, "too long"},
      {Words({kHandshake, kNtlm, 4, 0}), eOutOfRange, "from_bytes: buffer to small"},
      {Words({kHandshake, kNtlm, 8, 0, ~0u}), eExceptionWithoutResult, "greater than remaining"},
      {Words({kHandshake, kNtlm, 16, 0, 1, 1, 2}), eExceptionWithoutResult,
       "greater than remaining"},
      {Words({kHandshake, kNtlm, 8, 0, 0}), eUnspecified, "sspi token process error"},
      {Words({kHandshake, kNtlm, 20, 0, 1, 4, 2, 7}), eUnspecified, "sspi token process error"}};
  for (const auto& [frame, result, line] : cases) {
    services_.tracer->Clear();
    const Session server = ServerOf(sspi_package::NTLM);
    EXPECT_EQ(server->DoHandshake(), sMoreDataNeeded);
    Put(server, frame);
    EXPECT_EQ(server->DoHandshake(), result) << line;
    EXPECT_EQ(server->DoHandshake(), result) << line;
    EXPECT_TRUE(Traced(line)) << line;
  }
}

}  // namespace
}  // namespace oxu::remoting
