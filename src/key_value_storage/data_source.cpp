/*
 * Keeps a storage's name and flags until the storage is wanted. KeyValueDataSourceFactory puts
 * them into a KeyValueDataSource, whose CreateStorage asks the service locator for a storage
 * factory and lets that make the storage. No storage factory is looked up before then, so a
 * missing one shows only in CreateStorage.
 */
#include "key_value_storage/data_source.h"

#include "key_value_storage/checked_connection.h"

namespace data_storage {
namespace {

class KeyValueDataSource : public ObjectBase, public Implements<IKeyValueDataSource> {
 public:
  KeyValueDataSource(IServiceLocator* locator, const wstring_t& name, std::uint32_t flags)
      : ObjectBase(locator), name_(name), flags_(flags) {}

  result_t CreateStorage(IKeyValueStorage** out) override {
    Trace(tracer(), kTraceNotable) << kTag << "Creating storage for data source \"" << name_ << '"';
    return Guarded(tracer(), kTag, [&] {
      const bool in_memory = flags_ & IKeyValueDataSourceFactory::kInMemory;
      // In-memory wins over secured: with both flags set, the factory is the one under key 0 and
      // CreateInMemory is called.
      const bool secured = !in_memory && (flags_ & IKeyValueDataSourceFactory::kSecured);
      ObjectPtr<IKeyValueStorageFactory> factory;
      result_t result = GetInterface(GetServiceLocator(), factory,
                                     secured ? IKeyValueDataSourceFactory::kSecuredFactoryKey : 0);
      if (Succeeded(result)) {
        result = in_memory ? factory->CreateInMemory(name_, out) : factory->Create(name_, out);
      }
      // A failed lookup and a failed creation both arrive here, and the throw skips the success
      // line below.
      if (Failed(result)) ThrowCheckResultFailed(result);
      Trace(tracer(), kTraceInfo) << kTag << "Create storage succeeded for \"" << name_ << '"';
    });
  }

 private:
  const wstring_t name_;
  const std::uint32_t flags_;
};

}  // namespace

result_t KeyValueDataSourceFactory::CreateDataSource(const wstring_t& name, std::uint32_t flags,
                                                     IKeyValueDataSource** out) {
  Trace(tracer(), kTraceNotable) << kTag << "Creating data source \"" << name << '"';
  ObjectPtr<KeyValueDataSource> source;
  const result_t result =
      Object<KeyValueDataSource>::CreateInstance(GetServiceLocator(), source, name, flags);
  // On failure `out` is left as it was.
  if (Failed(result)) return result;
  *out = source.relinquish();
  Trace(tracer(), kTraceInfo) << kTag << "Create data source succeeded for \"" << name << '"';
  return sOk;
}

}  // namespace data_storage
