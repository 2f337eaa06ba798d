/*
 * Picks the revocation checker to match the HTTP stack in use, once, while the selector is
 * constructed. It asks the host's HTTP factory for its libcurl version and falls back on the
 * feature's probability if the factory can't be asked. The product filter can still turn the
 * choice back to the curl checker.
 */
#include "network_services/http_selector/revocation_selector.h"

#include <oxu/network_services/http/http_client_factory.h>

#include "network_services/http_selector/feature_choice.h"
#include "network_services/tls/features.h"

namespace network_services::certificate_revocation_checker {

using namespace oxu;
using namespace http_client;

namespace {

constexpr char kTag[] = "certrevoke selector";

// A factory that can't name a version of libcurl doesn't use it.
bool HostUsesOwnStack(IServiceLocator* locator, ITracer* tracer) {
  // Throws if the locator has no HTTP factory, and so the selector's constructor fails too.
  const auto factory = GetInterfaceOrThrow<IHttpClientFactory>(locator);
  ObjectPtr<ISubComponentVersion> versions;
  if (Succeeded(QueryInterface(factory.get(), versions))) {
    TextRange version;
    const result_t result = versions->GetVersionString(kComponentCurl, &version);
    if (Failed(result)) {
      Trace(tracer, kTraceWarning)
          << kTag << "GetVersionString failed " << ResultCodeWithText{result};
    } else if (version.empty()) {
      Trace(tracer, kTraceInfo) << kTag << " version string is empty for curl";
    }
    return Failed(result) || version.empty();
  }

  // The outcome of the factory's draw can't be seen from here, so every probability above 0 counts
  // as the own stack: 0.1 gives true, though a draw with it mostly gives false. Hence the error in
  // the trace for values between 0 and 1.
  const double probability = GetFeatureProbability(locator, tracer, kUsePplFeature);
  if (probability > 0 && probability < 1) {
    Trace(tracer, kTraceError) << kTag
                               << "Cant query ISubComponentVersion from "
                                  "network_services::http_client::IHttpClientFactory factory. "
                                  "Ppl proba "
                               << probability;
  } else {
    Trace(tracer, kTraceWarning)
        << kTag << "Cant query ISubComponentVersion from http factory. But UsePPlProba is "
        << probability;
  }
  return probability > 0;
}

clsid_t ChooseFacade(IServiceLocator* locator, ITracer* tracer) {
  if (HostUsesOwnStack(locator, tracer)) {
    if (IsFeatureTrue(locator, tracer, kProductFilterFeature)) {
      Trace(tracer, kTraceInfo) << kTag << " Use ppl implementation";
      return CLSID_AsyncCertRevokeFacade;
    }
    // Falls through to the curl checker, just as HttpFactorySelector clears its flags when the
    // filter feature isn't true.
    Trace(tracer, kTraceError) << kTag << " " << kNotSupportedByFilter;
  }
  Trace(tracer, kTraceInfo) << kTag << " Use curl implementation";
  return CLSID_CertRevokeFacade;
}

}  // namespace

CertRevokeFacadeSelector::CertRevokeFacadeSelector(IServiceLocator* locator, Dispatcher classes)
    : ObjectBase(locator),
      checker_(CreateChosen<ICertificatesRevocationChecker>(classes, locator,
                                                            ChooseFacade(locator, tracer()))),
      checker2_(QueryInterfaceOrThrow<ICertificatesRevocationChecker2>(checker_.get())) {}

}  // namespace network_services::certificate_revocation_checker
