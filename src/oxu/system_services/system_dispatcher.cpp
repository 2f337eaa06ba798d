/*
 * Connects class ids with the factories of the system services, from thread pools and timers to
 * tracing and metadata. A request enters through SystemDispatcher, which adds the table to the
 * caller's arguments and passes them on to DispatchClass. Since the rows are constants, calls
 * share nothing here that could change.
 */
#include "oxu/system_services/system_dispatcher.h"

#include <oxu/scheduler.h>
#include <oxu/timer.h>

#include "oxu/descriptor/metainfo_registry.h"
#include "oxu/descriptor/static_metainfo_provider.h"
#include "oxu/heap/allocators_factory.h"
#include "oxu/memory_cache/memory_cache_manager_impl.h"
#include "oxu/named_lock/sync_objects_factory.h"
#include "oxu/registry/ps_factory_registry.h"
#include "oxu/scheduler/scheduler_facade.h"
#include "oxu/thread_pool/thread_manager.h"
#include "oxu/thread_pool/thread_pool1.h"
#include "oxu/thread_slot/thread_slot_factory.h"
#include "oxu/timer/timer_factory.h"
#include "oxu/trace_channel/console_channel.h"
#include "oxu/trace_channel/debug_output_channel.h"
#include "oxu/trace_channel/formatting_channel.h"
#include "oxu/trace_channel/memory_ring_channel.h"
#include "oxu/trace_channel/root_tracer.h"
#include "oxu/trace_channel/splitter_channel.h"
#include "oxu/trace_file/file_channel_ex.h"
#include "oxu/trace_file/file_channel_factory.h"
#include "oxu/trace_file/mapped_file_channel.h"
#include "oxu/trace_file/rotating_file_channel_factory.h"

namespace oxu {
namespace {

// Some rows have a named id and others a bare number. A number must stay equal to the one that
// callers ask for, and the compiler can't notice when it doesn't. The template arguments follow
// what a class is built from: ThreadSlotFactory, for one, takes a locator in its constructor and
// goes through kComponentFactory, while the file channel factories name IServiceLocator* for
// kFreeFactory themselves. The two timer ids lead to the same function.
constexpr ClassEntry kSystemServices[] = {
    {kThreadPool1Id, kComponentFactory<ThreadPool1>},
    {kMemoryCacheManagerId, kComponentFactory<MemoryCacheManagerImpl>},
    {kSharedPoolTimerId, GetTimerClassFactory},
    {kTimerId, GetTimerClassFactory},
    {kTracerId, kFreeFactory<RootTracer>},
    {0x45D26B24, kFreeFactory<ConsoleChannel>},
    {0x9EC3658A, kFreeFactory<SplitterChannel>},
    {0x50BCFEFB, kFreeFactory<FileChannelFactory<MappedFileChannel>, IServiceLocator*>},
    {0xB493890B, kFreeFactory<FileChannelFactory<FileChannelEx>, IServiceLocator*>},
    {0xC916B7E2, kFreeFactory<RotatingFileChannelFactory, IServiceLocator*>},
    {0x3D3C6B28, kFreeFactory<FormattingChannel>},
    {0xD175B2A3, kFreeFactory<MemoryRingChannel>},
    {0x9E242D65, kFreeFactory<DebugOutputChannel>},
    {kSyncObjectsFactoryId, kComponentFactory<SyncObjectsFactory>},
    {kAllocatorsFactoryId, kComponentFactory<AllocatorsFactory>},
    {kThreadSlotFactoryId, kComponentFactory<ThreadSlotFactory>},
    {kMetaInfoRegistryId, kComponentFactory<services::MetaInfoRegistryImpl>},
    {kPSFactoryRegistryId, kComponentFactory<services::PSFactoryRegistryImpl>},
    {kSchedulerId, kComponentFactory<scheduler::SchedulerFacade>},
    {kThreadManagerId, kComponentFactory<ThreadManager>},
    {0x525425F5, kComponentFactory<ScheduleMetaInfoProvider>},
    {0xE8A0F48B, kComponentFactory<ThreadMetaInfoProvider>},
    {0xCA52FE06, kComponentFactory<ValueMetaInfoProvider>},
};

}  // namespace

// `out` is not touched before DispatchClass gets it, so what it holds after a failure is up to
// that function.
result_t SystemDispatcher(IServiceLocator* locator, clsid_t id, IObjectFactory** out) {
  return DispatchClass(kSystemServices, locator, id, out);
}

}  // namespace oxu
