// Requests through proxies.
#include <cstdlib>
#include <deque>
#include <filesystem>

#include "client_fixture.h"
#include "support/servers/squid.h"

namespace network_casablanca {
namespace {

using proxy_settings_provider::ProxySettingsProviderCompatible;
using Report = std::pair<std::uint16_t, result_t>;  // the proxy's port and its outcome

ProxySettings Proxy(std::uint16_t port, ProxyAuthType type = kProxyAuthAny,
                    const char16_t* password = nullptr) {
  ProxySettings proxy;
  proxy.proxyHost = u"127.0.0.1";
  proxy.proxyPort = port;
  proxy.proxyAuth.authType = type;
  if (password) {
    proxy.proxyAuth.userName = u"Aladdin";
    proxy.proxyAuth.password = password;
  }
  return proxy;
}

struct Provider
    : Implements<proxy_settings_provider::IProxySettingsProvider, ProxySettingsProviderCompatible> {
  result_t Reserved() override { return eNotImplemented; }

  Task<ProxyList> ResolveProxy(string_view_t, const CancellationToken&, std::uint32_t) override {
    return ReadyTask(proxies);
  }
  result_t UpdateProxy(string_view_t, const ProxySettings& proxy, result_t outcome) override {
    reports.Add({proxy.proxyPort, outcome});
    return sOk;
  }
  Task<ProxySettings> GetProxyAuthentication(const ProxySettings& proxy,
                                             const CancellationToken&) override {
    if (passwords.empty()) return FailedTask<ProxySettings>(refusal);
    const char16_t* const password = passwords.front();
    passwords.pop_front();
    const auto type = static_cast<ProxyAuthType>(proxy.proxyAuth.authType);
    std::this_thread::sleep_for(std::chrono::milliseconds(typing_time));
    return ReadyTask(Proxy(0, type, password));
  }

  ProxyList proxies;
  std::deque<const char16_t*> passwords;  // that the user types, one after the other
  int typing_time = 0;                    // in milliseconds, for each
  result_t refusal = eNotFound;           // when they have run out
  Log<Report> reports;
};

class ProxyTest : public ClientFixture {
 protected:
  ProxyTest() {
    services_.locator->Set<proxy_settings_provider::IProxySettingsProvider>(provider_);
  }

  static std::string Demand(std::initializer_list<const char*> offers) {
    std::string headers;
    for (const char* offer : offers)
      headers += std::string("Proxy-Authenticate: ") + offer + "\r\n";
    return HttpAnswer(407, "who?", headers);
  }

  // A proxy that is the server too. `refuse` gives its answer, or nothing to let a request pass.
  ScriptedServer::Script Gate(std::function<std::string(const Seen&)> refuse) const {
    return [refuse, tls = Tls()](Peer& peer) {
      bool tunnel = false;
      while (const auto seen = peer.ReadRequest()) {
        if (const std::string refusal = tunnel ? "" : refuse(*seen); !refusal.empty()) {
          const bool is_head = seen->method == "HEAD";
          peer.Send(is_head ? refusal.substr(0, refusal.find("\r\n\r\n") + 4) : refusal);
        } else if (seen->method != "CONNECT") {
          peer.Send(HttpAnswer(200, "got " + seen->body));
        } else {
          tunnel = peer.Send("HTTP/1.1 200 OK\r\n\r\n") && peer.StartTls(tls);
        }
      }
    };
  }
  ScriptedServer::Script OpenGate() const {
    return Gate([](const Seen&) { return ""; });
  }

  static constexpr const char* kUrls[] = {"http://localhost:1/a", "https://localhost:1/a"};
  const ObjectPtr<Provider> provider_ = MakeObject<Provider>();
};

TEST_F(ProxyTest, PassesThroughSquidWithTheRightPassword) {
  Squid squid({.user = "Aladdin", .password = "sesame"});
  ScriptedServer plain(Always(HttpAnswer(200, "plain")));
  ScriptedServer first(Tls(), Always(HttpAnswer(200, "first")));
  ScriptedServer second(Tls(), Always(HttpAnswer(200, "second")));
  const auto fetch = [&](const ScriptedServer& server, const char16_t* password) {
    RequestSettings request = Get(server.Url());
    request.customProxySettings = Proxy(squid.port(), kProxyAuthAny, password);
    return Fetch(request);
  };

  EXPECT_EQ(fetch(first, u"wrong").result, eProxyConnectNoAuth);
  EXPECT_EQ(fetch(plain, u"wrong").status, 407);
  const Outcome outcome = fetch(plain, u"sesame");
  ASSERT_EQ(outcome.body, "plain");
  EXPECT_FALSE(outcome.response->serverEndpoint);

  // A tunnel is used again, and only for the port that it leads to.
  EXPECT_EQ(fetch(first, u"sesame").body, "first");
  EXPECT_EQ(fetch(second, u"sesame").body, "second");
  EXPECT_EQ(fetch(first, u"sesame").body, "first");
  EXPECT_EQ(first.connections(), 1u);
  EXPECT_EQ(first.Requests(2).at(0).Header("Proxy-Authorization"), std::nullopt);
  EXPECT_TRUE(provider_->reports.Take().empty());
}

TEST_F(ProxyTest, PassesThroughSquidWithATicket) {
  const KerberosRealm realm;
  realm.LogOn();
  const std::filesystem::path keys = std::getenv("KRB5_KTNAME");
  permissions(keys, std::filesystem::perms::others_read, std::filesystem::perm_options::add);
  Squid squid({.directives = "auth_param negotiate program " +
                             Squid::Helper("negotiate_kerberos_auth") +
                             " -s HTTP/localhost -t none\n"
                             "acl known proxy_auth REQUIRED\nhttp_access deny !known\n"});
  provider_->proxies = {Proxy(squid.port())};
  provider_->proxies[0].proxyHost = u"localhost";

  const auto echo = AnswerRequests(
      [](const Seen& seen) { return HttpAnswer(200, seen.body, "Connection: close\r\n"); });
  ScriptedServer plain(echo);
  ScriptedServer secure(Tls(), echo);
  EXPECT_EQ(Fetch(Put(plain.Url(), "body")).body, "body");
  EXPECT_EQ(plain.Requests(1).size(), 1u);
  EXPECT_EQ(Fetch(Put(secure.Url(), "body")).body, "body");
  EXPECT_EQ(squid.Requests(4).back().user, "alice@OXU.TEST");
}

TEST_F(ProxyTest, GoesOnToTheNextProxyAndTellsTheProvider) {
  const ReservedPort closed;
  ScriptedServer forbidding(Always(HttpAnswer(403, "no")));
  ScriptedServer good(OpenGate());
  for (const char* url : kUrls) {
    provider_->proxies = {Proxy(closed.number())};
    if (url == kUrls[1]) {  // for the other, a 403 would be the answer
      provider_->proxies.push_back(Proxy(forbidding.port()));
      provider_->proxies.push_back(Proxy(forbidding.port(), kProxyAuthBasic, u"pw"));
    }
    provider_->proxies.push_back(Proxy(good.port()));
    EXPECT_EQ(Fetch(Put(url, "body")).body, "got body");
    EXPECT_THAT(provider_->reports.Take(),
                ElementsAre(Report(closed.number(), eProxyUnreachable), Report(good.port(), sOk)));
  }
  const auto seen = good.Requests(3);
  EXPECT_EQ(seen.at(0).target, kUrls[0]);
  EXPECT_EQ(seen.at(1).target, "localhost:1");
  EXPECT_EQ(seen.at(2).target, "/a");
}

TEST_F(ProxyTest, FailsAsItsLastProxyDid) {
  const struct {
    std::string answer;
    result_t prompt;
    result_t plain, secure;  // with sOk the proxy's answer is the request's
  } cases[] = {
      {HttpAnswer(403), eNotFound, sOk, eProxyConnectForbidden},
      {HttpAnswer(502), eNotFound, sOk, eProxyConnectOther},
      {Demand({"Digest", "NTLM"}), eNotFound, sOk, eProxyConnectNoAuth},
      {Demand({"Basic"}), eNotFound, eProxyConnectNoAuth, eProxyConnectNoAuth},
      {Demand({"Basic"}), eCancelled, sOk, eCouldntConnect},
  };
  settings_.proxyAuthorizationFlags = http::kAllowBasic;
  for (const auto& test : cases) {
    ScriptedServer proxy(Always(test.answer));
    provider_->proxies = {Proxy(proxy.port())};
    provider_->refusal = test.prompt;
    EXPECT_EQ(Fetch(kUrls[0]).result, test.plain) << &test - cases;
    EXPECT_EQ(Fetch(kUrls[1]).result, test.secure) << &test - cases;
  }
}

TEST_F(ProxyTest, GoesDirectlyWhereNoProxyIsMeant) {
  ScriptedServer proxy(OpenGate());
  ScriptedServer server(Always(HttpAnswer(200, "direct", "Connection: close\r\n")));
  settings_.proxyAuthorizationFlags = http::kAllowNtlmAsCurrentUser;
  provider_->proxies = {Proxy(proxy.port(), kProxyAuthBasic),
                        Proxy(proxy.port(), kProxyAuthNegotiate),
                        Proxy(proxy.port(), kProxyAuthNtlm, u"pw"), ProxySettings()};
  EXPECT_EQ(Fetch(server.Url()).body, "direct");
  provider_->proxies.pop_back();  // then it is not for the client to go around them
  EXPECT_EQ(Fetch(server.Url()).result, eProxyConnectNoAuth);

  provider_->proxies = {Proxy(proxy.port())};
  RequestSettings request = Get(server.Url("/", "name.test"));
  request.m_endpoint = ParseIpEndpointOrThrow("127.0.0.1");
  request.endpointOptions = http::kConnectDirectly;
  EXPECT_EQ(Fetch(request).body, "direct");

  server.Stop();
  EXPECT_EQ(Fetch(request).result, eCouldntConnect);
  EXPECT_EQ(proxy.connections(), 0u);
  EXPECT_THAT(provider_->reports.Take(),
              ElementsAre(Report(0, sOk), Report(0, sOk), Report(0, eProxyUnreachable)));
}

TEST_F(ProxyTest, AsksForCredentialsUntilTheyAreRight) {
  // Without a ticket or a password the first two schemes are of no use.
  ScriptedServer proxy(Gate([](const Seen& seen) {
    const bool right = seen.Header("Proxy-Authorization") == "Basic QWxhZGRpbjpvcGVuIHNlc2FtZQ==";
    return right ? "" : Demand({"Negotiate, NTLM", "Digest realm=y, basic realm=x"});
  }));
  provider_->proxies = {Proxy(proxy.port())};
  for (const char* url : kUrls) {
    provider_->passwords = {u"wrong", u"open sesame"};
    EXPECT_EQ(Fetch(Put(url, "body")).body, "got body");
    EXPECT_THAT(provider_->reports.Take(),
                ElementsAre(Report(proxy.port(), eProxyAccessDenied), Report(proxy.port(), sOk)));
  }
  EXPECT_FALSE(services_.tracer->Contains("QWxhZGRp"));
}

TEST_F(ProxyTest, AnswersAnNtlmChallengeOnTheSameConnection) {
  settings_.proxyAuthorizationFlags = http::kAllowNtlmWithPassword;
  for (const char* url : kUrls) {
    ScriptedServer proxy(Gate([](const Seen& seen) {
      const int message = NtlmMessage(seen.Header("Proxy-Authorization"));
      return message == 3 ? "" : Demand({message == 1 ? kNtlmChallenge : "NTLM"});
    }));
    provider_->proxies = {Proxy(proxy.port())};
    provider_->passwords = {u"pw"};
    EXPECT_EQ(Fetch(Put(url, "body")).body, "got body");
    EXPECT_EQ(proxy.Requests(3).at(1).body, "");
    EXPECT_EQ(proxy.connections(), 2u);
  }
}

TEST_F(ProxyTest, GivesUpOnAProxyThatChallengesForEver) {
  ScriptedServer proxy(Always(Demand({kNtlmChallenge})));
  provider_->proxies = {Proxy(proxy.port(), kProxyAuthNtlm, u"pw")};
  for (const char* url : kUrls) EXPECT_EQ(Fetch(url).result, eProxyConnectNoAuth);
  EXPECT_EQ(proxy.Requests(4).size(), 4u);
}

TEST_F(ProxyTest, SendsNoEmptyBodyThroughAnNtlmProxyThatAsksNothing) {
  for (const int status : {200, 401, 403, 405}) {  // of the server behind it, for the first leg
    ScriptedServer proxy(Gate(
        [status](const Seen& seen) { return seen.method == "HEAD" ? HttpAnswer(status) : ""; }));
    provider_->proxies = {Proxy(proxy.port(), kProxyAuthNtlm, u"pw")};
    EXPECT_EQ(Fetch(Put(kUrls[0], "body")).body, "got body") << status;
    for (const Seen& seen : proxy.Requests())
      EXPECT_EQ(seen.method, seen.body.empty() ? "HEAD" : "PUT");
  }
}

// One that lets anybody read need not read the body that it refuses.
TEST_F(ProxyTest, LogsOnBeforeTheBodyWhereAProxyAsksOnlyForUploads) {
  ScriptedServer proxy([](Peer& peer) {
    for (int message = 0; const auto seen = peer.ReadHead();) {
      const bool is_upload = seen->method != "HEAD";
      const bool has_body = is_upload && seen->Header("Content-Length") != "0";
      message = NtlmMessage(seen->Header("Proxy-Authorization"));
      if (is_upload && message != 3) {
        const std::string refusal = Demand({message == 1 ? kNtlmChallenge : "NTLM"});
        peer.Send(refusal);
        if (has_body) return peer.WaitForClose();
      } else {
        if (has_body) peer.Read(4);
        peer.Send(is_upload ? HttpAnswer(200, "passed") : "HTTP/1.1 200 OK\r\n\r\n");
      }
    }
  });
  provider_->proxies = {Proxy(proxy.port(), kProxyAuthNtlm, u"pw")};
  EXPECT_EQ(Fetch(Put(kUrls[0], "body")).body, "passed");
}

TEST_F(ProxyTest, LeavesNoConnectionToOthersThatAUserHasLoggedOn) {
  for (const char* url : kUrls) {
    // As a real one, it asks only once on each connection.
    ScriptedServer proxy([tls = Tls()](Peer& peer) {
      for (bool known = false; const auto seen = peer.ReadRequest();) {
        const int message = NtlmMessage(seen->Header("Proxy-Authorization"));
        known = known || message == 3;
        if (!known) {
          peer.Send(HttpAnswer(407, "",
                               std::string("Proxy-Authenticate: ") +
                                   (message == 1 ? kNtlmChallenge : "NTLM") + "\r\n"));
        } else if (seen->method == "CONNECT") {
          peer.Send("HTTP/1.1 200 OK\r\n\r\n");
          peer.StartTls(tls);
        } else {
          peer.Send(HttpAnswer(200, "got " + seen->body));
        }
      }
    });
    provider_->proxies = {Proxy(proxy.port(), kProxyAuthNtlm, u"pw")};
    for (const std::size_t connections : {1, 2}) {
      EXPECT_EQ(Fetch(Put(url, "body")).body, "got body");
      EXPECT_EQ(proxy.connections(), connections);
    }
  }
}

TEST_F(ProxyTest, KeepsATunnelForTheUserWhoOpenedIt) {
  ScriptedServer proxy(OpenGate());
  const auto fetch_as = [&](const char16_t* name) {
    provider_->proxies = {Proxy(proxy.port(), kProxyAuthBasic, u"pw")};
    provider_->proxies[0].proxyAuth.userName = name;
    EXPECT_EQ(Fetch(kUrls[1]).status, 200);
    return proxy.connections();
  };
  EXPECT_EQ(fetch_as(u"anna"), 1u);
  EXPECT_EQ(fetch_as(u"bob"), 2u);
  EXPECT_EQ(fetch_as(u"anna"), 2u);
}

// Such as a squid that checks tickets, for a user with a password.
TEST_F(ProxyTest, ShowsAPasswordInTheNextSchemeWhereAProxyTakesNoSuchToken) {
  ScriptedServer proxy(Gate([](const Seen& seen) {
    const bool right = seen.Header("Proxy-Authorization") == "Basic QWxhZGRpbjpvcGVuIHNlc2FtZQ==";
    return right ? "" : Demand({"Negotiate", "NTLM", "Basic"});
  }));
  for (const char* url : kUrls) {
    provider_->proxies = {Proxy(proxy.port(), kProxyAuthAny, u"open sesame")};
    provider_->passwords = {u"not asked for"};
    EXPECT_EQ(Fetch(Put(url, "body")).body, "got body");
    EXPECT_EQ(provider_->passwords.size(), 1u);
    EXPECT_THAT(provider_->reports.Take(), ElementsAre(Report(proxy.port(), sOk)));
  }
}

TEST_F(ProxyTest, DoesNotBlameAPasswordForAPageThatIsForbidden) {
  ScriptedServer proxy(Gate([](const Seen& seen) {
    return seen.Header("Proxy-Authorization") ? HttpAnswer(403) : Demand({"Basic"});
  }));
  for (const char* url : kUrls) {
    provider_->proxies = {Proxy(proxy.port())};
    provider_->passwords = {u"pw"};
    EXPECT_EQ(Fetch(url).result, url == kUrls[0] ? sOk : eProxyConnectForbidden);
    EXPECT_THAT(provider_->reports.Take(), ElementsAre(Report(proxy.port(), sOk)));
  }
}

TEST_F(ProxyTest, AsksWhatElseAProxyTakesWhenThereIsNoTicket) {
  ScriptedServer proxy(Gate([](const Seen& seen) {
    const bool right = seen.Header("Proxy-Authorization") == "Basic QWxhZGRpbjpvcGVuIHNlc2FtZQ==";
    return right ? "" : Demand({"Negotiate", "Basic"});
  }));
  for (const char* url : kUrls) {
    provider_->proxies = {Proxy(proxy.port(), kProxyAuthNegotiate)};
    provider_->passwords = {u"open sesame"};
    EXPECT_EQ(Fetch(url).status, 200);
    provider_->proxies.push_back(ProxySettings());  // nobody answers the prompt
    EXPECT_EQ(Fetch(url).result, eCouldntConnect);
  }
}

TEST_F(ProxyTest, TakesCredentialsThatWereJustRefusedForNoAnswer) {
  ScriptedServer proxy(Gate([](const Seen&) { return Demand({"Basic"}); }));
  provider_->proxies = {Proxy(proxy.port())};
  for (const char* url : kUrls) {
    for (const char16_t* const stored : {u"stored", static_cast<const char16_t*>(nullptr)}) {
      provider_->passwords = {stored, stored, u"never asked for"};
      const Outcome outcome = Fetch(url);
      EXPECT_EQ(outcome.result, url == kUrls[0] ? sOk : eProxyConnectNoAuth);
      EXPECT_EQ(outcome.status, url == kUrls[0] ? 407 : 0);
      EXPECT_EQ(provider_->passwords.size(), 1u);
    }
  }
}

TEST_F(ProxyTest, WaitsForAPasswordAndTellsThatItWasRight) {
  ScriptedServer proxy(Gate([](const Seen& seen) {
    return seen.target.ends_with("/free") || seen.Header("Proxy-Authorization") ? ""
                                                                                : Demand({"Basic"});
  }));
  provider_->proxies = {Proxy(proxy.port())};
  ASSERT_EQ(Fetch("http://localhost:1/free").status, 200);  // leaves a connection
  provider_->reports.Take();
  provider_->passwords = {u"pw"};
  provider_->typing_time = 300;
  RequestSettings request = Get(kUrls[0]);
  request.connectTimeout = 150;
  EXPECT_EQ(Fetch(request).status, 200);
  EXPECT_THAT(provider_->reports.Take(), ElementsAre(Report(proxy.port(), sOk)));
}

TEST_F(ProxyTest, PassesOnARefusalThatEndsWithItsConnection) {
  for (const char* length : {"", "Content-Length: 9\r\n"}) {
    ScriptedServer proxy([length](Peer& peer) {
      peer.ReadHead();
      peer.Send("HTTP/1.0 407 No\r\nProxy-Authenticate: Digest\r\n" + std::string(length) +
                "\r\nwho?");
    });
    provider_->proxies = {Proxy(proxy.port())};
    const Outcome outcome = Fetch(Put(kUrls[0], "body"));
    EXPECT_EQ(outcome.result, sOk);
    EXPECT_EQ(outcome.status, 407);
  }
}

TEST_F(ProxyTest, SendsNothingMoreWhereABodyWasRefused) {
  ScriptedServer proxy(Always(Demand({"Digest"})));
  provider_->proxies = {Proxy(proxy.port())};
  for (const std::size_t connections : {1, 2}) {
    EXPECT_EQ(Fetch(Put(kUrls[0], "body")).status, 407);
    EXPECT_EQ(proxy.connections(), connections);
  }
}

TEST_F(ProxyTest, AsksAProxyAgainThatHangsUpWithItsRefusal) {
  ScriptedServer proxy([](Peer& peer) {
    if (peer.ReadHead()->Header("Proxy-Authorization")) {
      peer.Read(4);
      peer.Send(HttpAnswer(200, "passed"));
    } else {
      peer.Send("HTTP/1.1 407 No\r\nProxy-Authenticate: Basic\r\nContent-Length: 9\r\n\r\nwho");
      peer.Reset();
    }
  });
  provider_->proxies = {Proxy(proxy.port(), kProxyAuthAny, u"pw")};
  EXPECT_EQ(Fetch(Put(kUrls[0], "body")).body, "passed");
}

TEST_F(ProxyTest, LimitsTheTimeForATunnel) {
  ScriptedServer proxy([](Peer& peer) { peer.WaitForClose(); });
  provider_->proxies = {Proxy(proxy.port())};
  RequestSettings request = Get(kUrls[1]);
  request.connectTimeout = 300;
  EXPECT_EQ(Fetch(request).result, eTimeout);
  EXPECT_THAT(provider_->reports.Take(), ElementsAre(Report(proxy.port(), eProxyUnreachable)));
}

}  // namespace
}  // namespace network_casablanca
