/*
 * Checks that both ways into the module, by factory and by direct creation, refuse unknown class
 * ids, each with its own error code.
 */
#include <gtest/gtest.h>

#include <oxu/host/module.h>
#include "support/test_services.h"

namespace oxu {
namespace {

class ExportsTest : public testing::Test {
 protected:
  // The pointers local to a test are gone by now, so an object still counted has leaked.
  void TearDown() override { EXPECT_TRUE(module_.CanUnload()); }

  TestServices services_;
  host::Module module_{OXU_MODULE_PATH};
};

TEST_F(ExportsTest, UnknownClassesAreRefused) {
  for (const clsid_t id : {0u, 0x12345678u, 0xBAD1BAD1u}) {
    ObjectPtr<IObjectFactory> factory;
    EXPECT_EQ(module_.GetObjectFactory(services_.locator.get(), id, factory), eNotImplemented);
    EXPECT_FALSE(factory);

    ConstructionContext context;
    context.locator = services_.locator.get();
    ObjectPtr<IObject> object;
    EXPECT_EQ(module_.CreateObject(id, context, object), eClassNotFound);
  }
}

}  // namespace
}  // namespace oxu
