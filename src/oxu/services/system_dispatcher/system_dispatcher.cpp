/*
 * Maps the ids of the system services to the factories that make them. SystemDispatcher gives the
 * whole table, along with its own arguments, to DispatchClass and leaves the lookup to it. The
 * table is constant and no state is kept here between calls. A new service needs a row in the
 * table and the header that declares its class.
 */
#include "oxu/services/system_dispatcher/system_dispatcher.h"

#include <oxu/services/scheduler.h>
#include <oxu/threading/timer.h>

#include "oxu/memory/heap/allocators_factory.h"
#include "oxu/memory/memory_cache/memory_cache_manager_impl.h"
#include "oxu/services/factory_registries/ps_factory_registry.h"
#include "oxu/services/metainfo/metainfo_registry.h"
#include "oxu/services/metainfo/static_metainfo_provider.h"
#include "oxu/services/scheduler/scheduler_facade.h"
#include "oxu/threading/named_lock/sync_objects_factory.h"
#include "oxu/threading/thread_pool/thread_manager.h"
#include "oxu/threading/thread_pool/thread_pool1.h"
#include "oxu/threading/thread_slot/thread_slot_factory.h"
#include "oxu/threading/timer/timer_factory.h"
#include "oxu/tracing/trace_channel/console_channel.h"
#include "oxu/tracing/trace_channel/debug_output_channel.h"
#include "oxu/tracing/trace_channel/formatting_channel.h"
#include "oxu/tracing/trace_channel/memory_ring_channel.h"
#include "oxu/tracing/trace_channel/root_tracer.h"
#include "oxu/tracing/trace_channel/splitter_channel.h"
#include "oxu/tracing/trace_file/file_channel_ex.h"
#include "oxu/tracing/trace_file/file_channel_factory.h"
#include "oxu/tracing/trace_file/mapped_file_channel.h"
#include "oxu/tracing/trace_file/rotating_file_channel_factory.h"

namespace oxu {
namespace {

// The tracer, the trace channels and the factories of file channels go through kFreeFactory, the
// other classes through kComponentFactory. Both timer ids share GetTimerClassFactory, so a change
// to that function reaches both. FileChannelFactory also stands in two rows, which differ only in
// id and channel type: swapping the types would still compile, but callers would get the other
// kind of file channel. Being constexpr, the table is ready before the constructor of any static
// object runs.
constexpr ClassEntry kSystemServices[] = {
    {CLSID_ThreadPool1, kComponentFactory<ThreadPool1>},
    {CLSID_MemoryCacheManager, kComponentFactory<MemoryCacheManagerImpl>},
    {CLSID_SharedPoolTimer, GetTimerClassFactory},
    {CLSID_Timer, GetTimerClassFactory},
    {CLSID_Tracer, kFreeFactory<RootTracer>},
    {CLSID_ConsoleChannel, kFreeFactory<ConsoleChannel>},
    {CLSID_SplitterChannel, kFreeFactory<SplitterChannel>},
    {CLSID_MappedFileChannelFactory,
     kFreeFactory<FileChannelFactory<MappedFileChannel>, IServiceLocator*>},
    {CLSID_QueuedFileChannelFactory,
     kFreeFactory<FileChannelFactory<FileChannelEx>, IServiceLocator*>},
    {CLSID_RotatingFileChannelFactory, kFreeFactory<RotatingFileChannelFactory, IServiceLocator*>},
    {CLSID_FormattingChannel, kFreeFactory<FormattingChannel>},
    {CLSID_MemoryRingChannel, kFreeFactory<MemoryRingChannel>},
    {CLSID_DebugOutputChannel, kFreeFactory<DebugOutputChannel>},
    {CLSID_SyncObjectsFactory, kComponentFactory<SyncObjectsFactory>},
    {CLSID_AllocatorsFactory, kComponentFactory<AllocatorsFactory>},
    {CLSID_ThreadSlotFactory, kComponentFactory<ThreadSlotFactory>},
    {CLSID_MetaInfoRegistry, kComponentFactory<services::MetaInfoRegistryImpl>},
    {CLSID_PSFactoryRegistry, kComponentFactory<services::PSFactoryRegistryImpl>},
    {CLSID_Scheduler, kComponentFactory<scheduler::SchedulerFacade>},
    {CLSID_ThreadManager, kComponentFactory<ThreadManager>},
    {CLSID_ScheduleMetaInfoProvider, kComponentFactory<ScheduleMetaInfoProvider>},
    {CLSID_ThreadMetaInfoProvider, kComponentFactory<ThreadMetaInfoProvider>},
    {CLSID_ValueMetaInfoProvider, kComponentFactory<ValueMetaInfoProvider>},
};

}  // namespace

// The result is that of DispatchClass, also for an id that has no row in the table.
result_t SystemDispatcher(IServiceLocator* locator, clsid_t id, IObjectFactory** out) {
  return DispatchClass(kSystemServices, locator, id, out);
}

}  // namespace oxu
