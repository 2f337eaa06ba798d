#include "oxu/services/root_locator/root_service_locator.h"

#include <array>
#include <utility>

#include <oxu/memory/allocators_factory.h>
#include <oxu/runtime/value/metainfo.h>
#include <oxu/serialization/registry_storage.h>
#include <oxu/serialization/serialization.h>
#include <oxu/serialization/storage_serializer.h>
#include <oxu/serialization/xml_storage.h>
#include <oxu/threading/named_lock.h>
#include <oxu/threading/thread_pool.h>
#include <oxu/threading/timer.h>
#include <oxu/tracing/trace_channel.h>

#include "oxu/memory/heap/process_heap.h"
#include "oxu/runtime/sync/teardown.h"
#include "oxu/runtime/trace/trace_stream.h"
#include "oxu/serialization/dispatcher/serialization_dispatcher.h"
#include "oxu/services/system_dispatcher/system_dispatcher.h"
#include "oxu/threading/timer/timer.h"
#include "oxu/tracing/trace_channel/root_tracer.h"

namespace oxu {

struct RootServiceLocator::BuiltInService {
  Dispatcher dispatcher;
  iid_t interface;
  clsid_t id;
  const char* title;
};

constexpr RootServiceLocator::BuiltInService RootServiceLocator::kBuiltInServices[] = {
    {SerializationDispatcher, IBinarySerializer::Id, CLSID_BinarySerializer,
     "OXU Binary Serializer"},
    {SerializationDispatcher, IStorageSerializer::Id, CLSID_StorageSerializer,
     "OXU Storage Serializer"},
    {SerializationDispatcher, IXmlStorageFactory::Id, CLSID_XmlStorageFactory,
     "OXU XML Storage Factory"},
    {SerializationDispatcher, IXmlStorageFactory2::Id, CLSID_XmlStorageFactory2,
     "OXU XML Storage Factory 2"},
    {SerializationDispatcher, IRegistryStorageFactory::Id, CLSID_RegistryStorageFactory,
     "OXU Registry Storage Factory"},
    {SystemDispatcher, IThreadPool1::Id, CLSID_ThreadPool1, "OXU ThreadPool1"},
    {SystemDispatcher, INamedLockFactory::Id, CLSID_SyncObjectsFactory, "OXU Sync objects Factory"},
    {SystemDispatcher, IAllocatorsFactory::Id, CLSID_AllocatorsFactory, "OXU Allocators Factory"},
};

constexpr RootServiceLocator::BuiltInService RootServiceLocator::kTimer = {
    SystemDispatcher, ITimer::Id, CLSID_Timer, "OXU Timer"};

// The timer's pool looks for a telemetry client, and a provider that makes one just then may look
// for the timer, on the same thread: it must not get into a circle.
class RootServiceLocator::TimerAttempt {
 public:
  explicit TimerAttempt(const RootServiceLocator* locator)
      : locator_(locator), outer_(std::exchange(innermost_, this)) {}
  TimerAttempt(const TimerAttempt&) = delete;
  TimerAttempt& operator=(const TimerAttempt&) = delete;
  ~TimerAttempt() { innermost_ = outer_; }

  static bool IsUnderWay(const RootServiceLocator* locator) {
    const TimerAttempt* attempt = innermost_;
    while (attempt && attempt->locator_ != locator) attempt = attempt->outer_;
    return attempt != nullptr;
  }

 private:
  static constinit thread_local const TimerAttempt* innermost_;

  const RootServiceLocator* const locator_;
  const TimerAttempt* const outer_;
};

constinit thread_local const RootServiceLocator::TimerAttempt*
    RootServiceLocator::TimerAttempt::innermost_ = nullptr;

result_t RootServiceLocator::Init() {
  return Guarded([&] {
    FindAllocatorAndTracer();
    CreateCoreService(CLSID_MetaInfoRegistry, {IMetaInfoProvider::Id, IMetaInfoRegistry::Id});
    ThrowIfFailed(factories_.Init(this));
    CreateCoreService(CLSID_PSFactoryRegistry,
                      {IPSFactoryRegistry::Id, IPSFactoryProviderRegistry::Id});
    StartBuiltInServices();
  });
}

void RootServiceLocator::FindAllocatorAndTracer() {
  ObjectPtr<ITracer> tracer;
  if (parent_) {
    allocator_ = GetInterfaceOrThrow<IAllocator>(parent_.get());
    tracer = GetInterfaceOrThrow<ITracer>(parent_.get());
  } else {
    allocator_ = Object<ProcessHeap>::New();
    tracer = Object<RootTracer>::New();
  }
  constexpr std::array kInterfaces{ITracer::Id};
  ThrowIfFailed(core_services_.RegisterService(CLSID_Tracer, kInterfaces, tracer.get()));
}

ObjectPtr<IObject> RootServiceLocator::CreateCoreService(clsid_t id,
                                                         std::initializer_list<iid_t> interfaces) {
  ObjectPtr<IObjectFactory> factory;
  ThrowIfFailed(SystemDispatcher(this, id, factory.Ref()));
  ObjectPtr<IObject> instance;
  ThrowIfFailed(factory->CreateInstance(this, IObject::Id, instance.RefVoid()));
  ThrowIfFailed(
      core_services_.RegisterService(id, {interfaces.begin(), interfaces.end()}, instance.get()));
  return instance;
}

void RootServiceLocator::StartBuiltInServices() {
  constexpr ThreadManagerSettings kThreads{.maximumThreads = 10000000, .idleTimeout = 60000};
  const auto threads = CreateCoreService(
      CLSID_ThreadManager, {IThreadManager::Id, IThreadProvider::Id, IThreadPoolFactory::Id});
  ThrowIfFailed(QueryInterfaceOrThrow<IThreadManagerInit>(threads.get())->Init(&kThreads));

  for (const BuiltInService& service : kBuiltInServices) {
    ThrowIfFailed(CreateServiceInstance(service, true));
  }
  ConstructThreadPool();

  ObjectPtr<IObjectFactory> timers;
  ThrowIfFailed(SystemDispatcher(this, CLSID_Timer, timers.Ref()));
  ThrowIfFailed(factories_.Register(CLSID_Timer, timers.get()));
}

void RootServiceLocator::ConstructThreadPool() {
  const auto pool = GetInterfaceOrThrow<IThreadPool1>(this);
  ThreadPoolParams settings;
  ThrowIfFailed(pool->GetSettings(&settings));
  settings.MinimumThreads = 1;
  settings.MaxIdleTimeout = 60000;
  ThrowIfFailed(QueryInterfaceOrThrow<IThreadPool1Construct>(pool.get())->Construct(&settings));
}

result_t RootServiceLocator::CreateServiceInstance(const BuiltInService& service,
                                                   bool register_factory) {
  ObjectPtr<IObjectFactory> factory;
  ObjectPtr<IObject> instance;
  result_t result = service.dispatcher(this, service.id, factory.Ref());
  if (Succeeded(result)) {
    result = factory->CreateInstance(this, service.interface, instance.RefVoid());
  }
  if (Failed(result)) {
    ObjectPtr<ITracer> tracer;
    (void)oxu::GetInterface(this, tracer);
    Trace(tracer, kTraceError)
        << "RootServiceLocator\tCreateServiceInstance(): Can't create service '" << service.title
        << "' instance: " << ResultCodeWithText{result};
    return result;
  }
  if (register_factory) {
    result = factories_.Register(service.id, factory.get());
    if (Failed(result)) return result;
  }
  return built_in_services_.RegisterService(
      service.id, {&service.interface, &service.interface + 1}, instance.get());
}

result_t RootServiceLocator::GetInterface(iid_t id, std::uint32_t key, void** out) {
  *out = nullptr;
  if (state_ == State::kShutDown) return eInvalidState;
  switch (id) {
    case IAllocator::Id:
      return allocator_->QueryInterface(id, out);
    case IFactoryRegistry::Id:
      return factories_.QueryInterface(id, out);
    case IServiceTable::Id:
      return open_services_.QueryInterface(id, out);
    case IServiceProviderRegistry::Id:
      *out = ObjectPtr<IServiceProviderRegistry>(&providers_).relinquish();
      return sOk;
  }
  result_t result = core_services_.Find(id, 0, out);
  if (result != eNoInterface) return result;

  if (state_ >= State::kServicesClosed) return eInvalidState;
  if (key == 0 && (id == IObject::Id || id == IServiceLocator::Id)) return QueryInterface(id, out);
  result = built_in_services_.Find(id, key, out);
  if (result != eNoInterface) return result;
  if (id == ITimer::Id) {
    result = EnsureTimerService();
    return Failed(result) ? result : built_in_services_.Find(id, key, out);
  }
  result = providers_.Ask(id, key, out);
  return result != eNoInterface ? result : open_services_.Find(id, key, out);
}

// Threads that come at the same time may each make a timer, of which the first is kept: a lock
// would have to be held while providers are called.
result_t RootServiceLocator::EnsureTimerService() {
  if (timer_state_ == TimerState::kMade) return sOk;
  if (timer_state_ == TimerState::kFailed) return eUnspecified;
  if (TimerAttempt::IsUnderWay(this)) return eNotReady;

  const TimerAttempt attempt(this);
  const result_t result = CreateServiceInstance(kTimer, false);
  if (Succeeded(result) || result == eAlreadyDone) {
    timer_state_ = TimerState::kMade;
    return sOk;
  }
  TimerState expected = TimerState::kNone;
  timer_state_.compare_exchange_strong(expected, TimerState::kFailed);
  return result;
}

// To let go of the shared pool and the timer is not enough to end them: their own tasks may hold
// them. A thread of the module can't wait for those, since they may be waiting for it.
void RootServiceLocator::CloseBuiltInServices() {
  ObjectPtr<IThreadPool1> pool;
  ObjectPtr<ITimer> timer;
  (void)built_in_services_.Find(IThreadPool1::Id, 0, pool.RefVoid());
  (void)built_in_services_.Find(ITimer::Id, 0, timer.RefVoid());
  built_in_services_.Close();
  if (OnModuleThread()) return;
  if (timer) static_cast<Timer*>(timer.get())->Stop();
  ObjectPtr<IShutdown> end;
  if (pool && Succeeded(oxu::QueryInterface(pool.get(), end))) end->Shutdown();
}

result_t RootServiceLocator::Shutdown() {
  State expected = State::kOpen;
  if (!state_.compare_exchange_strong(expected, State::kShuttingDown)) return sOk;
  providers_.RefuseNew();
  factories_.Shutdown();
  open_services_.Close();

  state_ = State::kServicesClosed;
  providers_.Close();
  CloseBuiltInServices();
  for (const clsid_t id :
       {CLSID_PSFactoryRegistry, CLSID_MetaInfoRegistry, CLSID_ThreadManager, CLSID_Tracer}) {
    (void)core_services_.UnregisterService(id);
  }
  WaitForTeardowns(this);
  state_ = State::kShutDown;
  return sOk;
}

namespace {

class RootServiceLocatorFactory : public ImplementsNulling<IObjectFactory> {
 public:
  result_t CreateInstance(IServiceLocator* parent, iid_t id, void** out) override {
    *out = nullptr;
    return Guarded([&] {
      const Allocator memory(parent ? GetInterfaceOrThrow<IAllocator>(parent) : nullptr);
      const auto locator = ObjectPtr<RootServiceLocator>::Adopt(
          Object<RootServiceLocator>::Type::New(memory, parent));
      result_t result = locator->Init();
      if (Succeeded(result)) result = locator->QueryInterface(id, out);
      // The services that are there hold the locator.
      if (Failed(result)) (void)locator->Shutdown();
      return result;
    });
  }
};

}  // namespace

result_t GetRootServiceLocatorFactory(IServiceLocator* locator, clsid_t, IObjectFactory** out) {
  *out = nullptr;
  return Guarded(locator, kConstructionFailed,
                 [&] { *out = Object<RootServiceLocatorFactory>::New().relinquish(); });
}

}  // namespace oxu
