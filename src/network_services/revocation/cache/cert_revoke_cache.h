// The revocation cache: OCSP answers in the key-value storage, CRLs in files, each with an index.
#pragma once

#include <oxu/runtime/host_services.h>

#include "network_services/revocation/cache/cert_revoke_facade_index.h"
#include "network_services/revocation/cache/request_times.h"
#include "openssl/module_ref.h"
#include "oxu/runtime/object/object.h"

namespace network_services::certificate_revocation_checker {

// Keeps OCSP answers and CRL files between checks and remembers when their sources were last
// asked. Each kind has an index, a bounded list in order of expiry whose items name the data: an
// OCSP item by its byte key, a CRL item by its file name. An index runs the store and delete
// actions it is given under its own lock, so that list and data change in step. The request times
// are held in memory, so a new object starts with none.
class CertRevokeCacheInKeyValueStorage
    : public ObjectBase,
      public Implements<ICertRevokeCache, ICertRevokeCacheSetup> {
 public:
  explicit CertRevokeCacheInKeyValueStorage(IServiceLocator* locator);
  ~CertRevokeCacheInKeyValueStorage();

  result_t Construct(const RevokeCacheSettings& settings) override;

  result_t FindCertificateStatus(oxu::byte_range_t key, ByteVector* response,
                                 StatusInfo* info) override;
  result_t StoreCertificateStatus(oxu::byte_range_t key, oxu::byte_range_t response,
                                  datetime_t valid_till, datetime_t creation_time,
                                  string_view_t etag, std::uint32_t max_age) override;
  result_t DeleteCertificateStatus(oxu::byte_range_t key) override;

  result_t FindCRLFile(string_view_t url, wstring_t* path, StatusInfo* info) override;
  result_t DeleteCRLFile(string_view_t url) override;
  result_t StoreCRLFile(string_view_t url, datetime_t next_update, datetime_t creation_time,
                        string_view_t etag, std::uint32_t max_age,
                        ICrlFileCommitter* file) override;
  // For UpdateIndex an empty max_age means that the stored value stays, while the start time is
  // replaced.
  result_t UpdateCRLStartTime(string_view_t url, datetime_t time,
                              optional_t<std::uint32_t> max_age) override;
  result_t GetTempCrlFolder(wstring_t* folder) override;

  result_t IsItPossibleToMakeCRLRequestTo(string_view_t url, datetime_t time) override;
  result_t UpdateCrlRequestInfo(string_view_t url, datetime_t time) override;
  result_t IsItPossibleToMakeOCSPRequestTo(string_view_t url, oxu::byte_range_t key,
                                           datetime_t time) override;
  result_t UpdateOcspRequestInfo(string_view_t url, oxu::byte_range_t key,
                                 datetime_t time) override;

 private:
  // What the cache can't do without, or the reason why no certificate will be checked.
  struct Services {
    Services(IServiceLocator* locator, ITracer* tracer);

    ObjectPtr<IAllocator> allocator;
    ObjectPtr<IEnvironment> environment;  // may be null
    ObjectPtr<IKeyValueStorage> storage;
    ObjectPtr<IBinarySerializer> serializer;
    wstring_t default_folder;
  };

  IndexServices index_services() const;
  CertRevokeFacadeIndex<CRLIndex> MakeCrlIndex() const;  // one that has not been read yet

  // Runs `operation` under the file lock, as the process, with the folders in place.
  template <class Operation>
  result_t WithCrlFolder(Operation operation);
  void PrepareTempCrlFolder();
  void CleanTempFolder(const wstring_t& folder);
  wstring_t TempFolder() const;
  // Has the shape of the index's DeleteAction. The index drops an item after its action has
  // succeeded, so a failure returned from such an action keeps the item listed.
  result_t DeleteCrlFileData(const CRLIndexItem& item);
  result_t DeleteStatusData(const OCSPIndexItem& item);

  const CryptoSslModuleRef ssl_module_;
  // Must stay above the indexes: members are built in this order and destroyed in reverse, and an
  // index holds plain pointers to the storage, the serializer and the allocator.
  const Services services_;
  CertRevokeFacadeIndex<OCSPIndex> ocsp_index_;
  CertRevokeFacadeIndex<CRLIndex> crl_index_;
  RequestTimes crl_requests_;
  RequestTimes ocsp_requests_;

  platform::CriticalSection file_section_;
  wstring_t crl_folder_;  // ends with a separator
  bool temp_folder_cleaned_ = false;
};

}  // namespace network_services::certificate_revocation_checker
