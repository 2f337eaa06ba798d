#include "legacy/proxies/data_source/data_source_proxies.h"

#include <limits>
#include <optional>

#include "legacy/proxies/core/root.h"
#include "oxu/runtime/trace/failed_call.h"

namespace oxu::vl_oxu {
namespace {

// None for more than one call of the older framework takes.
std::optional<std::uint32_t> SizeOf(const ByteRange& range) {
  const auto size = static_cast<std::size_t>(range.end - range.begin);
  if (size > std::numeric_limits<std::uint32_t>::max()) return std::nullopt;
  return static_cast<std::uint32_t>(size);
}

template <class Proxy>
constexpr const char* kCreationCall =
    "oxu::Object<cDataSourceProxy>::CreateInstance(GetServiceLocator(), ioProxy.Ref())";
template <>
constexpr const char* kCreationCall<cDataSourceEnumeratorProxy> =
    "oxu::Object<cDataSourceEnumeratorProxy>::CreateInstance(GetServiceLocator(), "
    "objPtrProxy.Ref())";

// Gives what `parent` has opened to a new proxy.
template <class Proxy, class Parent, class Held, class Interface>
result_t Wrap(TracerRef tracer, Parent& parent, VarnelObjectHolder<Held>& child,
              const char* attach_call, Interface** out,
              SourcePosition at = SourcePosition::Here()) {
  ObjectPtr<Proxy> proxy;
  result_t result =
      TraceIfFailed(tracer, Object<Proxy>::CreateInstance(parent.GetServiceLocator(), proxy),
                    kCreationCall<Proxy>, at);
  if (Failed(result)) return result;
  result = TraceIfFailed(tracer, proxy->Adopt(child, parent.identity()), attach_call, at);
  if (Succeeded(result)) *out = proxy.relinquish();
  return result;
}

// Of an object system or an enumerator.
template <class Parent>
result_t OpenChildIo(TracerRef tracer, Parent& parent, varnel::cString* name, std::uint32_t access,
                     std::uint32_t open_mode, IRandomAccessIO** out) {
  varnel::cIO* opened = nullptr;
  const varnel::tERROR error =
      parent.object()->IOCreate(&opened, name, ToVarnelAccess(access), open_mode);
  VarnelObjectHolder<varnel::cIO> io;
  if (const result_t result = TakeCreated(error, opened, &io); Failed(result)) return result;
  return Wrap<cDataSourceProxy>(tracer, parent, io, "ioProxy->Attach(io.relinquish())", out);
}

}  // namespace

result_t cDataSourceProxy::ReadAt(std::uint64_t position, ByteRange* range) {
  const std::optional<std::uint32_t> size = SizeOf(*range);
  if (!size) return eInvalidSize;
  std::uint32_t count = 0;
  const result_t result =
      Forward(&varnel::cIO::SeekRead, &count, position, static_cast<void*>(range->begin), *size);
  const bool at_end = result == varnel::errEOF;
  range->end = range->begin + (at_end ? 0 : std::min(count, *size));
  return at_end ? sOk : result;
}

result_t cDataSourceProxy::WriteAt(std::uint64_t position, ByteRange* range) {
  const std::optional<std::uint32_t> size = SizeOf(*range);
  if (!size) return eInvalidSize;
  std::uint32_t count = 0;
  const result_t result = Forward(&varnel::cIO::SeekWrite, &count, position, range->begin, *size);
  return Succeeded(result) && count < *size ? eOutOfSpace : result;
}

result_t cDataSourceEnumeratorProxy::Reset() { return Forward(&varnel::cObjPtr::Reset, 0u); }

result_t cDataSourceEnumeratorProxy::Next() {
  const result_t result = Forward(&varnel::cObjPtr::Next);
  return result == varnel::errEND_OF_THE_LIST ? sFalse : result;
}

result_t cDataSourceEnumeratorProxy::OpenIO(std::uint32_t access, std::uint32_t share,
                                            std::uint32_t disposition, IRandomAccessIO** out) {
  if (!object()) return ePlatform;
  if (!out) return eInvalidArgument;
  return Run([&] {
    return OpenChildIo(tracer(), *this, nullptr, access, ToVarnelOpenMode(share, disposition), out);
  });
}

result_t cDataSourceEnumeratorProxy::Clone(IDataSourceEnumerator** out) {
  if (!object()) return ePlatform;
  if (!out) return eInvalidArgument;
  return Run([&] {
    varnel::cObjPtr* cloned = nullptr;
    const varnel::tERROR error = object()->Clone(&cloned);
    VarnelObjectHolder<varnel::cObjPtr> copy;
    result_t result = TakeCreated(error, cloned, &copy);
    if (Succeeded(result)) result = VarnelErrorToOxuResult(copy->Start());
    if (Failed(result)) return result;
    return Wrap<cDataSourceEnumeratorProxy>(tracer(), *this, copy,
                                            "objPtrProxy->Attach(newObjPtr.relinquish())", out);
  });
}

result_t cDataSourceEnumeratorProxy::Delete() { return Forward(&varnel::cObjPtr::Delete); }

result_t cDataSourceEnumeratorProxy::GetSize(std::uint64_t* size) {
  return Tell(pgOBJECT_SIZE, size);
}

result_t cDataSourceContentProxy::OpenIO(const char16_t* name, std::uint32_t access,
                                         std::uint32_t share, std::uint32_t disposition,
                                         IRandomAccessIO** out) {
  if (!object()) return ePlatform;
  if (!out) return eInvalidArgument;
  return Run([&] {
    VarnelObjectHolder<varnel::cString> string;
    if (const result_t result = MakeName(name, &string); Failed(result)) return result;
    return OpenChildIo(tracer(), *this, string.get(), access, ToVarnelOpenMode(share, disposition),
                       out);
  });
}

result_t cDataSourceContentProxy::CreateIO(std::uint32_t plugin,
                                           const vector_t<PropertyEntry>& properties,
                                           IRandomAccessIO** out) {
  if (!object()) return ePlatform;
  if (!out) return eInvalidArgument;
  return Run([&] {
    VarnelObjectHolder<varnel::cIO> io;
    result_t result =
        TraceIfFailed(tracer(), CreateChild(object(), varnel::IID_IO, plugin, &io),
                      "vl_oxu::VarnelErrorToOxuResult(os->sysCreateObject(io, ((tIID)(10)), pid))");
    if (Failed(result)) return result;
    ObjectPtr<cDataSourceProxy> proxy;
    result = Wrap<cDataSourceProxy>(tracer(), *this, io, "ioProxy->Attach(static_cast<cIO*>(io))",
                                    proxy.Ref());
    if (Failed(result)) return result;
    for (const PropertyEntry& entry : properties) {
      ThrowIfFailed(proxy->SetProperty(entry.id, &entry.value));
    }
    result = TraceIfFailed(tracer(), Start(*proxy->object()),
                           "vl_oxu::VarnelErrorToOxuResult(detachedIo->sysCreateObjectDone())");
    if (Failed(result)) return result;
    *out = proxy.relinquish();
    return sOk;
  });
}

result_t cDataSourceContentProxy::CreateEnumerator(const char16_t* name,
                                                   IDataSourceEnumerator** out) {
  if (!object()) return ePlatform;
  if (!out) return eInvalidArgument;
  return Run([&] {
    VarnelObjectHolder<varnel::cString> string;
    if (const result_t result = MakeName(name, &string); Failed(result)) return result;
    varnel::cObjPtr* created = nullptr;
    const varnel::tERROR error = object()->PtrCreate(&created, string.get());
    VarnelObjectHolder<varnel::cObjPtr> enumerator;
    if (const result_t result = TakeCreated(error, created, &enumerator); Failed(result)) {
      return result;
    }
    return Wrap<cDataSourceEnumeratorProxy>(tracer(), *this, enumerator,
                                            "objPtrProxy->Attach(objPtr.relinquish())", out);
  });
}

}  // namespace oxu::vl_oxu
