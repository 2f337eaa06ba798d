#include "network_services/curl_client/engine/http_init.h"

#include <curl/curl.h>
#include <string.h>

#include <chrono>
#include <cstdlib>
#include <mutex>

#include <oxu/runtime/exception.h>

#include "network_services/http/request_trace.h"
#include "platform/memory/wiped_blocks.h"
#include "platform/process/process_wide.h"

namespace network_services::http_client {

using namespace oxu;

namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::seconds kResolverThreadLife{20};

// A forked process keeps what is counted, but not who had it locked.
struct InitLock : std::mutex {};

struct Library {
  std::uint32_t holders = 0;
  bool initialised = false;
  Clock::time_point pinned_until;
};
constinit Library library;

// libcurl would write the keys of all connections into the file that this variable names.
void ForgetKeyLogFile(ITracer* tracer) {
  constexpr char kName[] = "SSLKEYLOGFILE";
  const char* const file = std::getenv(kName);
  if (!file || !*file) return;
  unsetenv(kName);
  Trace(tracer, kTraceDetail) << kTag << "SSLKEYLOGFILE is " << std::getenv(kName);
}

}  // namespace

HttpInit::HttpInit(ITracer* tracer) : tracer_(tracer) {
  Trace(tracer, kTraceDebug) << kTag << "Http init " << this;
  const std::lock_guard lock(platform::ProcessWide<InitLock>());
  if (library.holders == 0) ForgetKeyLogFile(tracer);
  if (!library.initialised) {
    // Its buffers have cookies and credentials in them.
    const CURLcode code = curl_global_init_mem(CURL_GLOBAL_ALL, std::malloc, platform::FreeWiped,
                                               platform::ReallocateWiped, strdup, std::calloc);
    if (code != CURLE_OK) {
      Trace(tracer, kTraceError)
          << kTag << "Can not create HttpClientFactory: curl initialization failed with code "
          << int{code} << ": " << curl_easy_strerror(code);
      throw RuntimeError("Failed to initialize curl library");
    }
    library.initialised = true;
  }
  Trace(tracer, kTraceDebug) << kTag << " curl global init " << library.holders;
  ++library.holders;
}

HttpInit::~HttpInit() {
  Trace(tracer_, kTraceDebug) << kTag << "Http deinit " << this;
  const std::lock_guard lock(platform::ProcessWide<InitLock>());
  if (--library.holders == 0) {
    // The module is never unmapped, so a pinned library can wait for its next last holder.
    if (const auto left = library.pinned_until - Clock::now(); left.count() > 0) {
      Trace(tracer_, kTraceNotable)
          << kTag << "Module has been pinned for the " << left / std::chrono::milliseconds(1)
          << " ms due to recently canceled requests";
      return;
    }
    curl_global_cleanup();
    library.initialised = false;
  }
  Trace(tracer_, kTraceDebug) << kTag << " curl global cleanup " << library.holders;
}

void HttpInit::MarkCanceledRequest() {
  const std::lock_guard lock(platform::ProcessWide<InitLock>());
  library.pinned_until = Clock::now() + kResolverThreadLife;
}

}  // namespace network_services::http_client
