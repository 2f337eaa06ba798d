// A service locator of the peer: every service that it gives is a proxy.
#pragma once

#include "oxu/remoting/calls/proxy_base.h"
#include "oxu/remoting/calls/stub_base.h"

namespace oxu::remoting {

class LocatorProxy : public ProxyOf<IServiceLocator> {
 public:
  result_t QueryInterface(iid_t id, void** out) override;
  result_t GetInterface(iid_t id, std::uint32_t key, void** out) override;
  // Callers of an older declaration of the interface know one more slot.
  virtual result_t Reserved() { return eNotSupported; }
};

class LocatorStub : public StubBase {
 public:
  LocatorStub(const MarshallingContext& context, IObject* target)
      : StubBase(context), target_(static_cast<IServiceLocator*>(target)) {}

  result_t Invoke(std::uint32_t method, const Rope& request, Packet* reply,
                  IObject* connection) override;

 private:
  const ObjectPtr<IServiceLocator> target_;
};

}  // namespace oxu::remoting
