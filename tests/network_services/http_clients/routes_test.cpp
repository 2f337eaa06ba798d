// Proxies, resolvers and what the trace may show, on either stack.
#include <oxu/dns_client/resolver.h>
#include <oxu/network_services/http/http_statistics.h>
#include <oxu/runtime/text/hex_text.h>

#include "client_fixture.h"
#include "support/kerberos/kerberos_realm.h"
#include "support/servers/squid.h"

namespace network_services::http_client {
namespace {

// no_proxy is "*" here, so the 407 for a wrong password proves that explicit proxy settings win
// over the environment. Had the variable counted, the request would have gone straight to the
// server and succeeded.
TEST_P(EitherStack, GoesThroughAProxyWithItsCredentials) {
  const Nginx server(NginxWith(root_.Issue()));
  server.Serve("file", "content");
  const Squid squid({.user = "alice", .password = "secret"});
  ScopedVariables variables;
  variables.Set("no_proxy", "*");
  // Each call makes a new client, so the answers to one password do not depend on what a client
  // with another has already set up.
  const auto through = [&](const char16_t* password) {
    HttpClientConfig config = Config();
    config.proxySettings = ProxyAt(squid.port(), kProxyAuthBasic, u"alice", password);
    return MakeClient(config);
  };

  EXPECT_EQ(Send(through(u"secret"), server.HttpUrl("/file")).body, "content");
  EXPECT_TRUE(WaitFor([&] {  // the one on libcurl first asks without them
    const std::vector<Squid::Request> requests = squid.Requests();
    return !requests.empty() && requests.back().user == "alice";
  }));
  // Over plain HTTP the proxy's refusal comes back as an ordinary answer with status 407. For
  // HTTPS the refusal hits the CONNECT, before there is an answer from the server, so the request
  // ends with an error code instead.
  EXPECT_THAT(Send(through(u"wrong"), server.HttpUrl("/file")), HasStatus(407));
  EXPECT_THAT(Send(through(u"wrong"), server.HttpsUrl("/file")), EndsWith(eProxyConnectNoAuth));
  const Answer tunnelled = Send(through(u"secret"), server.HttpsUrl("/file"));
  EXPECT_EQ(tunnelled.body, "content");

  // The wrong password would give 407 if the proxy were asked, so getting the content shows that
  // kConnectDirectly went past it. The given address spares the client from looking up app.test.
  const Ask direct{.address = "127.0.0.1", .options = kConnectDirectly};
  EXPECT_EQ(Send(through(u"wrong"), server.HttpUrl("/file", "app.test"), direct).body, "content");
}

TEST_P(EitherStack, GoesThroughTheUsersProxyAndNeverAroundIt) {
  host_.emplace(host::HostOptions{.tracer = tracer_});  // with the kit's proxy settings
  Nginx server(NginxWith(root_.Issue()));
  server.Serve("file", "content");
  const Squid squid({.user = "alice", .password = "se@cret"});
  // The "@" of the password is written as %40 because a bare one separates credentials from host.
  // Squid expects "se@cret", so the client has to decode it before logging in.
  const std::string proxy = "alice:se%40cret@127.0.0.1:" + std::to_string(squid.port());
  ScopedVariables variables;
  variables.Set("no_proxy", "other.test");
  variables.Set("http_proxy", proxy);
  variables.Set("https_proxy", "http://" + proxy);
  for (const std::string& url : {server.HttpUrl("/file"), server.HttpsUrl("/file")}) {
    EXPECT_EQ(Send(MakeClient(), url).body, "content") << url;
  }

  // A proxy of an unsupported kind has to fail the request. Falling back to a direct connection
  // would return the content and go unnoticed by the user.
  variables.Set("http_proxy", "socks5://" + proxy);
  EXPECT_THAT(Send(MakeClient(), server.HttpUrl("/file")), EndsWith(eNotSupported));
  // http_proxy still names the socks5 proxy, so this request can succeed only by skipping it: the
  // server's address lies within the range.
  variables.Set("no_proxy", "127.0.0.0/8");
  EXPECT_EQ(Send(MakeClient(), server.HttpUrl("/file")).body, "content");
  // "cret" ends both "se@cret" and "se%40cret", so one search covers the plain and the encoded
  // password.
  EXPECT_FALSE(tracer_->Contains("cret"));

  server.Stop();  // a tunnel is logged when it ends
  for (const char* method : {"GET", "CONNECT"}) {
    EXPECT_TRUE(WaitFor([&] {
      // Looks for a match anywhere in the log, since a request with credentials may follow one
      // that was turned down for lacking them. GET stems from the HTTP URL and CONNECT from the
      // HTTPS one.
      return std::ranges::any_of(squid.Requests(), [&](const Squid::Request& request) {
        return request.method == method && request.user == "alice" && request.status == 200;
      });
    })) << method;
  }
}

TEST_P(EitherStack, TellsWhyAProxyOpensNoTunnel) {
  const std::pair<int, result_t> kRefusals[] = {
      {403, eProxyConnectForbidden}, {407, eProxyConnectNoAuth}, {502, eProxyConnectOther}};
  for (const auto& [status, result] : kRefusals) {
    // The scripted server plays the proxy and answers the CONNECT itself, so app.test is never
    // contacted.
    ScriptedServer proxy(AnswerWith(status));
    HttpClientConfig config = Config();
    config.proxySettings = ProxyAt(proxy.port());
    EXPECT_THAT(Send(MakeClient(config), "https://app.test/", {.headers = {{"X-Private", "1"}}}),
                EndsWith(result));
    // The tunnel is asked for by host and port, with 443 filled in from the https scheme. The
    // caller's own header is meant for the server behind the tunnel, so the proxy must not see it.
    EXPECT_EQ(proxy.Requests(1).at(0).target, "app.test:443");
    EXPECT_EQ(proxy.Requests(1).at(0).Header("X-Private"), std::nullopt);
  }
}

TEST_P(EitherStack, AsksTheCallersResolver) {
  struct Resolver : Implements<ICustomDnsResolver> {
    result_t ResolveDomainName(TextRange host, std::uint32_t,
                               dns_client::DnsResolveResult* result) override {
      // Knows app.test only. Every other name fails here, which makes it visible below whether a
      // client then turns to the system's resolver.
      if (host != TextRange("app.test")) return eNotFound;
      // Two addresses are given, so a client that cannot connect to the first has to go on to the
      // second.
      result->addresses = {ParseIpAddressOrThrow("::1"), ParseIpAddressOrThrow("127.0.0.1")};
      return sOk;
    }
  };
  ScriptedServer server(TlsWith(root_.Issue({.names = {"app.test", "localhost"}})),
                        AnswerWith(200));
  const auto resolver = MakeObject<Resolver>();
  HttpClientConfig config = Config();
  config.dnsUsage = kDnsDefault;
  config.dnsResolver = resolver.get();
  EXPECT_THAT(Send(MakeClient(config), server.Url("/", "app.test")), HasStatus(200));
  // The resolver rejects "localhost". The libcurl stack then falls back to the system's resolver
  // and gets through, while the other stack stops at the failure.
  EXPECT_THAT(Send(MakeClient(config), server.Url("/", "localhost")),
              EndsWith(OnLibcurl() ? sOk : eCouldntResolveHost));

  // With the fallback disabled, both stacks must report the name as unresolved.
  config.flags |= kDisableFallbackToSystemDnsResolver;
  EXPECT_THAT(Send(MakeClient(config), server.Url("/", "localhost")),
              EndsWith(eCouldntResolveHost));
}

// Accepts every trace category; providing it to the host is what lets bodies into the trace.
struct ShowsEverything : Implements<ITracerCategoryFilter> {
  result_t CheckCategory(std::uint32_t) override { return sOk; }
};

TEST_P(EitherStack, TracesBodiesOnlyWhenTheHostAllowsIt) {
  ScriptedServer server(AnswerWith(200, "token"));
  const Ask login{.type = RequestType::kPost, .body = "secret"};
  // The order matters: the filter stays provided and the trace keeps its earlier lines, so the
  // forbidden case has to run first.
  for (const bool allowed : {false, true}) {
    if (allowed) host_->Provide<ITracerCategoryFilter>(MakeObject<ShowsEverything>());
    EXPECT_THAT(Send(MakeClient(), server.Url(), login), HasStatus(200));
    // Bodies are traced as hex: "secret" is 73 65 63 72 65 74 and "token" is 74 6f 6b 65 6e. The
    // first is the request's body, the second the answer's.
    EXPECT_EQ(tracer_->Contains("736563726574"), allowed);
    EXPECT_EQ(tracer_->Contains("746f6b656e"), allowed);
  }
}

TEST_P(EitherStack, KeepsSecretsOutOfTheTrace) {
  host_->Provide<ITracerCategoryFilter>(MakeObject<ShowsEverything>());
  const TemporaryFolder folder;
  ScopedVariables variables;
  // TLS libraries commonly take this variable as the file to write session keys to. The check at
  // the end demands that no such file appears.
  variables.Set("SSLKEYLOGFILE", folder.path() / "keys");
  const Nginx server(NginxWith(root_.Issue(), "location /moved { return 302 /file; }"));
  server.Serve("file", "content");
  const Squid squid({.user = "u", .password = "proxysecret"});

  for (const auto version : {kHttp11, kHttp2}) {
    HttpClientConfig config = Config();
    config.httpProtocolVersion = version;
    config.proxySettings = ProxyAt(squid.port(), kProxyAuthBasic, u"u", u"proxysecret");
    const Client client = MakeClient(config);
    for (const auto url : {&Nginx::HttpUrl, &Nginx::HttpsUrl}) {
      // Three ways for credentials to enter a request: in the URL, in a header set by the caller
      // and through the authorization option. The first also follows the redirect to /file.
      const std::pair<const char*, Ask> kWays[] = {
          {"u:urlsecret@localhost", {.redirects = 1}},
          {"localhost", {.headers = {{"authorization", "Bearer headersecret"}}}},
          {"localhost", {.authorization = {HttpAuthorizationKind::kBasic, "u", "basicsecret"}}}};
      for (const auto& [authority, ask] : kWays) {
        const Answer answer = Send(client, (server.*url)("/moved", authority), ask);
        EXPECT_THAT(answer, EndsWith(sOk));
        // A 407 would mean that the proxy password was not accepted, and the search below would
        // then prove little about it.
        EXPECT_NE(answer.status, 407);
      }
    }
  }

  // Guards the search below, which would also pass on an empty trace.
  EXPECT_TRUE(tracer_->Contains("???"));
  // The last three are "u:urlsecret", "u:basicsecret" and "u:proxysecret" in Base64.
  for (const auto& [level, text] : tracer_->lines()) {
    // Each password ends in "secret", so the first entry finds them all in plain text and the
    // second in hex. The Base64 entries hold just the first eight characters, which stand for six
    // bytes: "dTp1cmxz" is "u:urls".
    for (const char* secret : {"secret", "736563726574", "dTp1cmxz", "dTpiYXNp", "dTpwcm94"}) {
      EXPECT_EQ(text.find(secret), text.npos) << text;
    }
  }
  EXPECT_FALSE(std::filesystem::exists(folder.path() / "keys"));
}

TEST_P(EitherStack, ReportsFailuresAsStatistics) {
  struct Sender : Implements<IHttpQualityStatSender> {
    result_t SendHttpErrorInfoStat(const HttpErrorInfo& info) override {
      // The lock is shared with the test body, which reads the records while a client could still
      // be reporting from another thread.
      const std::lock_guard lock(mutex);
      records.push_back(info);
      return sOk;
    }
    std::mutex mutex;
    std::vector<HttpErrorInfo> records;
  };
  const auto sender = MakeObject<Sender>();
  host_->Provide<IHttpQualityStatSender>(sender);
  // Of the three requests below, the first gets 200 and the others 404. Only the PUT may leave a
  // record: the first did not fail, and the last comes from a client flagged kStatisticsClient.
  ScriptedServer server(AnswerRequests(
      [](const auto& request) { return HttpAnswer(request.target == "/" ? 200 : 404); }));
  HttpClientConfig config = Config();
  config.flags |= kNeedToReportHttpsErrors;
  Send(MakeClient(config), server.Url());
  Send(MakeClient(config), server.Url("/a/b?c"), {.type = RequestType::kPut});
  config.flags |= kStatisticsClient;
  Send(MakeClient(config), server.Url("/a/b"));

  const std::lock_guard lock(sender->mutex);
  ASSERT_EQ(sender->records.size(), 1u);
  const HttpErrorInfo& info = sender->records[0];
  EXPECT_EQ(info.requestInfo.requestType, 3);
  EXPECT_EQ(info.requestInfo.host, "127.0.0.1");
  // The path "/a/b?c" is recorded as bytes derived from "a/b", without the leading slash and the
  // query.
  EXPECT_EQ(text::BytesToHex(info.requestInfo.path.data(), 16),
            "a7e86136543b019d72468ceebf71fb8e");  // "a/b"
  EXPECT_EQ(info.requestInfo.serverEndpoint.port(), server.port());
  // The exchange itself worked, so the error code stays 0 and the failure shows only in the HTTP
  // status.
  EXPECT_EQ(info.overallErrorCode, 0u);
  EXPECT_EQ(info.resultHttpStatusCode, 404);
  EXPECT_EQ(info.requestInfoFlags, kRequestOverPlainHttp);
  EXPECT_EQ(info.httpClientFeaturesFlags, OnLibcurl() ? kHttpStackLibcurl : kHttpStackOwn);
  EXPECT_TRUE(info.httpRequestDuration);
}

}  // namespace
}  // namespace network_services::http_client
