#include "network_services/curl_client/engine/request_processor.h"

#include <thread>

#include "network_services/curl_client/engine/transfer_result.h"
#include "network_services/http/request_trace.h"
#include "network_services/tls/features.h"

namespace network_services::http_client {

using namespace oxu;

namespace {

constexpr iid_t kNetworkInformationProviderId = 0xF36907D8;

// By itself libcurl keeps four for each transfer that it has at the moment, and would close most of
// them whenever the callers of a busy client happen to be between two requests.
constexpr long kKeptConnections = 128;

}  // namespace

AsyncHttpRequestProcessor::AsyncHttpRequestProcessor(IServiceLocator* locator,
                                                     std::uint32_t impersonation_strategy)
    : ObjectBase(locator),
      disable_wakeup_(IsFeatureTrue(locator, tracer(), "HttpClient.CurlDisableWakeup")),
      impersonation_(locator, tracer(), impersonation_strategy),
      multi_(curl_multi_init()) {
  // Multiplexed, a request could ride on a connection whose certificate is still being checked.
  if (!multi_ || SetMultiOption(multi_.get(), CURLMOPT_PIPELINING, CURLPIPE_NOTHING) != CURLM_OK) {
    ThrowCheckFailed();
  }
  locator->GetInterface(kNetworkInformationProviderId, 0, network_information_provider_.RefVoid());
  Trace(tracer(), kTraceInfo) << kTag << "AsyncHttpRequestProcessor " << this
                              << " impersonationStrategy: " << impersonation_strategy
                              << "; maxConnections " << max_connections_.load()
                              << " networkInformationProvider "
                              << network_information_provider_.get();
  Trace(tracer(), kTraceInfo) << kTag << "CurlDisableWakeup "
                              << (disable_wakeup_ ? "true" : "false");
}

AsyncHttpRequestProcessor::~AsyncHttpRequestProcessor() {
  Trace(tracer(), kTraceInfo) << kTag << "~AsyncHttpRequestProcessor " << this;
}

void AsyncHttpRequestProcessor::RegisterRequest(Request request) {
  Trace(tracer(), kTraceDebug) << kTag << "RegisterRequest: " << request->easy() << " for "
                               << request.get();
  AddTask([this, request = std::move(request)] { Register(request); });
}

// The tasks keep their request, so that its handle's address can't be another's by then.
void AsyncHttpRequestProcessor::CancelRequest(Request request) {
  Trace(tracer(), kTraceDebug) << kTag << "CancelRequest: " << request->easy();
  AddTask([this, request = std::move(request)] {
    Trace(tracer(), kTraceInfo) << kTag << " CancelRequest " << request->easy();
    Remove(request->easy(), kTransferRemoved);
  });
}

void AsyncHttpRequestProcessor::ResumeRequest(Request request) {
  AddTask([this, request = std::move(request)] {
    Trace(tracer(), kTraceInfo) << kTag << " resume request " << request->easy();
    if (!transfers_.contains(request->easy())) return;
    if (const int code = request->Resume(); code != CURLE_OK) Remove(request->easy(), code);
  });
}

void AsyncHttpRequestProcessor::SetMaxConnections(std::uint32_t limit) {
  if (max_connections_.exchange(limit) == limit) return;
  Trace(tracer(), kTraceInfo) << kTag << "Setting CURLMOPT_MAX_TOTAL_CONNECTIONS to: " << limit;
  AddTask([this] {
    const CURLMcode code =
        SetMultiOption(multi_.get(), CURLMOPT_MAX_TOTAL_CONNECTIONS, max_connections_);
    if (code == CURLM_OK) return;
    ThrowCheckResultFailedWithMessage(
        eNotSupported, "Can't set CURLMOPT_MAX_TOTAL_CONNECTIONS " + std::to_string(code));
  });
}

void AsyncHttpRequestProcessor::AddTask(Task task) {
  std::unique_lock lock(mutex_);
  if (stop_) ThrowCheckFailed();
  tasks_.push_back(std::move(task));
  Trace(tracer(), kTraceInfo) << kTag << this << " AddTask " << tasks_.size() - 1
                              << (disable_wakeup_ ? " without wakeup" : " and wakeup");
  Wake(std::move(lock));
}

void AsyncHttpRequestProcessor::Stop() {
  std::unique_lock lock(mutex_);
  stop_ = true;
  Wake(std::move(lock));
}

// A thread that is at work looks for tasks before it waits again, and costs no system call.
void AsyncHttpRequestProcessor::Wake(std::unique_lock<std::mutex> lock) {
  if (std::exchange(polling_, false) && !disable_wakeup_) curl_multi_wakeup(multi_.get());
  lock.unlock();
  work_.notify_one();
}

result_t AsyncHttpRequestProcessor::Run(void*) {
  // curl_version would start the LDAP and SASL libraries, which read files in the working directory
  // and may be ending with the process by now.
  Trace(tracer(), kTraceNotable) << kTag << "Asynchronous HTTP processing thread started; curl is "
                                 << curl_version_info(CURLVERSION_NOW)->version;
  Guarded(tracer(), kTag, [&] { Loop(); });
  Stop();
  ProcessTasks();
  while (!transfers_.empty()) Remove(transfers_.begin()->first, kTransferRemoved);
  Trace(tracer(), kTraceNotable) << kTag << "Asynchronous HTTP processing thread finished " << this;

  CurlMulti multi;
  {
    const std::lock_guard lock(mutex_);
    multi.swap(multi_);
  }
  multi.reset();
  impersonator_.reset();
  return sOk;
}

void AsyncHttpRequestProcessor::Loop() {
  SpinDetector spin_detector;
  ObjectPtr<IBusyLoopNotifier> notifier;
  GetInterface(GetServiceLocator(), notifier);
  while (WaitForWork()) {
    if (spin_detector.Tick(SpinDetector::Clock::now())) {
      Trace(tracer(), kTraceDebug) << kTag << "tick frequency is too high";
      if (notifier) notifier->OnBusyLoop();
    }
    if (!ProcessTasks()) {
      Trace(tracer(), kTraceError) << kTag << " Task failed. Stop processing all tasks";
      return;
    }
    Perform();
    if (!transfers_.empty()) Poll();
  }
}

// False when the processor stops.
bool AsyncHttpRequestProcessor::WaitForWork() {
  if (transfers_.empty()) {
    reimpersonate_ = true;
    std::unique_lock lock(mutex_);
    work_.wait(lock, [&] { return stop_ || !tasks_.empty(); });
  }
  return !stop_;
}

bool AsyncHttpRequestProcessor::ProcessTasks() {
  std::vector<Task> batch;
  {
    const std::lock_guard lock(mutex_);
    batch.swap(tasks_);
    polling_ = false;
  }
  bool succeeded = true;
  for (std::size_t index = 0; index < batch.size(); ++index) {
    Trace(tracer(), kTraceInfo) << kTag << this << " ProcessTask " << index;
    if (const result_t result = Guarded(tracer(), kTag, std::move(batch[index])); Failed(result)) {
      Trace(tracer(), kTraceError) << kTag << " Failed to do task : " << ResultCodeWithText{result};
      succeeded = false;
    }
  }
  return succeeded;
}

void AsyncHttpRequestProcessor::Perform() {
  int count = 0;
  curl_multi_perform(multi_.get(), &count);
  while (const CURLMsg* const message = curl_multi_info_read(multi_.get(), &count)) {
    if (message->msg == CURLMSG_DONE) Remove(message->easy_handle, message->data.result);
  }
}

void AsyncHttpRequestProcessor::Poll() {
  {
    const std::lock_guard lock(mutex_);
    if (stop_ || !tasks_.empty()) return;
    polling_ = true;
  }
  const int timeout = disable_wakeup_ ? 100 : 1000;
  const CURLMcode code = curl_multi_poll(multi_.get(), nullptr, 0, timeout, nullptr);
  if (code == CURLM_OK) return;
  Trace(tracer(), kTraceNotable) << kTag << "curl_multi_poll failed, curl code: " << int{code}
                                 << " '" << curl_multi_strerror(code) << "'";
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
}

// A transfer that can't be added ends alone: the others go on.
void AsyncHttpRequestProcessor::Register(const Request& request) {
  CURL* const easy = request->easy();
  Trace(tracer(), kTraceInfo) << kTag << " Register request for multi " << easy << " for "
                              << request.get();
  const result_t result = Guarded(tracer(), kTag, [&] {
    transfers_.emplace(easy, request);
    LimitConnections();
    if (request->NeedImpersonation()) ImpersonateIfNeeded();
    return curl_multi_add_handle(multi_.get(), easy) == CURLM_OK ? sOk : eUnexpected;
  });
  if (Succeeded(result)) return;
  Trace(tracer(), kTraceError) << kTag << " Failed to register request " << easy;
  transfers_.erase(easy);
  request->SubRequestCompleted(kTransferRemoved);
}

void AsyncHttpRequestProcessor::Remove(CURL* easy, int code) {
  const auto entry = transfers_.extract(easy);
  Trace(tracer(), kTraceWarning) << kTag << "TryRemoveHandler " << easy
                                 << (entry ? "" : " wasn't found");
  if (!entry) return;
  LimitConnections();
  // One that is cancelled may have waited on a lost path. HTTP/2 would keep its connection.
  SetOption(easy, CURLOPT_FORBID_REUSE, true);
  curl_multi_remove_handle(multi_.get(), easy);
  entry.mapped()->SubRequestCompleted(code);
}

// libcurl counts those in use too. It looks at one option when a transfer ends, which closes one
// connection at most, and at the other before it makes a new one.
void AsyncHttpRequestProcessor::LimitConnections() {
  const long most = kKeptConnections + static_cast<long>(transfers_.size());
  SetMultiOption(multi_.get(), CURLMOPT_MAXCONNECTS, most);
  SetMultiOption(multi_.get(), CURLMOPT_MAX_TOTAL_CONNECTIONS,
                 std::min<long>(most, max_connections_));
}

void AsyncHttpRequestProcessor::ImpersonateIfNeeded() {
  if (stop_ || !std::exchange(reimpersonate_, false)) return;
  const auto start = std::chrono::steady_clock::now();
  if (Failed(Guarded(tracer(), kTag, [&] { impersonator_.emplace(impersonation_); }))) {
    Trace(tracer(), kTraceError) << kTag
                                 << "Asynchronous HTTP processing thread failed to imperonate";
    return;
  }
  Trace(tracer(), kTraceInfo)
      << kTag << "Asynchronous HTTP processing thread has been successfully impersonated in "
      << (std::chrono::steady_clock::now() - start) / std::chrono::milliseconds(1) << "ms";
}

}  // namespace network_services::http_client
