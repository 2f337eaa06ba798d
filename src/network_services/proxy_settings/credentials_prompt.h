// Asking the host's user for the credentials of a proxy.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <utility>

#include <oxu/network_services/proxy/proxy_settings_provider.h>
#include <oxu/runtime/crypto.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/tracer.h>

#include "oxu/threading/io_context/io_context_provider.h"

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

class ProxyQuestion;

// The same, but once for each proxy at a time: who asks meanwhile or later, because his request was
// under way, hears that answer too. The first one tries it, and the others wait until the proxy has
// taken it, for a few seconds at most: many who try a wrong password lock an account.
class CredentialsPrompts {
 public:
  CredentialsPrompts();
  CredentialsPrompts(const CredentialsPrompts&) = delete;
  ~CredentialsPrompts();

  oxu::ObjectPtr<oxu::ITaskHandle> Ask(oxu::IServiceLocator* locator, oxu::ITracer* tracer,
                                       oxu::IMemoryCryptor* cryptor, const ProxySettings& proxy,
                                       IAsyncPromptCallbacks* callbacks);

  // What the proxy has said to these credentials, whoever they are from.
  void OnAccepted(const ProxySettings& proxy);
  void OnRefused(const ProxySettings& proxy);
  void ForgetAnswers();

 private:
  using ProxyAddress = std::pair<oxu::wstring_t, std::uint16_t>;

  oxu::ObjectPtr<ProxyQuestion> Find(const ProxySettings& proxy);

  std::mutex mutex_;
  std::shared_ptr<oxu::IIoContextProvider> io_;  // from the first question on
  std::map<ProxyAddress, oxu::ObjectPtr<ProxyQuestion>> questions_;
};

}  // namespace network_services
