/*
 * Creates HTTP clients that share one delivery pool, one I/O context and the factory's settings.
 * The public methods convert the caller's configuration if needed and go through Guarded to one of
 * two helpers, one for the request senders and one for the older IHttpClient. Both helpers hand a
 * fresh ClientEnvironment to the client, which holds a reference to the factory, so the shared
 * threads outlast the environment. Construct has to come before the clients that should get its
 * settings.
 */
#include "network_services/asio_wrapper/client_factory.h"

#include "network_services/asio_wrapper/client_wrapper.h"
#include "network_services/asio_wrapper/deprecated_client_wrapper.h"
#include "network_services/http/configuration.h"
#include "network_services/http/error_statistics.h"
#include "network_services/http/request_trace.h"
#include "network_services/http/thread_pool_context.h"
#include "oxu/threading/io_context/io_context_thread_pool.h"

namespace network_services::http_client {

using namespace oxu;

namespace {

constexpr std::uint32_t kDeliveryThreads = 2;

}  // namespace

HttpClientFactoryPplImpl::HttpClientFactoryPplImpl(IServiceLocator* locator)
    : ObjectBase(locator),
      delivery_pool_(CreateThreadPool(locator, kDeliveryThreads, nullptr)),
      io_(CreateIoContextThreadPool(locator, u"httpcli")) {
  // The result is not looked at, since the cryptor is optional and may stay null.
  GetInterface(locator, cryptor_);
  Trace(tracer(), kTraceInfo) << kTag << "HttpClientFactoryPplImpl " << this << " "
                              << GetModuleVersionString();
}

// Callbacks that are already queued finish first, while the I/O context still exists. Then the
// factory gives up its share of that context between the two trace lines, and not later with the
// other members.
HttpClientFactoryPplImpl::~HttpClientFactoryPplImpl() {
  Trace(tracer(), kTraceInfo) << kTag << "~HttpClientFactoryPplImpl " << this << "{";
  delivery_pool_->WaitForAllTasks();
  io_.reset();
  Trace(tracer(), kTraceInfo) << kTag << "~HttpClientFactoryPplImpl " << this << "}";
}

// The cast picks one of the many interfaces as the way to IObject. The settings are copied, so a
// later Construct changes nothing for an environment that was given out before.
ClientEnvironment HttpClientFactoryPplImpl::GetEnvironment() {
  return {ObjectPtr<IObject>(static_cast<IHttpClientFactory*>(this)),
          ObjectPtr<IServiceLocator>(GetServiceLocator()),
          ObjectPtr<ITracer>(tracer()),
          cryptor_,
          delivery_pool_,
          io_,
          settings_};
}

// The wrapper is made as an IHttpRequestSender and then asked for the interface that the caller
// wants. The caller gets the reference through relinquish. `*client` is written last, after
// everything that can raise.
template <class Sender>
void HttpClientFactoryPplImpl::CreateHttpClientImpl(const HttpClientConfig& config,
                                                    Sender** client) {
  CheckCertificateOidFormat(tracer(), config.certOid);
  Trace(tracer(), kTraceInfo) << kTag << this << " -> CreateHttpClientImpl ";
  *client = QueryInterfaceOrThrow<Sender>(CreateHttpClientWrapper(GetEnvironment(), config).get())
                .relinquish();
}

// Takes the configuration by value because it overwrites the authentication strategy, whatever the
// caller had put there. ConvertClientConfig would refuse kUseCaCertificates with an empty list,
// and at this point the list may still be empty.
void HttpClientFactoryPplImpl::CreateHttpClientImplOld(HttpClientConfig config,
                                                       IHttpClient** client) {
  Trace(tracer(), kTraceInfo) << kTag << this << " -> CreateHttpClientImplOld ";
  config.serverAuthenticationStrategy = kDontUseCaCertificates;  // the setters bring them later
  *client = CreateDeprecatedHttpClientWrapper(GetEnvironment(), config).relinquish();
}

// The entry points differ in how they read the same structure: this one passes it through
// FromOldestConfig, CreateHttpClient2 through FromOlderConfig, and the ones for
// IHttpRequestSender3 and IHttpRequestSender4 take it as it is.
result_t HttpClientFactoryPplImpl::CreateHttpClient(const HttpClientConfig& config,
                                                    IHttpRequestSender** client) {
  return Guarded(tracer(), kTag, [&] { CreateHttpClientImpl(FromOldestConfig(config), client); });
}

result_t HttpClientFactoryPplImpl::CreateHttpClient2(const HttpClientConfig& config,
                                                     IHttpRequestSender** client) {
  Trace(tracer(), kTraceInfo) << kTag
                              << "AdvancedHttpClientFactoryForUpdaterImpl->CreateHttpClient2 "
                              << config.flags;
  return Guarded(tracer(), kTag, [&] { CreateHttpClientImpl(FromOlderConfig(config), client); });
}

result_t HttpClientFactoryPplImpl::CreateHttpClient(const HttpClientConfig& config,
                                                    IHttpRequestSender3** client) {
  return Guarded(tracer(), kTag, [&] { CreateHttpClientImpl(config, client); });
}

result_t HttpClientFactoryPplImpl::CreateHttpClientEx(const HttpClientConfig& config,
                                                      IHttpRequestSender4** client) {
  return Guarded(tracer(), kTag, [&] { CreateHttpClientImpl(config, client); });
}

result_t HttpClientFactoryPplImpl::GetVersionString(std::uint32_t component, TextRange* version) {
  if (component == kComponentHttpClient) {
    *version = GetModuleVersionString();
    Trace(tracer(), kTraceInfo) << kTag << "GetVersionString: HttpClient '"
                                << GetModuleVersionString() << "'";
  } else {
    Trace(tracer(), kTraceInfo) << kTag << "GetVersionString: unknown id " << component;
  }
  return sOk;
}

result_t HttpClientFactoryPplImpl::Construct(const HttpClientFactorySettings& settings) {
  Trace(tracer(), kTraceInfo) << kTag << "HttpClientFactoryPplImpl contruct useSystemDnsResolver: "
                              << unsigned{settings.useSystemDnsResolver}
                              << " cachedConnectionIdleTimeout "
                              << settings.cachedConnectionIdleTimeout.value_or(0);
  // Stored without a lock, so this must not run while another thread creates a client.
  settings_ = settings;
  return sOk;
}

result_t HttpClientFactoryPplImpl::CreateHttpClient(IHttpClient** client) {
  return Guarded(tracer(), kTag, [&] { CreateHttpClientImplOld({}, client); });
}

result_t HttpClientFactoryPplImpl::CreateHttpClient(std::uint32_t, IHttpClient** client) {
  // The id of the creator has no influence on the client.
  return CreateHttpClient(client);
}

result_t HttpClientFactoryPplImpl::CreateHttpClient(const ShortTlsConfig& config,
                                                    IHttpClient** client) {
  return Guarded(tracer(), kTag,
                 [&] { CreateHttpClientImplOld(FromShortTlsConfig(config), client); });
}

result_t HttpClientFactoryPplImpl::CreateQvInfrastructureCompatibleHttpClient(
    IHttpClient** client) {
  Trace(tracer(), kTraceDebug) << kTag << "-> CreateQvInfrastructureCompatibleHttpClient";
  // The inner call is guarded itself. This guard covers the making of the configuration, and
  // passes the inner result on.
  return Guarded(tracer(), kTag,
                 [&] { return CreateHttpClient(QvInfrastructureTlsConfig(), client); });
}

}  // namespace network_services::http_client
