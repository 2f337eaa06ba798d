// Makes storages of JSON documents; see <oxu/serialization/json_storage.h>.
#pragma once

#include <oxu/runtime/implements.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/tracer.h>
#include <oxu/serialization/json_storage.h>

namespace oxu {

class JsonStorageFactory : public Implements<IJsonStorageFactory, IJsonStorageFactory2> {
 public:
  // The locator, which may be null, is asked for a tracer.
  explicit JsonStorageFactory(IServiceLocator* locator);

  result_t CreateJsonStorage(IIO* stream, const JsonStorageSettings* settings,
                             IStorage** out) override;
  result_t OpenJsonStorage(IIO* stream, bool read_only, const JsonStorageSettings* settings,
                           IStorage** out) override;
  result_t CreateJsonStorage(IIO* stream, const JsonStorageSettings* settings, bool auto_flush,
                             IStorage** out) override;
  result_t OpenJsonStorage(IIO* stream, bool read_only, const JsonStorageSettings* settings,
                           bool auto_flush, IStorage** out) override;

 private:
  ObjectPtr<ITracer> tracer_;
};

}  // namespace oxu
