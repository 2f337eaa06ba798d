/*
 * Asks SystemDispatcher for the factory of each class id in a table and lets that factory make an
 * object with the listed interface. The root service locator is made first and given a persistent
 * storage, so that services which look up others find them. At the end the locator is shut down
 * and released, and the module's object count must be back at zero.
 */
#include "oxu/services/system_dispatcher/system_dispatcher.h"

#include <gtest/gtest.h>

#include <array>

#include <oxu/memory/allocators_factory.h>
#include <oxu/memory/memory_cache.h>
#include <oxu/runtime/value/metainfo.h>
#include <oxu/serialization/xml_storage.h>
#include <oxu/services/persistent_storage.h>
#include <oxu/services/registries.h>
#include <oxu/services/scheduler.h>
#include <oxu/threading/named_lock.h>
#include <oxu/threading/thread_slot.h>
#include <oxu/threading/timer.h>
#include <oxu/tracing/trace_channel.h>

#include <oxu/host/persistent_storage.h>
#include "oxu/services/root_locator/root_service_locator.h"

namespace oxu {
namespace {

TEST(SystemDispatcherTest, MakesEveryService) {
  struct Case {
    clsid_t id;
    iid_t interface;
  };
  constexpr Case kCases[] = {
      {CLSID_ThreadPool1, IThreadPool1::Id},
      {CLSID_MemoryCacheManager, IMemoryCacheManager::Id},
      {CLSID_SharedPoolTimer, ITimer::Id},
      {CLSID_Timer, ITimer::Id},
      {CLSID_Tracer, ITraceSinkHolder::Id},
      {0x45D26B24, ITraceChannel::Id},
      {0x9EC3658A, ITraceSplitter::Id},
      {0x50BCFEFB, IFileChannelFactory::Id},
      {0xB493890B, IFileChannelFactory::Id},
      {0xC916B7E2, IRotatingFileChannelFactory::Id},
      {0x3D3C6B28, IFormattingChannel::Id},
      {0xD175B2A3, ITraceChannel::Id},
      {0x9E242D65, ITraceChannel::Id},
      {CLSID_SyncObjectsFactory, INamedLockFactory::Id},
      {CLSID_AllocatorsFactory, IAllocatorsFactory::Id},
      {CLSID_ThreadSlotFactory, IThreadSlotFactory::Id},
      {CLSID_MetaInfoRegistry, IMetaInfoRegistry::Id},
      {CLSID_PSFactoryRegistry, IPSFactoryRegistry::Id},
      {CLSID_Scheduler, IScheduler::Id},
      {CLSID_ThreadManager, IThreadManager::Id},
      {0x525425F5, IMetaInfoCatalog::Id},
      {0xE8A0F48B, IMetaInfoCatalog::Id},
      {0xCA52FE06, IMetaInfoCatalog::Id},
  };
  ObjectPtr<IObjectFactory> factory;
  ObjectPtr<IServiceLocator> locator;
  ASSERT_EQ(GetRootServiceLocatorFactory(nullptr, CLSID_RootServiceLocator, factory.Ref()), sOk);
  ASSERT_EQ(factory->CreateInstance(nullptr, IServiceLocator::Id, locator.RefVoid()), sOk);

  wstring_t text;
  ObjectPtr<IStorage> root;
  ASSERT_EQ(GetInterfaceOrThrow<IXmlStorageFactory>(locator.get())
                ->CreateFromWideString(&text, false, root.Ref()),
            sOk);
  // Has to precede the loop: the scheduler in the table cannot be made without a persistent
  // storage.
  ASSERT_EQ(GetInterfaceOrThrow<IServiceTable>(locator.get())
                ->RegisterService(1, std::array{IPersistentStorage::Id},
                                  MakeObject<host::PersistentStorage>(std::move(root)).get()),
            sOk);

  for (const Case& service : kCases) {
    // Stops the test on failure, because the next step uses the factory. A failed creation below
    // is only noted, so the remaining services are still tried.
    ASSERT_EQ(SystemDispatcher(locator.get(), service.id, factory.Ref()), sOk)
        << std::hex << service.id;
    ObjectPtr<IObject> object;
    EXPECT_EQ(factory->CreateInstance(locator.get(), service.interface, object.RefVoid()), sOk)
        << std::hex << service.id;
  }
  // The root locator has its own entry point, used above. The factory of the last case is still
  // held here, and the refusal must clear it.
  EXPECT_EQ(SystemDispatcher(locator.get(), CLSID_RootServiceLocator, factory.Ref()),
            eNotImplemented);
  EXPECT_FALSE(factory);

  ObjectPtr<IShutdown> end;
  ASSERT_EQ(QueryInterface(locator.get(), end), sOk);
  // The services have to let go of one another before the last references are dropped, or the
  // count below could not reach zero.
  end->Shutdown();
  end.reset();
  locator.reset();
  EXPECT_EQ(ModuleObjectCounter.load(), 0);
}

}  // namespace
}  // namespace oxu
