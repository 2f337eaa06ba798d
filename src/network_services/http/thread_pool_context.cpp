#include "network_services/http/thread_pool_context.h"

#include "network_services/http/request_trace.h"
#include "openssl/binding.h"
#include "openssl/module_ref.h"
#include "oxu/runtime/object/object.h"

namespace network_services::http_client {

using namespace oxu;

namespace {

// A thread that is given back after each task loses what OpenSSL and the allocator keep for it.
constexpr duration_t kContextIdleTime = 2000;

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
  ObjectPtr<IThreadPool2> pool;
  ThrowIfFailed(GetInterfaceOrThrow<IThreadPoolFactory>(locator)->CreateThreadPool(
      &settings, generator, pool.Ref()));
  return pool;
}

}  // namespace network_services::http_client
