/*
 * Loads the built module and uses its serialization classes as a host would, through class ids and
 * a service locator. One test asks the class factories for listed interfaces, one chains several
 * services to save and load a record, and one compares serializers with and without type
 * information. The fixture supplies the sample types through the locator. What a test takes from
 * the module has to be released before TearDown, which expects that the module can be unloaded.
 */
#include <gtest/gtest.h>

#include <oxu/serialization/free_storage_adapter.h>
#include <oxu/serialization/json_storage.h>
#include <oxu/serialization/registry_storage.h>
#include <oxu/serialization/serializable_data_storage.h>
#include <oxu/serialization/serialization.h>
#include <oxu/serialization/storage_serializer.h>
#include <oxu/serialization/xml_storage.h>

#include <oxu/host/module.h>
#include "../storage_calls.h"
#include "support/sample_record.h"
#include "support/test_services.h"

namespace oxu {
namespace {

class SerializationDispatcherTest : public testing::Test {
 protected:
  SerializationDispatcherTest() {
    services_.locator->Set<IMetaInfoProvider>(MakeObject<sample::Types>());
  }
  // Runs before the members are destroyed, so an object of the module still held by the locator
  // would be noticed here.
  void TearDown() override { EXPECT_TRUE(module_.CanUnload()); }

  template <class T>
  ObjectPtr<T> Create(clsid_t id) {
    ObjectPtr<T> object;
    EXPECT_EQ(module_.Create(services_.locator.get(), FactoryClass{id}, object), sOk);
    return object;
  }

  // Declared first, so the services outlive the module.
  const TestServices services_;
  const host::Module module_{OXU_MODULE_PATH};
};

TEST_F(SerializationDispatcherTest, MakesEveryClassWithItsInterfaces) {
  // Pairs of class and interface id. A class with several interfaces has a row for each one
  // tested: 0x7BBEDF0D has four.
  const struct {
    clsid_t id;
    iid_t interface;
  } kClasses[] = {{0x79131E29, 0x16FB48D6}, {0x79131E29, 0x7CC64BFF}, {0x66053A85, 0xE2F30FB9},
                  {0x7BBEDF0D, 0x239FC1DB}, {0x7BBEDF0D, 0x08C25A9C}, {0x7BBEDF0D, 0xDF1379A5},
                  {0x7BBEDF0D, 0x96A6CF3F}, {0x6DF6C1D8, 0x65507D11}, {0x6DF6C1D8, 0x0707FE14},
                  {0x6DF6C1D8, 0x7000CE82}, {0x3138F78D, 0x6E70FD8A}, {0x51EFB850, 0xCFD465F9},
                  {0x624D978F, 0x570372FA}, {0x6332D8FD, 0x47EAA67D}, {0x0D08A85C, 0x2D52630A},
                  {0x0D08A85C, 0xFA2D0570}, {0x387255CD, 0xBC8460F1}, {0x4F75655B, 0xCB835067},
                  {0xA5FD79B7, 0xED899BA4}};
  for (const auto& [id, interface] : kClasses) {
    SCOPED_TRACE(testing::Message() << std::hex << id << " " << interface);
    ObjectPtr<IObjectFactory> factory;
    ASSERT_EQ(module_.GetObjectFactory(services_.locator.get(), id, factory), sOk);
    ObjectPtr<IObject> object;
    EXPECT_EQ(factory->CreateInstance(services_.locator.get(), interface, object.RefVoid()), sOk);
    // An interface id that the class does not have must be refused, so the success above is no
    // blanket answer.
    EXPECT_EQ(factory->CreateInstance(services_.locator.get(), 0x12345678, object.RefVoid()),
              eNoInterface);
  }
}

TEST_F(SerializationDispatcherTest, ServicesWorkTogether) {
  const auto serializer = Create<IStorageSerializer>(CLSID_StorageSerializer);
  // Registered under its class id before the storages are made from the same locator. This
  // reference outlasts the test body unless it is taken out again.
  services_.locator->Set(serializer, CLSID_StorageSerializer);
  {
    // The XML storage is given the address of this text, so the text is declared first and
    // destroyed after the storages.
    wstring_t text;
    Storage root;
    Storage free_root;
    const auto xml = Create<IXmlStorageFactory>(CLSID_XmlStorageFactory);
    ASSERT_EQ(xml->CreateFromWideString(&text, false, root.Ref()), sOk);
    const auto adapters = Create<IFreeStorageAdapterFactory>(CLSID_FreeStorageAdapterFactory);
    ASSERT_EQ(adapters->CreateAdapter(root.get(), free_root.Ref()), sOk);
    ObjectPtr<ISerializableDataStorage> parts;
    const auto storages =
        Create<ISerializableDataStorageFactory>(CLSID_SerializableDataStorageFactory);
    ASSERT_EQ(storages->CreateSerializableDataStorage(free_root.get(), parts.Ref()), sOk);

    const sample::Part part{300, "abc"};
    ASSERT_EQ(parts->Save(u"first", anyptr_t(part)), sOk);
    anyptr_t restored;
    ASSERT_EQ(parts->Load(u"first", &restored), sOk);
    EXPECT_EQ(restored.get<sample::Part>(), part);
  }
  // Drops the locator's reference to the module's serializer, which would otherwise still be there
  // when TearDown asks about unloading. The inner block has released the storages by now.
  services_.locator->Set(IStorageSerializer::Id, CLSID_StorageSerializer, nullptr);
}

TEST_F(SerializationDispatcherTest, MakesSerializersWithTheirOwnTypes) {
  // Takes away the provider set by the fixture, so a serializer knows the sample types only if
  // they are passed to its factory.
  services_.locator->Set(IMetaInfoProvider::Id, 0, nullptr);
  const auto factory = Create<IStorageSerializerFactory>(0x66053A85);
  const auto types = MakeObject<sample::Types>();
  ObjectPtr<IStorageSerializer> plain;
  ObjectPtr<IStorageSerializer2> with_types;
  ASSERT_EQ(factory->CreateStorageSerializerWithTransformator(nullptr, plain.Ref()), sOk);
  ASSERT_EQ(factory->CreateStorageSerializer(types.get(), false, with_types.Ref()), sOk);

  Storage root;
  const auto registry = Create<IRegistryStorageFactory>(CLSID_RegistryStorageFactory);
  ASSERT_EQ(registry->OpenRegistryStorage("hkcu\\Part", root.Ref(), true), sOk);
  const anyptr_t part = sample::Part{300, "abc"};
  // This serializer was given no types and finds none in the locator, so it fails, while the next
  // one writes the same part.
  EXPECT_EQ(plain->Serialize(part, root.get()), eNotInitialized);
  EXPECT_EQ(with_types->SerializeEx(part, root.get(), 0, nullptr), sOk);
  EXPECT_EQ(Get<int>(root, "revision"), 300);
}

}  // namespace
}  // namespace oxu
