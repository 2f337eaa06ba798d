/*
 * Settles at construction which HTTP clients go to the new stack, then passes requests for clients
 * on to one of two factories. A request runs through a choice by protocol version and, in some
 * calls, by the statistics flag, to GetImplementation, which makes the chosen factory when it is
 * first needed and keeps it. Construct stores settings for the factories that the selector makes
 * itself. The two slots and the settings share one mutex; the flags don't change after the
 * constructor.
 */
#include "network_services/http_selector/factory_selector.h"

#include "network_services/http/request_trace.h"
#include "network_services/http_selector/feature_choice.h"
#include "network_services/tls/features.h"

namespace network_services::http_client {

using namespace oxu;

namespace {

constexpr char kName[] = "httpcli\tHttpFactorySelector ";
constexpr char kFailure[] = "httpcli";

}  // namespace

// The two drawn flags are independent, so ordinary clients may use the old stack while statistics
// clients use the new one. A feature of 0.25 turns its flag on in about a quarter of the
// selectors, for as long as each of them lives.
HttpFactorySelector::HttpFactorySelector(IServiceLocator* locator, Dispatcher classes)
    : ObjectBase(locator),
      classes_(classes),
      use_ppl_(DrawFeature(locator, tracer(), kUsePplFeature)),
      use_ppl_http2_(IsFeatureTrue(locator, tracer(), "HttpClient.EnableHttp2ForPplInProduction")),
      use_ppl_for_statistic_(
          DrawFeature(locator, tracer(), "HttpClient.UsePplForStatisticInProduction")),
      use_ppl_http2_for_statistic_(IsFeatureTrue(
          locator, tracer(), "HttpClient.EnableHttp2ForPplForStatisticInProduction")) {
  Trace(tracer(), kTraceInfo) << kName << "selector usePPl " << use_ppl_;
  const bool supported = IsFeatureTrue(locator, tracer(), kProductFilterFeature);
  if (!supported &&
      (use_ppl_ || use_ppl_http2_ || use_ppl_for_statistic_ || use_ppl_http2_for_statistic_)) {
    Trace(tracer(), kTraceError) << kNotSupportedByFilter;
    use_ppl_ = use_ppl_http2_ = use_ppl_for_statistic_ = use_ppl_http2_for_statistic_ = false;
  }
  // Must follow the filter check, or an unsupported product would get the new factory made here.
  // The other factory waits until a request chooses it.
  GetImplementation(use_ppl_);
  if (use_ppl_) Trace(tracer(), kTraceInfo) << kName << "use ppl http2 impl " << use_ppl_http2_;
}

HttpFactorySelector::~HttpFactorySelector() {
  Trace(tracer(), kTraceInfo) << kTag << "~HttpFactorySelector " << this;
}

// The returned pointer is borrowed: the slot keeps the reference and, once filled, isn't replaced,
// so the pointer is good while the selector lives. The lock spans lookup and creation, so two
// threads can't both fill a slot.
IHttpClientFactory3* HttpFactorySelector::GetImplementation(bool ppl) {
  const std::lock_guard guard(mutex_);
  Implementation& slot = ppl ? new_ : old_;
  if (slot.factory) return slot.factory.get();

  Trace(tracer(), kTraceInfo) << kName << (ppl ? "creating new impl" : "creating missing old impl");
  const clsid_t id =
      ppl ? CLSID_HttpClientFactoryPplImpl : CLSID_AdvancedHttpClientFactoryForUpdaterOld;
  ObjectPtr<IHttpClientFactory3> factory;
  slot.shared = Succeeded(GetInterface(GetServiceLocator(), factory, id));
  if (!slot.shared) {
    Trace(tracer(), kTraceWarning)
        << "httplic\tcant get iface with clsid "
        << (ppl ? "CLSID_HttpClientFactoryPplImpl" : "CLSID_AdvancedHttpClientFactoryForUpdaterOld")
        << " from sl. creating instance.";
    factory = CreateChosen<IHttpClientFactory3>(classes_, GetServiceLocator(), id);
    if (settings_) Configure(factory.get());
  }
  // Filled last: if Configure throws, the slot stays empty and the next call starts over, instead
  // of handing out a factory without its settings.
  slot.factory = std::move(factory);
  return slot.factory.get();
}

// Reads settings_ unchecked, so a caller must hold mutex_ and know that settings are there.
void HttpFactorySelector::Configure(IHttpClientFactory3* factory) const {
  ThrowIfFailed(QueryInterfaceOrThrow<IHttpClientFactoryConstruct>(factory)->Construct(*settings_));
}

// With use_ppl_ on and use_ppl_http2_ off, an HTTP/2 client gets the old factory and others the
// new one. With use_ppl_ off, the HTTP/2 flag has no effect.
IHttpClientFactory3* HttpFactorySelector::ChooseForOrdinary(const HttpClientConfig& config) {
  return GetImplementation(use_ppl_ && (config.httpProtocolVersion != kHttp2 || use_ppl_http2_));
}

// Here the HTTP/2 flag decides alone for HTTP/2 clients, whatever use_ppl_for_statistic_ says.
IHttpClientFactory3* HttpFactorySelector::ChooseForStatistics(const HttpClientConfig& config) {
  Trace(tracer(), kTraceInfo) << kName << "selector m_usePplForStatistic " << use_ppl_for_statistic_
                              << "; m_usePplHttp2ForStatistic " << use_ppl_http2_for_statistic_;
  return GetImplementation(config.httpProtocolVersion == kHttp2 ? use_ppl_http2_for_statistic_
                                                                : use_ppl_for_statistic_);
}

result_t HttpFactorySelector::CreateHttpClient(const HttpClientConfig& config,
                                               IHttpRequestSender** client) {
  return Guarded(tracer(), kFailure, [&] {
    return QueryInterfaceOrThrow<IHttpClientFactory>(ChooseForOrdinary(config))
        ->CreateHttpClient(config, client);
  });
}

result_t HttpFactorySelector::CreateHttpClient2(const HttpClientConfig& config,
                                                IHttpRequestSender** client) {
  return Guarded(tracer(), kFailure, [&] {
    return QueryInterfaceOrThrow<IHttpClientFactory2>(ChooseForOrdinary(config))
        ->CreateHttpClient2(config, client);
  });
}

result_t HttpFactorySelector::CreateHttpClient(const HttpClientConfig& config,
                                               IHttpRequestSender3** client) {
  Trace(tracer(), kTraceInfo) << kName << this << " CreateHttpClient config3";
  return Guarded(tracer(), kFailure, [&] {
    IHttpClientFactory3* const factory =
        config.flags & kStatisticsClient ? ChooseForStatistics(config) : ChooseForOrdinary(config);
    return factory->CreateHttpClient(config, client);
  });
}

result_t HttpFactorySelector::CreateHttpClientEx(const HttpClientConfig& config,
                                                 IHttpRequestSender4** client) {
  ObjectPtr<IHttpRequestSender3> made;
  // Going through the overload above keeps the choice of the stack in one place. `*client` is
  // written only once the newer interface has been found.
  if (const result_t result = CreateHttpClient(config, made.Ref()); Failed(result)) return result;
  return Guarded(tracer(), kFailure, [&] {
    *client = QueryInterfaceOrThrow<IHttpRequestSender4>(made.get()).relinquish();
  });
}

// Answers for the factory of ordinary clients, even if statistics clients use the other one.
result_t HttpFactorySelector::GetVersionString(std::uint32_t component, TextRange* version) {
  return Guarded(tracer(), kFailure, [&] {
    ObjectPtr<ISubComponentVersion> versions;
    if (Failed(oxu::QueryInterface(GetImplementation(use_ppl_), versions))) return eNotImplemented;
    return versions->GetVersionString(component, version);
  });
}

result_t HttpFactorySelector::Construct(const HttpClientFactorySettings& settings) {
  return Guarded(tracer(), kFailure, [&] {
    // Under the lock, a factory either exists and is configured below, or is made later and finds
    // settings_ filled. Factories from the locator are left as they are.
    const std::lock_guard guard(mutex_);
    settings_ = settings;
    for (const Implementation* slot : {&new_, &old_}) {
      if (slot->factory && !slot->shared) Configure(slot->factory.get());
    }
  });
}

}  // namespace network_services::http_client
