// The threads that the clients of one factory share. Each facade waits for its threads when it
// dies, and may be released on any thread, its own included.
#pragma once

#include <cstdint>
#include <functional>
#include <mutex>

#include "network_services/curl_client/engine/http_init.h"
#include "network_services/curl_client/engine/request_processor.h"
#include "oxu/runtime/sync/teardown.h"

namespace network_services::http_client {

// Runs a processor.
class HttpProcessorFacade : public oxu::ObjectBase,
                            public oxu::Implements<oxu::Interface<0x1353B297>>,
                            public oxu::ThreadOwner {
 public:
  HttpProcessorFacade(oxu::IServiceLocator* locator, std::uint32_t impersonation_strategy);
  ~HttpProcessorFacade();

  AsyncHttpRequestProcessor& processor() const { return *processor_; }
  std::uint32_t GetImpersonationStrategy() const { return impersonation_strategy_; }

  // Another one, for the transfers that make their processor wait. Made when it is first wanted.
  oxu::ObjectPtr<HttpProcessorFacade> GetForWaiting();

 private:
  const std::uint32_t impersonation_strategy_;
  const HttpInit init_;
  const oxu::ObjectPtr<AsyncHttpRequestProcessor> processor_;
  const oxu::ObjectPtr<oxu::IThreadPool2> pool_;
  std::mutex mutex_;
  oxu::ObjectPtr<HttpProcessorFacade> for_waiting_;
};

// Runs all of a request that may block or that calls the caller, which the processor must not wait
// for.
class ThreadPoolFacade : public oxu::ObjectBase,
                         public oxu::Implements<oxu::Interface<0x298C8CE6>>,
                         public oxu::ThreadOwner {
 public:
  explicit ThreadPoolFacade(oxu::IServiceLocator* locator);
  ~ThreadPoolFacade();

  // Raises when the pool can't take it.
  void AddThreadPoolTask(std::function<void()> task);

 private:
  const oxu::ObjectPtr<oxu::IThreadPool2> pool_;
};

struct Facades {
  Facades(oxu::IServiceLocator* locator, std::uint32_t impersonation_strategy)
      : transfers(oxu::Object<HttpProcessorFacade>::New(locator, impersonation_strategy)),
        executor(oxu::Object<ThreadPoolFacade>::New(locator)) {}

  oxu::ObjectPtr<HttpProcessorFacade> transfers;
  oxu::ObjectPtr<ThreadPoolFacade> executor;
};

}  // namespace network_services::http_client
