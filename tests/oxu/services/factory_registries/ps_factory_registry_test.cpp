/*
 * Checks the registry that finds a proxy and stub factory for an interface id. It looks among the
 * factories registered with it directly and then asks the registered providers in their order. Two
 * providers that serve the same id make that order visible, and clearing a provider's factory
 * shows that a lookup goes on to the next. The fixture's tracer shows which conflicts are
 * reported.
 */
#include "oxu/services/factory_registries/ps_factory_registry.h"

#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/test_services.h"

namespace oxu::services {
namespace {

using testing::ElementsAre;

// Creates nothing; the tests compare the addresses of such objects to see which factory was found.
class Factory : public Implements<IPSFactory> {
 public:
  result_t CreateProxy(iid_t, IObject*, std::uint64_t, void**) override { return eNotImplemented; }
  result_t CreateStub(iid_t, IObject*, void**) override { return eNotImplemented; }
};

// Serves one interface while it has a factory for it.
class Provider : public Implements<IPSFactoryRegistry> {
 public:
  explicit Provider(iid_t id) : id_(id) {}

  result_t RegisterFactory(iid_t, IPSFactory*) override { return eNotSupported; }
  result_t UnregisterFactory(iid_t) override { return eNotSupported; }
  result_t GetFactory(iid_t id, IPSFactory** out) override {
    // A test can clear the factory to make a provider fail for an id it still lists.
    if (id != id_ || !factory) return eNotFound;
    *out = ObjectPtr(factory).relinquish();
    return sOk;
  }
  result_t GetIds(vector_t<iid_t>* out) override {
    // Appends, so one vector can collect the ids of several sources.
    out->push_back(id_);
    return sOk;
  }

  ObjectPtr<Factory> factory = MakeObject<Factory>();

 private:
  const iid_t id_;
};

class PSFactoryRegistry : public testing::Test {
 protected:
  PSFactoryRegistry() {
    // Uses EXPECT because the ASSERT macros return from the function, which a constructor does not
    // allow.
    EXPECT_EQ(Object<PSFactoryRegistryImpl>::CreateInstance(host_.locator.get(), registry_), sOk);
  }

  // The reference is dropped on return, so the pointer is good for comparing, or while someone
  // else keeps the factory alive.
  IPSFactory* Get(iid_t id) {
    ObjectPtr<IPSFactory> found;
    const result_t result = registry_->GetFactory(id, found.Ref());
    // The code and the pointer have to agree: null comes with eNotFound and a factory with sOk.
    EXPECT_EQ(result, found ? sOk : eNotFound);
    return found.get();
  }

  TestServices host_;
  ObjectPtr<PSFactoryRegistryImpl> registry_;
  ObjectPtr<Provider> first_ = MakeObject<Provider>(0x05);
  ObjectPtr<Provider> second_ = MakeObject<Provider>(0x05);
};

TEST_F(PSFactoryRegistry, AnswersBothItsIds) {
  ObjectPtr<IPSFactoryProvider> provider;
  ObjectPtr<IPSFactoryRegistry> registry;
  EXPECT_EQ(QueryInterface(registry_.get(), provider), sOk);
  EXPECT_EQ(QueryInterface(registry_.get(), registry), sOk);
}

TEST_F(PSFactoryRegistry, ListsItsOwnFirst) {
  const auto factory = MakeObject<Factory>();
  EXPECT_EQ(registry_->RegisterFactory(0x20, factory.get()), sOk);
  EXPECT_EQ(registry_->RegisterFactory(0x10, factory.get()), sOk);
  // The second factory for an id is refused, and the first stays, as the next line shows.
  EXPECT_EQ(registry_->RegisterFactory(0x10, MakeObject<Factory>().get()), eFound);
  EXPECT_EQ(Get(0x10), factory.get());
  EXPECT_EQ(registry_->Register(first_.get()), sOk);
  vector_t<iid_t> ids;
  EXPECT_EQ(registry_->GetIds(&ids), sOk);
  // Its own ids come in ascending order, not in that of registration. The provider's id follows
  // although it is the smallest.
  EXPECT_THAT(ids, ElementsAre(0x10, 0x20, 0x05));

  EXPECT_EQ(registry_->UnregisterFactory(0x10), sOk);
  EXPECT_EQ(registry_->UnregisterFactory(0x10), eNotFound);
}

TEST_F(PSFactoryRegistry, AsksProvidersInTheirOrder) {
  EXPECT_EQ(registry_->Register(first_.get()), sOk);
  EXPECT_EQ(registry_->Register(second_.get()), sOk);
  // The second provider lists an id that the first already serves, which is traced. A provider
  // without such a conflict leaves no line.
  EXPECT_TRUE(host_.tracer->Contains("PSFactoryRegistryImpl::Register @0x"));
  EXPECT_EQ(Get(0x05), first_->factory.get());

  first_->factory = nullptr;  // now it fails where it answered before
  EXPECT_EQ(Get(0x05), second_->factory.get());
  EXPECT_EQ(registry_->Unregister(second_.get()), sOk);
  // The first provider is still registered but has nothing to give, so the lookup ends without a
  // result.
  EXPECT_EQ(Get(0x05), nullptr);
  first_->factory = MakeObject<Factory>();
  // The registry asks the provider again at each lookup, so the new factory is found without
  // another registration.
  EXPECT_EQ(Get(0x05), first_->factory.get());
}

TEST_F(PSFactoryRegistry, PrefersItsOwnAndWarns) {
  const auto factory = MakeObject<Factory>();
  registry_->Register(first_.get());
  EXPECT_EQ(registry_->RegisterFactory(0x05, factory.get()), sOk);
  // The registry's own factory wins although the provider was there before it.
  EXPECT_EQ(Get(0x05), factory.get());
  ASSERT_EQ(host_.tracer->lines().size(), 1u);
  EXPECT_EQ(host_.tracer->lines()[0].level, kTraceWarning);
  EXPECT_THAT(host_.tracer->lines()[0].text,
              testing::MatchesRegex("oxu::services::PSFactoryRegistryImpl::RegisterFactory "
                                    "@0x[0-9a-f]+ Factory id 5 has already registred"));
}

TEST_F(PSFactoryRegistry, ServesThreadsWhileProvidersComeAndGo) {
  registry_->Register(first_.get());
  std::thread readers[3];
  for (std::thread& reader : readers) {
    reader = std::thread([&] {
      // The first provider stays registered throughout, so a lookup must succeed at whatever
      // moment the second one is added or removed.
      for (int round = 0; round < 2000; ++round) EXPECT_NE(Get(0x05), nullptr);
    });
  }
  for (int round = 0; round < 500; ++round) {
    registry_->Register(second_.get());
    registry_->Unregister(second_.get());
  }
  for (std::thread& reader : readers) reader.join();
}

}  // namespace
}  // namespace oxu::services
