#include "network_services/proxy_settings/credentials_prompt.h"

#include <algorithm>
#include <mutex>
#include <optional>
#include <vector>

#include "network_services/proxy_settings/credential_encryption.h"
#include "oxu/runtime/object/object.h"
#include "platform/threads/event.h"

namespace network_services {

using namespace oxu;

namespace {

// Stands between the host's prompt and the caller's callbacks, and lets one end through.
class PromptOperation : public Implements<ITaskHandle, IAsyncPromptCallbacks> {
 public:
  PromptOperation(ITracer* tracer, IMemoryCryptor* cryptor, IAsyncPromptCallbacks* callbacks)
      : tracer_(tracer), cryptor_(cryptor), callbacks_(callbacks) {}

  void Start(IAsyncProxyAuthenticationPrompt& prompt, const ProxySettings& proxy) {
    ObjectPtr<IPromptTaskController> controller;
    const result_t started = Guarded(tracer_, nullptr, [&] {
      return prompt.PromptAuthenticationAsync(kPromptReason, proxy, this, controller.Ref());
    });
    const std::lock_guard guard(mutex_);
    if (!callbacks_) return;  // it has answered already, and that holds
    if (Failed(started)) {
      callbacks_.reset();
      ThrowCheckResultFailed(started);
    }
    controller_ = std::move(controller);
  }

  // Of a question that has started.
  void SetController(ObjectPtr<IPromptTaskController> controller) {
    const std::lock_guard guard(mutex_);
    if (callbacks_) controller_.swap(controller);
  }

  bool IsPending() {
    const std::lock_guard guard(mutex_);
    return callbacks_ != nullptr;
  }

  result_t CompleteSuccess(const ProxySettings& settings) override {
    ProxySettings answer;
    const result_t encrypted = Guarded(tracer_, nullptr, [&] {
      answer = settings;
      EncryptCredentials(cryptor_.get(), answer.proxyAuth);
    });
    if (Failed(encrypted)) return CompleteError(encrypted);
    return End([&](IAsyncPromptCallbacks& callbacks) { return callbacks.CompleteSuccess(answer); });
  }

  result_t CompleteError(result_t error) override {
    const result_t failure = Failed(error) ? error : eUnexpected;
    return End([&](IAsyncPromptCallbacks& callbacks) { return callbacks.CompleteError(failure); });
  }

  result_t Wait() override {
    ended_.Wait(platform::kForever);
    return sOk;
  }

  result_t WaitFor(duration_t milliseconds) override {
    const auto limit = std::clamp<duration_t>(milliseconds, 0, platform::kForever);
    return ended_.Wait(static_cast<std::uint32_t>(limit)) ? sOk : eTimeout;
  }

  result_t Cancel() override {
    std::unique_lock guard(mutex_);
    if (!callbacks_) return eInvalidState;
    const ObjectPtr<IAsyncPromptCallbacks> callbacks = std::move(callbacks_);
    const ObjectPtr<IPromptTaskController> controller = std::move(controller_);
    guard.unlock();  // the host may wait for a thread that is about to answer

    if (controller) Guarded(tracer_, nullptr, [&] { return controller->Cancel(); });
    ended_.Set();
    return sOk;
  }

 private:
  template <class Call>
  result_t End(Call call) {
    const ObjectPtr<ITaskHandle> self(this);
    ObjectPtr<IPromptTaskController> controller;
    const std::lock_guard guard(mutex_);
    const ObjectPtr<IAsyncPromptCallbacks> callbacks = std::move(callbacks_);
    if (!callbacks) return sFalse;
    controller.swap(controller_);
    const result_t result = Guarded(tracer_, nullptr, [&] { return call(*callbacks); });
    ended_.Set();
    return result;
  }

  const ObjectPtr<ITracer> tracer_;
  const ObjectPtr<IMemoryCryptor> cryptor_;
  platform::Event ended_{platform::Event::kManualReset};

  std::recursive_mutex mutex_;                  // held during a callback, which may call Cancel
  ObjectPtr<IAsyncPromptCallbacks> callbacks_;  // null from the end on
  ObjectPtr<IPromptTaskController> controller_;
};

class BlockingPrompt : public Implements<IRunnable> {
 public:
  BlockingPrompt(ITracer* tracer, ObjectPtr<IProxyAuthenticationCallback> prompt,
                 const ProxySettings& proxy, ObjectPtr<PromptOperation> operation)
      : tracer_(tracer),
        prompt_(std::move(prompt)),
        proxy_(proxy),
        operation_(std::move(operation)) {}

  result_t Run(void*) override {
    if (!operation_->IsPending()) return sOk;
    const result_t result = Guarded(
        tracer_, nullptr, [&] { return prompt_->PromptAuthentication(kPromptReason, &proxy_); });
    return Failed(result) ? operation_->CompleteError(result) : operation_->CompleteSuccess(proxy_);
  }

 private:
  const ObjectPtr<ITracer> tracer_;
  const ObjectPtr<IProxyAuthenticationCallback> prompt_;
  ProxySettings proxy_;
  const ObjectPtr<PromptOperation> operation_;
};

}  // namespace

namespace {

bool NamesUser(const ProxySettings& proxy) {
  return !proxy.proxyAuth.userName.empty() || !proxy.proxyAuth.encryptedUserName.empty();
}

}  // namespace

class SharedQuestion : public Implements<IAsyncPromptCallbacks> {
 public:
  // False when it has been answered.
  bool Join(const ObjectPtr<PromptOperation>& asker) {
    {
      const std::lock_guard guard(mutex_);
      if (ended_) return false;
      askers_.push_back(asker);
    }
    asker->SetController(Object<Seat>::New(ObjectPtr(this), asker.get()));
    return true;
  }

  void SetPrompt(ObjectPtr<ITaskHandle> prompt) {
    {
      const std::lock_guard guard(mutex_);
      if (!ended_) return prompt_.swap(prompt);
    }
    prompt->Cancel();  // nobody may be left who wants to know
  }

  std::optional<ProxySettings> answer() {
    const std::lock_guard guard(mutex_);
    return answer_;
  }
  void ForgetAnswer() {
    const std::lock_guard guard(mutex_);
    answer_.reset();
  }

  result_t CompleteSuccess(const ProxySettings& settings) override {
    for (const auto& asker : End(settings)) asker->CompleteSuccess(settings);
    return sOk;
  }
  result_t CompleteError(result_t error) override {
    for (const auto& asker : End()) asker->CompleteError(error);
    return sOk;
  }

 private:
  using Askers = std::vector<ObjectPtr<PromptOperation>>;

  // Lets one asker cancel, and the last one the prompt.
  class Seat : public Implements<IPromptTaskController> {
   public:
    Seat(ObjectPtr<SharedQuestion> question, PromptOperation* asker)
        : question_(std::move(question)), asker_(asker) {}
    result_t Cancel() override {
      question_->Leave(asker_);
      return sOk;
    }

   private:
    const ObjectPtr<SharedQuestion> question_;
    PromptOperation* const asker_;
  };

  void Leave(PromptOperation* asker) {
    ObjectPtr<ITaskHandle> prompt;
    {
      const std::lock_guard guard(mutex_);
      std::erase_if(askers_, [&](const auto& each) { return each.get() == asker; });
      if (ended_ || !askers_.empty()) return;
      ended_ = true;
      prompt.swap(prompt_);
    }
    if (prompt) prompt->Cancel();
  }

  Askers End(std::optional<ProxySettings> answer = {}) {
    ObjectPtr<ITaskHandle> prompt;
    const std::lock_guard guard(mutex_);
    if (!ended_ && answer && NamesUser(*answer)) answer_ = std::move(answer);
    ended_ = true;
    prompt.swap(prompt_);
    return std::exchange(askers_, {});
  }

  std::mutex mutex_;
  bool ended_ = false;
  std::optional<ProxySettings> answer_;
  Askers askers_;
  ObjectPtr<ITaskHandle> prompt_;
};

CredentialsPrompts::CredentialsPrompts() = default;
CredentialsPrompts::~CredentialsPrompts() = default;

ObjectPtr<ITaskHandle> CredentialsPrompts::Ask(IServiceLocator* locator, ITracer* tracer,
                                               IMemoryCryptor* cryptor, const ProxySettings& proxy,
                                               IAsyncPromptCallbacks* callbacks) {
  const auto asker = Object<PromptOperation>::New(tracer, cryptor, callbacks);
  ObjectPtr<SharedQuestion> question;
  std::optional<ProxySettings> known;
  {
    const std::lock_guard guard(mutex_);
    ObjectPtr<SharedQuestion>& latest = questions_[{proxy.proxyHost, proxy.proxyPort}];
    if (latest && latest->Join(asker)) return asker;
    if (latest && !NamesUser(proxy)) known = latest->answer();
    if (!known) {
      latest = question = Object<SharedQuestion>::New();
      question->Join(asker);
    }
  }
  if (known) {
    asker->CompleteSuccess(*known);
    return asker;
  }
  try {
    question->SetPrompt(StartCredentialsPrompt(locator, tracer, cryptor, proxy, question.get()));
  } catch (...) {
    asker->Cancel();
    question->CompleteError(ResultOf(std::current_exception()));
    throw;
  }
  return asker;
}

void CredentialsPrompts::ForgetAnswer(const ProxySettings& proxy) {
  const std::lock_guard guard(mutex_);
  const auto found = questions_.find({proxy.proxyHost, proxy.proxyPort});
  if (found != questions_.end()) found->second->ForgetAnswer();
}

void CredentialsPrompts::ForgetAnswers() {
  const std::lock_guard guard(mutex_);
  for (const auto& [proxy, question] : questions_) question->ForgetAnswer();
}

ObjectPtr<ITaskHandle> StartCredentialsPrompt(IServiceLocator* locator, ITracer* tracer,
                                              IMemoryCryptor* cryptor, const ProxySettings& proxy,
                                              IAsyncPromptCallbacks* callbacks) {
  const auto operation = Object<PromptOperation>::New(tracer, cryptor, callbacks);

  ObjectPtr<IAsyncProxyAuthenticationPrompt> async_prompt;
  GetInterface(locator, async_prompt);
  if (async_prompt) {
    operation->Start(*async_prompt, proxy);
    return operation;
  }
  ObjectPtr<IProxyAuthenticationCallback> prompt;
  GetInterface(locator, prompt);
  if (!prompt) ThrowCheckResultFailedWithMessage(eNotFound, "No prompt for proxy credentials");
  const auto task = Object<BlockingPrompt>::New(tracer, std::move(prompt), proxy, operation);
  ThrowIfFailed(GetInterfaceOrThrow<IThreadProvider>(locator)->Run(task.get()));
  return operation;
}

}  // namespace network_services
