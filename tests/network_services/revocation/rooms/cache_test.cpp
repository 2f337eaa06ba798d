#include "fixture.h"
#include "network_services/revocation/cache/cached_crl_io.h"

namespace network_services::certificate_revocation_checker {
namespace {

class RevocationCache : public CacheFixture {
 protected:
  ObjectPtr<CachedCrlIO> Download(std::string_view content) {
    wstring_t temporary;
    EXPECT_EQ(cache_->GetTempCrlFolder(&temporary), sOk);
    ObjectPtr<CachedCrlIO> file = MakeObject<CachedCrlIO>(locator(), temporary);
    std::uint32_t written = 0;
    EXPECT_EQ(file->Write(content.data(), content.size(), &written), sOk);
    return file;
  }
  result_t StoreCrl(const std::string& url, std::chrono::seconds expiry,
                    std::string_view content = "list") {
    return cache_->StoreCRLFile(url, TestTime(expiry), TestTime(), "tag", 60,
                                Download(content).get());
  }
  result_t FindCrl(const std::string& url) { return cache_->FindCRLFile(url, &path_, &info_); }

  result_t StoreStatus(std::string_view key, std::string_view answer = "answer") {
    return cache_->StoreCertificateStatus(BytesOf(key), BytesOf(answer), TestTime(2h), TestTime(),
                                          "tag", 60);
  }
  result_t FindStatus(std::string_view key) {
    return cache_->FindCertificateStatus(BytesOf(key), &answer_, &info_);
  }

  wstring_t path_;
  ByteVector answer_;
  StatusInfo info_;
};

TEST_F(RevocationCache, KeepsStatusesBetweenRuns) {
  EXPECT_EQ(FindStatus("a"), eNotFound);
  ASSERT_EQ(StoreStatus("a", "old"), sOk);
  ASSERT_EQ(StoreStatus("a", "new"), sOk);
  Reopen();
  ASSERT_EQ(FindStatus("a"), sOk);
  EXPECT_EQ(oxu::byte_range_t(answer_), BytesOf("new"));
  EXPECT_EQ(info_.validTill, TestTime(2h));
  EXPECT_EQ(info_.creationTime, TestTime());
  EXPECT_EQ(info_.etag, "tag");
  EXPECT_EQ(info_.maxAge, 60u);

  EXPECT_EQ(cache_->DeleteCertificateStatus(BytesOf("a")), sOk);
  EXPECT_EQ(cache_->DeleteCertificateStatus(BytesOf("a")), sOk);
  EXPECT_EQ(FindStatus("a"), eNotFound);
  EXPECT_EQ(storage_->values.size(), 1u);
  EXPECT_TRUE(storage_->values.contains("indexOscp2"));
}

TEST_F(RevocationCache, KeepsCrlsInFilesNamedByTheirUrls) {
  EXPECT_EQ(FindCrl("abc"), eFileNotFound);
  ASSERT_EQ(StoreCrl("abc", 1h, "old"), sOk);
  ASSERT_EQ(StoreCrl("abc", 2h, "new"), sOk);
  EXPECT_EQ(folder_.Read("crls/ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"),
            "new");

  ASSERT_EQ(cache_->UpdateCRLStartTime("abc", TestTime(1min), std::nullopt), sOk);
  Reopen();
  ASSERT_EQ(FindCrl("abc"), sOk);
  EXPECT_EQ(info_.validTill, TestTime(2h));
  EXPECT_EQ(info_.creationTime, TestTime(1min));
  EXPECT_EQ(info_.maxAge, 60u);
  ASSERT_EQ(cache_->UpdateCRLStartTime("abc", TestTime(2min), 0u), sOk);
  ASSERT_EQ(FindCrl("abc"), sOk);
  EXPECT_EQ(info_.maxAge, 0u);
  EXPECT_EQ(cache_->UpdateCRLStartTime("other", TestTime(), 0u), eFileNotFound);

  EXPECT_EQ(cache_->DeleteCRLFile("abc"), sOk);
  EXPECT_EQ(CountFiles("crls"), 0u);
}

TEST_F(RevocationCache, EvictsWhatExpiresFirstAndOfThoseTheOldest) {
  for (int index = 0; index < 100; ++index) {
    ASSERT_EQ(StoreCrl(std::to_string(index), index == 40 || index == 70 ? 1h : 5h), sOk);
  }
  ASSERT_EQ(StoreCrl("one more", 3h), sOk);
  EXPECT_EQ(FindCrl("40"), eFileNotFound);
  EXPECT_EQ(FindCrl("70"), sOk);
  EXPECT_EQ(FindCrl("one more"), sOk);
  EXPECT_EQ(CountFiles("crls"), 100u);
}

TEST_F(RevocationCache, RecoversFromAnIndexThatCouldNotBeWritten) {
  ASSERT_EQ(StoreStatus("a"), sOk);
  storage_->unwritable = "indexOscp2";
  EXPECT_EQ(StoreStatus("b"), eOutOfSpace);
  EXPECT_EQ(FindStatus("b"), eNotFound);
  EXPECT_EQ(cache_->DeleteCertificateStatus(BytesOf("a")), eOutOfSpace);

  storage_->unwritable.clear();
  EXPECT_EQ(StoreStatus("a"), sOk);
  EXPECT_EQ(FindStatus("a"), sOk);
}

// Which had read the index before this one wrote to it.
TEST_F(RevocationCache, KeepsWhatAnotherProcessDidntKnowOf) {
  ASSERT_EQ(StoreStatus("a"), sOk);
  const std::string index = storage_->values["indexOscp2"];
  ASSERT_EQ(StoreStatus("b"), sOk);
  storage_->values["indexOscp2"] = index;
  ASSERT_EQ(StoreStatus("c"), sOk);
  Reopen();
  for (const char* key : {"a", "b", "c"}) EXPECT_EQ(FindStatus(key), sOk) << key;
}

TEST_F(RevocationCache, KnowsOfTheListThatAnotherProcessHasFetchedAnew) {
  ASSERT_EQ(StoreCrl("a", 1h), sOk);
  const auto other = std::exchange(cache_, nullptr);
  Reopen();
  ASSERT_EQ(StoreCrl("a", 2h), sOk);
  ASSERT_EQ(other->FindCRLFile("a", &path_, &info_), sOk);
  EXPECT_EQ(info_.validTill, TestTime(2h));
}

TEST_F(RevocationCache, IsNoLargerWhenTwoProcessesFillIt) {
  auto other = std::exchange(cache_, nullptr);
  Reopen();
  for (int index = 0; index < 120; ++index) {
    ASSERT_EQ(StoreCrl(std::to_string(index), std::chrono::minutes(index)), sOk);
    std::swap(cache_, other);
  }
  EXPECT_EQ(CountFiles("crls"), 100u);
}

// What others have dropped is not remembered, and not brought back.
TEST_F(RevocationCache, IsNoLargerForAProcessThatOnlyReads) {
  ASSERT_EQ(StoreCrl("a", 24h), sOk);
  const auto reader = std::exchange(cache_, nullptr);
  Reopen();
  for (int index = 0; index < 120; ++index) {
    ASSERT_EQ(StoreCrl(std::to_string(index), std::chrono::minutes(index)), sOk);
    ASSERT_EQ(reader->FindCRLFile("a", &path_, &info_), sOk);
  }
  const std::size_t size = storage_->values["indexCrl2"].size();
  ASSERT_EQ(reader->UpdateCRLStartTime("a", TestTime(), std::nullopt), sOk);
  EXPECT_EQ(storage_->values["indexCrl2"].size(), size);
}

TEST_F(RevocationCache, KeepsWhatItFailsToReplace) {
  ASSERT_EQ(StoreStatus("a", "old"), sOk);
  storage_->unwritable = "a";
  EXPECT_EQ(StoreStatus("a", "new"), eOutOfSpace);
  ASSERT_EQ(FindStatus("a"), sOk);
  EXPECT_EQ(oxu::byte_range_t(answer_), BytesOf("old"));
}

TEST_F(RevocationCache, BeginsAnewAfterDamagedIndexes) {
  ASSERT_EQ(StoreCrl("a", 1h), sOk);
  storage_->values["indexCrl2"] = storage_->values["indexOscp2"] = "\xff\xff rubbish";
  Reopen();
  EXPECT_EQ(FindCrl("a"), eNotFound);
  EXPECT_EQ(StoreCrl("a", 1h), sOk);
  EXPECT_EQ(StoreStatus("a"), sOk);
  Reopen();
  EXPECT_EQ(FindCrl("a"), sOk);
}

TEST_F(RevocationCache, DeletesNoFileOutsideItsFolder) {
  folder_.Write("precious", "kept");
  CRLIndex index;
  index.ids.resize(100);
  index.ids.back().id = u"../precious";
  const ByteVector bytes = SerializeToBytes(*GetInterfaceOrThrow<IBinarySerializer>(locator()),
                                            index, services_.allocator.get());
  storage_->SetValue(BytesOf("indexCrl2"), bytes);
  Reopen();
  EXPECT_EQ(StoreCrl("a", 1h), sOk);
  EXPECT_TRUE(services_.tracer->Contains("GetOldestIndex: id '../precious'"));
  EXPECT_EQ(folder_.Read("precious"), "kept");
}

TEST_F(RevocationCache, LeavesNoTemporaryFiles) {
  Download("released");
  EXPECT_TRUE(Failed(Download("not renamed")->Commit(folder_.Name("missing/file"))));
  EXPECT_EQ(CountFiles("crls/tmp"), 0u);

  folder_.Write("crls/tmp/left", "");
  last_write_time(folder_.path() / "crls/tmp/left",
                  std::filesystem::file_time_type::clock::now() - 25h);
  const ObjectPtr<CachedCrlIO> running = Download("in progress");
  Reopen();
  ASSERT_EQ(cache_->Construct({}), sOk);
  EXPECT_EQ(CountFiles("crls/tmp"), 1u);
  EXPECT_EQ(running->Commit(folder_.Name("done")), sOk);
}

TEST_F(RevocationCache, TakesAnotherFolder) {
  ASSERT_EQ(cache_->Construct({u"%Data%/own/lists"}), sOk);
  ASSERT_EQ(StoreCrl("a", 1h), sOk);
  EXPECT_EQ(CountFiles("own/lists"), 1u);
  EXPECT_EQ(CountFiles("own/lists/tmp"), 0u);
}

TEST_F(RevocationCache, HoldsRepeatedRequestsBack) {
  cache_->UpdateCrlRequestInfo("url", TestTime());
  cache_->UpdateOcspRequestInfo("url", BytesOf("a"), TestTime());
  const std::pair<const char*, std::chrono::seconds> kTimeouts[] = {
      {"", 300s}, {"soon", 300s}, {"10", 30s}, {"45", 45s}, {"100000", 86400s}};
  for (const auto& [setting, timeout] : kTimeouts) {
    SCOPED_TRACE(setting);
    services_.flags->Set("HttpClient.RevokeCheckRepeatTimeoutSeconds", setting);
    EXPECT_EQ(cache_->IsItPossibleToMakeCRLRequestTo("url", TestTime(timeout - 1s)), sFalse);
    EXPECT_EQ(cache_->IsItPossibleToMakeCRLRequestTo("url", TestTime(timeout)), sOk);
  }
  EXPECT_EQ(cache_->IsItPossibleToMakeCRLRequestTo("url", TestTime(-10s)), sFalse);
  EXPECT_EQ(cache_->IsItPossibleToMakeCRLRequestTo("url", TestTime(-1h)), sOk)
      << "the clock was set back";
  EXPECT_EQ(cache_->IsItPossibleToMakeCRLRequestTo("other", TestTime()), sOk);
  EXPECT_EQ(cache_->IsItPossibleToMakeOCSPRequestTo("url", BytesOf("a"), TestTime()), sFalse);
  EXPECT_EQ(cache_->IsItPossibleToMakeOCSPRequestTo("url", BytesOf("b"), TestTime()), sOk);
}

TEST_F(RevocationCache, NeedsAStorage) {
  services_.locator->Set(ObjectPtr<IKeyValueStorage>());
  EXPECT_THROW(Reopen(), CheckResultFailedException);
  EXPECT_TRUE(services_.tracer->Contains("Certificate revocation check is disabled"));
}

}  // namespace
}  // namespace network_services::certificate_revocation_checker
