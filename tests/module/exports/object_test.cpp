/*
 * Tests the object runtime with a small class, Greeter, that answers for two unrelated interfaces
 * and one inherited by the first. Objects are made directly or through a factory from a class
 * table, with allocator and tracer taken from the locator. After each ObjectTest case the fixture
 * checks that the global object count and the allocator's balance are back at zero.
 */
#include "oxu/runtime/object/object.h"

#include <gtest/gtest.h>

#include "oxu/runtime/object/factory.h"
#include "support/test_services.h"

namespace oxu {
namespace {

struct IGreeter : Interface<0x10> {
  virtual int Greet() = 0;
};
// Greeter lists this interface but not IGreeter, so a query for IGreeter has to be answered
// through the base named here.
struct IGreeter2 : Interface<0x20, IGreeter> {
  virtual int GreetTwice() = 0;
};
struct ISleeper : Interface<0x30> {
  virtual int Sleep() = 0;
};

class Greeter : public ObjectBase, public Implements<IGreeter2, ISleeper> {
 public:
  // CreateInstance passes its extra arguments on to this constructor, which lets a test choose the
  // error that is thrown.
  explicit Greeter(IServiceLocator* locator, result_t failure = sOk) : ObjectBase(locator) {
    if (Failed(failure)) ThrowIfFailed(failure);
  }
  int Greet() override { return 1; }
  int GreetTwice() override { return 2; }
  int Sleep() override { return 3; }
};

class ObjectTest : public testing::Test {
 protected:
  // Runs after the test body has dropped its pointers. The counter is shared by the whole program,
  // so a leak would also upset later tests.
  void TearDown() override {
    EXPECT_EQ(ModuleObjectCounter.load(), 0);
    EXPECT_EQ(services_.allocator->balance(), 0);
  }

  TestServices services_;
};

TEST_F(ObjectTest, AnswersEveryInterfaceOfItsListAndWhatTheyContinue) {
  ObjectPtr<Greeter> greeter;
  ASSERT_EQ(Object<Greeter>::CreateInstance(services_.locator.get(), greeter), sOk);
  EXPECT_EQ(ModuleObjectCounter.load(), 1);

  ObjectPtr<IGreeter> first;
  ObjectPtr<IGreeter2> second;
  ObjectPtr<ISleeper> sleeper;
  ASSERT_EQ(QueryInterface(greeter.get(), first), sOk);
  ASSERT_EQ(QueryInterface(first.get(), sleeper), sOk);
  ASSERT_EQ(QueryInterface(sleeper.get(), second), sOk);
  EXPECT_EQ(first->Greet(), 1);
  EXPECT_EQ(second->GreetTwice(), 2);
  EXPECT_EQ(sleeper->Sleep(), 3);

  ObjectPtr<IObject> object;
  ASSERT_EQ(QueryInterface(sleeper.get(), object), sOk);
  EXPECT_EQ(object.get(), static_cast<IObject*>(first.get())) << "one identity for all interfaces";

  // The preset value shows that a refused query leaves the caller's pointer alone. The factory
  // differs: it sets the pointer to null.
  void* out = this;
  EXPECT_EQ(sleeper->QueryInterface(0x40, &out), eNoInterface);
  EXPECT_EQ(out, this);
}

TEST_F(ObjectTest, FailedConstructionIsTracedAndLeavesNothingBehind) {
  ObjectPtr<Greeter> greeter;
  EXPECT_EQ(Object<Greeter>::CreateInstance(services_.locator.get(), greeter, eNotReady),
            eNotReady);
  EXPECT_FALSE(greeter);
  EXPECT_TRUE(services_.tracer->Contains("Exception during object construction: "));
  EXPECT_TRUE(services_.tracer->Contains("Not ready"));

  // The object's memory comes from the allocator in the locator, so its failure must come back as
  // a result code and not as an exception.
  services_.allocator->FailAfter(0);
  EXPECT_EQ(Object<Greeter>::CreateInstance(services_.locator.get(), greeter), eOutOfMemory);
  services_.allocator->FailAfter(-1);
}

TEST_F(ObjectTest, NeedsAllocatorAndTracer) {
  ObjectPtr<Greeter> greeter;
  // The tracer goes first, while the allocator is still there, to show that its absence alone is
  // enough to refuse.
  services_.locator->Set(ITracer::Id, 0, nullptr);
  EXPECT_EQ(Object<Greeter>::CreateInstance(services_.locator.get(), greeter), eNoInterface);
  services_.locator->Set(IAllocator::Id, 0, nullptr);
  EXPECT_EQ(Object<Greeter>::CreateInstance(services_.locator.get(), greeter), eNoInterface);
}

TEST_F(ObjectTest, FactoryMakesObjectsAndAnswersForItself) {
  const ClassEntry classes[] = {{0x100, kComponentFactory<Greeter>}};
  ObjectPtr<IObjectFactory> factory;
  EXPECT_EQ(DispatchClass(classes, services_.locator.get(), 0x101, factory.Ref()), eNotImplemented);
  EXPECT_FALSE(factory);
  ASSERT_EQ(DispatchClass(classes, services_.locator.get(), 0x100, factory.Ref()), sOk);
  // The factory itself is counted. After its release below, the count of 1 belongs to the sleeper,
  // which must not depend on the factory.
  EXPECT_EQ(ModuleObjectCounter.load(), 1);

  void* out = this;
  EXPECT_EQ(factory->QueryInterface(IGreeter::Id, &out), eNoInterface);
  EXPECT_EQ(out, nullptr);

  ObjectPtr<ISleeper> sleeper;
  ASSERT_EQ(factory->CreateInstance(services_.locator.get(), ISleeper::Id, sleeper.RefVoid()), sOk);
  factory.reset();
  EXPECT_EQ(sleeper->Sleep(), 3);
  EXPECT_EQ(ModuleObjectCounter.load(), 1);
}

TEST(ObjectPtrTest, AssigningItselfKeepsTheObject) {
  TestServices services;
  auto& allocator = services.allocator;
  // Releasing the old object before taking the new reference could destroy it here. Two references
  // exist, so AddRef must give 3; a lost one would give 2.
  allocator = *&allocator;
  EXPECT_EQ(allocator->AddRef(), 3u);
  EXPECT_EQ(allocator->Release(), 2u);
}

}  // namespace
}  // namespace oxu
