#include "remote_interfaces/legacy_proxy_stub_factory.h"

#include "oxu/remoting/generator/property_arguments.h"
#include "oxu/remoting/generator/remoted.h"

namespace oxu::remoting {
namespace {

OXU_REMOTED(SourceContent, IDataSourceContent, (OpenIO), (CreateIO, Usual, NoPointer),
            (CreateEnumerator));
OXU_REMOTED(SourceEnumerator, IDataSourceEnumerator, (Reset), (Next), (OpenIO), (Clone));
OXU_REMOTED(SourceFactory, IDataSourceContentFactory, (CreateForObject, Usual, Usual, NoPointer),
            (Create, Usual, NoPointer));
OXU_REMOTED(ObjectAccess, IVarnelObjectAccess, (GetObjectForProcess, Usual, MayBeNull));

constexpr ProxyStubEntry kLegacyInterfaces[] = {
    kEntry<SourceContent>,
    kEntry<SourceEnumerator>,
    kEntry<SourceFactory>,
    kEntry<ObjectAccess>,
};

}  // namespace

LegacyProxyStubFactory::LegacyProxyStubFactory(IServiceLocator* locator)
    : ProxyStubTableProvider(locator, kLegacyInterfaces) {}

}  // namespace oxu::remoting
