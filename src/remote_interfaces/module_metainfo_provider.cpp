#include "remote_interfaces/module_metainfo_provider.h"

#include <oxu/dns_client/settings.h>
#include <oxu/key_value_storage/key_value_storage.h>
#include <oxu/network_host_enumerator/host_enumerator.h>
#include <oxu/network_host_enumerator/port_scanner.h>
#include <oxu/network_services/http/http_client_factory.h>
#include <oxu/network_services/http/http_request.h>
#include <oxu/network_services/http/http_statistics.h>
#include <oxu/network_services/network_info/network_category.h>
#include <oxu/network_services/network_info/network_status.h>
#include <oxu/network_services/network_info/wlan.h>
#include <oxu/network_services/proxy/proxy_settings.h>
#include <oxu/network_services/proxy/proxy_settings_compatible.h>
#include <oxu/network_services/revocation/revocation_cache.h>
#include <oxu/network_services/tls/tls_config.h>
#include <oxu/system_services/memory_monitor.h>

#include "remote_interfaces/revoke_info.h"

namespace oxu::remoting {
namespace {

namespace hosts = network_host_enumerator;
namespace net = network_services;
namespace crl = network_services::certificate_revocation_checker;
namespace http = network_services::http_client;

constexpr DescriptorCell kModuleRecords[] = {
    DescriptorOf<dns_client::DnsServerInfo>,
    DescriptorOf<dns_client::DnsRecord>,
    DescriptorOf<dns_client::HostIpUsage>,
    DescriptorOf<dns_client::HostResolverConfigSettings>,
    DescriptorOf<dns_client::ConstructParameters>,
    DescriptorOf<hosts::IpHostInfo>,
    DescriptorOf<hosts::IpHostInfo2>,
    DescriptorOf<hosts::HostEnumeratorSettings>,
    DescriptorOf<hosts::HostEnumeratorVersionInfo>,
    DescriptorOf<hosts::PortRange>,
    DescriptorOf<hosts::TcpScanOptions>,
    DescriptorOf<hosts::IpHostInfoCacheV1>,
    DescriptorOf<hosts::IpHostInfoInternal>,
    DescriptorOf<hosts::NetworkInfoInternal>,
    DescriptorOf<hosts::IpHostInfoCacheV2>,
    DescriptorOf<hosts::NetworkInfo>,
    DescriptorOf<data_storage::IndexedKeyValueStorageFactorySettings>,
    DescriptorOf<crl::RevokeCacheSettings>,
    DescriptorOf<http::HttpNegotiateAuthorization>,
    DescriptorOf<http::HttpHeaderItem>,
    DescriptorOf<http::HttpRequestParams>,
    DescriptorOf<http::HttpResponseParams>,
    DescriptorOf<http::HttpRequestInfo>,
    DescriptorOf<http::HttpProgressInfo>,
    DescriptorOf<net::stored::HttpClientConfig>,
    DescriptorOf<http::HttpClientFactorySettings>,
    DescriptorOf<http::HttpAuthorizationSettings>,
    DescriptorOf<http::HttpProxyBasicAuthorization>,
    DescriptorOf<http::HttpProxyNtlmAuthorization>,
    DescriptorOf<http::HttpProxySettings>,
    DescriptorOf<net::NetworkCategoryStatus>,
    DescriptorOf<net::NetworkStatus>,
    DescriptorOf<net::ProxyAuthentication>,
    DescriptorOf<net::ProxySettings>,
    DescriptorOf<net::ProxySettingsProviderSettings>,
    DescriptorOf<net::CypherSuite>,
    DescriptorOf<net::CertificateSignatureAlgorithm>,
    DescriptorOf<net::WlanAdapterInfo>,
    DescriptorOf<net::WiFiAccessPointInfo>,
    DescriptorOf<net::WiFiAccessPointInfoWithBeaconFrame>,
    DescriptorOf<net::WlanStatus>,
    DescriptorOf<net::compatible::Endpoint>,
    DescriptorOf<net::compatible::ProxyAuth>,
    DescriptorOf<net::compatible::ProxySettings>,
    DescriptorOf<crl::StatusInfo>,
    DescriptorOf<crl::RevokeInfo>,
    DescriptorOf<http::HttpErrorInfo>,
    DescriptorOf<MemoryMonitorSettings>,
};

}  // namespace

ModuleMetaInfoProvider::ModuleMetaInfoProvider(IServiceLocator*)
    : StaticMetaInfoProvider(kModuleRecords) {}

}  // namespace oxu::remoting
