#include "class_tables.h"

#include <oxu/filesystem_services/temporary_io.h>
#include <oxu/mime_parser/mime_message.h>
#include <oxu/network_services/network_info/network_adapters.h>
#include <oxu/network_services/tls/http_auth.h>
#include <oxu/object_cache/objects_cache.h>
#include <oxu/runtime/file_io.h>
#include <oxu/threading/timer.h>

#include "dns_client/service/dns_client_dispatchers.h"
#include "filesystem_services/file_information/file_information_extractor.h"
#include "filesystem_services/hash_calculator/hash_calculator.h"
#include "filesystem_services/io_factories/file_io_factory.h"
#include "filesystem_services/io_factories/temporary_io_factory.h"
#include "filesystem_services/packed_io/packed_io_factory.h"
#include "filesystem_services/shared_file/accessor_factory.h"
#include "format_recognizer/engine/format_recognizer.h"
#include "key_value_storage/dispatcher.h"
#include "legacy/proxies/dispatcher.h"
#include "mime_parser/factory/mime_message_factory.h"
#include "network_services/auth/http_auth_provider.h"
#include "network_services/dns_resolver/caching_resolver_factory.h"
#include "network_services/dns_resolver/dns_cache.h"
#include "network_services/dns_resolver/system_resolver.h"
#include "network_services/http_factory/dispatcher.h"
#include "network_services/network_info/dispatcher_wrappers.h"
#include "network_services/network_info/network_configuration_events.h"
#include "network_services/network_info/network_info_provider.h"
#include "network_services/proxy_settings/network_services_dispatcher.h"
#include "network_services/secure_transport/secure_logic_factory.h"
#include "network_services/tls/session/session_cache.h"
#include "network_services/url_normalizer/url_normalizer.h"
#include "network_services/wlan/system_wlan_api.h"
#include "network_services/wlan/wifi_beacon_parser.h"
#include "network_services/wlan/wlan_info_provider.h"
#include "network_services/wlan/wlan_info_provider_proxy.h"
#include "object_cache/expiring_caches.h"
#include "oxu/memory/block_allocator/allocators_factory.h"
#include "oxu/memory/memory_cache/memory_cache_manager_impl.h"
#include "oxu/remoting/framework_interfaces/framework_proxy_stub_factory.h"
#include "oxu/remoting/proxy_stub/proxy_stub_table_provider.h"
#include "oxu/runtime/crypto/crypto_provider.h"
#include "oxu/runtime/crypto/memory_cryptor.h"
#include "oxu/runtime/metrics/metrics_registry.h"
#include "oxu/runtime/object/factory.h"
#include "oxu/serialization/dispatcher/serialization_dispatcher.h"
#include "oxu/services/handle_monitor/handle_monitor.h"
#include "oxu/services/metainfo/static_metainfo_provider.h"
#include "oxu/services/root_locator/root_service_locator.h"
#include "oxu/services/system_dispatcher/system_dispatcher.h"
#include "oxu/threading/sync_objects/sync_primitives_factory.h"
#include "oxu/threading/timer/timer_factory.h"
#include "persistent_queue/sqlite_factory.h"
#include "persistent_queue/upgrader.h"
#include "remote_interfaces/legacy_proxy_stub_factory.h"
#include "remote_interfaces/module_metainfo_provider.h"
#include "remote_interfaces/module_proxy_stub_factory.h"
#include "security_services/principal_provider_impl.h"
#include "security_services/profile_enumerator_impl.h"
#include "system_services/drives/service/drive_information_service.h"
#include "system_services/drives/system/system_drive_information.h"
#include "system_services/memory_monitor/memory_monitor_impl.h"
#include "system_services/performance_manager/performance_manager_impl.h"
#include "system_services/system_information/system_information_impl.h"

namespace oxu {
namespace {

constexpr FactoryStep kFactorySteps[] = {
    {FactoryStep::kEveryId, SerializationDispatcher},
    {FactoryStep::kEveryId, SystemDispatcher},
    {CLSID_FrameworkProxyStubFactory, kComponentFactory<remoting::FrameworkProxyStubFactory>},
    {CLSID_RootServiceLocator, GetRootServiceLocatorFactory},
    {FactoryStep::kEveryId, data_storage::KeyValueStorageDispatcher},
    {persistent_queue::CLSID_SqliteQueueFactory,
     kComponentFactory<persistent_queue::SqliteFactory>},
    {CLSID_FileInformationExtractor, kComponentFactory<FileInformationExtractor>},
    {CLSID_HashCalculator, kComponentFactory<HashCalculator>},
    {CLSID_SharedFileAccessorFactory, kComponentFactory<SharedFileAccessorFactory>},
    {format_recognizer::CLSID_FormatRecognizer,
     kComponentFactory<format_recognizer::FormatRecognizer>},
    {FactoryStep::kEveryId, dns_client::DnsClientResolverDispatcher},
    {FactoryStep::kEveryId, dns_client::DnsClientFactoriesDispatcher},
    {network_services::url_normalizer::CLSID_UrlNormalizer,
     kComponentFactory<network_services::url_normalizer::UrlNormalizer>},
    {network_services::dns_resolver::CLSID_DnsForwardResolver,
     kComponentFactory<network_services::dns_resolver::ForwardResolver>},
    {network_services::dns_resolver::CLSID_DnsReverseLookuper,
     kComponentFactory<network_services::dns_resolver::ReverseLookuper>},
    {FactoryStep::kEveryId, network_services::http_client::GetObjectFactory},
    {network_services::dns_resolver::CLSID_DnsCache,
     kComponentFactory<network_services::dns_resolver::DnsCache>},
    {network_services::dns_resolver::CLSID_CachingResolver,
     network_services::dns_resolver::GetCachingResolverFactory},
    {remoting::CLSID_SecureLogicFactory, kComponentFactory<secure_transport::SecureLogicFactory>},
    {FactoryStep::kEveryId, network_services::GetObjectFactory},
    {network_services::CLSID_WlanInfoProvider,
     kComponentFactory<network_services::WlanInfoProvider>},
    {network_services::CLSID_WlanInfoWorkService,
     kComponentFactory<network_services::WlanInfoProvider>},
    {network_services::CLSID_SslSessionCache,
     kComponentFactory<network_services::SslSessionCacheImpl>},
    {CLSID_MemoryMonitor, kComponentFactory<MemoryMonitorImpl>},
    {CLSID_PrincipalProvider, kComponentFactory<security::PrincipalProviderImpl>},
    {CLSID_ProfileEnumerator, kComponentFactory<security::ProfileEnumeratorImpl>},
    {CLSID_PerformanceManager, kComponentFactory<PerformanceManagerImpl>},
    {CLSID_SystemInformation, kComponentFactory<SystemInformationImpl>},
    {CLSID_DriveInformation, kComponentFactory<drives::DriveInformationService>},
    {CLSID_SystemDriveInformation, kComponentFactory<drives::SystemDriveInformation>},
    {CLSID_PackedIo, kComponentFactory<PackedIoFactory>},
    {CLSID_ModuleProxyStubFactory, kComponentFactory<remoting::ModuleProxyStubFactory>},
    {CLSID_ModuleMetaInfoProvider, kComponentFactory<remoting::ModuleMetaInfoProvider>},
    {FactoryStep::kEveryId, vl_oxu::LegacyProxiesDispatcher},
    {CLSID_LegacyMetaInfoProvider, vl_oxu::GetLegacyMetaInfoProviderFactory},
    {CLSID_LegacyProxyStubFactory, kComponentFactory<remoting::LegacyProxyStubFactory>},
    {CLSID_CryptoProvider, kComponentFactory<CryptoProvider>},
    {CLSID_MemoryCryptor, kFreeFactory<MemoryCryptor, IServiceLocator*>},
};

constexpr CreateObjectClass kCreateObjectClasses[] = {
    {CLSID_ErrorReportMetaInfoProvider, CreateErrorReportMetaInfoProvider},
    {CLSID_EmptyInterfaceFactory, CreateEmptyInterfaceFactory},
    {object_cache::CLSID_OrixObjectsCache, object_cache::CreateOrixObjectsCache},
    {object_cache::CLSID_RollbackInfoObjectsCache, object_cache::CreateRollbackInfoObjectsCache},
    {CLSID_TimerFactory, CreateTimerFactory},
    {CLSID_SyncPrimitivesFactory, CreateSyncPrimitivesFactory},
    {CLSID_HandleMonitor, CreateHandleMonitor},
    {CLSID_MetricsRegistry, CreateMetricsRegistry},
    {CLSID_MemoryCacheManagerFactory, CreateMemoryCacheManagerFactory},
    {CLSID_BlockAllocatorsFactory, memory_cache::CreateAllocatorsFactory},
    {CLSID_FileIoFactory, CreateFileIoFactory},
    {CLSID_TemporaryIoFactory, CreateTemporaryIoFactory},
    {mime::CLSID_MimeMessageFactory, mime::CreateMimeMessageFactory},
    {network_services::CLSID_WiFiBeaconParser, network_services::CreateWiFiBeaconParser},
    {network_services::wlan_api::CLSID_SystemWlanApi, network_services::CreateSystemWlanApi},
    {network_services::CLSID_HttpAuthProvider, network_services::CreateHttpAuthProvider},
    {network_services::CLSID_NetworkInfoProvider, network_services::CreateNetworkInfoProvider},
    {network_services::CLSID_NetworkConfigurationChangedEvents,
     network_services::CreateNetworkConfigurationChangedEvents},
    {network_services::CLSID_NetworkCategoryEventsDispatcher,
     network_services::CreateNetworkCategoryEventsDispatcher},
    {network_services::CLSID_WlanEventsDispatcher, network_services::CreateWlanEventsDispatcher},
    {network_services::CLSID_WlanInfoProviderProxy, network_services::CreateWlanInfoProviderProxy},
    {persistent_queue::CLSID_PersistentQueueUpgrader,
     persistent_queue::CreatePersistentQueueUpgrader},
};

}  // namespace

constinit const std::span<const FactoryStep> FactorySteps = kFactorySteps;
constinit const std::span<const CreateObjectClass> CreateObjectClassTable = kCreateObjectClasses;

}  // namespace oxu
