#include "remote_interfaces/module_proxy_stub_factory.h"

#include <oxu/network_host_enumerator/host_enumerator.h>
#include <oxu/network_host_enumerator/port_scanner.h>
#include <oxu/network_services/http/http_statistics.h>
#include <oxu/network_services/network_info/network_category.h>
#include <oxu/network_services/network_info/network_status.h>
#include <oxu/network_services/network_info/wlan.h>
#include <oxu/network_services/proxy/proxy_settings_compatible.h>
#include <oxu/network_services/proxy/proxy_settings_provider.h>
#include <oxu/network_services/revocation/revocation_cache.h>
#include <oxu/network_services/tls/tls_services.h>
#include <oxu/remoting/message_sender.h>
#include <oxu/system_services/memory_monitor.h>
#include <oxu/threading/thread_pool.h>

#include "oxu/remoting/generator/remoted.h"
#include "remote_interfaces/revoke_info.h"

namespace oxu::remoting {
namespace {

namespace hosts = network_host_enumerator;
namespace net = network_services;
namespace crl = network_services::certificate_revocation_checker;

template <class I>
OXU_REMOTED(EnumerationCallback, I, (OnHost));
template <class I>
OXU_REMOTED(EnumerationControl, I, (Wait), (WaitFor), (Cancel), (Reserved));
template <class I>
OXU_REMOTED(HostEnumerator, I, (EnumerateNetwork), (GetHosts, InOut), (EnumerateAddresses), (Start),
            (Stop));
template <class I>
OXU_REMOTED(HostInfoSink, I, (OnHostInfo));
template <class I>
OXU_REMOTED(HostInfoSubscription, I, (Subscribe), (Unsubscribe), (UnsubscribeAndWait));
OXU_REMOTED(EnumeratorVersion, hosts::IHostEnumeratorVersion, (ExchangeVersion, InOut));

OXU_REMOTED(PortScanCallback, hosts::IPortScanCallback, (OnPortFound), (OnHostScanned),
            (OnProgress), (OnFinished));
OXU_REMOTED(PortScanControl, hosts::IPortScanControl, (Wait), (WaitFor), (Cancel));
OXU_REMOTED(PortScanner, hosts::IPortScanner, (ScanPorts), (ScanPortRanges));
OXU_REMOTED(MessageSender, messaging::IMessageSender, (Send));

OXU_REMOTED(HttpStatistics, net::http_client::IHttpQualityStatSender, (SendHttpErrorInfoStat));
OXU_REMOTED(SslSessionCache, net::ISslSessionCache, (StoreSession), (GetSession));

template <class I>
OXU_REMOTED(StatusProvider, I, (GetNetworkStatus));
template <class I>
OXU_REMOTED(EventSubscription, I, (Subscribe), (Unsubscribe));
OXU_REMOTED(CategoryEvents, net::INetworkCategoryEvents, (OnNetworkCategoryChanged));
OXU_REMOTED(CategoryProvider, net::INetworkCategoryProvider, (GetNetworkCategory),
            (GetNetworkCategoryByAdapterId));

OXU_REMOTED(WlanEvents, net::IWlanEvents, (OnWlanEvent));
OXU_REMOTED(WlanNetworks, net::IWlanInfoProvider, (GetAvailableNetworks));
OXU_REMOTED(WlanAccessPoints, net::IWlanAccessPointsProvider, (GetAvailableAccessPoints));
OXU_REMOTED(WlanAdapters, net::IWlanAdaptersInfo, (GetWlanAdapters),
            (GetAccessPointsAvailableForAdapter), (GetAccessPointsAvailableForAdapterWithIes));
OXU_REMOTED(WlanWorkService, net::IWlanInfoWorkService, (Reserved));

OXU_REMOTED(Prompt, net::IProxyAuthenticationCallback, (PromptAuthentication, Usual, InOut));
OXU_REMOTED(PromptCallbacks, net::IAsyncPromptCallbacks, (CompleteSuccess), (CompleteError));
OXU_REMOTED(PromptController, net::IPromptTaskController, (Cancel));
OXU_REMOTED(AsyncPrompt, net::IAsyncProxyAuthenticationPrompt, (PromptAuthenticationAsync));
OXU_REMOTED(ResolveProxyCallback, net::IResolveProxyCallback, (OnProxyResolved));
OXU_REMOTED(ProxySettingsProvider, net::IProxySettingsProvider, (ResolveProxy), (ResolveProxyAsync),
            (GetProxyAuthenticationAsync), (UpdateProxy), (ConfirmProxy));
OXU_REMOTED(ProxySettingsCache, net::IProxySettingsCache, (InvalidateCache));
OXU_REMOTED(CompatibleProxySettings, net::IProxySettingsProviderCompatible,
            (ResolveProxy, Usual, Usual, InOut), (PromptProxyAuth, InOut));

using RequestTime = InRecord<crl::RevokeInfo>;
OXU_REMOTED(CrlFileCommitter, crl::ICrlFileCommitter, (Commit));
OXU_REMOTED(CertRevokeCache, crl::ICertRevokeCache, (FindCertificateStatus),
            (StoreCertificateStatus), (DeleteCertificateStatus), (FindCRLFile), (DeleteCRLFile),
            (StoreCRLFile), (UpdateCRLStartTime), (GetTempCrlFolder),
            (IsItPossibleToMakeCRLRequestTo), (UpdateCrlRequestInfo, Usual, RequestTime),
            (IsItPossibleToMakeOCSPRequestTo), (UpdateOcspRequestInfo, Usual, Usual, RequestTime));

OXU_REMOTED(MemoryMonitor, IMemoryMonitor, (SetActive), (IsActive), (GetWorkingSetSize),
            (TrimWorkingSet), (FlushModifiedPages));

constexpr ProxyStubEntry kModuleInterfaces[] = {
    kEntry<EnumerationCallback<hosts::IHostEnumerationCallback>>,
    kEntry<EnumerationControl<hosts::IHostEnumerationControl>>,
    kEntry<HostEnumerator<hosts::IHostEnumerator>>,
    kEntry<HostInfoSink<hosts::IHostInfoSinkA>>,
    kEntry<HostInfoSink<hosts::IHostInfoSinkB>>,
    kSubscriptionEntry<HostInfoSubscription<hosts::IHostInfoSubscriptionA>>,
    kSubscriptionEntry<HostInfoSubscription<hosts::IHostInfoSubscriptionB>>,
    kEntry<HostInfoSink<hosts::IHostInfoExSink>>,
    kSubscriptionEntry<HostInfoSubscription<hosts::IHostInfoExSubscription>>,
    kEntry<EnumerationCallback<hosts::IHostEnumerationExCallback>>,
    kEntry<EnumerationControl<hosts::IHostEnumerationExControl>>,
    kEntry<HostEnumerator<hosts::IHostEnumeratorEx>>,
    kEntry<EnumeratorVersion>,
    kEntry<PortScanCallback>,
    kEntry<PortScanControl>,
    kEntry<PortScanner>,
    kEntry<MessageSender>,
    kEntry<HttpStatistics>,
    kEntry<CategoryEvents>,
    kEntry<StatusProvider<net::INetworkStatus>>,
    kEntry<StatusProvider<net::INetworkStatusWithTimeout>>,
    kSubscriptionEntry<EventSubscription<net::INetworkCategoryEventsSubscription>>,
    kEntry<CategoryProvider>,
    kEntry<Prompt>,
    kEntry<PromptCallbacks>,
    kEntry<PromptController>,
    kEntry<AsyncPrompt>,
    kEntry<ResolveProxyCallback>,
    kEntry<ProxySettingsProvider>,
    kEntry<ProxySettingsCache>,
    kEntry<SslSessionCache>,
    kEntry<WlanEvents>,
    kEntry<WlanNetworks>,
    kEntry<WlanAccessPoints>,
    kSubscriptionEntry<EventSubscription<net::IWlanEventsSubscription>>,
    kEntry<WlanAdapters>,
    kEntry<CompatibleProxySettings>,
    kEntry<CrlFileCommitter>,
    kEntry<CertRevokeCache>,
    kEntry<WlanWorkService>,
    kEntry<MemoryMonitor>,
};

}  // namespace

ModuleProxyStubFactory::ModuleProxyStubFactory(IServiceLocator* locator)
    : ProxyStubTableProvider(locator, kModuleInterfaces) {}

}  // namespace oxu::remoting
