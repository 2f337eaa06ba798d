#include "oxu/root_locator/root_service_locator.h"

#include <array>
#include <utility>

#include <oxu/allocators_factory.h>
#include <oxu/metainfo.h>
#include <oxu/named_lock.h>
#include <oxu/registry_storage.h>
#include <oxu/serialization.h>
#include <oxu/storage_serializer.h>
#include <oxu/thread_pool.h>
#include <oxu/timer.h>
#include <oxu/trace_channel.h>
#include <oxu/xml_storage.h>

#include "oxu/heap/process_heap.h"
#include "oxu/serialization_services/serialization_dispatcher.h"
#include "oxu/sync/teardown.h"
#include "oxu/system_services/system_dispatcher.h"
#include "oxu/trace/trace_stream.h"
#include "oxu/trace_channel/root_tracer.h"

namespace oxu {

struct RootServiceLocator::BuiltInService {
  Dispatcher dispatcher;
  iid_t interface;
  clsid_t id;
  const char* title;
};

constexpr RootServiceLocator::BuiltInService RootServiceLocator::kBuiltInServices[] = {
    {SerializationDispatcher, IBinarySerializer::Id, 0x7BBEDF0D, "OXU Binary Serializer"},
    {SerializationDispatcher, IStorageSerializer::Id, kStorageSerializerId,
     "OXU Storage Serializer"},
    {SerializationDispatcher, IXmlStorageFactory::Id, kXmlStorageFactoryId,
     "OXU XML Storage Factory"},
    {SerializationDispatcher, IXmlStorageFactory2::Id, kXmlStorageFactory2Id,
     "OXU XML Storage Factory 2"},
    {SerializationDispatcher, IRegistryStorageFactory::Id, kRegistryStorageFactoryId,
     "OXU Registry Storage Factory"},
    {SystemDispatcher, IThreadPool1::Id, kThreadPool1Id, "OXU ThreadPool1"},
    {SystemDispatcher, INamedLockFactory::Id, kSyncObjectsFactoryId, "OXU Sync objects Factory"},
    {SystemDispatcher, IAllocatorsFactory::Id, kAllocatorsFactoryId, "OXU Allocators Factory"},
};

constexpr RootServiceLocator::BuiltInService RootServiceLocator::kTimer = {
    SystemDispatcher, ITimer::Id, kTimerId, "OXU Timer"};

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
    CreateCoreService(kMetaInfoRegistryId, {IMetaInfoProvider::Id, IMetaInfoRegistry::Id});
    ThrowIfFailed(factories_.Init(this));
    CreateCoreService(kPSFactoryRegistryId,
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
  ThrowIfFailed(core_services_.RegisterService(kTracerId, kInterfaces, tracer.get()));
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
      kThreadManagerId, {IThreadManager::Id, IThreadProvider::Id, IThreadPoolFactory::Id});
  ThrowIfFailed(QueryInterfaceOrThrow<IThreadManagerInit>(threads.get())->Init(&kThreads));

  for (const BuiltInService& service : kBuiltInServices) {
    ThrowIfFailed(CreateServiceInstance(service, true));
  }
  ConstructThreadPool();

  ObjectPtr<IObjectFactory> timers;
  ThrowIfFailed(SystemDispatcher(this, kTimerId, timers.Ref()));
  ThrowIfFailed(factories_.Register(kTimerId, timers.get()));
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

result_t RootServiceLocator::Shutdown() {
  State expected = State::kOpen;
  if (!state_.compare_exchange_strong(expected, State::kShuttingDown)) return sOk;
  providers_.RefuseNew();
  factories_.Shutdown();
  open_services_.Close();

  state_ = State::kServicesClosed;
  providers_.Close();
  built_in_services_.Close();
  for (const clsid_t id :
       {kPSFactoryRegistryId, kMetaInfoRegistryId, kThreadManagerId, kTracerId}) {
    (void)core_services_.UnregisterService(id);
  }
  WaitForTeardowns();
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
