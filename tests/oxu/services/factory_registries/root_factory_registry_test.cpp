/*
 * Checks the registry that maps class ids to object factories: the first factory of a class stays,
 * zero ids and null pointers are refused, and a shutdown releases what is held. The factories
 * count themselves in an integer of the fixture, which shows whether the registry still keeps
 * them.
 */
#include "oxu/services/factory_registries/root_factory_registry.h"

#include <gtest/gtest.h>
#include <oxu/runtime/implements.h>

namespace oxu {
namespace {

class Factory : public Implements<IObjectFactory> {
 public:
  // The counter belongs to the caller and has to outlive the factory, whose destructor changes it
  // again.
  explicit Factory(int* living) : living_(living) { ++*living_; }
  ~Factory() { --*living_; }
  result_t CreateInstance(IServiceLocator*, iid_t, void**) override { return eNotImplemented; }

 private:
  int* living_;
};

class RootFactoryRegistryTest : public testing::Test {
 protected:
  RootFactoryRegistryTest() { EXPECT_EQ(registry_.Init(nullptr), sOk); }

  // Declared before the registry and so destroyed after it, because factories that the registry
  // still holds count down here when they go.
  int living_ = 0;
  RootFactoryRegistry registry_;
};

TEST_F(RootFactoryRegistryTest, KeepsTheFirstFactoryOfAClass) {
  const auto first = MakeObject<Factory>(&living_);
  EXPECT_EQ(registry_.Register(0x002849BC, first.get()), sOk);
  // The refused factory is a temporary, and the one registered first stays in place.
  EXPECT_EQ(registry_.Register(0x002849BC, MakeObject<Factory>(&living_).get()), eAlreadyExists);
  ObjectPtr<IObjectFactory> found;
  EXPECT_EQ(registry_.GetFactory(0x002849BC, found.Ref()), sOk);
  EXPECT_EQ(found.get(), first.get());

  EXPECT_EQ(registry_.Unregister(0x002849BC), sOk);
  EXPECT_EQ(registry_.Unregister(0x002849BC), eNotFound);
  EXPECT_EQ(registry_.GetFactory(0x002849BC, found.Ref()), eNotFound);
}

// Such arguments are answered with a result code, and no exception reaches the caller. Zero is not
// a valid class id.
TEST_F(RootFactoryRegistryTest, RefusesNullArguments) {
  ObjectPtr<IObjectFactory> found;
  EXPECT_EQ(registry_.Register(1, nullptr), eExceptionWithoutResult);
  EXPECT_EQ(registry_.Register(0, MakeObject<Factory>(&living_).get()), eExceptionWithoutResult);
  EXPECT_EQ(registry_.Unregister(0), eExceptionWithoutResult);
  EXPECT_EQ(registry_.GetFactory(0, found.Ref()), eExceptionWithoutResult);
  EXPECT_EQ(registry_.GetFactory(1, nullptr), eExceptionWithoutResult);
}

TEST_F(RootFactoryRegistryTest, LetsAllGoAtShutdownAndTakesNewOnes) {
  registry_.Register(1, MakeObject<Factory>(&living_).get());
  registry_.Register(2, MakeObject<Factory>(&living_).get());
  // The temporary pointers are gone by now, so a count of 2 means that the registry holds
  // references of its own.
  EXPECT_EQ(living_, 2);
  registry_.Shutdown();
  EXPECT_EQ(living_, 0);
  // Shutdown leaves the registry usable, and id 1 is free again.
  EXPECT_EQ(registry_.Register(1, MakeObject<Factory>(&living_).get()), sOk);
  EXPECT_EQ(living_, 1);
}

}  // namespace
}  // namespace oxu
