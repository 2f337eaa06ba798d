// The serializers as hosts get them.
#include <gtest/gtest.h>

#include "host/module.h"
#include "host/service_locator.h"
#include "sample_record.h"

#include <oxu/serialization.h>

namespace oxu {
namespace {

// The block holds what the host was given, so that it is all released before the last check asks
// whether the module can go.
TEST(SerializersOfTheModule, WorkForAHost) {
  const host::Module module(OXU_MODULE_PATH);
  const host::Services services;
  services.locator->Set<IMetaInfoProvider>(MakeObject<sample::Types>());
  {
    ObjectPtr<IBinarySerializer> serializer;
    ASSERT_EQ(module.Create(services.locator.get(), 0x7BBEDF0D, serializer), sOk);
    const sample::Part part{300, "abc"};
    std::uint8_t bytes[100];
    std::uint8_t* data = bytes;
    std::uint32_t size = sizeof(bytes);
    // size goes in as the capacity, 100, and afterwards bounds the bytes that are read back.
    ASSERT_EQ(serializer->SerializeObjectToBuffer(&part, DescriptorOf<sample::Part>, nullptr, &data,
                                                  &size),
              sOk);
    anyptr_t restored;
    ASSERT_EQ(serializer->DeserializeFromBuffer({data, data + size}, &restored, nullptr, 0), sOk);
    EXPECT_EQ(restored.get<sample::Part>(), part);

    ObjectPtr<IBinarySerializerFactory> factory;
    ObjectPtr<IBinarySerializerFactory2> factory2;
    ObjectPtr<ITypeProgramSerializerFactory> type_programs;
    EXPECT_EQ(module.Create(services.locator.get(), 0xA5FD79B7, factory), sOk);
    EXPECT_EQ(module.Create(services.locator.get(), 0x4F75655B, factory2), sOk);
    EXPECT_EQ(module.Create(services.locator.get(), 0x387255CD, type_programs), sOk);
    EXPECT_EQ(factory2->CreateBinarySerializerWithTransformator(nullptr, serializer.Ref()), sOk);
    // The serializer and the factories are still held here, so the module has to refuse.
    EXPECT_FALSE(module.CanUnload());

    // Without a tracer in the locator, the creation that succeeded above has to fail with
    // eNoInterface.
    services.locator->Set(ITracer::Id, 0, nullptr);
    EXPECT_EQ(module.Create(services.locator.get(), 0x7BBEDF0D, serializer), eNoInterface);
  }
  // The failed creation must leave no reference behind either, or this would stay false.
  EXPECT_TRUE(module.CanUnload());
}

}  // namespace
}  // namespace oxu
