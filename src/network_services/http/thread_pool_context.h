// The pools of the service: their threads may call OpenSSL, and give back what it keeps for them
// when they end.
#pragma once

#include <cstdint>

#include <oxu/runtime/services.h>
#include <oxu/runtime/tracer.h>
#include <oxu/threading/thread_pool.h>

namespace network_services::http_client {

oxu::ObjectPtr<oxu::IThreadContextGenerator> MakeThreadContextGenerator(oxu::ITracer* tracer);

// The kind of pool that the service uses throughout: no limit to its queue, and no thread until one
// is needed. `generator` may be null. Raises when the locator has no IThreadPoolFactory.
oxu::ObjectPtr<oxu::IThreadPool2> CreateThreadPool(oxu::IServiceLocator* locator,
                                                   std::uint32_t maximum_threads,
                                                   oxu::IThreadContextGenerator* generator);

// While it lives, the calling thread waits for another request, a server or the host. A pool made
// here, if the thread is one of its own, may have one more for that long: whoever is waited for may
// need it, and nobody else shall wait too.
class ScopedPoolWait {
 public:
  // Only so many threads are added for those who wait for a server: these waits end without the
  // pool's help, but thousands of them would take all the threads that the process may have.
  enum class For { kRequest, kServer };

  explicit ScopedPoolWait(For awaited = For::kRequest);
  ScopedPoolWait(const ScopedPoolWait&) = delete;
  ~ScopedPoolWait();

 private:
  const For awaited_;
  const bool has_grown_;
};

}  // namespace network_services::http_client
