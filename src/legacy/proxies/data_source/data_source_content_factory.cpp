#include "legacy/proxies/data_source/data_source_content_factory.h"

#include "legacy/proxies/core/root.h"
#include "legacy/proxies/data_source/data_source_proxies.h"

namespace oxu::vl_oxu {
namespace {

constexpr char kFactoryTag[] = "dsproxy\t";

std::uint32_t PreparationOf(const vector_t<PropertyEntry>& properties) {
  std::uint32_t parameter = 0;
  for (const PropertyEntry& entry : properties) {
    if (entry.id == kDataSourcePreparation) {
      parameter = static_cast<std::uint32_t>(NumberOf(entry.value));
    }
  }
  return parameter;
}

}  // namespace

// The IO under an object system, and what keeps it open.
struct DataSourceContentFactory::Foundation {
  varnel::cIO* io = nullptr;
  ObjectPtr<IObject> parent = {};
  IoPin pin = {};
};

result_t DataSourceContentFactory::CreateForObject(IRandomAccessIO* source, std::uint32_t plugin,
                                                   const vector_t<PropertyEntry>& properties,
                                                   IDataSourceContent** out) {
  if (!source) {
    const SourcePosition at = SourcePosition::Here();
    Trace(tracer(), kTraceError) << CheckFailureLocation{at.file, at.line, "!!io", "bool"}
                                 << "result = false";
    return eInvalidArgument;
  }
  if (!out) return eInvalidArgument;
  return Guarded(tracer(), kFactoryTag, [&] {
    Foundation foundation = FindIoBehind(*source);
    if (!foundation.io) foundation = MakeIoOver(*source);
    varnel::cIO* const io = foundation.io;
    const result_t result = VarnelErrorToOxuResult(
        io->sysPrepareObjectSystem(varnel::IID_OS, plugin, PreparationOf(properties)));
    if (Failed(result)) return result;
    OpenObjectSystem(io, std::move(foundation), plugin, properties, out);
    return sOk;
  });
}

result_t DataSourceContentFactory::Create(std::uint32_t plugin,
                                          const vector_t<PropertyEntry>& properties,
                                          IDataSourceContent** out) {
  if (!out) return eInvalidArgument;
  return Guarded(tracer(), kFactoryTag,
                 [&] { OpenObjectSystem(CachedRoot(), {}, plugin, properties, out); });
}

DataSourceContentFactory::Foundation DataSourceContentFactory::FindIoBehind(
    IRandomAccessIO& source) {
  Foundation found{.parent = ObjectPtr<IObject>(&source)};

  // No peer has this interface.
  ObjectPtr<IVarnelObjectHolder> holder;
  varnel::cObject* held = nullptr;
  if (Succeeded(oxu::QueryInterface(&source, holder)) && Succeeded(holder->GetObject(&held)) &&
      held) {
    PinHeldIo(reinterpret_cast<std::uintptr_t>(held), &found.pin);
    // Another thread may have deleted it before it was pinned.
    if (Succeeded(holder->GetObject(&held)) && held) {
      found.io = static_cast<varnel::cIO*>(held);
      return found;
    }
  }

  // This one may be a peer's, and name any address.
  ObjectPtr<IVarnelObjectAccess> access;
  std::uint64_t address = 0;
  if (Succeeded(oxu::QueryInterface(&source, access)) &&
      Succeeded(access->GetObjectForProcess(platform::CurrentProcessId(), &address))) {
    found.io = PinHeldIo(address, &found.pin);
  }
  return found;
}

DataSourceContentFactory::Foundation DataSourceContentFactory::MakeIoOver(IRandomAccessIO& source) {
  ObjectPtr<IObject> wrapped;  // outlives the IO
  varnel::tPID plugin = varnel::PID_IO_OVER_STREAM;
  if (Failed(source.QueryInterface(IIO::Id, wrapped.RefVoid()))) {
    plugin = varnel::PID_IO_OVER_RANDOM_ACCESS;
    if (Failed(source.QueryInterface(IRandomAccessIO::Id, wrapped.RefVoid()))) {
      ThrowCheckResultFailed(eNotSupported);
    }
  }
  VarnelObjectHolder<varnel::cIO> io;
  CheckResult(CreateChild(CachedRoot(), varnel::IID_IO, plugin, &io));
  CheckResult(VarnelErrorToOxuResult(io->propSetPtr(pgWRAPPED_SOURCE, wrapped.get())));
  CheckResult(Start(*io.get()));

  ObjectPtr<cDataSourceProxy> proxy;
  CheckResult(Object<cDataSourceProxy>::CreateInstance(GetServiceLocator(), proxy));
  CheckResult(proxy->Adopt(io, wrapped.get()));
  return {proxy->object(), ObjectPtr<IObject>(proxy->identity())};
}

void DataSourceContentFactory::OpenObjectSystem(varnel::cObject* owner, Foundation foundation,
                                                std::uint32_t plugin,
                                                const vector_t<PropertyEntry>& properties,
                                                IDataSourceContent** out) {
  VarnelObjectHolder<varnel::cOS> system;
  CheckResult(CreateChild(owner, varnel::IID_OS, plugin, &system));
  Trace(tracer(), kTraceInfo) << kFactoryTag
                              << "OS object successfully created: pid=" << Hex(plugin, 0);

  ObjectPtr<cDataSourceContentProxy> proxy;
  CheckResult(Object<cDataSourceContentProxy>::CreateInstance(GetServiceLocator(), proxy));
  CheckResult(proxy->Adopt(system, foundation.parent.get(), foundation.pin));
  for (const PropertyEntry& entry : properties) {
    if (entry.id != kDataSourcePreparation) CheckResult(proxy->SetProperty(entry.id, &entry.value));
  }
  CheckResult(Start(*proxy->object()));
  *out = proxy.relinquish();
}

}  // namespace oxu::vl_oxu
