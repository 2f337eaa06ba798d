// The serializers as hosts get them.
#include <gtest/gtest.h>

#include <oxu/host/module.h>
#include "support/sample_record.h"
#include "support/test_services.h"

#include <oxu/serialization/serialization.h>

namespace oxu {
namespace {

// Goes through the built library and its class ids instead of linking the classes, so it also
// covers what the module exports and when it may be unloaded.
TEST(SerializersOfTheModule, WorkForAHost) {
  // Declared first and therefore destroyed last: code of the library must stay loaded while
  // objects made by it exist.
  const host::Module module(OXU_MODULE_PATH);
  const TestServices services;
  services.locator->Set<IMetaInfoProvider>(MakeObject<sample::Types>());
  {
    ObjectPtr<IBinarySerializer> serializer;
    ASSERT_EQ(module.Create(services.locator.get(), CLSID_BinarySerializer, serializer), sOk);
    const sample::Part part{300, "abc"};
    std::uint8_t bytes[100];
    std::uint8_t* data = bytes;
    std::uint32_t size = sizeof(bytes);
    ASSERT_EQ(serializer->SerializeObjectToBuffer(&part, DescriptorOf<sample::Part>, nullptr, &data,
                                                  &size),
              sOk);
    anyptr_t restored;
    ASSERT_EQ(serializer->DeserializeFromBuffer({data, data + size}, &restored, nullptr, 0), sOk);
    EXPECT_EQ(restored.get<sample::Part>(), part);

    ObjectPtr<IBinarySerializerFactory> factory;
    ObjectPtr<IBinarySerializerFactory2> factory2;
    ObjectPtr<ITypeProgramSerializerFactory> type_programs;
    EXPECT_EQ(module.Create(services.locator.get(), CLSID_BinarySerializerFactory, factory), sOk);
    EXPECT_EQ(module.Create(services.locator.get(), CLSID_BinarySerializerFactory2, factory2), sOk);
    EXPECT_EQ(
        module.Create(services.locator.get(), CLSID_TypeProgramSerializerFactory, type_programs),
        sOk);
    // No transformator is needed. The new serializer replaces the one held so far.
    EXPECT_EQ(factory2->CreateBinarySerializerWithTransformator(nullptr, serializer.Ref()), sOk);
    EXPECT_FALSE(module.CanUnload());

    // Takes the tracer away. A serializer cannot do without one, so creating it now fails.
    services.locator->Set(ITracer::Id, 0, nullptr);
    EXPECT_EQ(module.Create(services.locator.get(), CLSID_BinarySerializer, serializer),
              eNoInterface);
  }
  // The scope above has released its objects, and the failed creation must not have left one
  // counted.
  EXPECT_TRUE(module.CanUnload());
}

}  // namespace
}  // namespace oxu
