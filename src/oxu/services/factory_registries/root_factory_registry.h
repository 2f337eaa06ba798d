// The factories of objects that components find by class id.
#pragma once

#include <map>

#include <oxu/services/registries.h>

#include "oxu/runtime/sync/read_write_lock.h"

namespace oxu {

// A part of the root service locator, which lives as long as that does: it is not counted.
class RootFactoryRegistry final : public IFactoryRegistry {
 public:
  std::uint32_t AddRef() override { return 1; }
  std::uint32_t Release() override { return 1; }
  result_t QueryInterface(iid_t id, void** out) override;

  result_t Register(clsid_t id, IObjectFactory* factory) override;
  result_t Unregister(clsid_t id) override;
  result_t GetFactory(clsid_t id, IObjectFactory** out) override;
  result_t Init(IServiceLocator* locator) override;

  // Lets all factories go. Those that are registered later stay until the registry ends.
  void Shutdown();

 private:
  using Factories = std::map<clsid_t, ObjectPtr<IObjectFactory>>;

  ReadWriteLock lock_;
  Factories factories_;
};

}  // namespace oxu
