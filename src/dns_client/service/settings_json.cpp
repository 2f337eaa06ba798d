#include "dns_client/service/settings_json.h"

#include <string>

#include <oxu/serialization/json_storage.h>
#include <oxu/serialization/storage_serializer.h>

#include "oxu/runtime/io/buffer_io.h"
#include "oxu/runtime/object/object.h"

namespace dns_client {

using namespace oxu;

namespace {

void Check(result_t result, const char* text, SourcePosition at = SourcePosition::Here()) {
  if (Failed(result)) ThrowCheckResultFailedWithMessage(result, text, at);
}

string_t FormatSerializeError(string_t message, IErrorDescription* errors) {
  ObjectPtr<IStorageErrorLocation> details;
  SerializationErrorLocation where;
  if (!errors || Failed(QueryInterface(errors, details)) || Failed(details->GetLocation(&where))) {
    return message;
  }
  message.append(", Object name: ").append(where.class_name);
  message.append(", Field name: ").append(where.field_name);
  if (where.index != -1) message.append(", Index: ").append(std::to_string(where.index));
  return message;
}

ObjectPtr<IStorage> CreateJsonStorage(IServiceLocator* locator, IIO* io,
                                      const JsonStorageSettings& options) {
  ObjectPtr<IJsonStorageFactory> factory;
  Check(GetInterface(locator, factory), "Failed to get oxu::IJsonStorageFactory");
  ObjectPtr<IStorage> storage;
  Check(factory->CreateJsonStorage(io, &options, storage.Ref()), "CreateJsonStorage");
  return storage;
}

void SerializeToStorage(IServiceLocator* locator, const AnyRecordPointer& record, IStorage* storage,
                        std::uint32_t flags) {
  ObjectPtr<IStorageSerializer2> serializer;
  Check(GetInterface(locator, serializer), "Failed to get oxu::IStorageSerializer2");
  ObjectPtr<IErrorDescription> errors;
  const result_t result = serializer->SerializeEx(record, storage, flags, errors.Ref());
  if (Failed(result)) Check(result, FormatSerializeError("Serialize", errors.get()).c_str());
  Check(storage->Flush(), "IStorage::Flush");
}

string_t SerializeToJson(IServiceLocator* locator, const AnyRecordPointer& record,
                         const JsonStorageSettings& options) {
  vector_t<std::uint8_t> bytes;
  const auto io = Object<BufferIO>::New();
  Check(io->Init(bytes), "CreateIOFromBuffer");
  SerializeToStorage(locator, record, CreateJsonStorage(locator, io.get(), options).get(),
                     options.skip_unique_id ? std::uint32_t{eStorageSkipUniqueId} : 0);
  return string_t(reinterpret_cast<const char*>(bytes.data()), bytes.size());
}

}  // namespace

string_t SettingsToJson(IServiceLocator* locator, const ConstructParameters& settings) {
  // A view has no form for records that are only read.
  const anyptr_view_t record(const_cast<ConstructParameters&>(settings));
  return SerializeToJson(locator, record, {.layout = -1, .indent = -1, .skip_unique_id = true});
}

}  // namespace dns_client
