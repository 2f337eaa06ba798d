// Judging OCSP answers and CRLs, and keeping them fresh.
#include <thread>

#include <oxu/network_services/http/http_errors.h>
#include <oxu/network_services/network_info/network_status.h>

#include "fixture.h"
#include "network_services/revocation/status/status_query.h"
#include "network_services/revocation/x509/checked_chain.h"
#include "oxu/runtime/io/memory_io.h"
#include "support/revocation/check_outcome.h"

namespace network_services::certificate_revocation_checker {
namespace {

constexpr result_t kCheckFailed = eExceptionWithoutResult;

class RevocationStatus : public CacheFixture {
 protected:
  Verification At(std::chrono::seconds time) const {
    return chain_->VerificationOf(2, TestTime(time));
  }

  result_t Parse(const std::string& answer, std::chrono::seconds time = 0s) {
    const result_t result =
        ParseOCSPResponse(tracer(), *Memo::Get(), BytesOf(answer), id_.get(), At(time), &answer_);
    EXPECT_EQ(ERR_peek_error(), 0u) << "would fail the thread's next TLS operation";
    return Failed(result) ? result : static_cast<result_t>(answer_.status);
  }

  result_t Verify(const std::string& list, const Verification& verification) {
    const auto crl =
        Crl::Read(tracer(), Memo::Get()->bio_method, MakeObject<MemoryIO>(list).get(), "");
    if (!crl) return eInvalidResult;
    return Guarded([&] {
      return static_cast<result_t>(VerifyCrl(tracer(), chain_->certificate(2), *crl, verification));
    });
  }

  CertRevokeHelpers helpers() const { return {locator(), tracer(), cache_.get()}; }

  const ErrorScope errors_;  // a list that a test asks for its signer leaves some
  const TestCertificate root_ = TestCertificate::Root();
  const TestCertificate issuer_ = root_.IssueCa("Issuer");
  const TestCertificate leaf_ =
      issuer_.Issue({.ocsp_urls = {"http://c.test", "http://a.test", "http://b.test"},
                     .crl_urls = {"http://crl.test/2", "http://crl.test/1"}});
  const std::shared_ptr<const CheckedChain> chain_ = std::make_shared<CheckedChain>(
      tracer(), TestChain(leaf_).der(), kRevocationFull, CheckedChain::FirstUrls::kRead);
  const Subject subject_{chain_, 2, TestTime()};
  const CertId id_ = MakeCertId(leaf_.x509(), issuer_.x509());
  const ByteVector key_ = GetCertIdKey(id_.get());
  OcspAnswer answer_;
};

TEST_F(RevocationStatus, ReadsUrlsInTheirOrder) {
  EXPECT_EQ(chain_->ocsp_urls(2), (UrlList{"http://c.test", "http://a.test", "http://b.test"}));
  EXPECT_EQ(chain_->crl_urls(2), (UrlList{"http://crl.test/2", "http://crl.test/1"}));

  UrlList urls;
  EXPECT_EQ(GetOcspUrls(root_.x509(), &urls), eNotSupported);
  EXPECT_EQ(GetCrlUrls(root_.x509(), &urls), eNotSupported);
  const TestCertificate other =
      root_.Issue({.extensions = {{"authorityInfoAccess", "caIssuers;URI:http://ca.test"}}});
  EXPECT_EQ(GetOcspUrls(other.x509(), &urls), eNotFound);
}

TEST_F(RevocationStatus, MakesTheRequestThatOpensslMakes) {
  folder_.Write("issuer.pem", issuer_.Pem());
  folder_.Write("leaf.pem", leaf_.Pem());
  const std::string command = "cd " + folder_.path().string() +
                              " && openssl ocsp -issuer issuer.pem -cert leaf.pem -no_nonce"
                              " -reqout request.der";
  ASSERT_EQ(std::system(command.c_str()), 0);
  EXPECT_EQ(oxu::byte_range_t(OCSPRequest(tracer(), id_.get())),
            BytesOf(folder_.Read("request.der")));
}

TEST_F(RevocationStatus, JudgesAnOcspAnswerByTheTimeOfTheCheck) {
  const std::string answer = MakeOcspAnswer(leaf_, {.this_update = 0s, .next_update = 1h});
  EXPECT_EQ(Parse(answer, -299s), kGood);
  EXPECT_EQ(Parse(answer, -301s), eOcspResponseIsNotYetValid);
  EXPECT_EQ(Parse(answer, 1h + 301s), eOcspResponseHasExpired);
  EXPECT_EQ(Parse(answer, 1h + 299s), kGood);
  EXPECT_EQ(answer_.valid_till, TestTime(1h));

  EXPECT_EQ(Parse(MakeOcspAnswer(leaf_, {.this_update = 1s, .next_update = 0s})),
            eOcspResponseIsNotYetValid);
  const std::string undated = MakeOcspAnswer(leaf_, {.this_update = 0s, .next_update = {}});
  EXPECT_EQ(Parse(undated, 7 * 24h), kGood);
  EXPECT_EQ(answer_.valid_till, TestTime(7 * 24h));
  EXPECT_EQ(Parse(undated, 7 * 24h + 301s), eOcspResponseHasExpired);
  EXPECT_EQ(Parse(MakeOcspAnswer(leaf_, {.status = OcspOptions::kRevoked}), 100h), kRevoked);
  EXPECT_EQ(answer_.valid_till, TestTime(-1h));
}

TEST_F(RevocationStatus, BelievesOnlyTheIssuerAndItsResponder) {
  const CertificateOptions responder{.common_name = "Responder",
                                     .extended_key_usage = "OCSPSigning"};
  std::string tampered = MakeOcspAnswer(leaf_);
  tampered.back() ^= 1;
  const struct {
    const char* name;
    std::string answer;
    result_t expected;
  } kCases[] = {
      {"issuer", MakeOcspAnswer(leaf_, {.status = OcspOptions::kUnknown}), kUnknown},
      {"responder", MakeOcspAnswer(leaf_, {.signer = issuer_.Issue(responder)}), kGood},
      {"the leaf itself", MakeOcspAnswer(leaf_, {.signer = leaf_}), eUntrustedOscpSignature},
      {"the root", MakeOcspAnswer(leaf_, {.signer = root_}), eUntrustedOscpSignature},
      {"the root's responder", MakeOcspAnswer(leaf_, {.signer = root_.Issue(responder)}),
       eUntrustedOscpSignature},
      {"a namesake", MakeOcspAnswer(leaf_, {.signer = TestCertificate::Root("Issuer")}),
       eUntrustedOscpSignature},
      {"tampered", tampered, eUntrustedOscpSignature},
      {"about another", MakeOcspAnswer(issuer_.Issue()), eNotFound},
      {"both", MakeOcspAnswer(leaf_, {.second_status = OcspOptions::kRevoked}), kRevoked},
      {"with a riddle", MakeOcspAnswer(leaf_, {.odd = true}), kCheckFailed},
      {"try later", "\x30\x03\x0a\x01\x03", kCheckFailed},
      {"rubbish", "rubbish", kCheckFailed},
  };
  for (const auto& [name, answer, expected] : kCases) {
    EXPECT_EQ(Parse(answer), expected) << name;
    EXPECT_EQ(Parse(answer), expected) << name << ", again";
  }
}

TEST_F(RevocationStatus, JudgesTheSignerOfAnOcspAnswerByTheTimeOfTheCheck) {
  const auto responder = issuer_.Issue({.common_name = "Responder",
                                        .not_before = 24h,
                                        .not_after = 48h,
                                        .extended_key_usage = "OCSPSigning"});
  const std::string answer = MakeOcspAnswer(leaf_, {.next_update = 72h, .signer = responder});
  EXPECT_EQ(Parse(answer, 0h), eUntrustedOscpSignature);
  EXPECT_EQ(Parse(answer, 36h), kGood);
  EXPECT_EQ(Parse(answer, 49h), eUntrustedOscpSignature);
}

TEST_F(RevocationStatus, RemembersAVerificationOnlyForItsChain) {
  const std::string answer = MakeOcspAnswer(leaf_);
  ASSERT_EQ(Parse(answer), kGood);
  const auto verify_with = [&](DerChain certificates) {
    CheckedChain chain(tracer(), certificates, kRevocationNone, CheckedChain::FirstUrls::kRead);
    return ParseOCSPResponse(tracer(), *Memo::Get(), BytesOf(answer), id_.get(),
                             chain.VerificationOf(chain.size() - 1, TestTime()), &answer_);
  };
  EXPECT_EQ(verify_with(TestChain(TestCertificate::Root("Issuer").Issue()).der()),
            eUntrustedOscpSignature);

  const TestChain whole(leaf_);
  EXPECT_EQ(verify_with({whole.der().begin() + 1, whole.der().end()}), sOk) << "without the root";
}

TEST_F(RevocationStatus, TakesOnlyTheIssuersCurrentAndCompleteCrl) {
  const struct {
    const char* name;
    std::string list;
    result_t expected;
  } kCases[] = {
      {"clean", MakeCrl(issuer_, {.further_entries = 20}), kGood},
      {"listed", MakeCrl(issuer_, {.revoked = {leaf_}, .further_entries = 20}), kRevoked},
      {"whose next one is late", MakeCrl(issuer_, {.next_update = -300s}), kGood},
      {"never ends", MakeCrl(issuer_, {.next_update = {}}), kGood},
      {"has ended", MakeCrl(issuer_, {.next_update = -301s}), eCrlHasExpired},
      {"made after the check began", MakeCrl(issuer_, {.this_update = 300s}), kGood},
      {"to come", MakeCrl(issuer_, {.this_update = 301s}), eCrlIsNotYetValid},
      {"forged", MakeCrl(issuer_, {.signer = leaf_}), eUntrustedCrlSignature},
      {"the root's", MakeCrl(root_), kCheckFailed},
      {"the leaf's", MakeCrl(leaf_), kCheckFailed},
      {"its shard", MakeCrl(issuer_, {.scope = "fullname:URI:http://crl.test/1"}), kGood},
      {"another shard", MakeCrl(issuer_, {.scope = "fullname:URI:http://crl.test/3"}),
       kCheckFailed},
      {"of users", MakeCrl(issuer_, {.scope = "onlyuser:TRUE"}), kGood},
      {"of authorities", MakeCrl(issuer_, {.scope = "onlyCA:TRUE"}), kCheckFailed},
      {"of one reason", MakeCrl(issuer_, {.scope = "onlysomereasons:superseded"}), kCheckFailed},
      {"delta", MakeCrl(issuer_, {.delta = true}), kCheckFailed},
      {"listed in a delta", MakeCrl(issuer_, {.revoked = {leaf_}, .delta = true}), kRevoked},
      {"with a riddle", MakeCrl(issuer_, {.odd = true}), kCheckFailed},
      {"with a riddle in an entry", MakeCrl(issuer_, {.further_entries = 2, .odd_entry = true}),
       kCheckFailed},
      {"rubbish", "rubbish", eInvalidResult},
      {"cut off", MakeCrl(issuer_, {.further_entries = 20}).substr(0, 500), eInvalidResult},
  };
  for (const auto& [name, list, expected] : kCases) {
    EXPECT_EQ(Verify(list, At(0s)), expected) << name;
    EXPECT_EQ(Verify(list, {chain_->store(), nullptr, TestTime()}), expected)
        << name << ", by store";
  }
}

TEST_F(RevocationStatus, TakesNoOrdinaryCrlWhereTheIssuerLeavesItToAnother) {
  const auto verify = [&](const TestCertificate& issuer, const std::string& point) {
    const TestCertificate leaf = issuer.Issue({.extensions = {{"crlDistributionPoints", point}}});
    CheckedChain chain(tracer(), TestChain(leaf).der(), kRevocationFull,
                       CheckedChain::FirstUrls::kRead);
    const auto crl = Crl::Read(tracer(), Memo::Get()->bio_method,
                               MakeObject<MemoryIO>(MakeCrl(issuer)).get(), "");
    return Guarded([&] {
      VerifyCrl(tracer(), leaf.x509(), *crl, {chain.store(), nullptr, TestTime()});
    });
  };
  EXPECT_EQ(verify(issuer_, "URI:http://crl.test/1"), sOk);
  EXPECT_EQ(verify(issuer_,
                   "DER:30:1C:30:1A:A2:18:A4:16:30:14:31:12:30:10:06:03:55:04:03:0C:09:"
                   "53:6F:6D:65:62:6F:64:79:21"),
            kCheckFailed);
  const TestCertificate no_signer =
      root_.IssueCa("Mute", {.extensions = {{"keyUsage", "critical,keyCertSign"}}});
  EXPECT_EQ(verify(no_signer, "URI:http://crl.test/1"), eUntrustedCrlSignature);
}

TEST_F(RevocationStatus, VerifiesACrlOfEveryKindOfKeyBeforeItDecodesIt) {
  const struct {
    const char* name;
    CertificateOptions key;
    bool pss = false;
  } kKeys[] = {{"P-256", {}},
               {"P-384", {.curve = "P-384"}},
               {"Ed25519", {.curve = "ED25519", .digest = ""}},
               {"RSA", {.rsa_bits = 2048}},
               {"RSA-PSS", {.rsa_bits = 2048}, true}};
  for (const auto& [name, key, pss] : kKeys) {
    SCOPED_TRACE(name);
    const TestCertificate signer = TestCertificate::Root("Signer", key);
    std::string list = MakeCrl(signer, {.further_entries = 3, .pss = pss});
    const auto read = [&] {
      return Crl::Read(tracer(), Memo::Get()->bio_method, MakeObject<MemoryIO>(list).get(), "");
    };
    const auto sound = read();
    EXPECT_FALSE(sound->VerifySignature(root_.x509()));
    EXPECT_EQ(sound->get(), nullptr);
    EXPECT_TRUE(sound->VerifySignature(signer.x509()));
    EXPECT_NE(sound->get(), nullptr);
    list[list.size() / 3] ^= 1;
    const auto forged = read();
    EXPECT_FALSE(forged && forged->VerifySignature(signer.x509()));
  }
}

// The signature is good, and yet it is no CRL.
TEST_F(RevocationStatus, RefusesACrlWithMoreBehindItsSignatureHoweverOftenItIsAsked) {
  std::string list = MakeCrl(issuer_, {.further_entries = 20}) + '\0';
  ASSERT_EQ(list.substr(0, 2), "\x30\x82");
  if (++list[3] == 0) ++list[2];
  const auto crl =
      Crl::Read(tracer(), Memo::Get()->bio_method, MakeObject<MemoryIO>(list).get(), "");
  for (int round = 0; round < 2; ++round) {
    EXPECT_THROW(crl->VerifySignature(issuer_.x509()), CheckFailedException);
  }
}

TEST_F(RevocationStatus, UsesACachedAnswerWhileItIsValidAndGenuine) {
  const auto store = [&](const std::string& answer, std::chrono::seconds valid_till) {
    cache_->StoreCertificateStatus(key_, BytesOf(answer), TestTime(valid_till), TestTime(), "", 9);
  };
  const auto find = [&](std::chrono::seconds time) {
    return helpers().TryToFindCertificateInCache(id_.get(), key_, At(time));
  };
  store(MakeOcspAnswer(leaf_), 1h);
  EXPECT_TRUE(find(1h + 300s));
  EXPECT_FALSE(find(1h + 301s));
  store(MakeOcspAnswer(leaf_), 100h);
  ASSERT_EQ(helpers().UpdateOSCPStartTime(key_, TestTime(1min), std::nullopt), sOk);
  EXPECT_TRUE(find(0s));
  EXPECT_EQ(find(0s)->info.validTill, TestTime(24h));
  EXPECT_EQ(find(0s)->info.creationTime, TestTime(1min));
  EXPECT_EQ(find(0s)->info.maxAge, 9u);

  store(MakeOcspAnswer(leaf_, {.signer = leaf_}), 1h);
  EXPECT_FALSE(find(0s));
  EXPECT_EQ(helpers().UpdateOSCPStartTime(key_, TestTime(), 0u), eNotFound) << "it was deleted";
}

TEST_F(RevocationStatus, AsksOftenForNewsOfAnAnswerWithoutAnEnd) {
  const std::string answer = MakeOcspAnswer(leaf_, {.next_update = {}});
  cache_->StoreCertificateStatus(key_, BytesOf(answer), TestTime(7 * 24h), TestTime(), "", 0);
  const auto found = helpers().TryToFindCertificateInCache(id_.get(), key_, At(6 * 24h));
  ASSERT_TRUE(found);
  EXPECT_GT(FreshFor(nullptr, TestTime(12h), found->info), 0u);
  EXPECT_EQ(FreshFor(nullptr, TestTime(12h + 1s), found->info), 0u);
}

TEST_F(RevocationStatus, DecodesAStoredListOnce) {
  const char* const url = "http://crl.test/1";
  const auto query = MakeCrlQuery(helpers(), url, subject_);
  const std::string list = MakeCrl(issuer_);
  std::uint32_t written = 0;
  query->PrepareDownload().answer->Write(list.data(), list.size(), &written);
  query->Accept({});
  EXPECT_EQ(query->known()->status, CertificateStatus::kGood);
  StatusInfo info;
  const auto stored = helpers().TryToFindCRLListInCache(url, TestTime(), &info);
  ASSERT_TRUE(stored && stored->get());
  query->Confirm(std::nullopt);
  EXPECT_EQ(helpers().TryToFindCRLListInCache(url, TestTime(), &info), stored);

  // Read from its file by many at once, as after a start of the host.
  helpers().memo().crls.Add("", nullptr, 65 << 20);
  std::vector<std::shared_ptr<Crl>> found(4);
  std::vector<std::jthread> threads;
  for (auto& crl : found) {
    threads.emplace_back([&] {
      StatusInfo ignored;
      crl = helpers().TryToFindCRLListInCache(url, TestTime(), &ignored);
    });
  }
  threads.clear();
  EXPECT_TRUE(found[0] && found[0] != stored);
  EXPECT_EQ(std::ranges::count(found, found[0]), 4);
}

// The other process had begun before, and its clock may be behind.
TEST_F(RevocationStatus, LetsNoEarlierAnswerThatAnotherProcessIsGivenUndoARevocation) {
  const auto other = MakeObject<CertRevokeCacheInKeyValueStorage>(locator());
  const auto fetch = [&](CertRevokeCacheInKeyValueStorage& cache, bool list, std::string answer,
                         std::chrono::seconds time = 0s) {
    const CertRevokeHelpers helpers(locator(), tracer(), &cache);
    const auto query = (list ? MakeCrlQuery : MakeOcspQuery)(helpers, "http://a.test",
                                                             {chain_, 2, TestTime(time)}, {});
    std::uint32_t written = 0;
    query->PrepareDownload().answer->Write(answer.data(), answer.size(), &written);
    query->Accept({});
    return query->known()->status;
  };
  const std::string lists[] = {MakeCrl(issuer_, {.revoked = {leaf_}}),
                               MakeCrl(issuer_, {.this_update = -4h})};
  const std::string answers[] = {
      MakeOcspAnswer(leaf_, {.status = OcspOptions::kRevoked}),
      MakeOcspAnswer(leaf_, {.this_update = -4h}),
  };
  for (const bool list : {true, false}) {
    SCOPED_TRACE(list);
    const std::string(&given)[2] = list ? lists : answers;
    EXPECT_EQ(fetch(*cache_, list, given[0]), CertificateStatus::kRevoked);
    EXPECT_EQ(fetch(*other, list, given[1]), CertificateStatus::kRevoked);
    EXPECT_EQ(fetch(*other, list, given[1], -2h), CertificateStatus::kRevoked);
    EXPECT_EQ(fetch(*cache_, list, given[1]), CertificateStatus::kRevoked);
  }
}

TEST_F(RevocationStatus, WritesTheSameStapleOnce) {
  const auto staple = [&](const std::string& answer) {
    helpers().CheckOcspStapplingStatus(BytesOf(answer), chain_->certificates(), chain_->store(),
                                       TestTime());
    return std::exchange(storage_->writes, 0);
  };
  const std::string good = MakeOcspAnswer(leaf_);
  EXPECT_EQ(staple(MakeOcspAnswer(leaf_, {.status = OcspOptions::kUnknown})), 0);
  EXPECT_GT(staple(good), 0);
  EXPECT_EQ(staple(good), 0);
  EXPECT_GT(staple(MakeOcspAnswer(leaf_, {.status = OcspOptions::kRevoked})), 0);
}

TEST_F(RevocationStatus, BoundsWhatIsDownloaded) {
  const auto takes = [](StatusQuery& query, std::int64_t size) {
    const ObjectPtr<IIO> answer = query.PrepareDownload().answer;
    std::uint32_t written = 0;
    EXPECT_EQ(answer->Seek(kSeekBegin, size - 1, nullptr), sOk);
    return Succeeded(answer->Write("x", 1, &written));
  };
  const auto ocsp = MakeOcspQuery(helpers(), "http://a.test", subject_);
  EXPECT_TRUE(takes(*ocsp, 1 << 20));
  EXPECT_FALSE(takes(*ocsp, (1 << 20) + 1));
  const auto crl = MakeCrlQuery(helpers(), "http://a.test", subject_);
  EXPECT_TRUE(takes(*crl, 256 << 20));
  EXPECT_FALSE(takes(*crl, (256 << 20) + 1));
}

TEST_F(RevocationStatus, DownloadsByHttpOnly) {
  for (const char* url : {"file:///dev/zero", "ldap://ca.test/cn=a", "ca.test/a.crl", "http",
                          "http://host:[/run/socket]/a.crl"}) {
    const auto query = MakeCrlQuery(helpers(), url, subject_);
    EXPECT_EQ(Guarded([&] { query->MayRequest(); }), eUnsupportedProtocol) << url;
  }
}

TEST(RevocationFreshness, ReadsTheMaximumAge) {
  const struct {
    const char* value;
    std::uint32_t curl, asio;  // 7: unchanged
  } kCases[] = {{"no-cache", 7, 7},
                {"public", 7, 7},
                {"max-age=", 7, 7},
                {"max-age=600", 600, 600},
                {"public, s-maxage=100, max-age=600", 600, 600},
                {"max-age= 600, public", 600, 7},
                {"max-age=soon", 0, 7},
                {"max-age=4294967296", UINT32_MAX, 7}};
  for (const auto& [value, curl, asio] : kCases) {
    for (const HeaderDialect dialect : {HeaderDialect::kCurl, HeaderDialect::kAsio}) {
      Freshness freshness{.etag = {}, .max_age = 7};
      ParseCacheHeader(nullptr, dialect, "cache-CONTROL", value, TestTime(), freshness);
      EXPECT_EQ(freshness.max_age, dialect == HeaderDialect::kCurl ? curl : asio) << value;
    }
  }
}

TEST(RecentValuesTest, KeepsTheLatestOfEachKeyWithinItsBudget) {
  RecentValues<int> values(3, 10);
  const auto add = [&](const char* key, std::size_t weight) {
    const auto value = std::make_shared<int>();
    values.Add(key, value, weight);
    return std::weak_ptr(value);
  };
  const auto older = add("a", 4), latest = add("a", 4);
  EXPECT_TRUE(older.expired());
  add("b", 4);
  EXPECT_EQ(values.Find("a"), latest.lock());
  add("c", 4);
  EXPECT_TRUE(values.Find("a") && values.Find("c") && !values.Find("b"));
  add("a", 11);
  EXPECT_TRUE(values.Find("a") && !values.Find("c"));
}

TEST(RevocationFreshness, RefreshesAfterHalfOfTheLifeOrTheMaximumAge) {
  const auto due = [](std::chrono::seconds time, std::uint32_t max_age) {
    return FreshFor(nullptr, TestTime(time), {TestTime(24h), TestTime(), {}, max_age}) == 0;
  };
  EXPECT_FALSE(due(12h, 0));
  EXPECT_TRUE(due(12h + 1s, 0));
  EXPECT_FALSE(due(1h, 3600));
  EXPECT_TRUE(due(1h + 1s, 3600));
  EXPECT_TRUE(due(12h + 1s, UINT32_MAX));
  EXPECT_TRUE(due(-1h, 0)) << "the clock was set back";
}

TEST(RevocationFreshness, CountsOnlyRequestsThatHadAChance) {
  struct NoNetwork : Implements<INetworkStatus> {
    result_t GetNetworkStatus(NetworkStatus* status) override { return *status = {}, sOk; }
  };
  const TestServices services;
  IServiceLocator* const locator = services.locator.get();
  EXPECT_FALSE(IsNeedToUpdateLastAccessTime(locator, nullptr, eCancelled));
  EXPECT_TRUE(IsNeedToUpdateLastAccessTime(locator, nullptr, eCouldntConnect));
  services.locator->Set(ObjectPtr<INetworkStatus>(MakeObject<NoNetwork>()));
  EXPECT_FALSE(IsNeedToUpdateLastAccessTime(locator, nullptr, eCouldntConnect));
  EXPECT_TRUE(IsNeedToUpdateLastAccessTime(locator, nullptr, sOk));
}

}  // namespace
}  // namespace network_services::certificate_revocation_checker
