/*
 * Connects class ids with the factories of the serializers and storages. SerializationDispatcher
 * passes its constant table, the locator and the wanted id to DispatchClass, which does the lookup
 * and whose result is returned unchanged. Nothing here holds state that changes, so a new service
 * needs only its header and a row.
 */
#include "oxu/serialization/dispatcher/serialization_dispatcher.h"

#include "oxu/serialization/binary_serializer/binary_serializer.h"
#include "oxu/serialization/json_storage/json_storage_factory.h"
#include "oxu/serialization/registry_storage/registry_storage_factory.h"
#include "oxu/serialization/storage_serializer/free_storage_adapter.h"
#include "oxu/serialization/storage_serializer/serializable_data_storage.h"
#include "oxu/serialization/storage_serializer/storage_serializer.h"
#include "oxu/serialization/type_programs/type_program_serializer.h"
#include "oxu/serialization/xml_storage/xml_storage_factory.h"

namespace oxu {
namespace {

// Each id stands in one row only. Rows with kFreeFactory also name the constructor's argument
// type, which has to fit the class: BinarySerializerFactory, for one, is built from an
// IServiceLocator*. A changed constructor there means a changed row here.
constexpr ClassEntry kSerializationServices[] = {
    {CLSID_StorageSerializer, kProcessHeapFactory<StorageSerializer>},
    {CLSID_StorageSerializerFactory, kProcessHeapFactory<StorageSerializerFactory>},
    {CLSID_BinarySerializer, kProcessHeapFactory<BinarySerializer>},
    {CLSID_RegistryStorageFactory, kComponentFactory<RegistryStorageFactory>},
    {CLSID_SerializableDataStorageFactory, kComponentFactory<SerializableDataStorageFactory>},
    {CLSID_FreeStorageAdapterFactory, kComponentFactory<FreeStorageAdapterFactory>},
    {CLSID_XmlStorageFactory, kFreeFactory<XmlStorageFactory, IServiceLocator*>},
    {CLSID_XmlStorageFactory2, kFreeFactory<XmlStorageFactory2, IServiceLocator*>},
    {CLSID_JsonStorageFactory, kFreeFactory<JsonStorageFactory, IServiceLocator*>},
    {CLSID_TypeProgramSerializerFactory,
     kFreeFactory<TypeProgramSerializerFactory, IServiceLocator*>},
    {CLSID_BinarySerializerFactory2, kFreeFactory<BinarySerializerFactory2, IServiceLocator*>},
    {CLSID_BinarySerializerFactory, kFreeFactory<BinarySerializerFactory, IServiceLocator*>},
};

}  // namespace

result_t SerializationDispatcher(IServiceLocator* locator, clsid_t id, IObjectFactory** out) {
  return DispatchClass(kSerializationServices, locator, id, out);
}

}  // namespace oxu
