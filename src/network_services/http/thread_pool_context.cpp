#include "network_services/http/thread_pool_context.h"

#include <mutex>

#include "network_services/http/request_trace.h"
#include "openssl/binding.h"
#include "openssl/module_ref.h"
#include "oxu/runtime/object/object.h"
#include "platform/process/forks.h"

namespace network_services::http_client {

using namespace oxu;

namespace {

// A thread that is given back after each task loses what OpenSSL and the allocator keep for it.
constexpr duration_t kContextIdleTime = 2000;

// Each such wait may also hold a descriptor, of which a process usually has 1,024.
constexpr std::uint32_t kMostServerWaits = 500;

class ThreadPoolContext {
 public:
  explicit ThreadPoolContext(ObjectPtr<ITracer> tracer) : tracer_(std::move(tracer)) {
    Trace(tracer_, kTraceDebug) << kTag << "ThreadPoolContext " << this;
  }
  ~ThreadPoolContext() {
    Trace(tracer_, kTraceDebug) << kTag << "~ThreadPoolContext " << this;
    OPENSSL_thread_stop();
  }

 private:
  const ObjectPtr<ITracer> tracer_;
  const CryptoSslModuleRef module_;
};

class ThreadContextGenerator : public Implements<IThreadContextGenerator> {
 public:
  explicit ThreadContextGenerator(ITracer* tracer) : tracer_(tracer) {}

  result_t CreateContext(void** context) override {
    return Guarded(tracer_, kTag, [&] { *context = new ThreadPoolContext(tracer_); });
  }
  result_t DestroyContext(void* context) override {
    delete static_cast<ThreadPoolContext*>(context);
    return sOk;
  }

 private:
  const ObjectPtr<ITracer> tracer_;
};

// Knows its threads by their contexts, which are those of `contexts`, if there is one.
class PoolGrowth : public Implements<IThreadContextGenerator> {
 public:
  explicit PoolGrowth(IThreadContextGenerator* contexts) : contexts_(contexts) {}

  static PoolGrowth* OfThisThread() {
    return static_cast<PoolGrowth*>(platform::ThisThread().growing_pool);
  }

  // The pool outlives its tasks, and so all that makes it grow. A host's own pool may not.
  void SetPool(IThreadPool2* pool) {
    ObjectPtr<IThreadPool2Settings> settings;
    if (Failed(oxu::QueryInterface(pool, settings))) return;
    const std::lock_guard lock(mutex_);
    pool_ = settings.get();
  }

  bool Grow(ScopedPoolWait::For awaited) {
    const std::lock_guard lock(mutex_);
    if (awaited == ScopedPoolWait::For::kServer) {
      if (server_waits_ == kMostServerWaits) return false;
      ++server_waits_;
    }
    Change(1);
    return true;
  }
  void Shrink(ScopedPoolWait::For awaited) {
    const std::lock_guard lock(mutex_);
    if (awaited == ScopedPoolWait::For::kServer) --server_waits_;
    Change(-1);
  }

  result_t CreateContext(void** context) override {
    platform::ThisThread().growing_pool = this;
    *context = nullptr;
    return contexts_ ? contexts_->CreateContext(context) : sOk;
  }
  result_t DestroyContext(void* context) override {
    platform::ThisThread().growing_pool = nullptr;
    return contexts_ ? contexts_->DestroyContext(context) : sOk;
  }

 private:
  // Needs the lock.
  void Change(int threads) {
    ThreadPoolSettings settings;
    if (!pool_ || Failed(pool_->GetSettings(&settings))) return;
    settings.maximumThreads += static_cast<std::uint32_t>(threads);
    static_cast<void>(pool_->SetSettings(&settings));
  }

  const ObjectPtr<IThreadContextGenerator> contexts_;
  std::mutex mutex_;
  IThreadPool2Settings* pool_ = nullptr;
  std::uint32_t server_waits_ = 0;
};

}  // namespace

ObjectPtr<IThreadContextGenerator> MakeThreadContextGenerator(ITracer* tracer) {
  return Object<ThreadContextGenerator>::New(tracer);
}

ObjectPtr<IThreadPool2> CreateThreadPool(IServiceLocator* locator, std::uint32_t maximum_threads,
                                         IThreadContextGenerator* generator) {
  const ThreadPoolSettings settings{.minimumThreads = 0,
                                    .maximumThreads = maximum_threads,
                                    .taskQueueMaxLength = 0xFFFFFFFF,
                                    .idleTimeout = generator ? kContextIdleTime : 0,
                                    .asyncReservation = true};
  const auto growth = Object<PoolGrowth>::New(generator);
  ObjectPtr<IThreadPool2> pool;
  ThrowIfFailed(GetInterfaceOrThrow<IThreadPoolFactory>(locator)->CreateThreadPool(
      &settings, growth.get(), pool.Ref()));
  growth->SetPool(pool.get());
  return pool;
}

ScopedPoolWait::ScopedPoolWait(For awaited)
    : awaited_(awaited),
      has_grown_(PoolGrowth::OfThisThread() && PoolGrowth::OfThisThread()->Grow(awaited)) {}

// In a process that was forked meanwhile, the thread works for no pool any more.
ScopedPoolWait::~ScopedPoolWait() {
  PoolGrowth* const growth = PoolGrowth::OfThisThread();
  if (has_grown_ && growth) growth->Shrink(awaited_);
}

}  // namespace network_services::http_client
