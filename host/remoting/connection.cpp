#include <oxu/host/remoting/connection.h>

#include <oxu/host/remoting/peer.h>
#include <oxu/legacy/data_source.h>
#include <oxu/services/registries.h>
#include <oxu/services/schedule.h>

namespace oxu::host {
namespace {

// Each with something that only it provides. Two threads may both find that missing, and then there
// is a provider too many.
void RegisterProviders(const Host& host) {
  const auto add_factories = [&](FactoryClass provider, iid_t sample) {
    ObjectPtr<IPSFactory> factory;
    if (Succeeded(host.Get<IPSFactoryRegistry>()->GetFactory(sample, factory.Ref()))) return;
    ThrowIfFailed(host.Get<IPSFactoryProviderRegistry>()->Register(
        host.Make<IPSFactoryProvider>(provider).get()));
  };
  constexpr iid_t kMemoryMonitorId = 0xAB2FC8B9;
  add_factories(CLSID_FrameworkProxyStubFactory, IServiceLocator::Id);
  add_factories(CLSID_ModuleProxyStubFactory, kMemoryMonitorId);
  add_factories(CLSID_LegacyProxyStubFactory, IDataSourceContent::Id);

  // Only records whose type is chosen at run time are looked up.
  const StructureDescriptor* found = nullptr;
  if (Failed(
          host.Get<IMetaInfoProvider>()->GetMetaInfo(DescriptorOf<ScheduleBase>->serid, &found))) {
    ThrowIfFailed(host.Get<IMetaInfoRegistry>()->Register(
        host.Make<IMetaInfoCatalog>(CLSID_ScheduleMetaInfoProvider).get()));
  }
}

}  // namespace

Connection::Connection(const Host& host, int socket, const ConnectionOptions& options) {
  Descriptor owned(socket);
  RegisterProviders(host);
  peer_ = MakeObject<Peer>(host.locator(), std::move(owned), options);
  try {
    peer_->Start(options.services.get());
  } catch (...) {
    peer_->Stop();
    throw;
  }
}

Connection::~Connection() { peer_->Stop(); }

ObjectPtr<IServiceLocator> Connection::PeerServices() const { return peer_->Services(); }

void Connection::Close() { peer_->exchange().Close(); }

void Connection::WaitUntilClosed() const { peer_->exchange().WaitUntilClosed(); }

}  // namespace oxu::host
