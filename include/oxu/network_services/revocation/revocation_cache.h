// What revocation checks keep between their runs: up to 1000 OCSP answers and 100 CRLs, of which
// those that expire first make room. Nothing in the cache is trusted: its readers verify it again.
//
// All operations may be called from any thread.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/value/range.h>
#include <oxu/runtime/value/record.h>

namespace network_services::certificate_revocation_checker {

// Needs IKeyValueStorage and IBinarySerializer. Uses IEnvironment and IFeatureFlags when the host
// has them.
inline constexpr oxu::FactoryClass CLSID_CertRevokeCacheInKeyValueStorage{0x20658302};

// How fresh a cached answer is.
struct StatusInfo {
  oxu::datetime_t validTill;
  oxu::datetime_t creationTime;  // of the request that brought the answer, or last confirmed it
  oxu::string_t etag;
  std::uint32_t maxAge = 0;  // seconds; 0 when the server named none
};
OXU_RECORD(StatusInfo, 0x022C83F4, validTill, creationTime, etag, maxAge);

struct RevokeCacheSettings {
  oxu::wstring_t customCrlFilesLocation;  // empty: "%Data%\crls\"
};
OXU_RECORD(RevokeCacheSettings, 0xCC414ABC, customCrlFilesLocation);

// A downloaded CRL, in a file of the cache's temporary folder.
struct ICrlFileCommitter : oxu::Interface<0xD188D8ED> {
  // Gives the file its lasting name, in place of any that has it.
  virtual oxu::result_t Commit(oxu::wstring_view_t target) = 0;
};

// The key of a certificate's status is its OCSP certificate id in DER, that of a CRL its URL.
struct ICertRevokeCache : oxu::Interface<0xB7CF83D9> {
  using Bytes = oxu::byte_range_t;  // which hosts use

  // eNotFound when there is none. Expired answers are found too.
  virtual oxu::result_t FindCertificateStatus(oxu::byte_range_t key,
                                              oxu::vector_t<std::uint8_t>* response,
                                              StatusInfo* info) = 0;
  virtual oxu::result_t StoreCertificateStatus(oxu::byte_range_t key, oxu::byte_range_t response,
                                               oxu::datetime_t valid_till,
                                               oxu::datetime_t creation_time,
                                               oxu::string_view_t etag, std::uint32_t max_age) = 0;
  // Succeeds also when there is none.
  virtual oxu::result_t DeleteCertificateStatus(oxu::byte_range_t key) = 0;

  // eFileNotFound when there is no file, eNotFound when nothing is known of the file.
  virtual oxu::result_t FindCRLFile(oxu::string_view_t url, oxu::wstring_t* path,
                                    StatusInfo* info) = 0;
  virtual oxu::result_t DeleteCRLFile(oxu::string_view_t url) = 0;
  virtual oxu::result_t StoreCRLFile(oxu::string_view_t url, oxu::datetime_t next_update,
                                     oxu::datetime_t creation_time, oxu::string_view_t etag,
                                     std::uint32_t max_age, ICrlFileCommitter* file) = 0;
  virtual oxu::result_t UpdateCRLStartTime(oxu::string_view_t url, oxu::datetime_t time,
                                           oxu::optional_t<std::uint32_t> max_age) = 0;
  virtual oxu::result_t GetTempCrlFolder(oxu::wstring_t* folder) = 0;

  // A request is repeated no sooner than the feature "HttpClient.RevokeCheckRepeatTimeoutSeconds"
  // says: 30 to 86400, by default 300. Until then the answer is sFalse. The times of requests last
  // as long as this object. The module's checkers keep those for CRLs with those for OCSP.
  virtual oxu::result_t IsItPossibleToMakeCRLRequestTo(oxu::string_view_t url,
                                                       oxu::datetime_t time) = 0;
  virtual oxu::result_t UpdateCrlRequestInfo(oxu::string_view_t url, oxu::datetime_t time) = 0;
  virtual oxu::result_t IsItPossibleToMakeOCSPRequestTo(oxu::string_view_t url,
                                                        oxu::byte_range_t key,
                                                        oxu::datetime_t time) = 0;
  virtual oxu::result_t UpdateOcspRequestInfo(oxu::string_view_t url, oxu::byte_range_t key,
                                              oxu::datetime_t time) = 0;
};

struct ICertRevokeCacheSetup : oxu::Interface<0x858B274B> {
  // Optional, and before the first check. Makes the folder.
  virtual oxu::result_t Construct(const RevokeCacheSettings& settings) = 0;
};

}  // namespace network_services::certificate_revocation_checker
