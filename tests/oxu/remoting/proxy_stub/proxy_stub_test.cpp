/*
 * Drives a table-based proxy and stub provider with fake creators that write their arguments into
 * the global last_call and hand back the raw memory they got. A test asks the provider, or a
 * factory taken from it, to create for an interface id or table index, then reads last_call to see
 * which entry ran and with which context. The memory of a successful creation has to go back
 * through FreeCreated before another creation overwrites last_call.memory. The last tests put the
 * same table behind a registry and try a provider with an empty table.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "oxu/remoting/proxy_stub/proxy_stub_table_provider.h"
#include "oxu/services/factory_registries/ps_factory_registry.h"
#include "support/test_services.h"

namespace oxu {
namespace {

using testing::ElementsAre;

// Has every interface that is only known by its id here.
class Anything : public Implements<IObject> {
 public:
  // The requested id is dropped and the base is asked for IObject, so the caller gets an IObject
  // pointer whatever it wanted. This holds only while nothing calls a method of the requested
  // interface.
  result_t QueryInterface(iid_t, void** out) override {
    return Implements::QueryInterface(IObject::Id, out);
  }
};

// The creators only note what they are given; real ones build an object in the memory.
struct Call {
  int entry = 0;
  std::uint64_t handle = 0;
  IObject* object = nullptr;
  MarshallingContext context;
  void* memory = nullptr;
} last_call;

// The number is a template argument so that each table row has its own function address, which
// tells rows with the same interface id apart.
template <int Entry>
result_t CreateProxy(void* memory, const MarshallingContext* context, const std::uint64_t* handle,
                     void** out) {
  // The context is copied, so a test can still read it when the caller's context was gone after
  // the call.
  last_call = {Entry, *handle, nullptr, *context, memory};
  *out = memory;
  return sOk;
}
template <int Entry>
result_t CreateStub(void* memory, const MarshallingContext* context, IObject* object, void** out) {
  last_call = {Entry, 0, object, *context, memory};
  *out = memory;
  return sOk;
}
// Leaves last_call and the output alone, so the block passed in is the provider's to release.
result_t FailToCreate(void*, const MarshallingContext*, const std::uint64_t*, void**) {
  return eMediaError;
}

// Two entries share an interface; the last one's proxy can't be made.
constexpr ProxyStubEntry kTable[] = {
    {&CreateProxy<1>, &CreateStub<1>, 56, 44, 0x10},
    {&CreateProxy<2>, &CreateStub<2>, 56, 44, 0x10},
    {&FailToCreate, &CreateStub<3>, 56, 44, 0x30},
};

class ProxyStubTest : public testing::Test {
 protected:
  ProxyStubTest() {
    EXPECT_EQ(
        Object<ProxyStubTableProvider>::CreateInstance(host_.locator.get(), provider_, kTable),
        sOk);
    context_.allocator = host_.allocator.get();
  }
  // last_call outlives the fixture and holds raw pointers into it, so it is cleared before the
  // next test.
  ~ProxyStubTest() { last_call = {}; }

  // Registers one object under all three ids, which works because Anything agrees to every query.
  void AddServices() {
    for (const iid_t id : {0x239FC1DBu, 0x7FC56A0Au, IMetaInfoProvider::Id}) {
      host_.locator->Set(id, 0, service_);
    }
  }
  ObjectPtr<IPSFactory> FactoryOf(iid_t id) {
    ObjectPtr<IPSFactory> factory;
    EXPECT_EQ(provider_->GetFactory(id, factory.Ref()), sOk);
    return factory;
  }
  // Call this only after a successful creation. A failed one leaves last_call.memory at an earlier
  // block, which would then be freed twice.
  void FreeCreated() { host_.allocator->Free(last_call.memory); }

  TestServices host_;
  ObjectPtr<ProxyStubTableProvider> provider_;
  ObjectPtr<Anything> service_ = MakeObject<Anything>();
  MarshallingContext context_;
  void* created_ = nullptr;
};

TEST_F(ProxyStubTest, TheFirstEntryOfAnInterfaceCounts) {
  EXPECT_EQ(provider_->CreateProxy(0x10, {&context_}, 0x1122334455667788, &created_), sOk);
  EXPECT_EQ(last_call.entry, 1);
  EXPECT_EQ(last_call.handle, 0x1122334455667788u);
  FreeCreated();
  EXPECT_EQ(provider_->CreateStub(0x10, {&context_}, service_.get(), &created_), sOk);
  EXPECT_EQ(last_call.object, service_.get());
  FreeCreated();
}

TEST_F(ProxyStubTest, ChecksTheContextFirst) {
  // No entry has 0x99, so eInvalidVersion here proves that the context is judged before the
  // lookup; with a good context the same id gives eNotFound.
  EXPECT_EQ(provider_->CreateProxy(0x99, {&context_, 1}, 0, &created_), eInvalidVersion);
  EXPECT_EQ(provider_->CreateProxy(0x99, {nullptr}, 0, &created_), eInvalidVersion);
  EXPECT_EQ(provider_->CreateStub(0x99, {&context_}, service_.get(), &created_), eNotFound);
}

TEST_F(ProxyStubTest, TakesTheMemoryBackWhenACreatorFails) {
  const std::int64_t before = host_.allocator->balance();
  EXPECT_EQ(provider_->CreateProxy(0x30, {&context_}, 0, &created_), eMediaError);
  EXPECT_EQ(host_.allocator->balance(), before);
  // From here the allocator refuses the very next request, so the creator of entry 1 is never
  // reached.
  host_.allocator->FailAfter(0);
  EXPECT_EQ(provider_->CreateProxy(0x10, {&context_}, 0, &created_), eOutOfMemory);
}

TEST_F(ProxyStubTest, EntryFactoriesKnowOneInterface) {
  const ObjectPtr<IPSFactory> factory = FactoryOf(0x30);
  // The table does serve 0x10, but this factory was handed out for 0x30 and refuses it.
  EXPECT_EQ(factory->CreateStub(0x10, service_.get(), &created_), eNoInterface);
  EXPECT_EQ(factory->CreateStub(0x30, nullptr, &created_), eInvalidArgument);
  EXPECT_EQ(factory->CreateProxy(0x30, nullptr, 0, &created_), eInvalidArgument);
  EXPECT_EQ(factory->CreateStub(0x30, service_.get(), &created_), eNoInterface);  // no services

  AddServices();
  EXPECT_EQ(factory->CreateStub(0x30, service_.get(), &created_), sOk);
  // The caller passed no context, so the factory filled this one from the host's services. A stub
  // is made without a channel, hence the null below.
  EXPECT_EQ(last_call.context.locator, host_.locator.get());
  EXPECT_EQ(last_call.context.tracer, host_.tracer.get());
  EXPECT_NE(last_call.context.binary_serializer, nullptr);
  EXPECT_EQ(last_call.context.channel, nullptr);
  FreeCreated();

  const ObjectPtr<IPSFactory> other = FactoryOf(0x10);
  EXPECT_EQ(other->CreateProxy(0x10, host_.allocator.get(), 7, &created_),
            eNoInterface);  // no marshaller
  // service_ answers for any interface, so it passes both as the channel and as the source of the
  // marshaller.
  EXPECT_EQ(other->CreateProxy(0x10, service_.get(), 7, &created_), sOk);
  EXPECT_EQ(last_call.context.channel, service_.get());
  EXPECT_NE(last_call.context.marshaller, nullptr);
  FreeCreated();

  ObjectPtr<IProxyStubCreator> creator;
  // The same factory also takes a ready-made context through this interface, with the same limit
  // to its own id.
  EXPECT_EQ(QueryInterface(other.get(), creator), sOk);
  EXPECT_EQ(creator->CreateProxy(0x30, {&context_}, 0, &created_), eNoInterface);
  EXPECT_EQ(creator->CreateProxy(0x10, {nullptr}, 0, &created_), eInvalidVersion);
}

TEST_F(ProxyStubTest, ListedFactoriesGoByIndex) {
  vector_t<ProxyStubFactoryItem> items;
  EXPECT_EQ(provider_->GetFactories(&items), sOk);
  ASSERT_EQ(items.size(), 3u);
  // The items share one factory object; the index is what selects the entry.
  EXPECT_EQ(items[0].factory, items[2].factory);
  EXPECT_EQ(items[2].index, 2u);
  EXPECT_EQ(items[2].id, 0x30u);

  IProxyStubCreator& factory = *items[1].factory;
  // The first argument is an index here, not an interface id. Index 1 reaches the second 0x10
  // entry, which a lookup by id passes over, and 3 is one past the end.
  EXPECT_EQ(factory.CreateStub(1, {&context_}, service_.get(), &created_), sOk);
  EXPECT_EQ(last_call.entry, 2);
  FreeCreated();
  EXPECT_EQ(factory.CreateStub(3, {&context_}, service_.get(), &created_), eNotFound);
}

TEST_F(ProxyStubTest, ARegistryTakesTheTableAsAProvider) {
  ObjectPtr<services::PSFactoryRegistryImpl> registry;
  ASSERT_EQ(Object<services::PSFactoryRegistryImpl>::CreateInstance(host_.locator.get(), registry),
            sOk);
  EXPECT_EQ(registry->Register(provider_.get()), sOk);
  vector_t<iid_t> ids;
  EXPECT_EQ(registry->GetIds(&ids), sOk);
  // The repeated id is listed twice, as in the table.
  EXPECT_THAT(ids, ElementsAre(0x10, 0x10, 0x30));
  ObjectPtr<IPSFactory> factory;
  EXPECT_EQ(registry->GetFactory(0x30, factory.Ref()), sOk);
  EXPECT_EQ(provider_->RegisterFactory(0x40, factory.get()), eNotSupported);
}

TEST_F(ProxyStubTest, AnEmptyTableServesNothing) {
  ObjectPtr<EmptyInterfaceFactory> empty;
  ASSERT_EQ(Object<EmptyInterfaceFactory>::CreateInstance(host_.locator.get(), empty), sOk);
  // Taken after the provider exists, so the later comparison shows that listing an empty table
  // leaves no factory object behind.
  const std::int32_t before = ModuleObjectCounter.load();
  // Starts with two items to show that the list is emptied, not just left without additions.
  vector_t<ProxyStubFactoryItem> items(2);
  EXPECT_EQ(empty->GetFactories(&items), sOk);
  EXPECT_TRUE(items.empty());
  EXPECT_EQ(ModuleObjectCounter.load(), before);
  ObjectPtr<IPSFactory> factory;
  EXPECT_EQ(empty->GetFactory(0x10, factory.Ref()), eNotFound);
  EXPECT_EQ(empty->CreateProxy(0x10, {&context_}, 0, &created_), eNotFound);
  EXPECT_EQ(empty->CreateProxy(0x10, {&context_, 1}, 0, &created_), eInvalidVersion);
}

}  // namespace
}  // namespace oxu
