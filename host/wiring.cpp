// Which services the kit supplies, and how each is made. The order of the rows means nothing.
#include <oxu/dns_client/resolver.h>
#include <oxu/filesystem_services/temporary_io.h>
#include <oxu/host/device_change_events.h>
#include <oxu/host/host.h>
#include <oxu/host/key_value_service.h>
#include <oxu/host/memory_cache.h>
#include <oxu/host/persistent_file.h>
#include <oxu/host/secured_storages.h>
#include <oxu/host/system_uptime.h>
#include <oxu/host/trust_service.h>
#include <oxu/host/varnel_proxy_service.h>
#include <oxu/memory/memory_cache.h>
#include <oxu/mime_parser/mime_message.h>
#include <oxu/network_services/http/http_client_factory.h>
#include <oxu/network_services/network_info/dns_resolver.h>
#include <oxu/network_services/network_info/network_category.h>
#include <oxu/network_services/network_info/network_status.h>
#include <oxu/network_services/network_info/wlan.h>
#include <oxu/network_services/network_info/wlan_api.h>
#include <oxu/network_services/proxy/proxy_settings_provider.h>
#include <oxu/network_services/revocation/revocation.h>
#include <oxu/network_services/revocation/revocation_cache.h>
#include <oxu/network_services/tls/tls_services.h>
#include <oxu/runtime/crypto.h>
#include <oxu/serialization/json_storage.h>
#include <oxu/serialization/serializable_data_storage.h>
#include <oxu/serialization/storage_serializer.h>
#include <oxu/services/persistent_storage.h>
#include <oxu/services/scheduler.h>
#include <oxu/system_services/performance_manager.h>

namespace oxu::host {
namespace {

namespace http = network_services::http_client;
namespace revocation = network_services::certificate_revocation_checker;

// A service that is ready as its class makes it.
template <auto kClass>
ObjectPtr<IObject> Plain(const Host& host) {
  // The class is a template argument and not a parameter, so that `Plain<...>` names a function
  // with the same signature as the hand-written makers below and can stand in a table row like
  // them. The object is asked for as a bare IObject; which interfaces it serves is said by the row
  // alone.
  return host.Make<IObject>(kClass);
}

// Needs nothing from the host. The unnamed parameter is there only to give the maker the signature
// that the rows share.
ObjectPtr<IObject> Uptime(const Host&) { return MakeObject<SystemUptime>(); }

ObjectPtr<IObject> SystemTrust(const Host&) { return MakeTrustService(); }

ObjectPtr<IObject> KernelDeviceEvents(const Host&) { return MakeObject<DeviceChangeEvents>(); }

// Asks for the storage factory without a key, while the secured one stands in the table under a
// key. The host must therefore be able to supply the plain factory before this service can be
// made.
ObjectPtr<IObject> KeyValueFile(const Host& host) {
  return MakeObject<KeyValueService>(host.Get<data_storage::IKeyValueStorageFactory>(),
                                     host.data_folder() / "services.kvdb");
}

// Builds on the plain factory and is listed under the same interface as that one. Only the key in
// its row tells the two apart: without it, the request made here could lead back to this maker.
ObjectPtr<IObject> SecuredKeyValueFiles(const Host& host) {
  return MakeObject<SecuredStorages>(host.Get<data_storage::IKeyValueStorageFactory>());
}

ObjectPtr<IObject> VarnelProxies(const Host& host) {
  // The function refers to the host and doesn't copy it, so the host must still exist at each
  // call. `proxy` is generic: the caller's variable decides which interface pointer is filled, and
  // `id` which class is made.
  return MakeObject<VarnelProxyService>([&host](FactoryClass id, auto& proxy) {
    return host.module().Create(host.locator(), id, proxy);
  });
}

// Further interfaces of the one that is found as `Service`.
template <class Service>
ObjectPtr<IObject> SameAs(const Host& host) {
  // Makes nothing itself. `Service` has to stand in another row, or the lookup would come back
  // here. With `Plain` instead, IDnsClientSettings2 would belong to a second DNS client, and
  // settings made there would not reach the one that resolves.
  return host.Get<Service>();
}

// A row holds the interface ids, the maker and, in two rows, a key. IKeyValueStorageFactory occurs
// twice, told apart by that key. The two IProxySettingsProvider are different interfaces from
// different namespaces, each with its own class. Rows also depend on one another: the DNS client
// needs IJsonStorageFactory and IStorageSerializer2 for its settings, and checks DoH servers for
// revocation only where ICertRevokeCache is present. So look for users of an interface before
// taking its row out.
constexpr DefaultService kServices[] = {
    {{dns_client::IDnsResolver::Id, dns_client::IHostResolver2::Id, dns_client::IHostResolver5::Id,
      dns_client::ISystemDnsResolver::Id},
     Plain<dns_client::CLSID_HostResolver>},
    {{dns_client::IDnsClientSettings2::Id, dns_client::ISyncDohResolverFactory::Id},
     SameAs<dns_client::IDnsResolver>},
    {{network_services::IProxySettingsProvider::Id, network_services::IProxySettingsCache::Id},
     Plain<network_services::CLSID_ProxySettingsProvider>},
    {{proxy_settings_provider::IProxySettingsProvider::Id},
     Plain<network_services::CLSID_AsyncProxySettingsProvider>},
    {{network_services::INetworkInfoProvider::Id, network_services::INetworkStatus::Id,
      network_services::INetworkStatusWithTimeout::Id},
     Plain<network_services::CLSID_NetworkInfoProvider>},
    {{network_services::INetworkCategoryProvider::Id, network_services::INetworkCategorySetter::Id},
     SameAs<network_services::INetworkInfoProvider>},
    {{network_services::INetworkCategoryEvents::Id,
      network_services::INetworkCategoryEventsSubscription::Id},
     Plain<network_services::CLSID_NetworkCategoryEventsDispatcher>},
    {{network_services::IWlanEvents::Id, network_services::IWlanEventsSubscription::Id},
     Plain<network_services::CLSID_WlanEventsDispatcher>},
    {{network_services::wlan_api::IWlanApi::Id},
     Plain<network_services::wlan_api::CLSID_SystemWlanApi>},
    {{network_services::IWlanInfoWorkService::Id},
     Plain<network_services::CLSID_WlanInfoProvider>,
     network_services::CLSID_WlanInfoProvider},
    {{network_services::dns_resolver::IDnsCache::Id,
      network_services::dns_resolver::IDnsCacheSettings::Id},
     Plain<network_services::dns_resolver::CLSID_DnsCache>},
    {{http::IHttpClientFactory::Id, http::IHttpClientFactory2::Id, http::IHttpClientFactory3::Id},
     Plain<http::CLSID_HttpFactorySelector>},
    {{IKeyValueStorage::Id}, KeyValueFile},
    {{data_storage::IKeyValueStorageFactory::Id},
     Plain<data_storage::CLSID_KeyValueStorageFactory>},
    {{data_storage::IKeyValueStorageFactory::Id},
     SecuredKeyValueFiles,
     data_storage::IKeyValueDataSourceFactory::kSecuredFactoryKey},
    {{::crypto::zev::IZevService::Id}, SystemTrust},
    {{network_services::ISslSessionCache::Id}, Plain<network_services::CLSID_SslSessionCache>},
    {{revocation::ICertRevokeCache::Id}, Plain<revocation::CLSID_CertRevokeCacheInKeyValueStorage>},
    {{revocation::ICertificatesRevocationChecker::Id,
      revocation::ICertificatesRevocationChecker2::Id},
     Plain<revocation::CLSID_CertRevokeFacade>},
    {{revocation::kAsyncCertificatesRevocationCheckerId},
     Plain<revocation::CLSID_AsyncCertRevokeFacade>},
    {{IPersistentStorage::Id}, OpenPersistentFile},
    {{IPerformanceManager::Id, IThreadPerformanceControl::Id, IProcessPerformanceControl::Id},
     Plain<CLSID_PerformanceManager>},
    {{ISystemUptime::Id}, Uptime},
    {{ITemporaryIoFactory::Id}, Plain<CLSID_TemporaryIoFactory>},
    {{IScheduler::Id}, MakeScheduler},
    {{IJsonStorageFactory::Id}, Plain<CLSID_JsonStorageFactory>},
    {{IMemoryCacheManager::Id}, MakeMemoryCache},
    {{IVarnelProxyService::Id}, VarnelProxies},
    {{IMemoryCryptor::Id}, Plain<CLSID_MemoryCryptor>},
    {{IStorageSerializer2::Id}, Plain<CLSID_StorageSerializer>},
    {{ISerializableDataStorageFactory::Id}, Plain<CLSID_SerializableDataStorageFactory>},
    {{IDeviceChangeEventsSubscription::Id}, KernelDeviceEvents},
};

}  // namespace

// The span points into a constant array with static lifetime, so it stays valid throughout the
// program and nobody has to free it. Its length comes from the array: a new row needs no change
// here.
std::span<const DefaultService> DefaultServiceTable() { return kServices; }

// Neither flag is looked up first, so what becomes of a value that was there before is up to
// `Set`.
void SetDefaultFlags(FeatureFlags& flags) {
  // Flags take their values as text, hence the quoted word and not a bool.
  flags.Set(mime::kMimeParserFlag, "true");
  flags.Set(http::kAsyncDnsFlag, "true");
}

}  // namespace oxu::host
