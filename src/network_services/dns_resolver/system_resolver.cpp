#include "network_services/dns_resolver/system_resolver.h"

#include "network_services/dns_resolver/system_query.h"

namespace network_services::dns_resolver {

using namespace oxu;

namespace {

constexpr std::uint32_t kShortestTimeoutMs = 50;

// Shared by the caller and the pool. Results that the caller hasn't taken go to the sinks when both
// are done with it.
template <class Kind>
class LookupTask : public Implements<IRunnable> {
 public:
  LookupTask(ITracer* tracer, std::shared_ptr<ResolverEventMultiplexer> sinks,
             typename Kind::KeyView key, DnsCacheRequest request, SystemQuery<Kind> query)
      : tracer_(tracer),
        sinks_(std::move(sinks)),
        key_(key),
        request_(request),
        query_(std::move(query)) {}

  ~LookupTask() {
    if (delivered_ || Failed(result_)) return;
    for (const auto& sink : sinks_->GetSnapshot()) {
      const result_t result =
          Guarded([&] { return (sink.get()->*Kind::kSucceeded)(key_, &request_, results_); });
      if (Succeeded(result)) continue;
      Trace(tracer_, kTraceError) << "dnsresolver\tFailed to add results to cache: "
                                  << ResultCodeWithText{result};
    }
  }

  result_t Run(void*) override {
    return result_ = Guarded(tracer_, nullptr, [this] { return query_.Run(request_, &results_); });
  }

  // After it has run.
  result_t Deliver(typename Kind::Results* results) {
    if (Failed(result_)) return result_;
    *results = results_;
    delivered_ = true;
    return results->empty() ? sFalse : sOk;
  }

 private:
  const ObjectPtr<ITracer> tracer_;
  const std::shared_ptr<ResolverEventMultiplexer> sinks_;
  const typename Kind::Key key_;  // as the caller wrote it, which is how a cache knows it
  const DnsCacheRequest request_;
  const SystemQuery<Kind> query_;
  typename Kind::Results results_;
  result_t result_ = eCancelled;  // until it runs
  bool delivered_ = false;
};

}  // namespace

template <class Kind>
SystemResolver<Kind>::SystemResolver(IServiceLocator* locator) : ObjectBase(locator) {
  ObjectPtr<IThreadPoolFactory> factory;
  if (const result_t result = GetInterface(locator, factory); Failed(result)) {
    Trace(tracer(), kTraceError) << "dnsresolver\tCannot get IThreadPoolFactory, res = "
                                 << ResultCodeWithText{result};
    ThrowCheckResultFailed(result);
  }
  // Many, for a lookup keeps its thread until the system has given up, which is long after its
  // caller has. Idle ones end at once.
  constexpr ThreadPoolSettings kManyThreads{0, 64, 0xFFFFFFFF, 0, true};
  ThrowIfFailed(factory->CreateThreadPool(&kManyThreads, nullptr, pool_.Ref()));
}

template <class Kind>
SystemResolver<Kind>::~SystemResolver() {
  pool_->CancelAllTasks();
}

template <class Kind>
result_t SystemResolver<Kind>::Answer(typename Kind::KeyView key, DnsCacheRequest request,
                                      typename Kind::Results* results) {
  if (key.empty()) return eInvalidArgument;
  return Guarded(tracer(), nullptr, [&] {
    SystemQuery<Kind> query;
    result_t result = query.Prepare(key);
    if (Failed(result)) {
      Trace(tracer(), kTraceError)
          << Kind::kResolverTrace << key << " wsaLookupService : " << ResultCodeWithText{result};
      return result;
    }
    Trace(tracer(), kTraceInfo) << Kind::kResolverTrace << query.text();

    const auto task = Object<LookupTask<Kind>>::New(tracer(), sinks_, key, request, query);
    result = RunAndWait(task.get());
    if (Succeeded(result)) result = task->Deliver(results);
    if (Failed(result)) {
      Trace(tracer(), kTraceError)
          << Kind::kResolverTrace << query.text() << ": " << ResultCodeWithText{result};
    } else {
      Trace(tracer(), kTraceInfo) << Kind::kResolverTrace << query.text() << ": " << *results
                                  << ": " << ResultCodeWithText{result};
    }
    return result;
  });
}

template <class Kind>
result_t SystemResolver<Kind>::RunAndWait(IRunnable* task) {
  ObjectPtr<ITaskHandle> job;
  if (const result_t result = pool_->AddTask(task, job.Ref()); Failed(result)) return result;
  const std::uint32_t timeout = timeout_;
  return timeout == 0 ? job->Wait() : job->WaitFor(std::max(timeout, kShortestTimeoutMs));
}

template <class Kind>
result_t SystemResolver<Kind>::StoreTimeout(std::uint32_t milliseconds) {
  timeout_ = milliseconds;
  return sOk;
}

template <class Kind>
result_t SystemResolver<Kind>::GetTimeout(std::uint32_t* milliseconds) {
  if (!milliseconds) return eInvalidArgument;
  *milliseconds = timeout_;
  return sOk;
}

template <class Kind>
result_t SystemResolver<Kind>::Subscribe(IDnsResolutionSink* sink) {
  if (!sink) return eInvalidArgument;
  return Guarded(tracer(), nullptr, [&] { sinks_->Add(sink); });
}

template <class Kind>
result_t SystemResolver<Kind>::Unsubscribe(IDnsResolutionSink* sink) {
  return Guarded(tracer(), nullptr, [&] { return sinks_->Remove(sink) ? sOk : sFalse; });
}

template class SystemResolver<Forward>;
template class SystemResolver<Reverse>;

}  // namespace network_services::dns_resolver
