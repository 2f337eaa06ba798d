// Resolving host names: over UDP with the system's servers or the caller's, over HTTPS, or through
// the system. Over UDP the next server is asked when the former fails or is silent for a second.
// What that one says is kept for half a minute at most.
//
// Names are in ASCII: those with other letters in their "xn--" form.
//
// Every operation may be called from any thread. Those that block answer eInvalidState on the
// client's own thread, where they would wait for ever. A name without addresses and a time-out are
// both eNotFound; where the system is asked, a name that it doesn't know is eUnexpected.
//
// Names of the hosts file have the addresses that stand there. "localhost" and the names below it
// are this machine: no server is asked for any of these.
#pragma once

#include <cstdint>

#include <oxu/dns_client/settings.h>
#include <oxu/runtime/class_id.h>
#include <oxu/runtime/value/ip_address.h>
#include <oxu/runtime/value/optional.h>
#include <oxu/runtime/value/range.h>
#include <oxu/threading/cancellation_token.h>
#include <oxu/threading/task.h>

namespace dns_client {

// The client answers IDnsResolver, ISystemDnsResolver, IHostResolver2, IDnsClientSettings2 and
// ISyncDohResolverFactory. It needs an allocator and a tracer, and for its settings
// IJsonStorageFactory and IStorageSerializer2. It uses IExternalDnsClientCache, IDnsServerList,
// IFeatureFlags and INetworkInfoProvider when the host has them, and with ICertRevokeCache it
// checks DoH servers for revocation.
inline constexpr oxu::FactoryClass CLSID_PplxDnsClient{0xFD469982};
// IDnsClientConstruct.
inline constexpr oxu::FactoryClass CLSID_PplxDnsClientConstruct{0x054CCE5B};
// The same client, which starts its thread only when it is first used.
inline constexpr oxu::FactoryClass CLSID_HostResolver{0xEB5102DC};
inline constexpr oxu::FactoryClass CLSID_HostResolver2{0x112DCF1D};

struct DnsResolveResult {
  oxu::vector_t<oxu::ip_t> addresses;
  std::uint64_t ttl = 0;  // seconds
};

enum CacheMode : std::uint32_t {
  kUseCache = 0,
  kSkipCacheLookup = 1,  // the answer is still offered to the cache
};

// In milliseconds; without it there is no limit.
using TimeLimit = oxu::optional_t<std::uint64_t>;

struct IDnsResolver : oxu::Interface<0x1B313F0A> {
  // No addresses when the settings or "DnsClient.Config.DisableIpv6" forbid all that were found.
  virtual oxu::Task<DnsResolveResult> ResolveAsync(oxu::string_view_t host,
                                                   std::uint32_t cache_mode,
                                                   const oxu::CancellationToken& token,
                                                   TimeLimit timeout) = 0;
};

struct ISystemDnsResolver : oxu::Interface<0xA545F662> {
  // In the system's order, with a time to live of 0.
  virtual oxu::Task<DnsResolveResult> ResolveAsync(oxu::string_view_t host,
                                                   const oxu::CancellationToken& token,
                                                   TimeLimit timeout) = 0;
};

// The host resolver, in the versions that it has grown through.
struct IHostResolver : oxu::Interface<0x287444E6> {
  // Waits for 6 s at most.
  virtual oxu::result_t ResolveHost(oxu::string_view_t host,
                                    oxu::vector_t<oxu::string_t>* addresses) = 0;
};
struct IHostResolver2 : oxu::Interface<0xC117E1D3, IHostResolver> {
  virtual oxu::result_t ResolveHostWithTimeout(oxu::string_view_t host,
                                               oxu::vector_t<oxu::string_t>* addresses,
                                               std::uint32_t timeout_ms) = 0;
};
struct IHostResolver3 : oxu::Interface<0x7996082A, IHostResolver2> {
  // Does not look into the cache.
  virtual oxu::result_t ResolveHostAddressTtlWithTimeout(oxu::string_view_t host,
                                                         std::uint32_t timeout_ms,
                                                         oxu::vector_t<oxu::string_t>* addresses,
                                                         std::uint32_t* ttl) = 0;
};
struct IHostResolver4 : oxu::Interface<0xB610D145, IHostResolver3> {
  // On port 53 of IPv4 servers. No setting applies. The cache is the one for all servers: a name
  // that any of them has answered isn't asked of these, nor what these have answered of others.
  virtual oxu::result_t ResolveHostOnDnsServersWithTimeout(oxu::string_view_t host,
                                                           oxu::range_t<const oxu::ip_t*> servers,
                                                           oxu::vector_t<oxu::ip_t>* addresses,
                                                           std::uint32_t timeout_ms) = 0;
};
struct IHostResolver5 : oxu::Interface<0xEB9CA926, IHostResolver4> {
  // Has the system's servers read again; the cache is cleared when they turn out to be others.
  virtual oxu::result_t RefreshDnsServersList() = 0;
  using IHostResolver4::ResolveHostOnDnsServersWithTimeout;
  virtual oxu::result_t ResolveHostOnDnsServersWithTimeout(
      oxu::string_view_t host, const oxu::vector_t<oxu::ip_endpoint_t>& servers,
      oxu::vector_t<oxu::ip_t>* addresses, std::uint32_t timeout_ms) = 0;
};

struct IDnsClientSettings : oxu::Interface<0x9A1ADA7A> {
  // For the resolves that begin afterwards.
  virtual oxu::result_t SetSettings(const ConstructParameters& settings) = 0;
};
struct IDnsClientSettings2 : oxu::Interface<0xFBFF7309, IDnsClientSettings> {
  virtual oxu::result_t GetSettings(ConstructParameters* settings) = 0;
};

// DNS over HTTPS.

struct DohCertificate {
  const std::uint8_t* data;  // DER
  std::size_t size;
  std::uint32_t status;  // the HTTP client's CertificateErrorFlags
  std::uint32_t reserved = 0;
};

struct DohVerification {
  oxu::range_t<const char*> host;
  std::uint32_t requestType;  // the HTTP client's RequestType
};

struct IDohCertificateHandler : oxu::Interface<oxu::IObject::Id> {
  // On the client's thread, with the server's own certificate first. Only sOk accepts the chain.
  // Nothing else checks it, nor the host's name.
  virtual oxu::result_t VerifyCertificates(const DohVerification& request,
                                           oxu::range_t<const DohCertificate*> chain) = 0;
};

struct DohServerEntry {
  oxu::string_t url;
  IDohCertificateHandler* certificateHandler = nullptr;  // without one the system's store decides
};

struct ISyncDohResolver : oxu::Interface<0xA22F9623> {
  // Asks all servers at once; the first answer with addresses wins.
  virtual oxu::result_t ResolveDomainName(const oxu::string_view_t& host, std::uint32_t timeout_ms,
                                          oxu::vector_t<oxu::ip_t>* addresses) = 0;
};

struct ISyncDohResolverFactory : oxu::Interface<0xA5129861> {
  // The resolver keeps the client alive.
  virtual oxu::result_t CreateSyncDohResolver(const oxu::vector_t<DohServerEntry>& servers,
                                              ISyncDohResolver** resolver) = 0;
};

// What a host may give the client.

struct DnsSocketInfo {
  std::int32_t socket = -1;
  bool hasRemoteEndpoint = false;
  std::uint8_t remoteEndpoint[28] = {};  // a socket address
};

struct IDnsSocketCallback : oxu::Interface<oxu::IObject::Id> {
  // For each UDP socket, before anything is sent. A failure is the result of the whole resolve.
  virtual oxu::result_t OnSocketCreated(const DnsSocketInfo* socket) = 0;
};

struct IDnsClientConstruct : oxu::Interface<0xFB64FE7C> {
  virtual oxu::result_t CreateHostResolver(IDnsSocketCallback* callback,
                                           IHostResolver2** resolver) = 0;
};

// Takes the place of the client's own cache.
struct IExternalDnsClientCache : oxu::Interface<0xC9205D54> {
  virtual oxu::result_t AddToCache(const oxu::string_t& host,
                                   const oxu::vector_t<oxu::ip_t>& addresses,
                                   std::uint32_t ttl_ms) = 0;
  // A miss must be a failure: sFalse counts as a host without addresses.
  virtual oxu::result_t GetFromCache(const oxu::string_t& host, oxu::vector_t<oxu::ip_t>* addresses,
                                     std::uint32_t* ttl_ms) = 0;
  virtual oxu::result_t ClearCache() = 0;
};

struct DnsServerAddress {
  std::uint16_t port = 0;
  std::uint32_t address = 0;  // IPv4, in network byte order

  bool operator==(const DnsServerAddress&) const = default;
};

// Takes the place of the IPv4 name servers of resolv.conf, for clients that are made when the host
// has it. Those of CLSID_HostResolver are made by their first lookup.
struct IDnsServerList : oxu::Interface<0xBF609B9B> {
  // `changed` says that they are others than the last time. May raise.
  virtual oxu::result_t GetDnsServers(oxu::vector_t<DnsServerAddress>* servers, bool* changed) = 0;
  virtual oxu::result_t ClearCachedSystemDnsServers() = 0;
};

}  // namespace dns_client
