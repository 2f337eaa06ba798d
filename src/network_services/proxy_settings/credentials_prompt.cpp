#include "network_services/proxy_settings/credentials_prompt.h"

#include <algorithm>
#include <mutex>
#include <optional>
#include <vector>

#include "network_services/auth/credentials.h"
#include "network_services/proxy_settings/credential_encryption.h"
#include "oxu/runtime/object/object.h"
#include "oxu/threading/io_context/io_context_thread_pool.h"
#include "oxu/threading/io_context/timers.h"
#include "platform/threads/event.h"

namespace network_services {

using namespace oxu;

namespace {

// Milliseconds. By then a proxy would have refused a password: it is what the request is for that
// takes so long.
constexpr std::uint64_t kLongestTrial = 5000;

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

// What the user is asked about one proxy, and what becomes of his answer.
class ProxyQuestion : public Implements<IAsyncPromptCallbacks> {
 public:
  ProxyQuestion(std::shared_ptr<IIoContextProvider> io, IMemoryCryptor* cryptor)
      : io_(std::move(io)), cryptor_(cryptor) {}

  // True: the caller has to start the prompt. `shown` is what the proxy has refused to the asker.
  bool Join(const ObjectPtr<PromptOperation>& asker, const ProxySettings& shown) {
    std::unique_lock guard(mutex_);
    DropAnswerIf(shown);
    if (stage_ == Stage::kAccepted) {
      const ProxySettings answer = answer_;
      guard.unlock();
      asker->CompleteSuccess(answer);
      return false;
    }
    if (askers_.empty()) refused_ = shown;
    askers_.push_back(asker);
    asker->SetController(Object<Seat>::New(ObjectPtr(this), asker.get()));
    if (stage_ == Stage::kAsked || stage_ == Stage::kTried) return false;
    stage_ = Stage::kAsked;
    return true;
  }

  void SetPrompt(ObjectPtr<ITaskHandle> prompt) {
    {
      const std::lock_guard guard(mutex_);
      if (stage_ == Stage::kAsked) return prompt_.swap(prompt);
    }
    prompt->Cancel();  // nobody may be left who wants to know
  }

  result_t CompleteSuccess(const ProxySettings& settings) override {
    std::unique_lock guard(mutex_);
    if (stage_ != Stage::kAsked) return sOk;
    answer_ = settings;
    bool names_user = false;
    const result_t usable = Guarded([&] {  // raises for what another process has encrypted
      names_user = HasCredentials(cryptor_.get(), settings.proxyAuth);
      return names_user && IsAnswer(refused_) ? eProxyAccessDenied : sOk;
    });
    if (Failed(usable) || !names_user) return End(guard, Stage::kOpen, usable);

    const ObjectPtr<ITaskHandle> prompt = std::move(prompt_);
    const ObjectPtr<PromptOperation> first = std::move(askers_.front());
    askers_.erase(askers_.begin());
    stage_ = Stage::kTried;
    StartLimit();
    guard.unlock();
    return first->CompleteSuccess(settings);
  }
  result_t CompleteError(result_t error) override {
    std::unique_lock guard(mutex_);
    return stage_ == Stage::kAsked ? End(guard, Stage::kOpen, error) : sOk;
  }

  void OnAccepted(const ProxySettings& proxy) {
    std::unique_lock guard(mutex_);
    if (stage_ == Stage::kTried && IsAnswer(proxy)) End(guard, Stage::kAccepted, sOk);
  }
  void OnRefused(const ProxySettings& proxy) {
    const std::lock_guard guard(mutex_);
    DropAnswerIf(proxy);
  }
  void Forget() {
    const std::lock_guard guard(mutex_);
    if (stage_ == Stage::kAccepted) stage_ = Stage::kOpen;
  }
  // Those who wait hear what there is.
  void EndTrial() {
    std::unique_lock guard(mutex_);
    if (stage_ == Stage::kTried) {
      End(guard, Stage::kAccepted, sOk);
    } else if (stage_ == Stage::kOpen) {
      End(guard, Stage::kOpen, eProxyAccessDenied);
    }
  }

 private:
  enum class Stage {
    kOpen,
    kAsked,
    kTried,     // by the first who has asked; the others wait
    kAccepted,  // and known to all who ask
  };

  // Lets one asker cancel, and the last one the prompt.
  class Seat : public Implements<IPromptTaskController> {
   public:
    Seat(ObjectPtr<ProxyQuestion> question, PromptOperation* asker)
        : question_(std::move(question)), asker_(asker) {}
    result_t Cancel() override {
      question_->Leave(asker_);
      return sOk;
    }

   private:
    const ObjectPtr<ProxyQuestion> question_;
    PromptOperation* const asker_;
  };

  void Leave(PromptOperation* asker) {
    ObjectPtr<ITaskHandle> prompt;
    {
      const std::lock_guard guard(mutex_);
      std::erase_if(askers_, [&](const auto& each) { return each.get() == asker; });
      if (stage_ != Stage::kAsked || !askers_.empty()) return;
      stage_ = Stage::kOpen;
      prompt.swap(prompt_);
    }
    if (prompt) prompt->Cancel();
  }

  // These need the lock. The last one gives it up.
  bool IsAnswer(const ProxySettings& proxy) const {
    return HaveSameCredentials(cryptor_.get(), answer_.proxyAuth, proxy.proxyAuth);
  }
  void DropAnswerIf(const ProxySettings& refused) {
    if (stage_ != Stage::kTried && stage_ != Stage::kAccepted) return;
    if (!IsAnswer(refused)) return;
    stage_ = Stage::kOpen;
    refused_ = std::exchange(answer_, {});
    if (!askers_.empty()) StartLimit();  // who has tried it is about to ask again
  }
  void StartLimit() {
    std::exchange(limit_, CancellationSource()).RequestStop();
    StartTimeoutTimer(*io_, kLongestTrial, limit_.GetToken(),
                      [self = ObjectPtr(this)](result_t result) {
                        if (Succeeded(result)) self->EndTrial();
                      });
  }
  result_t End(std::unique_lock<std::mutex>& guard, Stage stage, result_t result) {
    stage_ = stage;
    limit_.RequestStop();
    const ObjectPtr<ITaskHandle> prompt = std::move(prompt_);
    const auto askers = std::exchange(askers_, {});
    const ProxySettings answer = answer_;
    guard.unlock();
    for (const auto& asker : askers) {
      Failed(result) ? asker->CompleteError(result) : asker->CompleteSuccess(answer);
    }
    return sOk;
  }

  const std::shared_ptr<IIoContextProvider> io_;
  const ObjectPtr<IMemoryCryptor> cryptor_;

  std::mutex mutex_;
  Stage stage_ = Stage::kOpen;
  std::vector<ObjectPtr<PromptOperation>> askers_;
  ObjectPtr<ITaskHandle> prompt_;
  ProxySettings answer_;
  ProxySettings refused_;  // to those who ask: the same again is no answer
  CancellationSource limit_{nullptr};
};

CredentialsPrompts::CredentialsPrompts() = default;

CredentialsPrompts::~CredentialsPrompts() {
  for (const auto& [proxy, question] : questions_) question->EndTrial();
}

ObjectPtr<ITaskHandle> CredentialsPrompts::Ask(IServiceLocator* locator, ITracer* tracer,
                                               IMemoryCryptor* cryptor, const ProxySettings& proxy,
                                               IAsyncPromptCallbacks* callbacks) {
  const auto asker = Object<PromptOperation>::New(tracer, cryptor, callbacks);
  ObjectPtr<ProxyQuestion> question;
  {
    const std::lock_guard guard(mutex_);
    if (!io_) io_ = CreateIoContextThreadPool(locator, u"proxysp");
    ObjectPtr<ProxyQuestion>& known = questions_[{proxy.proxyHost, proxy.proxyPort}];
    if (!known) known = Object<ProxyQuestion>::New(io_, cryptor);
    question = known;
  }
  if (!question->Join(asker, proxy)) return asker;
  try {
    question->SetPrompt(StartCredentialsPrompt(locator, tracer, cryptor, proxy, question.get()));
  } catch (...) {
    asker->Cancel();
    question->CompleteError(ResultOf(std::current_exception()));
    throw;
  }
  return asker;
}

ObjectPtr<ProxyQuestion> CredentialsPrompts::Find(const ProxySettings& proxy) {
  const std::lock_guard guard(mutex_);
  const auto found = questions_.find({proxy.proxyHost, proxy.proxyPort});
  return found == questions_.end() ? nullptr : found->second;
}

void CredentialsPrompts::OnAccepted(const ProxySettings& proxy) {
  if (const auto question = Find(proxy)) question->OnAccepted(proxy);
}

void CredentialsPrompts::OnRefused(const ProxySettings& proxy) {
  if (const auto question = Find(proxy)) question->OnRefused(proxy);
}

void CredentialsPrompts::ForgetAnswers() {
  const std::lock_guard guard(mutex_);
  for (const auto& [proxy, question] : questions_) question->Forget();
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
