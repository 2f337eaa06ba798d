// The factory of clients on the module's own stack. They share its I/O thread, and the two threads
// on which their callbacks run.
#pragma once

#include <memory>

#include "network_services/asio_wrapper/client_environment.h"
#include "openssl/module_ref.h"
#include "oxu/runtime/object/object.h"
#include "oxu/runtime/sync/teardown.h"

namespace network_services::http_client {

// Owns the threads and settings that its clients share, and offers several generations of creation
// methods over them. A creation method ends in CreateHttpClientImpl or CreateHttpClientImplOld,
// and these give the client what GetEnvironment collects. That includes a reference to the
// factory, so the factory can't go away while an environment is held. The settings come from
// Construct and affect clients created after it.
class HttpClientFactoryPplImpl
    : public oxu::ObjectBase,
      public oxu::ImplementsNulling<IDeprecatedHttpClientFactory, IHttpClientFactory,
                                    IHttpClientFactory2, IHttpClientFactory3, ISubComponentVersion,
                                    IHttpClientFactoryConstruct, IDeprecatedHttpClientFactory2,
                                    IDeprecatedTlsHttpClientFactory>,
      public oxu::ThreadOwner {
 public:
  explicit HttpClientFactoryPplImpl(oxu::IServiceLocator* locator);
  ~HttpClientFactoryPplImpl();

  oxu::result_t CreateHttpClient(const HttpClientConfig& config,
                                 IHttpRequestSender** client) override;
  oxu::result_t CreateHttpClient2(const HttpClientConfig& config,
                                  IHttpRequestSender** client) override;
  oxu::result_t CreateHttpClient(const HttpClientConfig& config,
                                 IHttpRequestSender3** client) override;
  oxu::result_t CreateHttpClientEx(const HttpClientConfig& config,
                                   IHttpRequestSender4** client) override;
  // Knows only its own. For any other it leaves `*version` as it is, and succeeds.
  oxu::result_t GetVersionString(std::uint32_t component, TextRange* version) override;
  // Replaces the settings as a whole. Clients that exist already keep their copies.
  oxu::result_t Construct(const HttpClientFactorySettings& settings) override;

  oxu::result_t CreateHttpClient(IHttpClient** client) override;
  // The factory holds no proxy or error handler for its clients, so this and the next setter
  // refuse any argument, null too.
  oxu::result_t SetProxySettings(const HttpProxySettings*) override { return oxu::eInvalidState; }
  oxu::result_t SetErrorHandler(IHttpErrorHandler*) override { return oxu::eInvalidState; }
  oxu::result_t CreateHttpClient(std::uint32_t creator_id, IHttpClient** client) override;
  oxu::result_t CreateHttpClient(const ShortTlsConfig& config, IHttpClient** client) override;
  oxu::result_t CreateQvInfrastructureCompatibleHttpClient(IHttpClient** client) override;

 private:
  ClientEnvironment GetEnvironment();
  // Defined in the source file, where all its uses are; `Sender` is the interface that the caller
  // gets.
  template <class Sender>
  void CreateHttpClientImpl(const HttpClientConfig& config, Sender** client);
  void CreateHttpClientImplOld(HttpClientConfig config, IHttpClient** client);

  // Declared first, so it is set up before the pools and released after them.
  const oxu::CryptoSslModuleRef tls_module_;
  const oxu::ObjectPtr<oxu::IThreadPool2> delivery_pool_;
  // Not const, since the destructor resets it at a chosen moment, after the delivery pool has run
  // dry.
  std::shared_ptr<oxu::IIoContextProvider> io_;
  oxu::ObjectPtr<oxu::IMemoryCryptor> cryptor_;  // may be null
  // Default values until Construct is called.
  HttpClientFactorySettings settings_;
};

}  // namespace network_services::http_client
