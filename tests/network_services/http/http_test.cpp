/*
 * Checks the helpers of the HTTP client that need no server: the masking of secrets in traces, the
 * parsing of headers and of offered schemes, the conversion of older configurations and the
 * packing of versions. The masking tests go through Traced, which sends a value through a real
 * trace and reads the stored line back. The other tests call their function directly and compare
 * its result. No test leaves state for another.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "network_services/http/configuration.h"
#include "network_services/http/error_statistics.h"
#include "network_services/http/headers.h"
#include "network_services/http/masked_trace.h"
#include "network_services/http/result_codes.h"
#include "support/collecting_tracer.h"

namespace network_services::http_client {
namespace {

using namespace oxu;

template <class T>
std::string Traced(const T& value) {
  const auto tracer = MakeObject<CollectingTracer>();
  Trace(tracer, kTraceInfo) << value;
  return tracer->lines().at(0).text;
}

TEST(MaskedTrace, HidesSecretsOfUrls) {
  const std::pair<const char*, const char*> kCases[] = {
      {"https://me:pw@host:1/a", "https://???@host:1/a"},
      {"to 'http://me:p@w@a/' or //you:pw@b", "to 'http://???@a/' or //???@b"},
      {"http://token@host:80/", "http://???@host:80/"},
      {"http://host:80/a:b@c", "http://host:80/a:b@c"},
      {"http://[::1]/a:b@c", "http://[::1]/a:b@c"},
      {"http://me:p/w?d#@host/a", "http://???@host/a"},
      {"me:pw@host/a: 404", "???@host/a: 404"},
      {"http://h/a?key=k=1&b&&c=Yg==&ZA==", "http://h/a?key=???&???&&c=???&???"},
      {"/a?b=c d\te&f#top&code=1 2", "/a?b=???&???#top&code=???"},
      {"'//me:pw@h?a=//b:c@d'", "'//???@h?a=???"},
      {"So: \x1b[31m \xC2\x9B \xC2\xA9", "So: \\x1b[31m \\x9b \xC2\xA9"}};
  for (const auto& [text, masked] : kCases) EXPECT_EQ(Traced(MaskedUrl{text}), masked);
}

TEST(MaskedTrace, ShowsTheValuesOfHarmlessHeadersOnly) {
  // A folded line has no name to judge it by, so it is hidden whole.
  EXPECT_EQ(Traced(MaskedHeaders{"GET /a:b?c=d HTTP/1.1\r\nauthorization: a\r\nHOST:h\r\n"
                                 "X-Api-Key : HTTP/1\nX-Folded: a\r\n b\r\n"
                                 "Location: /cb?code=1\r\nServer: \r\x1b[2J\r\n\r\n"}),
            "GET /a:b?c=??? HTTP/1.1\r\nauthorization: ???\r\nHOST: h\r\n"
            "X-Api-Key : ???\nX-Folded: ???\r\n???\r\n"
            "Location: /cb?code=???\r\nServer: \\x0d\\x1b[2J\r\n\r\n");
  EXPECT_EQ(Traced(MaskedHeaders{"HTTP/1.1 200 Note: fine\r\n"}), "HTTP/1.1 200 Note: fine\r\n");
}

// The second status line drops Via, which came with the first.
TEST(Headers, BeginAnewWithEachAnswer) {
  HttpHeaders headers;
  EXPECT_EQ(ParseHeaderBlock("HTTP/1.1 200 Tunnel\r\nVia: proxy\r\n\r\n", headers), 1u);
  EXPECT_EQ(ParseHeaderBlock("HTTP/2 200 Note: fine\r\n", headers), 0u);
  ParseHeaderBlock("a:  b: c \r\nno colon\nempty:\r\n", headers);
  EXPECT_EQ(headers, (HttpHeaders{{"a", "b: c"}, {"empty", ""}}));
}

// Names inside the quoted realm don't count, even after an escaped quote, nor do parameters such
// as nonce = 1.
TEST(Headers, TellASchemeFromItsParameters) {
  const HttpHeaders headers = {
      {"www-authenticate", "Digest realm=\"Basic, NTLM \\\" x\", nonce = 1,negotiate"},
      {"WWW-Authenticate", "Custom abc=="},
      {"Proxy-Authenticate", "NTLM"}};
  for (const char* scheme : {"digest", "Negotiate", "Custom"}) {
    EXPECT_TRUE(OffersScheme(headers, "WWW-Authenticate", scheme)) << scheme;
  }
  for (const char* scheme : {"Basic", "NTLM", "nonce", "realm"}) {
    EXPECT_FALSE(OffersScheme(headers, "WWW-Authenticate", scheme)) << scheme;
  }
}

TEST(Configuration, OlderFormsKeepOnlyWhatTheyHad) {
  HttpClientConfig config;
  config.maximumConnections = 3;
  config.flags = 0x2 | kSkipCheckCertSubject;
  config.dnsUsage = kDnsSystemResolver;
  EXPECT_EQ(FromOldestConfig(config).flags, 0x2u);
  const HttpClientConfig converted = FromOlderConfig(config);
  EXPECT_EQ(converted.flags, 0x42u);
  EXPECT_EQ(converted.maximumConnections, 3u);
  EXPECT_EQ(converted.dnsUsage, kDnsDefault);
}

TEST(Statistics, PackVersionsOfFourNumbersOnly) {
  // Each number takes 16 bits, so 65535 still fits and 65536 gives 0, as other bad texts do.
  EXPECT_EQ(PackVersion("1.2.3.65535"), 0x0001'0002'0003'FFFFu);
  for (const char* text : {"", "1.2.3", "1.2.3.x", "1.2.3.65536"}) EXPECT_EQ(PackVersion(text), 0u);
}

}  // namespace
}  // namespace network_services::http_client
