// Asking the host's user for the credentials of a proxy.
#pragma once

#include <map>
#include <mutex>
#include <utility>

#include <oxu/network_services/proxy/proxy_settings_provider.h>
#include <oxu/runtime/crypto.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/tracer.h>

namespace network_services {

// Asks through the locator's asynchronous prompt, or else through its blocking one on another
// thread. The answer is encrypted when there is a cryptor. Raises eNotFound without a prompt, and
// what kept the prompt from starting; no callback is called then.
//
// The handle's Cancel waits for a callback that runs on another thread, and none is called after
// it.
oxu::ObjectPtr<oxu::ITaskHandle> StartCredentialsPrompt(oxu::IServiceLocator* locator,
                                                        oxu::ITracer* tracer,
                                                        oxu::IMemoryCryptor* cryptor,
                                                        const ProxySettings& proxy,
                                                        IAsyncPromptCallbacks* callbacks);

class SharedQuestion;

// The same, but once for each proxy at a time: who asks meanwhile hears that answer too. So does
// who asks later and has nothing to show, until the answer is forgotten: his request was under way.
class CredentialsPrompts {
 public:
  CredentialsPrompts();
  CredentialsPrompts(const CredentialsPrompts&) = delete;
  ~CredentialsPrompts();

  oxu::ObjectPtr<oxu::ITaskHandle> Ask(oxu::IServiceLocator* locator, oxu::ITracer* tracer,
                                       oxu::IMemoryCryptor* cryptor, const ProxySettings& proxy,
                                       IAsyncPromptCallbacks* callbacks);

  // The answers that have been given: of one proxy, because they were refused, or all.
  void ForgetAnswer(const ProxySettings& proxy);
  void ForgetAnswers();

 private:
  using ProxyAddress = std::pair<oxu::wstring_t, std::uint16_t>;

  std::mutex mutex_;
  std::map<ProxyAddress, oxu::ObjectPtr<SharedQuestion>> questions_;  // each proxy's latest
};

}  // namespace network_services
