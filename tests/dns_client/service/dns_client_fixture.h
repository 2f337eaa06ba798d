// A host that has what a DNS client needs, with servers of the test's own.
#pragma once

#include <gmock/gmock.h>

#include "dns_client/service/pplx_dns_client.h"
#include "oxu/serialization/json_storage/json_storage_factory.h"
#include "oxu/serialization/storage_serializer/storage_serializer.h"
#include "oxu/services/metainfo/static_metainfo_provider.h"
#include "support/dns/resolve_outcome.h"
#include "support/dns/scripted_dns_server.h"
#include "support/test_services.h"
#include "support/wait_for.h"

namespace dns_client {

// Servers and services reach a client only through the locator, so a test puts its own there with
// Provide or UseAsSystemServer and makes the client after that.
class DnsClientFixture : public testing::Test {
 protected:
  DnsClientFixture() {
    // The serializer insists on one, though the settings bring their descriptors along.
    Provide<oxu::IMetaInfoProvider>(oxu::MakeObject<oxu::ValueMetaInfoProvider>(nullptr));
    Provide<oxu::IJsonStorageFactory>(oxu::MakeObject<oxu::JsonStorageFactory>(nullptr));
    Provide<oxu::IStorageSerializer2>(oxu::MakeObject<oxu::StorageSerializer>(locator()));
  }
  // The serializer and the locator refer to each other, so the serializer is taken out to break
  // the ring. The wait runs in the destructor's body, while services_ is still alive for objects
  // that other threads are about to let go.
  ~DnsClientFixture() override {
    Provide<oxu::IStorageSerializer2>({});  // it holds the locator
    oxu::WaitFor([this] { return oxu::ModuleObjectCounter <= objects_before_; });
  }

  template <class Service>
  void Provide(const oxu::ObjectPtr<Service>& service) {
    services_.locator->Set(service);
  }

  // Replaces the list set before. The returned list lets a test move the server to another port
  // later, which the client doesn't notice by itself.
  oxu::ObjectPtr<FakeDnsServerList> UseAsSystemServer(const ScriptedDnsServer& server) {
    auto list = oxu::MakeObject<FakeDnsServerList>(server.port());
    Provide<IDnsServerList>(list);
    return list;
  }

  oxu::ObjectPtr<PplxDnsClient> MakeClient(const ConstructParameters& settings = {}) {
    auto client = oxu::Object<PplxDnsClient>::New(locator());
    EXPECT_EQ(client->SetSettings(settings), oxu::sOk);
    return client;
  }

  // Waits for the lookup and turns either end into text: addresses joined by spaces, or the name
  // of the failure, such as "Not found".
  static std::string Resolve(IDnsResolver& client, const char* host, TimeLimit timeout = {}) {
    return Outcome(client.ResolveAsync(host, kUseCache, {}, timeout));
  }

  // DNS is blocked unless the system's server resolves "check.test" to 192.0.2.53.
  static ConstructParameters WithBlockingCheck(const std::vector<std::string>& servers) {
    ConstructParameters settings;
    HostResolverConfigSettings& config = settings.configSettings.emplace();
    config.hostName = "check.test";
    config.ipWhiteList = {"192.0.2.53"};
    // These servers stand in for the system's when the check fails. An entry may be an address
    // with a port or an https URL, and with no entries the system's answer is kept.
    for (const std::string& server : servers) {
      config.dnsServerInfo.emplace_back().dnsAddress = oxu::string_t(server);
    }
    return settings;
  }

  oxu::IServiceLocator* locator() const { return services_.locator.get(); }

  // Must stay above services_: members are initialised in the order of their declaration, and the
  // count has to be taken before the services exist.
  const std::int32_t objects_before_ = oxu::ModuleObjectCounter;
  const oxu::TestServices services_;
};

}  // namespace dns_client
