/*
 * Stores OCSP answers as values in a key-value storage and CRLs as files in a folder, with an
 * index for each kind that holds expiry and etag. Storing and deleting go through the index, which
 * receives callbacks that write or remove the data itself. Work on CRL files runs through
 * WithCrlFolder, which takes file_section_, drops impersonation and prepares the folders. A CRL is
 * first written in the temporary folder and then committed to its final name. Two further objects
 * record when each source was last asked and decide whether it may be asked again.
 */
#include "network_services/revocation/cache/cert_revoke_cache.h"

#include "openssl/binding.h"
#include "oxu/runtime/file/attributes.h"
#include "oxu/runtime/file/directory.h"
#include "oxu/runtime/file/file.h"
#include "oxu/runtime/file/path.h"
#include "oxu/runtime/file/scoped_revert_to_self.h"
#include "oxu/runtime/sync/guards.h"
#include "oxu/runtime/time/clock.h"

namespace network_services::certificate_revocation_checker {
namespace {

constexpr std::size_t kOcspLimit = 1000;
constexpr std::size_t kCrlLimit = 100;
constexpr char16_t kDefaultFolder[] = u"%Data%\\crls\\";

// Without an environment the path keeps its placeholders. The trailing separator is required,
// because file names are appended to the folder directly.
wstring_t ExpandPath(IEnvironment* environment, const wstring_t& path) {
  wstring_t expanded = path;
  if (environment) ThrowIfFailed(environment->Expand(path.c_str(), &expanded));
  filesystem::EnsureTrailingSeparator(expanded);
  return expanded;
}

void EnsureDirectory(const wstring_t& path) {
  // Three outcomes: a failure means that the question could not be answered, sOk that the path
  // exists, and any other success that it has to be created.
  const result_t exists = filesystem::IsExists(path);
  if (Failed(exists)) ThrowCheckResultFailedWithMessage(exists, u"IsDirectory " + path);
  if (exists == sOk) return;
  if (const result_t result = filesystem::CreateDirectories(path); Failed(result)) {
    ThrowCheckResultFailedWithMessage(result, u"Unable to create directory: " + path);
  }
}

// Names a CRL by the SHA-256 of its address: 32 bytes give 64 hex digits, whatever the length of
// the address and the characters in it. DeleteCrlFileData accepts lower-case digits only, so the
// two must agree.
wstring_t CrlFileName(string_view_t url) {
  std::uint8_t digest[32];
  if (EVP_Digest(url.data(), url.size(), digest, nullptr, EVP_sha256(), nullptr) != 1) {
    ThrowCheckFailed();
  }
  return text::ToWide(text::BytesToHex(digest, sizeof digest));
}

}  // namespace

// The try block covers the whole constructor. Its handler only adds a trace: at the end of a
// constructor's handler the exception is raised again by the language, so a cache without its
// required services is never created.
CertRevokeCacheInKeyValueStorage::Services::Services(IServiceLocator* locator, ITracer* tracer) try
    : allocator(GetInterfaceOrThrow<IAllocator>(locator)) {
  // The result is ignored on purpose, as the environment is optional. Storage and serializer are
  // required and raise when absent.
  GetInterface(locator, environment);
  Line(tracer, kTraceDebug) << "IEnvironment is " << (environment ? "available" : "not available");
  if (const result_t result = GetInterface(locator, storage); Failed(result)) {
    ThrowCheckResultFailed(result);
  }
  if (const result_t result = GetInterface(locator, serializer); Failed(result)) {
    ThrowCheckResultFailedWithMessage(result, "Serializer not available");
  }
  default_folder = ExpandPath(environment.get(), kDefaultFolder);
} catch (...) {
  Line(tracer, kTraceWarning) << "Certificate revocation check is disabled";
}

// services_ has to be initialized before the indexes, which are built from its pointers. The
// indexes are read from storage only in the body, once the members exist.
CertRevokeCacheInKeyValueStorage::CertRevokeCacheInKeyValueStorage(IServiceLocator* locator)
    : ObjectBase(locator),
      services_(locator, tracer()),
      ocsp_index_(index_services(), "indexOscp2", kOcspLimit),
      crl_index_(MakeCrlIndex()),
      crl_requests_(locator, tracer()),
      ocsp_requests_(locator, tracer()),
      crl_folder_(services_.default_folder) {
  ocsp_index_.ReadDataFromStorage();
  crl_index_.ReadDataFromStorage();
  Line(tracer(), kTraceDebug) << "m_customCrlFilesLocation " << crl_folder_;
}

CertRevokeCacheInKeyValueStorage::~CertRevokeCacheInKeyValueStorage() {
  Line(tracer(), kTraceInfo) << "~CertRevokeCacheInKeyValueStorage";
}

// These are plain pointers; services_ holds the references and so has to outlive each index made
// from them.
IndexServices CertRevokeCacheInKeyValueStorage::index_services() const {
  return {tracer(), services_.allocator.get(), services_.storage.get(), services_.serializer.get()};
}

// Builds the member crl_index_ and also the temporary index of FindCRLFile. Both use the same
// storage name and so refer to the same stored index.
CertRevokeFacadeIndex<CRLIndex> CertRevokeCacheInKeyValueStorage::MakeCrlIndex() const {
  return {index_services(), "indexCrl2", kCrlLimit};
}

// Chooses the folder for CRLs, where an empty location means the default one. The folder is
// changed under file_section_ because the CRL methods read it under that lock.
result_t CertRevokeCacheInKeyValueStorage::Construct(const RevokeCacheSettings& settings) {
  return Guarded(tracer(), kTag, [&] {
    const wstring_t& location = settings.customCrlFilesLocation;
    Line(tracer(), kTraceInfo) << "Construct " << location;
    const CriticalSectionGuard guard(file_section_);
    crl_folder_ =
        ExpandPath(services_.environment.get(), location.empty() ? kDefaultFolder : location);
    // A new folder has a temporary folder of its own that was not cleaned yet, so the cleaning is
    // due again.
    temp_folder_cleaned_ = false;
    Line(tracer(), kTraceInfo) << "Construct settings: " << crl_folder_;
    const security::ScopedRevertToSelf as_process;
    PrepareTempCrlFolder();
  });
}

result_t CertRevokeCacheInKeyValueStorage::FindCertificateStatus(oxu::byte_range_t key,
                                                                 ByteVector* response,
                                                                 StatusInfo* info) {
  return Guarded(tracer(), kTag, [&] {
    ByteVector bytes;
    // Any result but sOk is handed back as it is, without an exception, so a plain miss stays
    // cheap. response and info are left untouched then.
    if (const result_t result = services_.storage->GetValue(key, &bytes); result != sOk) {
      return result;
    }
    OCSPIndexItem item;
    // The etag is kept only in the index, the response only in the record, so both are needed. A
    // value without an index item is an error, not a miss.
    const result_t result = ocsp_index_.FindIndex(ByteVector(key.begin(), key.end()), &item);
    if (Failed(result)) {
      ThrowCheckResultFailedWithMessage(result, "find index for " + KeyText{key}.ToString());
    }
    OCSPRecord record;
    DeserializeFromBytes(*services_.serializer, bytes, record);
    *info = {record.time, record.receivedDate, std::move(item.etag), record.maxAge};
    *response = std::move(record.response);
    Line(tracer(), kTraceInfo) << "FindCertificateStatus for " << KeyText{key} << " : createTime "
                               << TimeText{info->creationTime} << " validTill "
                               << TimeText{info->validTill} << " etag " << info->etag;
    return sOk;
  });
}

result_t CertRevokeCacheInKeyValueStorage::StoreCertificateStatus(
    oxu::byte_range_t key, oxu::byte_range_t response, datetime_t valid_till,
    datetime_t creation_time, string_view_t etag, std::uint32_t max_age) {
  return Guarded(tracer(), kTag, [&] {
    Line(tracer(), kTraceDebug) << "StoreCertificateStatus " << KeyText{key}
                                << " expire : " << TimeText{valid_till}
                                << " create: " << TimeText{creation_time} << " etag " << etag
                                << " maxAge " << max_age;
    // The field time holds the expiry and receivedDate the creation time; FindCertificateStatus
    // relies on this when it fills info.
    OCSPRecord record{.time = valid_till,
                      .receivedDate = creation_time,
                      .response = ByteVector(response.begin(), response.end()),
                      .maxAge = max_age};
    // Serialized before the index is touched, so a failure here leaves index and storage as they
    // were.
    const ByteVector bytes =
        SerializeToBytes(*services_.serializer, record, services_.allocator.get());
    return ocsp_index_.AddIndex(
        {ByteVector(key.begin(), key.end()), valid_till, string_t(etag)},
        [&] { return services_.storage->SetValue(key, bytes); },
        [this](const OCSPIndexItem& item) { return DeleteStatusData(item); });
  });
}

result_t CertRevokeCacheInKeyValueStorage::DeleteCertificateStatus(oxu::byte_range_t key) {
  return Guarded(tracer(), kTag, [&] {
    const result_t result = ocsp_index_.DeleteIndex(
        ByteVector(key.begin(), key.end()),
        [this](const OCSPIndexItem& item) { return DeleteStatusData(item); });
    Line(tracer(), kTraceInfo) << "DeleteCertificateStatus for " << KeyText{key} << ": "
                               << ResultCodeWithText{result};
    return result;
  });
}

// An item outlives its data when the index can't be written, and must not stand in the way then.
result_t CertRevokeCacheInKeyValueStorage::DeleteStatusData(const OCSPIndexItem& item) {
  const result_t result = services_.storage->DeleteValue(item.id);
  return result == eNotFound ? sFalse : result;
}

// The shared frame of the CRL methods. The operation runs with the lock held and under the
// identity of the process, in folders that have just been checked. An exception first releases
// both and is then turned into a result by the outer guard. The operation may return a result or
// nothing.
template <class Operation>
result_t CertRevokeCacheInKeyValueStorage::WithCrlFolder(Operation operation) {
  return Guarded(tracer(), kTag, [&] {
    const CriticalSectionGuard guard(file_section_);
    const security::ScopedRevertToSelf as_process;
    PrepareTempCrlFolder();
    return operation();
  });
}

result_t CertRevokeCacheInKeyValueStorage::FindCRLFile(string_view_t url, wstring_t* path,
                                                       StatusInfo* info) {
  return WithCrlFolder([&] {
    const wstring_t name = CrlFileName(url);
    const wstring_t file = crl_folder_ + name;
    std::uint32_t attributes = 0;
    // A missing file is an ordinary miss and is returned without an exception. A file that has no
    // index item in storage or in memory raises below, because its expiry is unknown.
    if (const result_t result = filesystem::GetAttributes(file, &attributes); Failed(result)) {
      Line(tracer(), kTraceWarning)
          << "Cant find CRL file " << file << ": " << ResultCodeWithText{result};
      return result;
    }
    // Another process may have fetched the list anew, so what is stored comes first.
    CRLIndexItem item;
    result_t result = MakeCrlIndex().FindIndex(name, &item);
    // The index in memory serves as a fallback when the stored one does not have the item.
    if (Failed(result)) result = crl_index_.FindIndex(name, &item);
    if (Failed(result)) ThrowCheckResultFailedWithMessage(result, u"find index for " + name);
    *path = file;
    *info = {item.expireOn, item.startTime, std::move(item.etag), item.maxAge};
    Line(tracer(), kTraceDebug) << "Found CRLFile for " << url << " at " << file
                                << ": m_creationTime " << TimeText{info->creationTime}
                                << " m_validTill " << TimeText{info->validTill} << " m_maxAge "
                                << info->maxAge;
    return sOk;
  });
}

result_t CertRevokeCacheInKeyValueStorage::DeleteCRLFile(string_view_t url) {
  return WithCrlFolder([&] {
    Line(tracer(), kTraceDebug) << "DeleteCRLFile for " << url;
    // The callback runs inside this call, so it touches the file with the lock held.
    return crl_index_.DeleteIndex(
        CrlFileName(url), [this](const CRLIndexItem& item) { return DeleteCrlFileData(item); });
  });
}

result_t CertRevokeCacheInKeyValueStorage::StoreCRLFile(string_view_t url, datetime_t next_update,
                                                        datetime_t creation_time,
                                                        string_view_t etag, std::uint32_t max_age,
                                                        ICrlFileCommitter* file) {
  // Rejected before the lock is taken or any folder is created.
  if (!file) return eInvalidArgument;
  return WithCrlFolder([&] {
    Line(tracer(), kTraceInfo) << "StoreCRLFile for " << url
                               << " nextUpdate : " << TimeText{next_update}
                               << " currentTime : " << TimeText{creation_time} << " etag " << etag
                               << " maxAge " << max_age;
    const wstring_t name = CrlFileName(url);
    // The commit is a callback of the index, so the move of the file and the index entry belong to
    // one operation. With CachedCrlIO an older file of the same name is replaced.
    return crl_index_.AddIndex(
        {name, next_update, creation_time, string_t(etag), max_age},
        [&] { return file->Commit(crl_folder_ + name); },
        [this](const CRLIndexItem& item) { return DeleteCrlFileData(item); });
  });
}

// Refreshes the start time of a list that is already stored, along with its max age; the file
// itself is not rewritten.
result_t CertRevokeCacheInKeyValueStorage::UpdateCRLStartTime(string_view_t url, datetime_t time,
                                                              optional_t<std::uint32_t> max_age) {
  return WithCrlFolder([&] {
    Line(tracer(), kTraceInfo) << "UpdateCRLStartTime for " << url << ": " << TimeText{time}
                               << " maxAge " << MaxAgeNumber(max_age);
    const wstring_t name = CrlFileName(url);
    const wstring_t file = crl_folder_ + name;
    std::uint32_t attributes = 0;
    // Unlike in FindCRLFile, a missing file raises here: the index must not be renewed for a list
    // that isn't there.
    if (const result_t result = filesystem::GetAttributes(file, &attributes); Failed(result)) {
      ThrowCheckResultFailedWithMessage(result, u"IsFile " + file);
    }
    if (const result_t result = crl_index_.UpdateIndex(name, time, max_age); Failed(result)) {
      ThrowCheckResultFailedWithMessage(result, u"UpdateIndex for " + name);
    }
  });
}

result_t CertRevokeCacheInKeyValueStorage::GetTempCrlFolder(wstring_t* folder) {
  // The folder is created before its name is handed out, so the caller can make a file in it at
  // once.
  return WithCrlFolder([&] { *folder = TempFolder(); });
}

result_t CertRevokeCacheInKeyValueStorage::DeleteCrlFileData(const CRLIndexItem& item) {
  // The name comes from the storage: one that this cache can't have made leads to no file of its.
  if (item.id.empty() || item.id.find_first_not_of(u"0123456789abcdef") != npos) return sFalse;
  const wstring_t file = crl_folder_ + item.id;
  // A file that is already gone gives sFalse, which is a success, so it does not count as a failed
  // deletion.
  if (filesystem::IsExists(file) == sFalse) return sFalse;
  Line(tracer(), kTraceDebug) << "Deleting crl " << file;
  return filesystem::DeleteFile(file);
}

wstring_t CertRevokeCacheInKeyValueStorage::TempFolder() const {
  wstring_t folder = crl_folder_ + u"tmp";
  filesystem::EnsureTrailingSeparator(folder);
  return folder;
}

// Runs before each CRL operation, so folders that were removed in the meantime are made again.
void CertRevokeCacheInKeyValueStorage::PrepareTempCrlFolder() {
  const wstring_t folder = TempFolder();
  EnsureDirectory(crl_folder_);
  EnsureDirectory(folder);
  Line(tracer(), kTraceDebug) << "temp crl folder " << folder;
  // The flag is set before the cleaning begins, so it is tried once per folder setting, even if it
  // breaks off.
  if (!std::exchange(temp_folder_cleaned_, true)) CleanTempFolder(folder);
}

// Removes what processes that were killed have left. Younger files may be downloads in progress.
void CertRevokeCacheInKeyValueStorage::CleanTempFolder(const wstring_t& folder) {
  // Compared with the last write: at noon on the 10th, a file written at 11:00 on the 9th is
  // removed and one written at 13:00 on the 9th stays.
  const datetime_t a_day_ago{datetime::Current().ticks - datetime::kDay};
  filesystem::DirectoryIterator entry;
  // Ends at the first result that isn't sOk, which covers the end of the list and a folder that
  // can't be opened.
  for (result_t next = entry.Open(folder); next == sOk; next = entry.Next()) {
    filesystem::FileAttributesData data;
    // Entries whose data can't be read are left alone, and so are directories and links.
    if (Failed(entry.GetData(&data)) || data.last_write_time > a_day_ago ||
        (data.attributes & (platform::kAttributeDirectory | platform::kAttributeReparsePoint))) {
      continue;
    }
    const wstring_t file = folder + entry.name();
    // A failed deletion is only traced, and the loop goes on with the next entry.
    const result_t result = filesystem::DeleteFile(file);
    Line(tracer(), kTraceInfo) << "Temp file " << file
                               << " remove result: " << ResultCodeWithText{result};
  }
}

// Yes and no are both success codes, so a caller has to compare with sOk; a test for success alone
// would take sFalse for a yes.
result_t CertRevokeCacheInKeyValueStorage::IsItPossibleToMakeCRLRequestTo(string_view_t url,
                                                                          datetime_t time) {
  return Guarded(tracer(), kTag, [&] {
    // The key is empty because the address alone identifies a list.
    return crl_requests_.IsItPossibleToMakeRequestTo(url, {}, time) ? sOk : sFalse;
  });
}

result_t CertRevokeCacheInKeyValueStorage::UpdateCrlRequestInfo(string_view_t url,
                                                                datetime_t time) {
  Line(tracer(), kTraceDebug) << "UpdateCrlRequestInfo " << url << ":  m_lastAccessTime "
                              << TimeText{time};
  // The time recorded here is kept under the same address and empty key that the question above
  // uses. No file is involved, so file_section_ isn't taken.
  return Guarded(tracer(), kTag, [&] { crl_requests_.Update(url, {}, time); });
}

result_t CertRevokeCacheInKeyValueStorage::IsItPossibleToMakeOCSPRequestTo(string_view_t url,
                                                                           oxu::byte_range_t key,
                                                                           datetime_t time) {
  return Guarded(tracer(), kTag, [&] {
    // The key takes part here, because one responder address can serve many certificates, and a
    // request about one must not hold back those about others.
    return ocsp_requests_.IsItPossibleToMakeRequestTo(url, key, time) ? sOk : sFalse;
  });
}

result_t CertRevokeCacheInKeyValueStorage::UpdateOcspRequestInfo(string_view_t url,
                                                                 oxu::byte_range_t key,
                                                                 datetime_t time) {
  return Guarded(tracer(), kTag, [&] {
    Line(tracer(), kTraceDebug) << "UpdateOcspRequestInfo " << url << "; " << KeyText{key}
                                << ":  m_lastAccessTime " << TimeText{time};
    // Has to use the same address and key as the question above, or the recorded time would not be
    // found.
    ocsp_requests_.Update(url, key, time);
  });
}

}  // namespace network_services::certificate_revocation_checker
