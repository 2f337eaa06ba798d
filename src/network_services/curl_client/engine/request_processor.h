// The one thread that drives the transfers of a factory's clients, in one multi handle, and so
// with one pool of connections. Other threads reach the handle only through tasks.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <unordered_map>
#include <vector>

#include <oxu/network_services/http/http_client.h>
#include <oxu/threading/thread_pool.h>

#include "network_services/auth/impersonation.h"
#include "network_services/curl_client/engine/connection_sockets.h"
#include "network_services/curl_client/engine/curl_handles.h"
#include "network_services/curl_client/engine/spin_detector.h"
#include "oxu/runtime/object/object.h"

namespace network_services::http_client {

// A transfer as the processor sees it. All of it is called on the processor's thread.
class IProcessorRequest {
 public:
  virtual CURL* easy() const = 0;
  virtual bool NeedImpersonation() const = 0;

  // After ResumeRequest. Any code but CURLE_OK ends the transfer.
  virtual int Resume() noexcept = 0;

  // Once, when the handle has left the multi handle: with libcurl's code, or kTransferRemoved.
  virtual void SubRequestCompleted(int code) noexcept = 0;

 protected:
  ~IProcessorRequest() = default;
};

class AsyncHttpRequestProcessor : public oxu::ObjectBase, public oxu::Implements<oxu::IRunnable> {
 public:
  using Request = std::shared_ptr<IProcessorRequest>;

  AsyncHttpRequestProcessor(oxu::IServiceLocator* locator, std::uint32_t impersonation_strategy);
  ~AsyncHttpRequestProcessor();

  // These post a task, from any thread, and raise CheckFailedException once the processor stops.
  // Cancelling or resuming a transfer that isn't registered does nothing.
  void RegisterRequest(Request request);
  void CancelRequest(Request request);
  void ResumeRequest(Request request);
  void SetMaxConnections(std::uint32_t limit);

  const ImpersonationHelper& impersonation() const { return impersonation_; }

  // For the transfers' callbacks.
  ConnectionSockets& sockets() { return sockets_; }

  // The thread's body. It returns after Stop, when it has completed the transfers that are left.
  oxu::result_t Run(void* context) override;
  void Stop();

 private:
  using Task = std::function<void()>;

  // Needs the lock, and gives it up.
  void Wake(std::unique_lock<std::mutex> lock);

  // These are called without the lock.
  void AddTask(Task task);
  void Loop();
  bool WaitForWork();
  bool ProcessTasks();
  void Perform();
  void Poll();
  void Register(const Request& request);
  void Remove(CURL* easy, int code);
  void LimitConnections();
  void ImpersonateIfNeeded();

  const bool disable_wakeup_;
  oxu::ObjectPtr<oxu::IObject> network_information_provider_;
  const ImpersonationHelper impersonation_;
  std::atomic<std::uint32_t> max_connections_ = kNotSet;

  std::mutex mutex_;  // for these, and for the end of the multi handle
  std::condition_variable work_;
  std::vector<Task> tasks_;
  bool polling_ = false;  // and not yet woken
  std::atomic<bool> stop_ = false;
  ConnectionSockets sockets_;  // which the multi handle's end closes
  CurlMulti multi_;

  // The thread's own.
  std::unordered_map<CURL*, Request> transfers_;
  std::optional<ScopedImpersonator> impersonator_;
  bool reimpersonate_ = true;  // the user may have changed while the thread was idle
};

}  // namespace network_services::http_client
