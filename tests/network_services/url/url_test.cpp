/*
 * Checks how URLs are taken apart, put together and turned into the target of a request. The first
 * half parses texts into components, describes them as one string and composes them again, for
 * narrow and wide text. The second half builds request targets, reads the forms that go into a
 * request, and moves a target along by locations or to an endpoint. Failures count as results too:
 * syntax errors are compared by their text, refused targets by the type of the exception.
 */
#include "network_services/url/url.h"

#include <string>

#include <gtest/gtest.h>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/text/text_convert.h>

#include "network_services/url/request_target.h"

namespace oxu::network {
namespace {

// Copies through iterators, so the result owns its characters and no longer depends on the text
// that was parsed.
std::string Std(string_view_t text) { return {text.begin(), text.end()}; }

// The components with "|" between them, and "-" for one that is there but empty.
std::string Describe(const UrlParts& parts) {
  const auto optional = [](string_view_t text, bool empty) { return empty ? "-" : Std(text); };
  return Std(parts.scheme) + "|" + optional(parts.login, parts.loginEmpty) + "|" +
         optional(parts.password, parts.passwordEmpty) + "|" + Std(parts.host) + "|" +
         Std(parts.port) + "|" + Std(parts.path) + "|" + optional(parts.query, parts.queryEmpty) +
         "|" + optional(parts.fragment, parts.fragmentEmpty);
}

// Returns "none" when nothing is thrown, so a missing error shows up as a wrong text. An exception
// of another type isn't caught here and fails the test by itself.
std::string SyntaxErrorOf(auto operation) {
  try {
    operation();
    return "none";
  } catch (const UrlSyntaxError& error) {
    return error.what();
  }
}

TEST(Url, SplitsAndComposes) {
  const struct {
    const char* text;
    const char* parts;
    const char* composed = text;
  } cases[] = {
      {"http://me:pw@[::1]:81/a/b?q#f", "http|me|pw|[::1]|81|a/b|q|f"},
      {"uRl:http://h/p", "http|||h||p||", "http://h/p"},
      {"http://h/?#", "http|||h|||-|-"},
      {"http://h/", "http|||h||||", "http://h"},
      {"http://h:/p#a?b", "http|||h||p||a?b", "http://h/p#a?b"},
      {"http://@h", "http|-||h||||"},
      {"http://me:@h", "http|me|-|h||||"},
      {"http://a:1@b@h", "http|b|1|h||||", "http://b:1@h"},
      {"http://[::1]junk/p", "http|||[::1]||p||", "http://[::1]/p"},
      {"h:80", "|||h|80|||"},
      {"h:80/p", "|||h|80|p||"},
      {"me:pw@h", "|me|pw|h||||"},
      {"h:80?q", "h|||||80|q|", "h:/80?q"},
      {"urn:isbn:1", "urn|||||isbn:1||", "urn:/isbn:1"},
      {"MailTo:a@b", "MailTo|||||a@b||"},
      {"blob://x", "blob|||||//x||"},
      {"FILE:///c:/a", "FILE|||||c:/a||"},
      {"file:a", "file|||||a||", "file:///a"},
      {"file://server/share", "file|||server||share||"},
      {"file:////server/share", "file|||||//server/share||"},
      {"/p", "|||||p||"},
      {"?q", "||||||q|", "/?q"},
  };
  for (const auto& [text, parts, composed] : cases) {
    EXPECT_EQ(Describe(ParseUrl(text)), parts) << text;
    EXPECT_EQ(Std(ComposeUrl(ParseUrl(text))), composed) << text;
    // The wide overloads must agree with the narrow ones, so the same case runs again in wide
    // text.
    EXPECT_TRUE(ComposeUrl(ParseUrl(text::ToWide(text))) == text::ToWide(composed)) << text;
  }
  EXPECT_EQ(Describe(ParseUrl("")), "|||||||");
  EXPECT_EQ(Describe(ParseUrl("URL:")), "|||||||");
  // An IPv6 host given without brackets gets them in composing. Otherwise its own colons could not
  // be told from the one before the port.
  EXPECT_EQ(Std(ComposeUrl(UrlParts{.host = "::1", .port = "1"})), "[::1]:1");
}

TEST(Url, RefusesTextsThatAreNone) {
  const std::pair<const char*, const char*> cases[] = {
      {"http://", "No authority information or path present after URL scheme"},
      {"file://", "No authority information or path present after URL scheme"},
      {"http://:pw@h", "URL string can not contain password without a user name"},
      {"http://[::1/]", "Host name is specified the IPv6 address, which is not closed by ']'"},
      {"h:",
       "If URL without scheme contains a colon after host it must contain a port after colon"},
      {"http://:80", "URL string can not contain port without a host name or address"},
      {"http://me@/", "URL string con not contain user information without a host name or address"},
  };
  // The texts are compared letter for letter, odd spellings included, so a change of wording in
  // the parser has to be made here as well.
  for (const auto& test : cases) {
    EXPECT_EQ(SyntaxErrorOf([&] { ParseUrl(test.first); }), test.second);
  }
}

TEST(Url, RefusesComponentsThatMakeNone) {
  const std::pair<UrlParts, const char*> cases[] = {
      {{}, "URL scheme must be followed by authority or path, witch are both absent"},
      {{.password = "p", .host = "h"}, "URL string can not contain password without a user name"},
      {{.port = "1"}, "URL string can not contain port without a host name or address"},
      {{.login = "me"}, "URL string can not contain user information without host information"},
      {{.login = "me", .host = "h", .loginEmpty = true},
       "URL login information is not consistent, empty login flag is set with non-empty login"},
      {{.path = "p", .query = "q", .queryEmpty = true},
       "URL query information is not consistent, empty query flag is set with non-empty query"},
  };
  // These parts can't come from parsing; they are filled in by hand to reach the checks of
  // ComposeUrl. A set flag beside a text that isn't empty is refused rather than resolved in
  // favour of either.
  for (const auto& test : cases) {
    EXPECT_EQ(SyntaxErrorOf([&] { ComposeUrl(test.first); }), test.second);
  }
}

TEST(RequestTarget, GivesTheFormsThatAreSent) {
  const struct {
    const char *text, *authority, *path, *absolute;
    int port;
  } cases[] = {
      {"HTTPS://h", "h", "/", "https://h/", 443},
      {"http://me:pw@h:8080/a?b#c", "h:8080", "/a?b", "http://h:8080/a?b", 8080},
      {"http://[::1]?", "[::1]", "/?", "http://[::1]/", 80},
      {"http://h/\u00FC?\u00FC", "h", "/%c3%bc?%c3%bc", "http://h/%c3%bc?%c3%bc", 80},
      {"https://h:99999//a", "h:99999", "//a", "https://h:99999//a", 80},
      {"http://me%5C@h?\\@a", "h", "/?\\@a", "http://h/?\\@a", 80},
  };
  for (const auto& test : cases) {
    const RequestTarget target(test.text);
    EXPECT_EQ(Std(target.GetAuthority()), test.authority);
    EXPECT_EQ(Std(target.GetPathAndQuery()), test.path);
    EXPECT_EQ(Std(target.GetUrlWithoutFragment()), test.absolute);
    EXPECT_EQ(target.port(), test.port);
  }
  // url() keeps the login and the raw path. The host is already in Punycode there, whereas the ü
  // of the path is escaped only in the forms that are sent.
  EXPECT_EQ(Std(RequestTarget("https://me@B\u00DCcher.test:1/\u00FC").url()),
            "https://me@xn--bcher-kva.test:1/\u00FC");
  EXPECT_THROW(RequestTarget("ftp://h"), ResultCodeException);
  // A bare backslash before the @ is refused, because a reader that takes it for a slash would end
  // the host at "a". Written as %5C, as in the table above, it is accepted.
  EXPECT_THROW(RequestTarget("http://a\\@me@h/"), ResultCodeException);
  EXPECT_THROW(RequestTarget("h/p").GetAuthority(), CheckFailedException);
}

TEST(RequestTarget, SplitsOffABracketedName) {
  const RequestTarget target("http://h:[/a/name]");
  EXPECT_EQ(Std(target.url()), "http://h");
  EXPECT_EQ(Std(target.bracketed_name().value()), "/a/name");
  EXPECT_THROW(RequestTarget("http://h:[name"), ResultCodeException);

  // The name in brackets counts only directly after the host. Once a path has begun, ":[" is
  // ordinary text, even after a "//" in the query.
  const RequestTarget other("http://h/p:[a]?q=//:[b]#:[c");
  EXPECT_EQ(Std(other.GetPathAndQuery()), "/p:[a]?q=//:[b]");
  EXPECT_FALSE(other.bracketed_name());
}

TEST(RequestTarget, KeepsTheHostNameWhileItStaysOnAnEndpoint) {
  RequestTarget target("https://name:8443/a");
  // Port 0 in the endpoint leaves the port of the URL as it is, so 8443 stays.
  target.RewriteToEndpoint({ParseIpAddressOrThrow("::1"), 0});
  EXPECT_EQ(Std(target.url()), "https://[::1]:8443/a");
  // The origin is compared by the remembered host name, not by the address that now stands in the
  // URL, and without regard to case.
  EXPECT_TRUE(target.HasSameOrigin(RequestTarget("https://NAME:8443")));

  // A location without a host stays on the endpoint and keeps the name. One that brings its own
  // host, as below, replaces both.
  target.ApplyLocation("/b");
  EXPECT_EQ(Std(target.url()), "https://[::1]:8443/b");
  EXPECT_EQ(Std(target.host_name()), "name");

  target.ApplyLocation("//other/");
  EXPECT_EQ(Std(target.host_name()), "other");
}

TEST(RequestTarget, ResolvesLocations) {
  const std::pair<const char*, const char*> cases[] = {
      {"g", "http://a/b/c/g"},
      {"./g/", "http://a/b/c/g/"},
      {"/g", "http://a/g"},
      {"//g", "http://g"},
      {"?y", "http://a/b/c/d;p?y"},
      {"#s", "http://a/b/c/d;p?q#s"},
      {"..", "http://a/b/"},
      {"../g", "http://a/b/g"},
      {"../../../g", "http://a/g"},
      {"g/../h?y/../x", "http://a/b/c/h?y/../x"},
      {"..g", "http://a/b/c/..g"},
      {"\\\\g", "http://a/b/c/\\\\g"},
      {"https://x:1/./y", "https://x:1/y"},
      {"/a b?\xC3\xA4", "http://a/a%20b?%c3%a4"},
      {"/a?t:[1]&b[]#c:[", "http://a/a?t:[1]&b[]#c:["},
  };
  // The base path is "/b/c/d;p", so relative locations start from "/b/c/". "../../../g" climbs one
  // step more than there are folders, and the extra step is dropped. Dots are resolved in the path
  // alone: "g/../h?y/../x" keeps those of its query.
  for (const auto& [location, url] : cases) {
    // ApplyLocation changes the target, so each case needs a fresh one.
    RequestTarget target("http://a/b/c/d;p?q");
    target.ApplyLocation(location);
    EXPECT_EQ(Std(target.url()), url) << location;
  }

  RequestTarget target("http://a");
  EXPECT_THROW(target.ApplyLocation("file:///etc/passwd"), ResultCodeException);
  EXPECT_THROW(target.ApplyLocation("//b\\@c/"), ResultCodeException);
  target.ApplyLocation("g");
  EXPECT_EQ(Std(target.url()), "http://a/g");
}

}  // namespace
}  // namespace oxu::network
