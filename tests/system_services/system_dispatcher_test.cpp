#include "oxu/system_services/system_dispatcher.h"

#include <gtest/gtest.h>

#include <array>

#include <oxu/allocators_factory.h>
#include <oxu/memory_cache.h>
#include <oxu/metainfo.h>
#include <oxu/named_lock.h>
#include <oxu/persistent_storage.h>
#include <oxu/registries.h>
#include <oxu/scheduler.h>
#include <oxu/thread_slot.h>
#include <oxu/timer.h>
#include <oxu/trace_channel.h>
#include <oxu/xml_storage.h>

#include "host/persistent_storage.h"
#include "oxu/root_locator/root_service_locator.h"

namespace oxu {
namespace {

TEST(SystemDispatcherTest, MakesEveryService) {
  struct Case {
    clsid_t id;
    iid_t interface;
  };
  constexpr Case kCases[] = {
      {kThreadPool1Id, IThreadPool1::Id},
      {kMemoryCacheManagerId, IMemoryCacheManager::Id},
      {kSharedPoolTimerId, ITimer::Id},
      {kTimerId, ITimer::Id},
      {kTracerId, ITraceSinkHolder::Id},
      {0x45D26B24, ITraceChannel::Id},
      {0x9EC3658A, ITraceSplitter::Id},
      {0x50BCFEFB, IFileChannelFactory::Id},
      {0xB493890B, IFileChannelFactory::Id},
      {0xC916B7E2, IRotatingFileChannelFactory::Id},
      {0x3D3C6B28, IFormattingChannel::Id},
      {0xD175B2A3, ITraceChannel::Id},
      {0x9E242D65, ITraceChannel::Id},
      {kSyncObjectsFactoryId, INamedLockFactory::Id},
      {kAllocatorsFactoryId, IAllocatorsFactory::Id},
      {kThreadSlotFactoryId, IThreadSlotFactory::Id},
      {kMetaInfoRegistryId, IMetaInfoRegistry::Id},
      {kPSFactoryRegistryId, IPSFactoryRegistry::Id},
      {kSchedulerId, IScheduler::Id},
      {kThreadManagerId, IThreadManager::Id},
      {0x525425F5, IMetaInfoCatalog::Id},
      {0xE8A0F48B, IMetaInfoCatalog::Id},
      {0xCA52FE06, IMetaInfoCatalog::Id},
  };
  ObjectPtr<IObjectFactory> factory;
  ObjectPtr<IServiceLocator> locator;
  ASSERT_EQ(GetRootServiceLocatorFactory(nullptr, kRootServiceLocatorId, factory.Ref()), sOk);
  ASSERT_EQ(factory->CreateInstance(nullptr, IServiceLocator::Id, locator.RefVoid()), sOk);

  wstring_t text;
  ObjectPtr<IStorage> root;
  ASSERT_EQ(GetInterfaceOrThrow<IXmlStorageFactory>(locator.get())
                ->CreateFromWideString(&text, false, root.Ref()),
            sOk);
  ASSERT_EQ(GetInterfaceOrThrow<IServiceTable>(locator.get())
                ->RegisterService(1, std::array{IPersistentStorage::Id},
                                  MakeObject<host::PersistentStorage>(std::move(root)).get()),
            sOk);

  for (const Case& service : kCases) {
    ASSERT_EQ(SystemDispatcher(locator.get(), service.id, factory.Ref()), sOk)
        << std::hex << service.id;
    ObjectPtr<IObject> object;
    EXPECT_EQ(factory->CreateInstance(locator.get(), service.interface, object.RefVoid()), sOk)
        << std::hex << service.id;
  }
  EXPECT_EQ(SystemDispatcher(locator.get(), kRootServiceLocatorId, factory.Ref()), eNotImplemented);
  EXPECT_FALSE(factory);

  ObjectPtr<IShutdown> end;
  ASSERT_EQ(QueryInterface(locator.get(), end), sOk);
  end->Shutdown();
  end.reset();
  locator.reset();
  EXPECT_EQ(ModuleObjectCounter.load(), 0);
}

}  // namespace
}  // namespace oxu
