/*
 * Checks the parser that cuts typed URLs into pieces and the normalizer that rebuilds them in one
 * of three forms: technical, user-friendly or lookup. The parser reports its pieces to a sink,
 * which the tests turn into one string. The normalizer tests share a fixture that returns either
 * the URL or the text of the error, so tables can hold both. Many cases concern hosts: however a
 * name is typed, the forms have to agree on the host that is asked for, and a name that could pass
 * for another is shown in Punycode.
 */
#include "network_services/url_normalizer/url_normalizer.h"

#include <gtest/gtest.h>

#include <oxu/runtime/text/text_convert.h>

#include "network_services/idna/host_name.h"
#include "network_services/url_normalizer/url_parser.h"
#include "support/test_services.h"

namespace network_services::url_normalizer {
namespace {

using namespace oxu;
using enum UrlForm;
using Cases = std::initializer_list<std::pair<std::string_view, std::string_view>>;

// Each piece behind a letter for its type; separators stand alone.
std::string Pieces(std::string_view url, UrlParserOptions options = {}) {
  // Gathers the pieces in the order the parser reports them, so the expected strings check order
  // as well as content.
  struct Sink final : PieceSink<char> {
    void OnPiece(Piece type, std::string_view text) override {
      if (!pieces.empty()) pieces += ' ';
      // The type is an index into the letters, so they have to follow the order of the
      // enumeration. Types above kFragment are separators and get no letter.
      if (type <= Piece::kFragment) pieces += " SUWHNPQF"[static_cast<int>(type)];
      pieces += text;
    }
    std::string pieces;
  } sink;
  // Pieces may have been reported before the parser gives up; they are dropped in favour of
  // "fails".
  return ParseUrlPieces<char>(url, options, sink) ? sink.pieces : "fails";
}

TEST(UrlParserTest, SplitsTheFormsThatPeopleType) {
  // A colon is read by what surrounds it. "h:8080/x" is a host with a port, but "HTTP:80" is a
  // scheme with the host 80, and "8about:blank" can't be a scheme because it begins with a digit.
  // With several @ the last one ends the user information, so "a@b@c" has the user a@b.
  for (const auto& [url, pieces] : Cases{{"h.test/a?b?#c#", "Hh.test P/a Q?b? F#c#"},
                                         {"/a", "P/a"},
                                         {"#a", "F#a"},
                                         {"h:8080/x", "Hh : N8080 P/x"},
                                         {"h:/x", "Hh P/x"},
                                         {"h:/?x", "Hh Q?x"},
                                         {"h:#x", "Hh F#x"},
                                         {"h:", "Hh"},
                                         {"HTTP:80", "SHTTP : H80"},
                                         {"http:h.test/x", "Shttp : Hh.test P/x"},
                                         {"about:blank", "Sabout : Hblank"},
                                         {"8about:blank", "H8about : Nblank"},
                                         {"a:h:1", "Sa : Hh : N1"},
                                         {"a:h:/x", "Sa : Hh : P/x"},
                                         {"a:u:w@h:1?x", "Sa : Uu : Ww @ Hh : N1 Q?x"},
                                         {"u:w@h:/", "Uu : Ww @ Hh : P/"},
                                         {"u@[::1]", "Uu @ H[::1]"},
                                         {"Blob:https://h/u", "SBlob : Shttps :// Hh P/u"},
                                         {"new:comp.lang", "Snew : Pcomp.lang"},
                                         {"m:a@b?c", "Sm : Pa@b Q?c"},
                                         {"MAILTO:a@b", "UMAILTO : Wa @ Hb"},
                                         {"http://a@b@c/", "Shttp :// Ua@b @ Hc P/"},
                                         {"http://@@c", "Shttp :// Hc"},
                                         {"http://u:@h/@", "Shttp :// Uu : @ Hh P/@"},
                                         {"http://[::1]:80/", "Shttp :// H[::1] : N80 P/"},
                                         {"http://h:", "Shttp :// Hh"},
                                         {"http://h:x y", "Shttp :// Hh : Nx y"},
                                         {"http://", "Shttp ://"},
                                         {"http:///x", "Shttp :// P/x"}}) {
    EXPECT_EQ(Pieces(url), pieces) << url;
  }
  for (const char* url :
       {"",       ":",     "?a",      "@h",   "a b",    "a@b@c",     "http:/",   "1http://x",
        "a:b:",   "a:b:?", "a:b:c:d", "a: b", "blob:a", "http://:1", "http://?", "http://h:1:2",
        "[]",     "[a/]",  "[a",      "[a]b", "u@",     "u@/",       "u@h:",     "u@h::",
        "u@h:1:", "u@h h"}) {
    EXPECT_EQ(Pieces(url), "fails") << url;
  }
  // The same kind of text fails in the list above. The option lets a scheme begin with a digit.
  EXPECT_EQ(Pieces("1http://x", {.lenient_scheme = true}), "S1http :// Hx");
}

// Every test gets its own normalizer with its own services, so messages in the tracer come from
// that test alone.
class UrlNormalizerTest : public testing::Test {
 protected:
  // The URL, or the text of the failure.
  std::string Normalize(std::string_view url, UrlForm form,
                        std::uint32_t flags = kDefaultNormalizeFlags) {
    // The old content must be gone after a success. If the normalizer appended to it or left it
    // alone, "former" would show in the result.
    string_t out = "former";
    const result_t result = normalizer_->Normalize(url, form, flags, &out);
    // A failure becomes its text, which is why error texts such as "Unexpected" stand among the
    // expected URLs.
    return std::string(Failed(result) ? ResultCodeToText(result) : std::string_view(out));
  }

  void Expect(UrlForm form, Cases cases) {
    // Prints the input with a mismatch, as the line number is the same for all cases.
    for (const auto& [url, normal] : cases) EXPECT_EQ(Normalize(url, form), normal) << url;
  }

  // Declared before the normalizer, which is made from its locator and has to be destroyed first.
  TestServices services_;
  const ObjectPtr<UrlNormalizer> normalizer_ = Object<UrlNormalizer>::New(services_.locator.get());
};

TEST_F(UrlNormalizerTest, TechnicalForm) {
  // In the second case the scheme and host are lowered, %41 is decoded, the login goes and so do
  // the dots at the end of the host; the path keeps its capital A. Digits of escapes tell two
  // kinds apart: bytes of valid UTF-8 get capitals, as %C3%A9, while reserved characters and stray
  // bytes get small letters, as %2f or %c3 before "(".
  Expect(kTechnical,
         {{"a", "a"},
          {"HTTP://user:pw@WWW.EX%41MPLE.Test..:80/A#F", "http://www.example.test:80/A#F"},
          {"http://bücher.test/€😀", "http://xn--bcher-kva.test/%E2%82%AC%F0%9F%98%80"},
          {"http://b%C3%BCcher.test", "http://xn--bcher-kva.test"},
          {"http://host:*/x", "http://host*/x"},
          {"http://0x7f.1:/x", "http://127.0.0.1/x"},
          {"h/a//b/./c/../d", "h/a/b/d"},
          {"h/../x/.", "h/x/"},
          {"h/a/..", "h/"},
          {"h/a..b/..c/.../%2e%2e/", "h/a..b/..c/.../../"},
          {"h/a+b?q=a+b c#a+b c", "h/a%20b?q=a%20b%20c#a+b c"},
          {"h/%41%2F%3D%7E%0A%zz%", "h/A%2f%3d~%0a%zz%"},
          {"h/%c3%a9%C3%28%F0%9F%98%80%80%E2%82", "h/%C3%A9%c3%28%f0%9f%98%80%80%e2%82"},
          {"h/<x>%3C\"", "h/%3cx%3e%3c%22"},
          {"h/%E2\"><X", "h/%e2%22%3e%3cx"},
          {"news:Comp.<Lang>", "news:Comp.%3CLang%3E"},
          {"mailto:A+B@C?s=<x y>", "mailto:A+B@C?s=<x y>"},
          {"a b", "Unexpected"},
          {"...", "Invalid argument"},
          {"h/\xC0\x80", "Invalid argument"},
          {"1a:b/", "Unspecified error"}});
  // A failure returns just a code, so the tracer is where the step that failed can be seen.
  EXPECT_TRUE(services_.tracer->Contains("UrlNormalizer::NormalizeurlStorage.Parse failed"));
}

TEST_F(UrlNormalizerTest, UserFriendlyForm) {
  // Escapes are decoded where the character can be seen. Signs that are invisible or change the
  // direction of the text stay escaped, or get escaped when typed raw, as U+202E does. The joiner
  // between Persian letters and the selector after the heart belong to the text and are kept.
  Expect(kUserFriendly,
         {{"http://WWW.XN--BCHER-KVA.test/%E2%82%AC", "http://www.bücher.test/€"},
          {"ÀɎⱰ.ΣΛ.Ж。例え.test", "àɏɒ.σλ.ж.例え.test"},
          {"http://роса.рф./", "http://роса.рф/"},
          {"http://xn--bcher-2pa.test/", "http://xn--bcher-2pa.test/"},
          {"xn--x.test", "xn--x.test"},
          {"h/a%2Fb%3D%20<?q=a+b%2B", "h/a/b%3d <?q=a b+"},
          {"h/%E2%80%AEa\u202E?\u200B#\u00AD", "h/%e2%80%aea%e2%80%ae?%e2%80%8b#%c2%ad"},
          {"h/%C2%9B31m\x1B", "h/%c2%9b31m%1b"},
          {"http://h:8\u202E0/", "http://h:8%e2%80%ae0/"},
          {"h/%D9%85%DB%8C\u200C%D8%B4%D9%88%D8%AF", "h/می\u200Cشود"},
          {"h/❤\uFE0F", "h/❤\uFE0F"}});
}

TEST_F(UrlNormalizerTest, NumericHostsBecomeDottedDecimal) {
  // 3232235777 is 192 * 2^24 + 168 * 2^16 + 257, hence 192.168.1.1. A leading 0 means octal, 0x
  // hexadecimal, and the last part fills all the bytes that remain: in "010.1" the 1 covers three
  // of them.
  for (const UrlForm form : {kTechnical, kLookup}) {
    // An empty second string means that the host is no address and stays as typed. That holds for
    // parts too large for their bytes, for 2^32, for the digit 8 in an octal number and for a
    // fifth part.
    for (const auto& [host, normal] : Cases{{"3232235777", "192.168.1.1"},
                                            {"010.1", "8.0.0.1"},
                                            {"0X.0xFF.65535", "0.255.255.255"},
                                            {"1.2.3.4.", "1.2.3.4"},
                                            {"256.1.1.1", ""},
                                            {"1.2.65536", ""},
                                            {"4294967296", ""},
                                            {"08.1", ""},
                                            {"1.2.3.4.0", ""}}) {
      EXPECT_EQ(Normalize("http://" + std::string(host), form),
                "http://" + std::string(normal.empty() ? host : normal));
    }
  }
}

TEST_F(UrlNormalizerTest, FlagsChooseWhatIsKept) {
  // All cases share one URL, whose path "/a/.." resolves to "/". A path that is just the root is
  // left out unless kKeepRootPath is set too. With kKeepUserName alone the password goes but its
  // colon stays, as in "Me:@host".
  const std::pair<std::uint32_t, const char*> cases[] = {
      {0, "host"},
      {kKeepScheme | kKeepUserName, "http://Me:@host"},
      {kKeepPort | kKeepQuery, "host:1?Q"},
      {kKeepPath | kKeepFragment, "host#F"},
      {kKeepPath | kKeepRootPath, "host/"},
      {kKeepScheme | kVerbatim, "HTTP://Host"}};
  for (const auto& [flags, url] : cases) {
    EXPECT_EQ(Normalize("HTTP://Me:pw@Host:1/a/..?Q#F", kTechnical, flags), url);
  }
  EXPECT_EQ(Normalize("mailto:a@b", kTechnical, 0), "a@b");

  string_t out;
  // The shorter overload refuses a scheme that begins with a digit. With flags 0 the same URL
  // passes, and since the scheme isn't kept, nothing but the host is left.
  EXPECT_EQ(normalizer_->NormalizeEx("1http://h", nullptr, kTechnical, &out), eUnspecified);
  EXPECT_EQ(normalizer_->NormalizeEx("1http://h", nullptr, kTechnical, 0, &out), sOk);
  EXPECT_EQ(out, "h");
  EXPECT_TRUE(Failed(normalizer_->Normalize("", kLookup, &out)));
  EXPECT_TRUE(Failed(normalizer_->Normalize("h", UrlForm{3}, &out)));
}

TEST_F(UrlNormalizerTest, LookupForm) {
  Expect(kLookup,
         {{"Host.TEST", "http://host.test"},
          {"HTTP://www.Host.test:8080/A/./b/../C/?X=1&y", "http://host.test:8080/a/c/?x=1&y"},
          {"http://WWW.%68ost.test/", "http://www.host.test"},
          {"http:///...a..b...c.../x//", "http://a.b.c/x"},
          {"http://[0:0::A%1]/", "http://[::a]"},
          {"http://b%C3%BCcher。test?", "http://xn--bcher-kva.test/?"},
          {"http://host/a%2fb/a b+c/*é%", "http://host/a%2fb/a%20b%20c/%2a%c3%a9%25"},
          {"http://host/%2E%2E/x/y/.%2e/...", "http://host/x/..."},
          {"http://host/?a=&b=%3D=/&&c=d%00e", "http://host/?a&b=%3d%3d/&&c=d"},
          {"mailto:User@Host?A#f", "mailto:User@Host?A"},
          {"http://user:pw@host/#frag", "http://host"},
          {"http:\\\\host\\path", "http://host/path"},
          {"BLOB:http://x", "Not implemented"},
          {"http:/", "Unexpected"},
          {"n:x", "Invalid symbol"},
          {"http://%FF/", "Invalid argument"},
          {"http://" + std::string(300, 'a') + "é", "Unspecified error"}});
}

TEST_F(UrlNormalizerTest, ShowsNoHostThatPassesForAnother) {
  // A case with two strings must be shown the same whether it arrives in Punycode or in Unicode.
  // The third is for signs that are folded away when typed: a "bank" with something invisible in
  // it is the plain bank.test when typed, but stays in Punycode when a link brings it encoded,
  // since it names another host.
  struct {
    const char* what;
    const char* shown;
    const char* typed = shown;  // what is shown, and asked for, when it is typed in Unicode
  } const cases[] = {
      {"an honest one", "bücher.test"},
      {"any East Asian alphabet beside Latin", "abc例え.한국어abc.ㄅㄆabc.test"},
      {"a sign that joins, and an emoji", "l·l.ニュース・テスト.😀"},
      {"a whole name in another alphabet", "пример1.роса.рф"},
      {"Greek letters where they are at home", "αυτοκινητο.gr"},
      {"signs of single languages", "pcノート.צה״ל.ışık.hawaiʻi.test"},
      {"a capital whose small letter is a Latin one", "xn--ban-0k1a.test", "bank.test"},
      {"a capital with a dot, and a dot on a letter without", "xn--link-rwc.xn--mni-jua46u.test"},
      {"what can't be seen", "xn--bank-rga.xn--bank-8299b.xn--bank-oc87b.test",
       "bank.bank.bank.test"},
      {"what turns the text", "xn--knab-ud7a.test", "knab.test"},
      {"a slash of another kind", "xn--banka-5d6b.test"},
      {"other forms of plain letters", "xn--rst-bo3s.xn--b-np9q.test", "first.ba.test"},
      {"a letter in two parts", "xn--bucher-xyd.test", "bücher.test"},
      {"letters of other alphabets among Latin ones", "xn--bnk-6cd.xn--pst-9yc.test"},
      {"nothing but letters like Latin ones", "xn--80ak6aa92e.test"},
      {"zeros like Latin letters", "xn--b5ca.xn--07ba.test"},
      {"the same where only Greek ones are at home", "xn--n1aag.gr"},
      {"an alphabet that looks Latin as a whole", "xn--3l8aoa0a7c.test"},
      {"signs of phonetics", "xn--koa7e787gkb.xn--bnk-gsb.test"},
      {"what looks like a dot, a slash or a letter among Latin ones",
       "xn--ab-0ea.xn--ab-3n4a.xn--coma-xq4c.xn--ggle-gx3ca.xn--ggle-qk8o.test"},
      {"marks on nothing or unseen", "xn--a-1eb.xn--bink-rwc.test"}};
  for (const auto& [what, shown, typed] : cases) {
    // Gives the encoded name as the starting point even for cases that are listed in Unicode.
    std::string ascii = Normalize(shown, kTechnical);
    EXPECT_EQ(Normalize(ascii, kUserFriendly), shown) << what;
    std::u16string unicode;
    // Decodes without the normalizer, because its user-friendly form would refuse to show just the
    // names that matter here.
    ASSERT_EQ(HostToUnicode(text::ToWideLossy(ascii), &unicode), sOk);
    // Feeds the decoded name back as if someone had typed it. The folding of typed text applies
    // now, which the encoded name above didn't go through.
    EXPECT_EQ(Normalize(text::ToUtf8Lossy(unicode).c_str(), kUserFriendly), typed) << what;
  }
  EXPECT_EQ(Normalize("xn--8c9bk9h.test", kUserFriendly), "xn--8c9bk9h.test");  // two halves of 😀
}

// Whichever way a name is typed, all forms have the host that is asked for.
TEST_F(UrlNormalizerTest, FindsTheHostThatIsAskedFor) {
  // The columns are what is typed, the host that is asked for and the host that is shown. In the
  // last case the wide slash doesn't end the host: it stays inside the label "test／", which is
  // encoded, so the name still ends visibly in evil.test.
  for (const auto& [typed, asked, shown] : std::initializer_list<std::array<std::string_view, 3>>{
           {"ｅｖｉｌ.test", "evil.test", "evil.test"},
           {"ВИРУС.test", "xn--b1amyej.test", "вирус.test"},
           {"երևան.test", "xn--y9aha3e3bn.test", "երեւան.test"},
           {"STRAßE.ΟΔΌς.test", "xn--strae-oqa.xn--pxavk3b.test", "straße.οδός.test"},
           {"ΑΥΤΟ.gr", "xn--mxa2aod.gr", "αυτο.gr"},
           {"𝛓ϲς.test", "xn--3xaba.test", "σσς.test"},
           {"evil.test.\u00AD", "evil.test", "evil.test"},
           {"❤\uFE0F.test", "xn--qei.test", "❤.test"},
           {"good.test／.evil.test", "good.xn--test-y89x.evil.test",
            "good.xn--test-y89x.evil.test"}}) {
    EXPECT_EQ(Normalize(typed, kTechnical), asked);
    EXPECT_EQ(Normalize(typed, kLookup), "http://" + std::string(asked));
    EXPECT_EQ(Normalize(typed, kUserFriendly), shown);
    // Verbatim output must not bring back the typed spelling of a host, or what is shown could
    // differ from what is asked for.
    EXPECT_EQ(Normalize(typed, kUserFriendly, kDefaultNormalizeFlags | kVerbatim), shown);
  }
  for (const UrlForm form : {kTechnical, kUserFriendly, kLookup}) {
    EXPECT_EQ(Normalize("blob:HTTP:\\\\evil.test\\@good.test\\?\\", form),
              form == kLookup ? "Not implemented" : "blob:http://evil.test/@good.test/?\\");
    for (const std::string scheme : {"http", "wss"}) {
      EXPECT_EQ(Normalize(scheme + "://evil.test\\@good.test", form),
                scheme + "://evil.test/@good.test");
    }
  }
  // With an unknown scheme the backslash is an ordinary character of the user name, which is
  // dropped as usual.
  EXPECT_EQ(Normalize("x://u\\@h/", kTechnical), "x://h/");
  EXPECT_EQ(Normalize("http://\u00AD/evil.test", kUserFriendly), "http://%c2%ad/evil.test");
}

TEST_F(UrlNormalizerTest, NoEscapeTurnsIntoAnotherHost) {
  // Escaped separators stay escaped in a host. If %2f were decoded, "good.test%2f.evil.test" would
  // read as the host good.test with a path.
  for (const UrlForm form : {kTechnical, kUserFriendly, kLookup}) {
    for (const char* url :
         {"http://good.test%2f.evil.test", "http://good.test%5c.evil.test", "http://a%40b.test",
          "http://a%3a1%20%00%3f%23%25.test", "http://good.test:80%40evil.test"}) {
      EXPECT_EQ(Normalize(url, form), url);
    }
  }
  // Decoding runs once. %32 gives "2", which together with the "%" before it and the F after it
  // forms a new %2F; that one must stay an escape, merely with small letters.
  EXPECT_EQ(Normalize("http://a%%32F.test", kUserFriendly), "http://a%2f.test");
  // The same with two bytes: what comes out is %D0%B0, a Cyrillic letter that looks like "a". It
  // stays visible as an escape instead of completing "bank".
  EXPECT_EQ(Normalize("http://b%%44%30%%42%30nk.test", kUserFriendly), "http://b%d0%b0nk.test");
  // The rule covers a user name that is kept as well: a decoded slash would end the host before
  // the @.
  EXPECT_EQ(Normalize("http://evil.test%2F@h", kUserFriendly, 0xBF), "http://evil.test%2f@h");
}

TEST_F(UrlNormalizerTest, TransformsNormalizeOnlyWhenAsked) {
  string_t narrow;
  // The third argument asks for normalizing. With 0 the scheme, the login and the dots stay, and
  // just the host is encoded and the path escaped; with 1, as in the next call, they are cleaned
  // up too.
  EXPECT_EQ(normalizer_->TransformToTechnical8(0, 0, 0, "HTTP://U:pw@bücher.//./<é>", &narrow),
            sOk);
  EXPECT_EQ(narrow, "HTTP://U:pw@xn--bcher-kva.//./%3C%C3%A9%3E");
  EXPECT_EQ(normalizer_->TransformToTechnical16(0, 0, 1, u"HTTP://U:pw@bücher.//./<é>", &narrow),
            sOk);
  EXPECT_EQ(narrow, "http://xn--bcher-kva/%3c%C3%A9%3e");

  wstring_t wide;
  EXPECT_EQ(normalizer_->TransformToUserFriendly8(0, 0, 0, "xn--bcher-kva.A/%C3%A9%3D", &wide),
            sOk);
  EXPECT_EQ(wide, u"bücher.A/é%3D");
  // A low surrogate on its own is passed through unchanged. A high one at the end of the text, as
  // in the call further down, is refused.
  EXPECT_EQ(normalizer_->TransformToUserFriendly16(0, 0, 1, u"A/😀\xDC00", &wide), sOk);
  EXPECT_EQ(wide, u"a/😀\xDC00");

  EXPECT_EQ(normalizer_->TransformToUserFriendly16(0, 0, 1, u"a/\xD800", &wide), eInvalidArgument);
  // The first argument has to be 0 here. The second changes how a URL that can't be parsed is
  // reported: eUnexpected with 0, eUnspecified with 1.
  EXPECT_EQ(normalizer_->TransformToTechnical8(1, 0, 1, "a", &narrow), eNotSupported);
  EXPECT_EQ(normalizer_->TransformToTechnical8(0, 0, 1, "1a://b", &narrow), eUnexpected);
  EXPECT_EQ(normalizer_->TransformToTechnical8(0, 1, 1, "1a://b", &narrow), eUnspecified);
  EXPECT_TRUE(Failed(normalizer_->TransformToTechnical8(0, 0, 1, "", &narrow)));
}

}  // namespace
}  // namespace network_services::url_normalizer
