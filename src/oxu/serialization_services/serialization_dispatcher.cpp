#include "oxu/serialization_services/serialization_dispatcher.h"

#include "oxu/binary_serializer/binary_serializer.h"
#include "oxu/json_storage/json_storage_factory.h"
#include "oxu/registry_storage/registry_storage_factory.h"
#include "oxu/storage_serializer/free_storage_adapter.h"
#include "oxu/storage_serializer/serializable_data_storage.h"
#include "oxu/storage_serializer/storage_serializer.h"
#include "oxu/type_programs/type_program_serializer.h"
#include "oxu/xml_storage/xml_storage_factory.h"

namespace oxu {
namespace {

constexpr ClassEntry kSerializationServices[] = {
    {kStorageSerializerId, kSerializerFactory<StorageSerializer>},
    {0x66053A85, kSerializerFactory<StorageSerializerFactory>},
    {0x7BBEDF0D, kSerializerFactory<BinarySerializer>},
    {kRegistryStorageFactoryId, kComponentFactory<RegistryStorageFactory>},
    {kSerializableDataStorageFactoryId, kComponentFactory<SerializableDataStorageFactory>},
    {kFreeStorageAdapterFactoryId, kComponentFactory<FreeStorageAdapterFactory>},
    {kXmlStorageFactoryId, kFreeFactory<XmlStorageFactory, IServiceLocator*>},
    {kXmlStorageFactory2Id, kFreeFactory<XmlStorageFactory2, IServiceLocator*>},
    {kJsonStorageFactoryId, kFreeFactory<JsonStorageFactory, IServiceLocator*>},
    {0x387255CD, kFreeFactory<TypeProgramSerializerFactory, IServiceLocator*>},
    {0x4F75655B, kFreeFactory<BinarySerializerFactory2, IServiceLocator*>},
    {0xA5FD79B7, kFreeFactory<BinarySerializerFactory, IServiceLocator*>},
};

}  // namespace

result_t SerializationDispatcher(IServiceLocator* locator, clsid_t id, IObjectFactory** out) {
  return DispatchClass(kSerializationServices, locator, id, out);
}

}  // namespace oxu
