// The way off the I/O thread, for whatever calls the host and may therefore block.
#pragma once

#include <functional>

#include <oxu/threading/thread_pool.h>

#include "oxu/runtime/trace/trace_stream.h"
#include "oxu/threading/io_context/task.h"

namespace network_services::http_client {

// Calls the closure on a thread of the pool, and destroys it there. The task goes on with the
// scheduler; it fails with what the closure raises, with the pool's refusal, or with eCancelled
// when the pool drops the closure. Raises nothing itself.
oxu::Task<> RunOnThreadPool(oxu::TracerRef tracer, oxu::IThreadPool2& pool,
                            const oxu::TaskScheduler& scheduler, std::function<void()> closure);

}  // namespace network_services::http_client
