// The kit's choice of proxies for the IOs of the older framework.
#pragma once

#include <functional>
#include <utility>

#include <oxu/legacy/disk_opener.h>
#include <oxu/legacy/object_proxy.h>
#include <oxu/runtime/implements.h>

namespace oxu::host {

// A disk gets CLSID_VarnelDiskIoProxy, any other IO CLSID_VarnelIoProxy.
class VarnelProxyService : public Implements<IVarnelProxyService> {
 public:
  using Maker = std::function<result_t(FactoryClass id, ObjectPtr<IVarnelObjectHolder>& proxy)>;

  explicit VarnelProxyService(Maker make) : make_(std::move(make)) {}

  result_t Reserved() override { return eNotImplemented; }

  // Makes a proxy with make_, attaches the object to it and then asks it for `id`. A null object
  // is refused before its properties are read.
  result_t CreateProxy(iid_t id, varnel::cObject* object, std::uint32_t, void** out) override {
    if (!object) return eInvalidArgument;
    const std::uint32_t kind = object->propGetDWord(varnel::pgOBJECT_KIND);
    const bool is_disk = kind == varnel::kAnyDisk || kind == varnel::kPhysicalDisk;
    ObjectPtr<IVarnelObjectHolder> proxy;
    result_t result = make_(is_disk ? CLSID_VarnelDiskIoProxy : CLSID_VarnelIoProxy, proxy);
    // A proxy that can't be made or attached ends the call here, with nothing to detach.
    if (Succeeded(result)) result = proxy->Attach(object);
    if (Failed(result)) return result;
    result = proxy->QueryInterface(id, out);
    // The object is attached by now, but the proxy lacks the interface asked for, so it must let
    // go of the object before the failure is returned.
    if (Failed(result)) proxy->Detach();
    return result;
  }

 private:
  const Maker make_;
};

}  // namespace oxu::host
