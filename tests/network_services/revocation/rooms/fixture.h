// A cache over a storage in memory and a folder of the test's own.
#pragma once

#include <map>

#include <gtest/gtest.h>

#include "network_services/revocation/cache/cert_revoke_cache.h"
#include "oxu/serialization/binary_serializer/binary_serializer.h"
#include "oxu/services/metainfo/static_metainfo_provider.h"
#include "support/revocation/status_answers.h"
#include "support/temporary_folder.h"
#include "support/test_services.h"

namespace network_services::certificate_revocation_checker {

using namespace std::chrono_literals;

class MapStorage : public Implements<IKeyValueStorage> {
 public:
  result_t GetValue(oxu::byte_range_t key, ByteVector* value) override {
    const auto found = values.find({key.begin(), key.end()});
    if (found == values.end()) return eNotFound;
    *value = ByteVector(found->second.begin(), found->second.end());
    return sOk;
  }
  result_t SetValue(oxu::byte_range_t key, oxu::byte_range_t value) override {
    if (key == BytesOf(unwritable)) return eOutOfSpace;
    values[{key.begin(), key.end()}].assign(value.begin(), value.end());
    ++writes;
    return sOk;
  }
  result_t DeleteValue(oxu::byte_range_t key) override {
    return values.erase({key.begin(), key.end()}) ? sOk : eNotFound;
  }

  std::map<std::string, std::string> values;
  std::string unwritable;  // a key
  int writes = 0;
};

class CacheFixture : public testing::Test {
 protected:
  CacheFixture() {
    services_.locator->Set(
        ObjectPtr<IMetaInfoProvider>(MakeObject<ValueMetaInfoProvider>(locator())));
    services_.locator->Set(ObjectPtr<IBinarySerializer>(MakeObject<BinarySerializer>(locator())));
    services_.locator->Set(ObjectPtr<IKeyValueStorage>(storage_));
    services_.environment->Set(u"Data", folder_.path().u16string());
    Reopen();
  }
  ~CacheFixture() override { services_.locator->Set(ObjectPtr<IBinarySerializer>()); }

  IServiceLocator* locator() const { return services_.locator.get(); }
  ITracer* tracer() const { return services_.tracer.get(); }

  void Reopen() { cache_ = MakeObject<CertRevokeCacheInKeyValueStorage>(locator()); }

  std::size_t CountFiles(const char* folder) const {
    return std::ranges::count_if(std::filesystem::directory_iterator(folder_.path() / folder),
                                 [](const auto& entry) { return entry.is_regular_file(); });
  }

  const CryptoSslModuleRef ssl_module_;
  const TemporaryFolder folder_;
  TestServices services_;
  const ObjectPtr<MapStorage> storage_ = MakeObject<MapStorage>();
  ObjectPtr<CertRevokeCacheInKeyValueStorage> cache_;
};

}  // namespace network_services::certificate_revocation_checker
